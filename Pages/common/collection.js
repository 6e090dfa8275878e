// A list of any length, shown as a table, a grid of cards or simple rows. Only the visible items have elements.

import { make, newId, put } from "./dom.js";
import { glyphOf, icon } from "./icons.js";
import { onNewDay, words } from "./texts.js";

/** Sizes in pixels. All lines have the same height, so that their positions are known without drawing them. */
const layouts = {
    table: { height: 40, head: 32 },
    rows: { height: 56, head: 0 },
    entries: { height: 72, head: 0 },
    grid: { height: 200, head: 0, leastWidth: 184 },
};
const spareLines = 3;

/**
 * Creates a frame with a picture, or with an icon while there is no picture or if it can't be loaded. `source` is an
 * address or a promise of one.
 */
export function framed(glyph, source) {
    const frame = make("span", { className: `picture ${glyph}` }, icon(glyph));
    const show = (src) => {
        if (src) put(frame, make("img", { src, alt: "", draggable: false, onerror: () => put(frame, icon(glyph)) }));
    };
    source instanceof Promise ? source.then(show) : show(source);
    return frame;
}

/**
 * Items have an `id` and a `name`. All options except the label are optional:
 * - `label`: the name of the list for screen readers;
 * - `view`: "table" (the default), "rows", "entries" or "grid";
 * - `columns`: the columns of the table, `{ id, title, tooltip, icon, width, sortable, cell(item) }`, the name first;
 * - `glyph(item)`: the name of the icon that is shown without a picture;
 * - `picture(item)`: the address of the picture, or a promise of it;
 * - `caption(item)`, `badges(item)`: texts or elements below and beside the name;
 * - `busy(item)`: whether an operation with the item is running, so that the item is drawn paler;
 * - `onOpen(item)`, `onMenu(items, anchor)`, `onSelect(items)`, `onSort(columnId)`, `onDragStart(item, event)`.
 */
export class Collection {
    #options;
    #items = [];
    #view = "table";
    #columns;
    #order = {};
    #selected = new Set();
    /** The index of the item with the keyboard focus, and the index where a selection with Shift begins. */
    #active = -1;
    #anchor = -1;
    /** Whether the active item has a visible ring. After a mouse click, it gets one only when a key is pressed. */
    #isRingShown = false;
    #across = 1;
    #drawn = new Map();
    #typed = { text: "", time: -Infinity };
    /** Where the mouse button was pressed last, and the item on which the first click of a double click was. */
    #pressed = {};
    #clicked;
    /** The key that was pressed last, while the list has kept the focus and nothing was clicked. */
    #lastKey = "";
    #id = newId();
    #head = make("div", { className: "head", role: "row", "aria-rowindex": 1 });
    #body = make("div", { className: "body" });

