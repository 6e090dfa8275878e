import { icon } from "./icons.js";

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
export function following(load, length) {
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

/**
 * Returns the part of the page that contains the event's target and that may appear or disappear, such as a menu or a
 * dialog.
 */
const layerOf = ({ target }) => target.closest?.(".collection, .menu, .notice, .state, dialog") ?? null;
/** Returns the control that an event concerns. For a key in a list, this is the active item. */
const controlOf = ({ target }) =>
    target.closest?.("button, input") ?? document.getElementById(target.getAttribute?.("aria-activedescendant"));
/**
 * Returns a name that identifies a control. It includes the text beside the control, since many buttons have the same
 * name, such as "Remove".
 */
const nameOf = (control) => control && [control.ariaLabel, control.textContent, control.parentElement.textContent].join();
let pressed = { layer: null };
let entered = -Infinity;

/** Makes the next press of Enter count, even if it follows quickly, as in a test script. */
export const endHaste = () => void (entered = -Infinity);

/**
 * Ignores the second click of a double click, or a second quick press of Enter, if the first one has opened, closed or
 * replaced something at this place. Otherwise it would activate a control that the user hasn't meant.
 */
function keepToOneLayer(event) {
    const isEnter = event.key === "Enter";
    const isSecond = isEnter ? event.repeat || performance.now() - entered < 500 : event.detail > 1;
    // Some controls are redrawn after each press. By their name they are recognised as the same control.
    const control = controlOf(event);
    const isReplaced = pressed.control?.isConnected === false && pressed.name !== nameOf(control);
    if (isSecond && (isReplaced || layerOf(event) !== pressed.layer)) {
        event.preventDefault();
        event.stopPropagation();
        return;
    }
    if (isEnter || (event.type === "mousedown" && !isSecond)) pressed = { layer: layerOf(event), control, name: nameOf(control) };
    if (event.type === "keydown") entered = isEnter ? performance.now() : -Infinity;
}
for (const name of ["mousedown", "click", "dblclick", "keydown"]) addEventListener(name, keepToOneLayer, { capture: true });
