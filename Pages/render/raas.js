// What the three render pages share.
import { call, on } from "../common/bridge.js";

/** Sends one request, such as "getContext", and promises the answer. */
export const request = (name, payload = {}) => call("RaasRequest", { [name]: payload });

/** Tells the application what happened in the page. */
export const tell = (event, more = {}) => request("sendMessage", { event, ...more });

/** Asks the render service; with a body it is told something. A refusal is thrown with its reason. */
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

/** A few words on a job that has no picture. */
export const progressOf = (job) =>
    ({ Queued: "Waiting", Rendering: `Rendering, ${job.JobInfo.Progress} %`, Canceled: "Cancelled" })[statusOf(job)] ??
    "Failed";

// Sliders and lists are drawn by the browser, which has to know whether the theme is dark.
const follow = (theme) => (document.documentElement.style.colorScheme = /dark/i.test(theme) ? "dark" : "light");
follow(window.korvaneLoomisThemeName);
document.documentElement.style.background = `var(--surface, ${window.korvaneLoomisBackgroundColor})`;
on("updateUiTheme", ({ ThemeName }) => follow(ThemeName));
on("requestShutdown", () => request("shutDown"));
addEventListener("error", ({ message }) => request("sendError", { message }));
addEventListener("unhandledrejection", ({ reason }) => request("sendError", { message: String(reason) }));