    constructor(options) {
        this.#options = { glyph: glyphOf, ...options };
        this.#columns = options.columns ?? [];
        this.element = make(
            "div",
            {
                className: "collection",
                // Tests use this to read the items that aren't drawn, and `onNewDay` below to redraw all lists.
                collection: this,
                tabIndex: 0,
                "aria-label": options.label,
                "aria-multiselectable": true,
                onscroll: () => this.#draw(),
                onkeydown: (event) => this.#onKey(event),
                onkeyup: () => (this.#isRingShown = true),
                onmousedown: (event) => this.#onPress(event),
                onclick: (event) => this.#onClick(event),
                ondblclick: (event) => this.#onDoubleClick(event),
                oncontextmenu: (event) => this.#onContextMenu(event),
                ondragstart: (event) => options.onDragStart?.(this.#items[this.#indexAt(event)], event),
                onfocus: () => this.#onFocus(),
                onblur: () => (this.#lastKey = ""),
            },
            this.#head,
            this.#body,
        );
        new ResizeObserver(() => this.#layOut()).observe(this.element);
        this.view = options.view ?? "table";
    }

    get view() {
        return this.#view;
    }
    set view(view) {
        this.#view = this.element.dataset.view = view in layouts ? view : "table";
        const isTable = this.#view === "table";
        this.element.setAttribute("role", isTable ? "grid" : "listbox");
        this.#body.setAttribute("role", isTable ? "rowgroup" : "none");
        this.#head.hidden = !isTable;
        this.#drawHead();
        this.redraw();
    }

    /** Replaces the table's columns. `order` is the column by which the items are sorted: `{ id, descending }`. */
    setColumns(columns, order = {}) {
        this.#columns = columns;
        this.#order = order;
        this.#drawHead();
        this.redraw();
    }

    get items() {
        return this.#items;
    }
    get selection() {
        return this.#selected.size ? this.#items.filter(({ id }) => this.#selected.has(id)) : [];
    }

    /**
     * Shows other items. Items that are still in the list stay selected, and the keyboard focus stays near its
     * position.
     */
    show(items) {
        const hadSelection = this.#selected.size > 0;
        const activeId = this.#items[this.#active]?.id;
        this.#items = items;
        this.#selected = new Set(this.selection.map(({ id }) => id));
        const found = activeId === undefined ? -1 : items.findIndex(({ id }) => id === activeId);
        // While the list has the focus, one of its items must be active.
        const first = document.activeElement === this.element ? 0 : -1;
        this.#active = this.#anchor = found >= 0 ? found : Math.min(Math.max(this.#active, first), items.length - 1);
        this.redraw();
        if (hadSelection) this.#options.onSelect?.(this.selection);
    }

    /** Selects one item and scrolls to it. Returns false if there is no such item. */
    select(id) {
        const index = this.#items.findIndex((item) => item.id === id);
        if (index >= 0) this.#choose(index, {});
        return index >= 0;
    }

    /** Makes sure that the first item for which `isWanted` returns true has an element, and scrolls if necessary. */
    scrollTo(isWanted) {
        const index = this.#items.findIndex(isWanted);
        if (index >= 0 && !this.#drawn.has(index)) this.#reveal(index);
    }

    focus() {
        this.element.focus();
    }

    /** Draws the visible items again after a change. */
    redraw() {
        this.#drawn.clear();
        this.#body.replaceChildren();
        this.#layOut();
    }

    // ---- drawing

    #layOut() {
        const { height, leastWidth } = layouts[this.#view];
        // At least two cards in a line, since a single one would be too wide.
        const across = leastWidth ? Math.max(2, Math.floor(this.#body.clientWidth / leastWidth)) : 1;
        if (across !== this.#across) {
            this.#across = across;
            return this.redraw();
        }
        this.#body.style.height = `${Math.ceil(this.#items.length / across) * height}px`;
        if (this.#view === "table") this.element.setAttribute("aria-rowcount", this.#items.length + 1);
        else this.element.removeAttribute("aria-rowcount");
        this.#draw();
    }

    #drawHead() {
        const hadFocus = this.#head.contains(document.activeElement) && document.activeElement.dataset.column;
        const width = ({ width = 160, icon }) => (icon ? `${width}px` : `minmax(0, ${width}fr)`);
        this.element.style.setProperty("--columns", `${this.#columns.map(width).join(" ")} 32px`);
        put(this.#head, this.#columns.map((column) => this.#heading(column)));
        if (hadFocus) this.#head.querySelector(`[data-column="${CSS.escape(hadFocus)}"]`)?.focus();
    }

    #heading({ id, title, tooltip, icon: name, sortable }) {
        const isSorted = id === this.#order.id;
        const order = isSorted ? (this.#order.descending ? "descending" : "ascending") : undefined;
        const text = name ? icon(name, tooltip ?? title) : make("span", {}, title);
        const sorter = () =>
            make(
                "button",
                { className: "plain", "data-column": id, onclick: () => this.#options.onSort(id) },
                text,
                isSorted && icon(this.#order.descending ? "down" : "up"),
            );
        return make("div", { role: "columnheader", title: tooltip, "aria-sort": order }, sortable ? sorter() : text);
    }

    #draw() {
        const { height } = layouts[this.#view];
        const { scrollTop, clientHeight } = this.element;
        const first = Math.max(0, Math.floor(scrollTop / height) - spareLines) * this.#across;
        const lines = Math.ceil((scrollTop + clientHeight) / height) + spareLines;
        const end = Math.min(this.#items.length, lines * this.#across);
        // The active item is kept, since screen readers refer to it.
        for (const [index, node] of this.#drawn) {
            if ((index >= first && index < end) || index === this.#active) continue;
            node.remove();
            this.#drawn.delete(index);
        }
        for (let index = first; index < end; ++index) this.#add(index);
        if (this.#active >= 0) this.#add(this.#active);
        this.#mark();
    }

    /**
     * Adds the element of an item. The elements have the order of the items, since screen readers read them in this
     * order.
     */
    #add(index) {
        if (this.#drawn.has(index)) return;
        const node = this.#node(this.#items[index], index);
        const next = Math.min(...[...this.#drawn.keys()].filter((other) => other > index));
        this.#body.insertBefore(node, this.#drawn.get(next) ?? null);
        this.#drawn.set(index, node);
    }

    #node(item, index) {
        const { glyph, picture, caption, badges, busy, onMenu, onDragStart } = this.#options;
        const frame = framed(glyph(item), picture?.(item));
        const name = make("span", { className: "name", title: item.name }, item.name);
        const marks = make("span", { className: "badges" }, badges?.(item));
        // Only for the mouse. With the keyboard, the menu key and Shift+F10 open the menu.
        const more =
            onMenu && make("span", { className: "more", title: words.moreActions, "aria-hidden": true }, icon("more"));
        const cell = (column, place) =>
            make("div", { role: "gridcell" }, place ? make("span", {}, column.cell(item)) : [frame, name, marks]);
        const node =
            this.#view === "table"
                ? make("div", { role: "row", "aria-rowindex": index + 2 }, this.#columns.map(cell), more)
                : make(
                      "div",
                      { role: "option", "aria-posinset": index + 1, "aria-setsize": this.#items.length },
                      frame,
                      name,
                      make("span", { className: "caption" }, caption?.(item)),
                      marks,
                      more,
                  );
        Object.assign(node, { className: "item", id: `${this.#id}-${index}`, draggable: Boolean(onDragStart) });
        node.dataset.index = index;
        if (busy?.(item)) node.setAttribute("aria-busy", true);
        node.style.top = `${Math.floor(index / this.#across) * layouts[this.#view].height}px`;
        node.style.left = `${((index % this.#across) * 100) / this.#across}%`;
        node.style.setProperty("--share", `${100 / this.#across}%`);
        return node;
    }

    #mark() {
        for (const [index, node] of this.#drawn) {
            node.setAttribute("aria-selected", this.#selected.has(this.#items[index].id));
            node.classList.toggle("active", index === this.#active);
        }
        if (this.#active >= 0) this.element.setAttribute("aria-activedescendant", `${this.#id}-${this.#active}`);
        else this.element.removeAttribute("aria-activedescendant");
    }

    // ---- selecting

    #activate(index) {
        this.#active = index;
        this.#draw();
    }

    #reveal(index) {
        const { height, head } = layouts[this.#view];
        const top = Math.floor(index / this.#across) * height;
        const least = top + height + head - this.element.clientHeight;
        this.element.scrollTop = Math.min(top, Math.max(this.element.scrollTop, least));
        this.#activate(index);
    }

    #setSelection(items) {
        this.#selected = new Set(items.map(({ id }) => id));
        this.#mark();
        this.#options.onSelect?.(this.selection);
    }

    /** With Shift a range is selected; with Ctrl one item is added or removed. */
    #choose(index, { shiftKey, ctrlKey }) {
        const item = this.#items[index];
        if (!shiftKey || this.#anchor < 0) this.#anchor = index;
        this.#reveal(index);
        if (shiftKey)
            this.#setSelection(this.#items.slice(Math.min(index, this.#anchor), Math.max(index, this.#anchor) + 1));
        else if (!ctrlKey) this.#setSelection([item]);
        else if (this.#selected.has(item.id)) this.#setSelection(this.selection.filter((other) => other !== item));
        else this.#setSelection([...this.selection, item]);
    }

    #openMenu(index, anchor) {
        if (index < 0 || !this.#options.onMenu) return;
        if (!this.#selected.has(this.#items[index].id)) this.#choose(index, {});
        this.#reveal(index);
        this.#options.onMenu(this.selection, anchor ?? this.#drawn.get(index).querySelector(".more"));
    }

    // ---- mouse and keyboard

    #indexAt({ target }) {
        return Number(target.closest?.(".item")?.dataset.index ?? -1);
    }

    #onFocus() {
        this.#isRingShown = this.element.matches(":focus-visible");
        if (this.#active < 0 && this.#items.length) this.#activate(0);
    }

    #onPress(event) {
        this.#isRingShown = false;
        if (event.button) return;
        const index = this.#indexAt(event);
        this.#pressed = { target: event.target, index };
        if (event.detail < 2) this.#clicked = this.#items[index]?.id;
        addEventListener("mouseup", this.#onRelease, { once: true });
    }

    /** If an element was redrawn while the button was down, the browser sends no click event, so it is sent here. */
    #onRelease = (event) => {
        const { target, index } = this.#pressed;
        if (target.isConnected || index < 0 || !this.element.contains(event.target) || this.#indexAt(event) !== index) return;
        for (const type of event.detail === 2 ? ["click", "dblclick"] : ["click"])
            event.target.dispatchEvent(new MouseEvent(type, event));
    };

    #onClick(event) {
        this.#lastKey = "";
        const index = this.#indexAt(event);
        if (event.target.closest(".more")) this.#openMenu(index);
        else if (index >= 0) this.#choose(index, event);
        else if (event.target === this.element || event.target === this.#body) this.#setSelection([]);
    }

    #onDoubleClick(event) {
        // A change of the list between the two clicks may have moved another item to this position. A double click
        // from a script has the detail 0, and no press has set `#clicked` for it.
        const item = event.detail ? this.#items.find(({ id }) => id === this.#clicked) : this.#items[this.#indexAt(event)];
        if (item && !event.target.closest(".more")) this.#options.onOpen?.(item);
    }

    #onContextMenu(event) {
        event.preventDefault();
        this.#openMenu(this.#indexAt(event), event);
    }

    #onKey(event) {
        if (event.target !== this.element || event.altKey || !this.#items.length) return;
        const { key, ctrlKey, shiftKey } = event;
        const isAnswer = key === "Enter" && this.#lastKey === "Delete";
        this.#lastKey = key;
        // The user confirms a question that didn't appear, since the items can't be deleted.
        if (isAnswer) return void event.stopPropagation();
        const at = Math.max(0, this.#active);
        const target = this.#targetOf(event);
        if (target !== undefined) ctrlKey ? this.#reveal(target) : this.#choose(target, event);
        else if (key === "Enter") this.#options.onOpen?.(this.#items[at]);
        else if (key === " " && !this.#isTyping(event.timeStamp)) this.#choose(at, event);
        else if (key === "a" && ctrlKey) this.#setSelection(this.#items);
        else if (key === "ContextMenu" || (key === "F10" && shiftKey)) this.#openMenu(at);
        else if (key === "Escape" && this.#selected.size > 1) this.#setSelection([]);
        else if (key.length === 1 && !ctrlKey) this.#findByName(key, event.timeStamp);
        else {
            // The page handles these keys for the selected items. If there are none, it is the active item, as for the menu.
            const isForItems = key === "F2" || key === "Delete";
            if (isForItems && this.#isRingShown && !event.repeat && !this.#selected.size) this.#choose(at, {});
            return;
        }
        event.preventDefault();
        event.stopPropagation();
    }

    /** Returns the index to which a key moves; undefined for other keys. */
    #targetOf({ key }) {
        const line = this.#across;
        const page = Math.max(1, Math.floor(this.element.clientHeight / layouts[this.#view].height) - 1) * line;
        const steps = { ArrowDown: line, ArrowUp: -line, PageDown: page, PageUp: -page, Home: -Infinity, End: Infinity };
        if (this.#view === "grid") Object.assign(steps, { ArrowRight: 1, ArrowLeft: -1 });
        if (key in steps) return Math.max(0, Math.min(this.#active + steps[key], this.#items.length - 1));
    }

    #isTyping(time) {
        return time - this.#typed.time < 800;
    }

    #findByName(letter, time) {
        const text = (this.#isTyping(time) ? this.#typed.text : "") + letter.toLowerCase();
        this.#typed = { text, time };
        const index = this.#items.findIndex(({ name }) => name.toLowerCase().startsWith(text));
        if (index >= 0) this.#choose(index, {});
    }
}

onNewDay(() => document.querySelectorAll(".collection").forEach(({ collection }) => collection.redraw()));
