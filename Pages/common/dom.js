import { icon } from "./icons.js";

/**
 * Makes an element: `make("button", { className: "main", onclick }, "Save", icon)`. Texts never become markup.
 * Properties that are undefined, and children that are undefined, null or false, are left out.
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

/** Replaces what an element holds, by the rules of `make`. */
export function put(element, ...children) {
    element.replaceChildren(...children.flat().filter((child) => (child ?? false) !== false));
    return element;
}

/** A button that shows only an icon. */
export const iconButton = (name, label, onclick, properties = {}) =>
    make(
        "button",
        { type: "button", className: "plain square", title: label, "aria-label": label, onclick, ...properties },
        icon(name),
    );

/** Gives the keyboard back to an element, or to the one that has been drawn in its place. */
export function refocus(element) {
    const present = element?.isConnected ? element : element?.id && document.getElementById(element.id);
    if (present) present.focus({ preventScroll: true });
}

let lastId = 0;
/** An id that no other element has, for ARIA attributes. */
export const newId = () => `element-${++lastId}`;

/** Returns a function that runs `work` once, a moment after it was first called, however often that was. */
export function batched(work, milliseconds = 50) {
    let timer = 0;
    return () => {
        timer ||= setTimeout(() => {
            timer = 0;
            work();
        }, milliseconds);
    };
}

/** What may open, or go away, under the mouse and the keyboard. */
const layerOf = ({ target }) => target.closest?.(".collection, .menu, .notice, .state, dialog") ?? null;
/** In a list the keyboard is at its active item. */
const controlOf = ({ target }) =>
    target.closest?.("button, input") ?? document.getElementById(target.getAttribute?.("aria-activedescendant"));
/** What stands beside a control tells it from others of its name: many are only called "Remove". */
const nameOf = (control) => control && [control.ariaLabel, control.textContent, control.parentElement.textContent].join();
let pressed = { layer: null };
let entered = -Infinity;

/** However soon the next Enter comes, it is meant. */
export const endHaste = () => void (entered = -Infinity);

/**
 * The second click of a double click, or a second Enter in haste, reaches neither what the first one opened nor what lay
 * below it or took its place.
 */
function keepToOneLayer(event) {
    const isEnter = event.key === "Enter";
    const isSecond = isEnter ? event.repeat || performance.now() - entered < 500 : event.detail > 1;
    // A control that is drawn anew with each press stays the same for the user.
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
