import { iconButton, make } from "./dom.js";
import { icon } from "./icons.js";
import { words } from "./texts.js";

const icons = { info: "info", good: "check", warning: "warning", error: "error" };
const most = 4;
const shown = new Map();
// Screen readers only speak what enters a live region that was there before.
const notices = document.body.appendChild(make("div", { className: "notices", "aria-live": "polite" }));

/** Takes the notice with this key away, if it is shown. */
export function dismiss(key) {
    shown.get(key)?.remove();
    shown.delete(key);
}

/**
 * Shows a notice at the foot of the page. `level` is "info", "good", "warning", "error", or "busy" for work that
 * goes on. Good news leave by themselves; trouble and notices with an `action`, `{ title, run }`, stay until they
 * are closed. A notice replaces the one with the same `key`.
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
    if (shown.size > most) dismiss(shown.keys().next().value);
    if (!action && (level === "info" || level === "good")) setTimeout(close, 6000);
}
