// What stands in the place of a list that is empty, still loading or out of reach.

import { make } from "./dom.js";
import { icon } from "./icons.js";
import { dismiss, notify } from "./notice.js";
import { words } from "./texts.js";

/** Milliseconds until the spinner shows, and until waiting is called slow. */
export const patience = { spinner: 150, slow: 5000 };

/** `action` is `{ title, run }`, or a list of them with the main one first. The icon "spinner" turns. */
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

/** Covers an element of the class "place" with a state; without one, uncovers it. */
export function cover(place, state) {
    coverOf(place)?.remove();
    if (state) place.append(emptyState(state));
}

const requests = new WeakMap();

/** Whatever `load` still waits for at this place is dropped when it comes. */
export function abandon(place) {
    requests.delete(place);
    place.removeAttribute("aria-busy");
    dismiss(place);
}

/**
 * Fills a place: waits for `work()` and hands its result to `show`, which may return a state to cover the place
 * with. Meanwhile a spinner shows; a slow or failed request says so and offers to try again. Only the newest request
 * of a place counts. With `quiet`, what is shown stays during the request, and after its failure.
 * `failure(error)` words the state after a failure. Only this function passes `request`: what the user asks for again
 * during a slow request counts as the same one.
 */
export async function load(place, work, show = () => {}, { quiet = false, failure, request } = {}) {
    // A refresh that overtakes the first request has nothing on screen to keep.
    quiet &&= requests.get(place)?.isShown ?? false;
    request ??= { isShown: quiet };
    requests.set(place, request);
    const isCurrent = () => requests.get(place) === request;
    const repeat = (as) => ({ title: words.tryAgain, run: () => load(place, work, show, { quiet, failure, request: as }) });
    const again = repeat();
    const after = (time, state) => setTimeout(() => isCurrent() && !quiet && cover(place, state), time);
    const timers = [
        after(patience.spinner, { icon: "spinner", text: words.loading }),
        // The first answer counts. Otherwise, whoever keeps trying again would never see one.
        after(patience.slow, { icon: "spinner", text: words.slow, action: repeat(request) }),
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
