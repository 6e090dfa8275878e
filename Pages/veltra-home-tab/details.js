// The panel beside the list with the details, properties or history of an item. It shows the selected item unless it is
// pinned.

import { call, ticket } from "../common/bridge.js";
import { framed } from "../common/collection.js";
import { batched, iconButton, make, put } from "../common/dom.js";
import { glyphOf, icon } from "../common/icons.js";
import { notify } from "../common/notice.js";
import { abandon, cover, load } from "../common/state.js";
import { bytes, exactly, kindOf, ownerOf, words } from "../common/texts.js";
import { thumbnail, thumbnailOf } from "../common/thumbnails.js";
import { open, openFile, showItemMenu } from "./actions.js";
import { announce, app, listen, milestoneKind, run } from "./session.js";

const header = make("header", { className: "bar" });
const body = make("div", { className: "sections" });
const place = make("div", { className: "place" }, body);
const panel = make("aside", { className: "details", hidden: true, tabIndex: -1 }, header, place);

/** The number of versions in the panel. The complete history has its own window. */
const newestShown = 20;

let tab = "details";
let items = [];
let selection = [];
let isPinned = false;

const labelOf = (button) => button.ariaLabel ?? button.textContent;

/** Replaces the content. The focus stays on the same button if it still exists. */
function redraw(content) {
    const focused = body.contains(document.activeElement) && labelOf(document.activeElement);
    put(body, content);
    if (!focused) return;
    const present = [...body.querySelectorAll("button")].find((button) => labelOf(button) === focused);
    (present ?? panel).focus({ preventScroll: true });
}

const section = (title, ...content) => make("section", {}, make("h2", {}, title), ...content);

function overview(file) {
    const copy = (data) => call("CopyToClipboard", { data }).then(() => notify("Copied.", { level: "good" }));
    const row = ([name, value, canCopy]) =>
        value
            ? [make("dt", {}, name), make("dd", {}, String(value), canCopy && iconButton("copy", `Copy: ${name}`, () => copy(value)))]
            : [];
    const properties = [
        ["Part number", file.partNumber, true],
        ["Description", file.description],
        ["Location", file.location, true],
        ["Type", kindOf(file)],
        ["Size", bytes(file.size)],
        ["Latest save", file.version && `V${file.version}`],
        [milestoneKind(file.milestoneStatus), file.milestoneInfo?.name],
        ["Owner", file.ownerFullName],
        ["Modified", exactly(file.lastModifiedTime)],
        ["Modified by", file.lastModifiedBy],
        ["Reserved by", file.reservedBy],
        ["State", file.locked],
        ["In use by", file.inUseBy?.join(", ")],
    ];
    return [
        framed(glyphOf(file), thumbnailOf(file)),
        make("h1", {}, file.name),
        // If the application can't open the file, `openFile` lets the user save it to this computer.
        ...(file.isVeltraFile || file.isNonVeltraFileSupported ? [] : [make("button", { id: "download", onclick: () => openFile(file) }, "Download")]),
        section(app.texts.detailsViewStrings.propertiesSection.title, make("dl", {}, properties.flatMap(row))),
    ];
}

function related(title, files, menuType) {
    const where = { section: "relationships", menuType };
    const row = (file) => {
        const onMenu = (event) => {
            event.preventDefault();
            showItemMenu(where, [file], event.type === "click" ? event.currentTarget : event);
        };
        const name = make("span", { className: "clipped" }, file.name);
        const opener = { className: "plain bar grow", onclick: () => open(where, file), oncontextmenu: onMenu };
        return make(
            "li",
            { className: "bar" },
            make("button", opener, framed(glyphOf(file), thumbnailOf(file)), name),
            iconButton("more", `${words.moreActions}: ${file.name}`, onMenu, { "aria-haspopup": "menu" }),
        );
    };
    return section(`${title} (${files.length})`, make("ul", {}, files.map(row)));
}

function history(file, versions) {
    const row = ({ versionUrn, lineageUrn = file.id, number, description, milestone, createdBy, created, configuration }) => {
        const name = number + ownerOf({ configuration });
        const onclick = () => openFile({ ...file, id: lineageUrn }, versionUrn);
        return make(
            "li",
            { className: "bar" },
            framed(glyphOf(file), thumbnail(versionUrn)),
            make(
                "div",
                { className: "grow" },
                make("div", {}, make("b", {}, `V${name} `), description),
                milestone ? make("div", { className: "milestone" }, icon("flag", app.milestoneNames.MILESTONE), ` ${milestone}`) : null,
                make("div", { className: "caption" }, `${exactly(created)} · ${createdBy}`),
            ),
            file.isVeltraFile && make("button", { "aria-label": `Open version ${name}`, onclick }, "Open"),
        );
    };
    const showAll = () => run("HistoryCommand", { datasets: JSON.stringify([{ id: file.id, versionUrn: versions[0].versionUrn }]) });
    return [
        make("h1", {}, file.name),
        make("button", { className: "whole-history", onclick: showAll }, "Show Full History"),
        make("ol", {}, versions.slice(0, newestShown).map(row)),
    ];
}

