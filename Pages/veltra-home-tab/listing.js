// The list of the content panel, with its sorting, filters and view.

import { call } from "../common/bridge.js";
import { Collection } from "../common/collection.js";
import { iconButton, make, put } from "../common/dom.js";
import { icon } from "../common/icons.js";
import { menuButton } from "../common/menu.js";
import { bytes, compareNames, when } from "../common/texts.js";
import { thumbnailOf } from "../common/thumbnails.js";
import { busy, open, performFromMenu, showItemMenu } from "./actions.js";
import { announce, app, milestoneKind, pivots, stateOf } from "./session.js";

/** Types of columns, with the same numbers as `Cell` in `UI/Commands/HomeTab/Schemas/Tables.cpp`. */
const cellType = { icon: 2, date: 3 };
const day = 24 * 60 * 60 * 1000;
const daysBack = { last_week: 7, last_month: 31, last_three_month: 92 };

/** The same width as in the style sheet. Cards and columns need more room. */
const narrow = matchMedia("(max-width: 600px)");
const viewOf = (viewType) => (narrow.matches ? "rows" : viewType === "list" ? "table" : "grid");

function milestoneIcon({ milestoneStatus: status, milestoneInfo: info }) {
    const kind = milestoneKind(status);
    return status ? icon("flag", info?.name ? `${kind}: ${info.name}` : kind) : null;
}

/** Returns an icon for items that the user can't save now. Samples have none, since they are all read-only. */
function lockIcon({ reservedBy, locked, isSample, permission }) {
    const isReadOnly = !isSample && ["VIEWER", "READER"].includes(permission);
    const why = locked ?? (reservedBy ? `Reserved by ${reservedBy}` : isReadOnly && "Read-only");
    return why ? icon("lock", why) : null;
}

/** Says what of a cached file can be opened without a connection. */
function offlineState({ keptOffline, onlyEarlierCached }) {
    if (onlyEarlierCached) return "An earlier version is available offline";
    return keptOffline ? "Available offline" : "On this computer";
}

function cellOf({ propertyId, dataType }) {
    if (dataType === cellType.icon) return milestoneIcon;
    if (dataType === cellType.date) return (item) => when(item[propertyId]);
    return propertyId === "size" ? ({ size }) => bytes(size) : (item) => item[propertyId];
}

/** The tests of the filters, by the ids of the filter schema. They return whether an item matches the chosen value. */
const filterTests = {
    date_modified: ({ lastModifiedDate: time }, value) =>
        value === "all" || time >= (value === "today" ? new Date().setHours(0, 0, 0, 0) : Date.now() - daysBack[value] * day),
    mimeType: ({ fileType }, value) => fileType === value,
    milestones: ({ milestoneStatus }, value) => milestoneStatus?.startsWith(value),
    state: ({ isArchived }, value) => Boolean(isArchived) === (value === "archived"),
};

export class Listing {
    /** The buttons for sorting, filters and the view. */
    controls = make("div", { className: "bar controls" });
    #source;
    #data = { items: [], columns: [] };
    #text = "";
    #uploads = [];
    /** What the user has chosen: the order of each list, by its title, and the values of each group of filters. */
    #orders = new Map();
    #filters = new Map();
    #caption = () => "";
    #onState;

