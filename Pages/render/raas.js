// Functions for all three render pages.
import { call, on } from "../common/bridge.js";

/** Sends a request, such as "getContext", and returns a promise of the answer. */
export const request = (name, payload = {}) => call("RaasRequest", { [name]: payload });

/** Informs the application about an event in the page. */
export const tell = (event, more = {}) => request("sendMessage", { event, ...more });

/**
 * Sends a request to the render service, with `body` as its data. Throws an error with the reason if the service
 * refuses.
 */
export async function askService(path, body) {
    const answer = await call("renderService", { path, body });
    if (!answer.Success) throw new Error(answer.Error);
    return answer;
}

export const idOf = (job) => job.JobInfo.JobId;
export const statusOf = (job) => job.JobInfo.JobStatus;
export const isUnfinished = (job) => ["Queued", "Rendering"].includes(statusOf(job));
export const isLocal = (job) => !job.StoredVersion;
export const viewOf = (job) => job.ViewName || "Current view";
export const sizeOf = ({ ImageParams: image }) => `${image.RenderResolutionX} × ${image.RenderResolutionY}`;

/** Returns a short text about a job without a picture. */
export const progressOf = (job) =>
    ({ Queued: "Waiting", Rendering: `Rendering, ${job.JobInfo.Progress} %`, Canceled: "Cancelled" })[statusOf(job)] ??
    "Failed";

// The browser draws sliders and lists, so it has to know whether the theme is dark.
const follow = (theme) => (document.documentElement.style.colorScheme = /dark/i.test(theme) ? "dark" : "light");
follow(window.korvaneLoomisThemeName);
document.documentElement.style.background = `var(--surface, ${window.korvaneLoomisBackgroundColor})`;
on("updateUiTheme", ({ ThemeName }) => follow(ThemeName));
on("requestShutdown", () => request("shutDown"));
addEventListener("error", ({ message }) => request("sendError", { message }));
addEventListener("unhandledrejection", ({ reason }) => request("sendError", { message: String(reason) }));