/**
 * The tabs. Each shows the answer to its `ticket` with `draw`. While several items or none are selected, it shows the
 * text `several`, and for a single item that it can't show, the text `unfit`.
 */
function tabs() {
    const { detailsViewStrings: details, historyViewStrings: past, focusPanelStrings: properties } = app.texts;
    const titles = app.texts.detailsPageStrings;
    return {
        details: {
            title: details.title,
            several: properties.multiSelectMainMsgInDetailsPage ?? details.stateHandler.multiSelectMainMsg,
            unfit: properties.multiSelectMainMsg ?? details.stateHandler.unSupportedFileMainMsg,
            ticket: "get_item_details",
            draw: (_, { file, uses, usedIn, drawings, configurations }) => [
                ...overview(file),
                related(titles?.UsesSection ?? details.usesSection.title, uses, "fileInDetailsPageContextMenu"),
                related(titles?.UsedInSection ?? details.usedInSection.title, usedIn, "usedInContextMenu"),
                related(titles?.DrawingsSection ?? details.drawingsSection.title, drawings, "fileInDetailsPageContextMenu"),
                configurations.length > 0 && related("Configurations", configurations, "fileInDetailsPageContextMenu"),
            ],
        },
        properties: {
            title: properties.properties,
            several: properties.singleVeltraFileMsg,
            unfit: properties.nonV3DFilesMainMsg,
            ticket: "get_item_details",
            draw: (_, { file }) => overview(file),
        },
        history: {
            title: past.title,
            several: past.stateHandler.multiSelectMainMsg,
            unfit: past.stateHandler.invalidFileMsg,
            ticket: "get_item_history",
            draw: (file, { versions, formerVersions = [] }) => history(file, versions.concat(formerVersions)),
        },
    };
}

function drawHeader() {
    const focused = header.contains(document.activeElement) && document.activeElement.id;
    const { pin, unpin } = app.texts.focusPanelStrings;
    const tabButton = (id) =>
        make("button", { id, className: "plain", "aria-pressed": id === tab, onclick: () => inspect(id, items) }, tabs()[id].title);
    const togglePin = () => {
        isPinned = !isPinned;
        isPinned ? drawHeader() : inspect(tab, selection);
    };
    const [file] = items;
    const where = { section: file?.lastOpenedDate ? "recents" : "relationships", menuType: "detailsHeaderContextMenu" };
    const onMore = ({ currentTarget }) => showItemMenu(where, items, currentTarget);
    const hasMenu = app.panelMenus && items.length === 1 && file.type === "File";
    const offered = [app.isOn("data-home-detailspage") || tab === "details" ? "details" : "properties", app.isOptedIn && "history"];
    panel.ariaLabel = tabs()[tab].title;
    put(
        header,
        offered.filter(Boolean).map(tabButton),
        make("span", { className: "grow" }),
        hasMenu && iconButton("more", words.moreActions, onMore, { id: "more", "aria-haspopup": "menu" }),
        iconButton("pin", isPinned ? unpin : pin, togglePin, { id: "pin", "aria-pressed": isPinned }),
        iconButton("close", words.close, close),
    );
    if (focused) document.getElementById(focused)?.focus();
}

function fill(quiet) {
    if (panel.hidden) return;
    const { several, unfit, ticket: name, draw } = tabs()[tab];
    const [file] = items;
    if (!quiet) put(body);
    if (items.length !== 1 || file.type !== "File" || !file.versionUrn) {
        abandon(place);
        return cover(place, { icon: "info", text: items.length === 1 ? unfit : several });
    }
    const { stateHandler, errorActionBtnTitle: title } = app.texts.detailsViewStrings;
    const failure = (error) => ({ title: "", text: error.message || stateHandler.errorMsg, action: { title } });
    const show = (answer) => {
        // A pinned panel may show an item that the list no longer contains, so its data are updated from the answer.
        const newest = answer.file ?? { name: answer.name, versionUrn: answer.versions[0].versionUrn };
        items = [{ ...file, ...newest }];
        redraw(draw(items[0], answer));
    };
    load(place, () => ticket(name, { id: file.id }), show, { quiet, failure });
}

function inspect(wanted, wantedItems) {
    tab = wanted;
    items = wantedItems;
    panel.hidden = false;
    drawHeader();
    fill(false);
}

function close() {
    if (panel.contains(document.activeElement)) announce("focusList");
    panel.hidden = true;
    isPinned = false;
    abandon(place);
    put(body);
}

export function detailsPanel() {
    const refill = batched(() => fill(true));
    listen("inspect", (wanted, wantedItems) => {
        inspect(wanted, wantedItems);
        panel.focus();
    });
    listen("selection", (chosen) => {
        // The items may have newer versions now, although the selection is the same.
        items = items.map((item) => chosen.find(({ id }) => id === item.id) ?? item);
        const isSame = chosen.length === selection.length && chosen[0]?.id === selection[0]?.id;
        selection = chosen;
        if (!panel.hidden && !isPinned && !isSame) inspect(tab, chosen);
    });
    listen("touched", (...ids) => items.length === 1 && ids.includes(items[0].id) && refill());
    listen("hub", close);
    panel.addEventListener("keydown", ({ key }) => key === "Escape" && close());
    return panel;
}
