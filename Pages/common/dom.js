/** Makes an element: `make("button", { className: "main", onclick }, "Save", icon)`. Texts never become markup. */
export function make(tag, properties = {}, ...children) {
    const element = document.createElement(tag);
    for (const [name, value] of Object.entries(properties)) {
        if (name.includes("-") || name === "role") element.setAttribute(name, value);
        else element[name] = value;
    }
    element.append(...children.filter((child) => child !== null && child !== undefined));
    return element;
}

const language = new URLSearchParams(location.search).get("locale") ?? undefined;
const clock = new Intl.DateTimeFormat(language, { hour: "numeric", minute: "2-digit" });
const day = new Intl.DateTimeFormat(language, { day: "numeric", month: "short" });
const date = new Intl.DateTimeFormat(language, { dateStyle: "medium" });

/** "14:05" today, "3 Mar" this year, else the whole date. */
export function when(milliseconds) {
    if (!milliseconds) return "";
    const then = new Date(milliseconds);
    const now = new Date();
    if (then.toDateString() === now.toDateString()) return clock.format(then);
    return (then.getFullYear() === now.getFullYear() ? day : date).format(then);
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
