import { iconButton, make } from "./dom.js";
import { icon } from "./icons.js";
import { words } from "./texts.js";

const icons = { info: "info", good: "check", warning: "warning", error: "error" };
/** After how many milliseconds a notice may disappear by itself. */
const readingTime = 6000;
const shown = new Map();
// Screen readers only read texts that are added to an existing live region.
const notices = document.body.appendChild(make("div", { className: "notices", "aria-live": "polite" }));

/**
 * Closes the notice with this key, if there is one. The home tab and the data panel close the notice "offline" when the
 * application goes online.
 */
export function dismiss(key) {
    shown.get(key)?.remove();
    shown.delete(key);
}

/** Closes all notices. The comments page does so when it shows another design, since they are about the former one. */
export const dismissAll = () => [...shown.keys()].forEach(dismiss);

/**
 * Shows a notice at the bottom of the page. `level` is "info", "good", "warning", "error", or "busy" for running work.
 * Notices of the levels "info" and "good" disappear after some seconds. A warning stays as long, and then until the
 * user clicks, presses a key, or leaves the page. Others, and notices with an `action`, `{ title, run }`,
 * stay until they are closed. A notice replaces the one with the same `key`. While there are more than four, the oldest
 * are hidden.
 */
export function notify(content, { level = "info", action, key = content } = {}) {
    dismiss(key);
    const close = () => shown.get(key) === notice && dismiss(key);
    const act = () => {
        close();
        action.run();
    };
    const notice = make(
        "div",
        { className: "notice", "data-level": level, role: level === "error" ? "alert" : "status" },
        level === "busy" ? make("span", { className: "spinner" }) : icon(icons[level]),
        make("span", { className: "grow" }, content),
        action && make("button", { onclick: act }, action.title),
        iconButton("close", words.close, close),
    );
    shown.set(key, notices.appendChild(notice));
    const closeWithNextStep = () => {
        for (const step of ["pointerdown", "keydown", "visibilitychange"]) addEventListener(step, close, { once: true });
    };
    const ends = { info: close, good: close, warning: closeWithNextStep };
    // While the page is hidden, nobody reads the notice.
    const end = () => (document.hidden ? addEventListener("visibilitychange", wait, { once: true }) : ends[level]());
    const wait = () => setTimeout(end, readingTime);
    if (!action && ends[level]) wait();
}