    /**
     * `onState` is called after the user has filtered or sorted the list, with the message for an empty list or with
     * undefined.
     */
    constructor(onState) {
        this.#onState = onState;
        this.list = new Collection({
            label: "Projects, folders and files",
            picture: thumbnailOf,
            caption: (item) => this.#caption(item),
            badges: (item) => this.#badges(item),
            busy: (item) => busy.has(item.id) || item.isPlaceholder,
            onOpen: (item) => item.isPlaceholder || open(this.place, item),
            onMenu: (items, anchor) => items.some((item) => item.isPlaceholder) || showItemMenu(this.place, items, anchor),
            onSelect: (items) => announce("selection", items),
            onSort: (id) => this.#sortBy(id),
        });
        this.list.element.addEventListener("keydown", (event) => this.#onKey(event));
        narrow.onchange = () => {
            if (!this.#source) return;
            this.list.view = viewOf(app.viewTypes[pivots[this.#source.pivot].view]);
            this.#drawControls();
        };
    }

    /** Where the items are, for the actions on them. Narrowing the list by a text is no search. */
    get place() {
        return { section: this.#source.section, isSearchActive: Boolean(this.#source.isSearch) };
    }

    get #isFiltered() {
        return [...this.#filters.values()].some((values) => values.length);
    }

    get hasUsualOrder() {
        return !this.#orders.has(this.#source.title);
    }

    /** Empties the list for another source. */
    reset(source) {
        this.#source = source;
        this.#text = "";
        this.#uploads = [];
        this.#filters.clear();
        this.#data = { items: [], columns: [] };
        this.list.view = viewOf(app.viewTypes[pivots[source.pivot].view]);
        this.#arrange();
    }

    /** Returns the message for an empty list, or undefined. */
    show(data) {
        this.#data = { ...this.#data, ...data };
        // Until the list is loaded again, it doesn't have the files that have just been uploaded, so their rows stay.
        const former = data.items ? [] : this.#uploads;
        const uploads = [...former, ...(data.uploads ?? [])].map((upload) => [upload.filename, upload]);
        this.#uploads = [...new Map(uploads).values()];
        return this.#arrange();
    }

    /** Shows only items whose names contain this text. */
    narrow(text) {
        this.#text = text;
        this.#rearrange();
    }

    #rearrange() {
        this.list.element.scrollTop = 0;
        const state = this.#arrange();
        // Before the first answer, the spinner or the error message stays visible.
        if (this.#data.columns.length) this.#onState(state);
    }

    get #order() {
        return this.#orders.get(this.#source.title) ?? this.#data.order ?? {};
    }

    #arrange() {
        const { items, columns } = this.#data;
        const known = new Set(this.#uploads.length ? items.map(({ id }) => id) : []);
        const coming = this.#uploads
            .filter(({ fileUri }) => !known.has(fileUri))
            .map(({ name, filename }) => ({ id: `upload:${filename}`, type: "File", name, isPlaceholder: true }));
        const all = [...items, ...coming];
        const shown = all.filter(this.#fits()).sort(this.#comparison());
        const secondary = columns.find(({ gridData }) => gridData?.displayType === "SECONDARY") ?? columns.at(-1);
        this.#caption = secondary ? cellOf(secondary) : () => "";
        this.list.setColumns(columns.map((column) => this.#column(column)), this.#order);
        this.list.show(shown);
        this.#drawControls();
        if (shown.length || !columns.length) return;
        const isNarrowed = all.length && (this.#text || this.#isFiltered);
        return isNarrowed ? stateOf(app.texts.stateHandler.recentNoData, "search", () => this.#clear()) : this.#source.empty();
    }

    #clear() {
        this.#filters.clear();
        announce("clearSearch");
        this.narrow("");
    }

    #column(schema) {
        const { propertyId: id, title, tooltip, width, isSortable: sortable, dataType } = schema;
        const isIcon = dataType === cellType.icon;
        return {
            id,
            title,
            sortable,
            // The tooltip of the schema warns that milestones may be outdated. This only applies offline.
            tooltip: isIcon && app.online ? title : tooltip,
            icon: isIcon ? "flag" : undefined,
            width: id === "name" ? width * 1.75 : width,
            cell: cellOf(schema),
        };
    }

    #badges(item) {
        const spinner = (title) => make("span", { className: "spinner", role: "img", title, "aria-label": title });
        if (busy.has(item.id)) return spinner("Working");
        if (item.isPlaceholder) return spinner("Uploading");
        return [
            this.list.view !== "table" && milestoneIcon(item),
            lockIcon(item),
            item.inUseBy ? icon("person", `In use by ${item.inUseBy.join(", ")}`) : null,
            item.waitsForUpload
                ? icon("upload", item.waitsForUpload)
                : item.fileCached && icon("cached", offlineState(item)),
        ];
    }

    // ---- sorting and filters

    #comparison() {
        const { id, descending } = this.#order;
        const isFile = (item) => item.type === "File";
        const compare = (a, b) => (typeof (a ?? b) === "string" ? compareNames(a ?? "", b ?? "") : (a ?? 0) - (b ?? 0));
        return (a, b) => isFile(a) - isFile(b) || compare(a[id], b[id]) * (descending ? -1 : 1);
    }

    #sortBy(id) {
        const isDate = this.#data.columns.find(({ propertyId }) => propertyId === id).dataType === cellType.date;
        const descending = id === this.#order.id ? !this.#order.descending : isDate;
        this.#orders.set(this.#source.title, { id, descending });
        this.#rearrange();
    }

    #fits() {
        const text = this.#text.toLowerCase();
        const usual = ({ options }) => options.filter(({ selected }) => selected).map(({ filterValue }) => filterValue);
        const chosen = (group) => (this.#filters.get(group.groupId)?.length ? this.#filters.get(group.groupId) : usual(group));
        const filters = (this.#data.filters ?? []).map((group) => [group.groupId, chosen(group)]).filter(([, values]) => values.length);
        return (item) =>
            (!text || item.name.toLowerCase().includes(text)) &&
            filters.every(([group, values]) => values.some((value) => filterTests[group](item, value)));
    }

    #filterMenu() {
        const types = [...new Set(this.#data.items.map(({ fileType }) => fileType))].filter(Boolean).sort();
        const typeOptions = types.map((type) => ({ filterValue: type, displayValue: type }));
        const group = ({ groupId, displayValue, type, options, disabled, disabledTooltip }) => {
            const multiple = type === "checkBox";
            const chosen = this.#filters.get(groupId) ?? [];
            const toggled = (value) => (chosen.includes(value) ? chosen.filter((other) => other !== value) : [...chosen, value]);
            const entry = ({ filterValue: value, displayValue: title, selected }) => ({
                title,
                multiple,
                checked: chosen.length ? chosen.includes(value) : Boolean(selected),
                ...(disabled && !app.online && { disabled, tooltip: disabledTooltip }),
                run: () => {
                    this.#filters.set(groupId, multiple ? toggled(value) : selected ? [] : [value]);
                    this.#rearrange();
                },
            });
            const entries = (groupId === "mimeType" ? typeOptions : options).map(entry);
            return entries.length ? [displayValue, ...entries] : [];
        };
        return this.#data.filters.map(group);
    }

    #sortMenu() {
        const { id, descending } = this.#order;
        const entry = ({ propertyId, title }) => ({
            title: propertyId === id ? `${title} ${descending ? "↓" : "↑"}` : title,
            checked: propertyId === id,
            run: () => this.#sortBy(propertyId),
        });
        return [["Sort by", ...this.#data.columns.filter(({ isSortable }) => isSortable).map(entry)]];
    }

    #setView(viewType) {
        const pivot = pivots[this.#source.pivot].view;
        app.viewTypes[pivot] = viewType;
        if (pivot) call("viewTypeChange", { pivot, viewType });
        this.list.view = viewOf(viewType);
        this.#drawControls();
    }

    #drawControls() {
        const focused = this.controls.contains(document.activeElement) && document.activeElement.id;
        const named = (id, title) => ({ id, title, "aria-label": title, className: "plain square" });
        const filter = { ...named("filter", this.#isFiltered ? "Filter (on)" : "Filter"), "data-on": this.#isFiltered };
        const form = (type, title, view) =>
            iconButton(type, title, () => this.#setView(type), { id: type, "aria-pressed": this.list.view === view });
        put(
            this.controls,
            this.#data.filters && menuButton(filter, () => this.#filterMenu(), icon("filter")),
            menuButton(named("sort", "Sort"), () => this.#sortMenu(), icon("sort")),
            form("grid", "Grid", "grid"),
            form("list", "List", "table"),
        );
        if (focused) document.getElementById(focused)?.focus();
    }

    #onKey(event) {
        const items = this.list.selection.filter((item) => !item.isPlaceholder);
        if (event.key === "Delete") performFromMenu(this.place, ["delete", "removeFromRecent"], items);
        else if (event.key === "F2") performFromMenu(this.place, ["rename"], items);
        else if (event.key === "c" && event.ctrlKey)
            call("CopyToClipboard", { data: items.map(({ name }) => name).join("\n") });
        else return;
        event.preventDefault();
    }
}
