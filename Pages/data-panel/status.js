// The part below the list: offline work, uploads and downloads.

import { call, on, ticket } from "../common/bridge.js";
import { batched, iconButton, make, put } from "../common/dom.js";
import { icon } from "../common/icons.js";
import { notify } from "../common/notice.js";
import { app, guarded, text } from "./session.js";

const titles = {
    upload: "Upload progress",
    sim: "Simulation progress",
    generativedesign: "Generative Design progress",
    drawingautomation: "Drawing Automation progress",
};
/** The progress of each kind of job, from 0 to 1. */
const jobs = new Map();
const downloads = { waiting: new Set(), total: 0, halted: "" };

function jobLine([key, value]) {
    const title = text(titles[key] ?? key);
    const opener = make("button", { id: key, className: "plain", onclick: () => call("expandProgress", { key }) }, icon("upload"), title);
    const bar = app.online ? make("progress", { value: value || undefined, "aria-label": title }) : text("Paused");
    return make("div", {}, opener, bar);
}

function downloadLine() {
    const { waiting, total, halted } = downloads;
    const title = text(halted || "Synchronising data");
    const order = (name) => guarded(() => ticket(name));
    return make(
        "div",
        {},
        make("span", { className: "clipped", title }, title),
        make("progress", { value: total - waiting.size, max: total || 1, "aria-label": title }),
        halted
            ? iconButton("forward", text("Resume"), order("resume_downloads"), { id: "pause", disabled: !app.online })
            : iconButton("pause", text("Pause"), order("pause_downloads"), { id: "pause" }),
        iconButton("close", text("Cancel"), order("cancel_downloads"), { id: "cancel" }),
    );
}

export const drawStatus = batched(() => {
    const focused = document.activeElement?.id;
    const status = document.getElementById("status");
    if (!status) return;
    put(
        status,
        [...jobs].map(jobLine),
        (downloads.waiting.size > 0 || Boolean(downloads.halted)) && downloadLine(),
        !app.online && make("div", {}, icon("offline"), text("Offline Mode")),
    );
    if (focused) document.getElementById(focused)?.focus();
});

function expect(list) {
    if (!downloads.waiting.size) downloads.total = 0;
    downloads.total -= downloads.waiting.size;
    for (const { lineageUrn } of list) downloads.waiting.add(lineageUrn);
    downloads.total += downloads.waiting.size;
    downloads.halted = "";
}

const reactions = {
    downloadResumed({ downloadQueue }) {
        downloads.waiting.clear();
        expect(downloadQueue);
    },
    ePaused: () => (downloads.halted = "Downloads are paused"),
    eLowDisk: () => (downloads.halted = "The disk is almost full"),
    eCanceled() {
        downloads.waiting.clear();
        downloads.halted = "";
    },
    eFailed({ lineageUrn }) {
        downloads.waiting.delete(lineageUrn);
        const action = { title: text("View"), run: () => call("showInLocation", { id: lineageUrn }) };
        notify(text("A file could not be downloaded."), { level: "error", action });
    },
};

/** Simulates an upload of five seconds, for testing the panel. */
function showUploadFrom(tenths) {
    tenths < 10 ? jobs.set("upload", tenths / 10) : jobs.delete("upload");
    drawStatus();
    if (tenths < 10) setTimeout(() => showUploadFrom(tenths + 1), 500);
}

export async function followStatus() {
    const follow = (event, handler) => on(event, (data) => void (handler(data), drawStatus()));
    follow("updateProgress", ({ progress, key, errorMessage }) => {
        Number(progress) < 1 ? jobs.set(key, Number(progress)) : jobs.delete(key);
        if (errorMessage) notify(errorMessage, { level: "warning" });
    });
    on("fakeUploadProgress", () => void showUploadFrom(0));
    follow("downloadEvent", (event) => reactions[event.state](event));
    follow("downloadPreprocessorComplete", ({ independentList = [], orderedList = [] }) => {
        expect([...independentList, ...orderedList]);
        if (!downloads.waiting.size) notify(text("Everything is available offline."), { level: "good" });
    });
    follow("localCacheFileAdded", (id) => downloads.waiting.delete(id));
    // Offline, uploads are paused, but still shown.
    if ((await call("getLocalState")).hasUploads) jobs.set("upload", 0);
    drawStatus();
}
