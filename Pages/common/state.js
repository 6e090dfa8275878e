// The message that is shown instead of a list which is empty, is still loading or can't be loaded.

import { make } from "./dom.js";
import { icon } from "./icons.js";
import { dismiss, notify } from "./notice.js";
import { words } from "./texts.js";

/**
 * The times in milliseconds after which the spinner appears, and after which the page says that the request is slow.
 */
export const patience = { spinner: 150, slow: 5000 };

/**
 * Creates the message. `action` is `{ title, run }`, or a list of these with the main action first. The icon "spinner"
 * rotates.
 */
export function emptyState({ icon: name, title, text, action = [] }) {
    const button = ({ title, run }, index) =>
        make("button", { className: index ? "" : "main", onclick: () => run() }, title);
    return make(
        "div",
        { className: "state", role: name === "error" ? "alert" : "status" },
        name === "spinner" ? make("span", { className: "spinner" }) : name && icon(name),
        title && make("h2", {}, title),
        text && make("p", { className: "quiet" }, text),
        make("div", { className: "bar" }, [action].flat().filter(Boolean).map(button)),
    );
}

const coverOf = (place) => place.querySelector(":scope > .state");

/** Shows a message over an element of the class "place". Without `state` the message is removed. */
export function cover(place, state) {
    coverOf(place)?.remove();
    if (state) place.append(emptyState(state));
}

const requests = new WeakMap();

/** Ignores the results of running requests for this place. */
export function abandon(place) {
    requests.delete(place);
    place.removeAttribute("aria-busy");
    dismiss(place);
}

/**
 * Fills a place: waits for `work()` and passes its result to `show`, which may return a message to show instead.
 * Meanwhile a spinner is shown. If the request is slow or fails, the user can try again. Only the newest request of a
 * place counts. With `quiet`, the present content stays visible during the request, and also if it fails.
 * `failure(error)` returns the parts of the error message that differ from the usual ones.
 */
export function load(place, work, show = () => {}, { quiet = false, failure } = {}) {
    // Content that is covered by a spinner or an error message can't stay visible.
    quiet &&= requests.get(place)?.isShown ?? false;
    const request = { isShown: quiet };
    const isCurrent = () => requests.get(place) === request;
    const after = (time, state) => setTimeout(() => isCurrent() && !quiet && cover(place, state), time);
    const again = { title: words.tryAgain, run: () => load(place, work, show, { quiet, failure }) };

    // When the user tries again during a slow request, the first answer to any attempt is shown. Otherwise a user who
    // tries again repeatedly would never see a result.
    async function attempt() {
        requests.set(place, request);
        const timers = [
            after(patience.spinner, { icon: "spinner", text: words.loading }),
            after(patience.slow, { icon: "spinner", text: words.slow, action: { title: words.tryAgain, run: attempt } }),
        ];
        dismiss(place);
        if (!quiet) cover(place);
        place.setAttribute("aria-busy", !quiet);
        try {
            const result = await work();
            if (!isCurrent()) return;
            cover(place, show(result));
            if (!isCurrent()) return;
            place.removeAttribute("aria-busy");
            requests.set(place, { isShown: true });
        } catch (error) {
            if (!isCurrent()) return;
            const state = { icon: "error", title: words.failed, text: error.message, ...failure?.(error) };
            if (quiet) notify(error.message, { level: "warning", action: again, key: place });
            else cover(place, { ...state, action: { ...again, ...state.action } });
        } finally {
            timers.forEach(clearTimeout);
            if (isCurrent()) place.removeAttribute("aria-busy");
        }
    }
    return attempt();
}
