import { icon } from "./icons.js";
// Protects the page against an unintended second click or Enter. Imported here, since every page that shows and
// hides things uses this file.
import "./second-click.js";

// No page takes files. If the browser did, a file manager would report success although nothing is uploaded.
document.addEventListener("dragover", (event) => {
    if (!event.dataTransfer.types.includes("Files")) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "none";
});

/**
 * Creates an element: `make("button", { className: "main", onclick }, "Save", icon)`. Texts are never read as markup.
 * Properties that are undefined are ignored, and so are children that are undefined, null or false.
 */
export function make(tag, properties = {}, ...children) {
    const element = document.createElement(tag);
    for (const [name, value] of Object.entries(properties)) {
        if (value === undefined) continue;
        if (name.includes("-") || name === "role") element.setAttribute(name, value);
        else element[name] = value;
    }
    return put(element, ...children);
}

/** Replaces the content of an element. The children are treated as in `make`. */
export function put(element, ...children) {
    element.replaceChildren(...children.flat().filter((child) => (child ?? false) !== false));
    return element;
}

/** Creates a button that shows only an icon. */
export const iconButton = (name, label, onclick, properties = {}) =>
    make(
        "button",
        { type: "button", className: "plain square", title: label, "aria-label": label, onclick, ...properties },
        icon(name),
    );

/** Focuses an element, or the one with the same id if the element was redrawn. */
export function refocus(element) {
    const present = element?.isConnected ? element : element?.id && document.getElementById(element.id);
    if (present) present.focus({ preventScroll: true });
}

let lastId = 0;
/** Returns a unique id for ARIA attributes. */
export const newId = () => `element-${++lastId}`;

/** Returns a function that runs `work` after a delay. Further calls before that have no effect. */
export function batched(work, milliseconds = 50) {
    let timer = 0;
    return () => {
        timer ||= setTimeout(() => {
            timer = 0;
            work();
        }, milliseconds);
    };
}

/**
 * Returns a function that loads a list again after a change. During an import, files arrive all the time, and the
 * application needs more time for a longer list. So there is a pause after each loading, which grows with `length()`.
 * After a quiet time, the first pauses are skipped, up to `saved` milliseconds, so that the user sees changes at once.
 */
export function reloader(load, length) {
    const [shortest, eachItem, saved] = [700, 2 / 3, 2000];
    let timer = 0;
    let rested = 0;
    return () => {
        timer ||= setTimeout(
            () => {
                timer = 0;
                rested = Math.max(rested, performance.now()) + Math.max(shortest, length() * eachItem);
                load();
            },
            Math.max(50, rested - saved - performance.now()),
        );
    };
}
