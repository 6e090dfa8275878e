import { icon } from "./icons.js";

export { when } from "./texts.js";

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

/** Lets the arrow keys move through the rows of a list, of which one takes part in the tab order. */
export function walkable(list) {
    const rows = () => [...list.querySelectorAll("[data-row]")];
    const enter = (row) => {
        for (const each of rows()) each.tabIndex = each === row ? 0 : -1;
    };
    list.addEventListener("focusin", (event) => {
        const row = event.target.closest("[data-row]");
        if (row) enter(row);
    });
    list.addEventListener("keydown", (event) => {
        const all = rows();
        const at = all.indexOf(event.target.closest("[data-row]"));
        const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: all.length - 1 }[event.key];
        if (next === undefined || !all[next]) return;
        event.preventDefault();
        all[next].focus();
    });
    return { refresh: () => enter(rows()[0]) };
}

/** A button that opens a menu: `menu("Actions for Bolt", { Rename: () => … })`. */
export function menu(label, actions) {
    const button = make("button", { className: "plain", title: label, "aria-label": label, "aria-haspopup": "menu" }, "⋯");
    const choose = (work) => () => {
        close();
        work();
    };
    const entries = Object.entries(actions).map(([name, work]) =>
        make("button", { className: "plain", role: "menuitem", tabIndex: -1, onclick: choose(work) }, name),
    );
    const list = make("div", { className: "menu", role: "menu", hidden: true }, ...entries);
    const close = () => {
        list.hidden = true;
        button.focus();
    };
    button.onclick = () => {
        list.hidden = !list.hidden;
        if (list.hidden) return;
        const place = button.getBoundingClientRect();
        const isRoomBelow = place.bottom + list.offsetHeight <= innerHeight;
        list.style.right = `${document.body.clientWidth - place.right}px`;
        list.style.top = `${isRoomBelow ? place.bottom : place.top - list.offsetHeight}px`;
        entries[0].focus();
    };
    list.addEventListener("keydown", (event) => {
        const step = { ArrowDown: 1, ArrowUp: entries.length - 1 }[event.key];
        event.stopPropagation();
        if (event.key === "Escape") return close();
        if (!step) return;
        event.preventDefault();
        entries[(entries.indexOf(document.activeElement) + step) % entries.length].focus();
    });
    const whole = make("span", { className: "actions" }, button, list);
    whole.addEventListener("focusout", ({ relatedTarget }) => {
        if (!whole.contains(relatedTarget)) list.hidden = true;
    });
    return whole;
}
