import { call } from "./bridge.js";
import { make, refocus } from "./dom.js";
import { icon } from "./icons.js";

let closeOpenMenu = () => {};
let openedAt = null;

/** Has to be called when what the menu is about is no longer where the menu was opened. */
export const closeMenu = () => closeOpenMenu();

/** The application hides its notices while they could cover a menu. */
const tellApplication = (isOpen) => call("menuShown", { isOpen }).catch(() => {});

function entryButton({ title, disabled, tooltip, checked, multiple, external }, choose) {
    const role = checked === undefined ? "menuitem" : multiple ? "menuitemcheckbox" : "menuitemradio";
    return make(
        "button",
        {
            className: "plain",
            role,
            tabIndex: -1,
            title: tooltip,
            // Not `disabled`, since the entry must be reachable with the keyboard. Its tooltip explains why it can't be
            // used.
            "aria-disabled": disabled ? true : undefined,
            "aria-checked": checked,
            onclick: () => disabled || choose(),
            onpointermove: ({ currentTarget }) => currentTarget.focus({ preventScroll: true }),
        },
        checked !== undefined && icon("check"),
        make("span", { className: "grow" }, title),
        external && icon("external"),
    );
}

/** Places the menu below an element or at the mouse pointer, and always inside the page. */
function place(menu, anchor) {
    const { clientX: x, clientY: y } = anchor;
    const box = anchor.getBoundingClientRect?.() ?? { left: x, right: x, top: y, bottom: y };
    const { offsetWidth: width, offsetHeight: height } = menu;
    const left = box.left + width < innerWidth ? box.left : box.right - width;
    const top = box.bottom + height < innerHeight ? box.bottom + 2 : box.top - height - 2;
    menu.style.left = `${Math.max(4, left)}px`;
    menu.style.top = `${Math.max(4, top)}px`;
}

function moveFocus(buttons, { key }) {
    const at = buttons.indexOf(document.activeElement);
    const index = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: -1 }[key];
    if (index !== undefined) return buttons.at(index % buttons.length)?.focus();
    const following = [...buttons.slice(at + 1), ...buttons];
    following.find(({ textContent }) => textContent[0]?.toLowerCase() === key.toLowerCase())?.focus();
}

/**
 * Opens a menu at a button or a mouse event. A second click on the button closes it. `groups` are lists of entries,
 * which are separated by lines. Empty groups are omitted. An entry is `{ title, run, disabled, tooltip, checked,
 * multiple, external }`, or a text, which is shown as a heading. With `multiple`, several entries of the group can be
 * checked. With `external`, an icon says that the entry opens the web browser.
 */
export function showMenu(anchor, groups) {
    const isOpen = openedAt === anchor;
    closeOpenMenu();
    if (isOpen) return;
    const opener = document.activeElement;
    const expandable = anchor.hasAttribute?.("aria-haspopup") ? anchor : null;
    const listeners = new AbortController();
    const close = () => {
        if (listeners.signal.aborted) return;
        listeners.abort();
        if (menu.contains(document.activeElement)) refocus(opener);
        menu.remove();
        openedAt = null;
        tellApplication(false);
        expandable?.setAttribute("aria-expanded", false);
    };
    const draw = (entry) =>
        typeof entry === "string"
            ? make("div", { className: "caption" }, entry)
            : entryButton(entry, () => {
                  close();
                  entry.run();
              });
    const group = (entries) =>
        make("div", { role: "group", "aria-label": entries.find((entry) => typeof entry === "string") }, entries.map(draw));
    const filled = groups.map((entries) => entries.filter(Boolean)).filter((entries) => entries.length);
    const menu = make("div", { className: "menu", role: "menu", tabIndex: -1 }, filled.map(group));
    const buttons = [...menu.querySelectorAll("button")];

    menu.oncontextmenu = (event) => event.preventDefault();
    menu.onkeydown = (event) => {
        event.stopPropagation();
        if (event.key === "Enter" || event.key === " ") return;
        event.preventDefault();
        event.key === "Escape" || event.key === "Tab" ? close() : moveFocus(buttons, event);
    };
    const { signal } = listeners;
    const closeFromOutside = ({ target, type }) => {
        // A press on the menu's own button is ignored here, since the click that follows closes the menu.
        const isOnButton = type === "pointerdown" && anchor.contains?.(target);
        if (!isOnButton && !menu.contains(target)) close();
    };
    for (const name of ["pointerdown", "wheel"]) document.addEventListener(name, closeFromOutside, { signal, capture: true });
    for (const name of ["blur", "resize"]) addEventListener(name, close, { signal });

    // While a modal dialog is open, only elements inside it can be clicked.
    (document.querySelector("dialog[open]") ?? document.body).append(menu);
    place(menu, anchor);
    expandable?.setAttribute("aria-expanded", true);
    (buttons.find((button) => !button.hasAttribute("aria-disabled")) ?? buttons[0] ?? menu).focus();
    closeOpenMenu = close;
    openedAt = anchor;
    tellApplication(true);
}

/** Creates a button that opens a menu. `groups()` is called each time the menu is opened. */
export function menuButton(properties, groups, ...children) {
    const onclick = ({ currentTarget }) => showMenu(currentTarget, groups());
    return make("button", { type: "button", "aria-haspopup": "menu", onclick, ...properties }, ...children);
}
