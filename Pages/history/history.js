// The history of a design, in a dialog or in a panel. In Brightwater hubs the page has a second form, which identifies
// entries by their time and has more options.
import { call, on, ticket } from "../common/bridge.js";
import { Collection } from "../common/collection.js";
import { field, showDialog } from "../common/dialog.js";
import { batched, iconButton, make, put } from "../common/dom.js";
import { icon } from "../common/icons.js";
import { log } from "../common/log.js";
import { closeMenu, showMenu } from "../common/menu.js";
import { abandon, cover, load } from "../common/state.js";
import { exactly, format, when, words, writeTimesAs } from "../common/texts.js";
import { forgetThumbnail, thumbnail } from "../common/thumbnails.js";
import { commitOf, rowsOf, sampleHistory, timestampOf } from "./rows.js";

const isSecondForm = location.pathname.includes("/history-v2/");
const isUnitTest = new URLSearchParams(location.search).get("mode") === "unitTest";
const nothing = { name: "", versions: [] };

const firstConfig = call("getCDEConfig");
const texts = await call("getLocalizeStrings");
let input = {};
let config = {};
let design = nothing;
let onlyMilestones = false;
let usedId;
const ungrouped = new Set();

const isOn = (key) => config[key] === "true";
const isInPanel = () => "appType" in input;
const mayEdit = () => (isSecondForm ? input.userPermissionType === "Edit" : isOn("enable-milestone"));
const isChoice = () => input.appType === "ChooseCommit";
/** Whether the last save isn't in the list, since it waits for its upload. */
const isWaiting = () => input.inUseRowKey === "none";

/**
 * Whether the history was opened for this version, for example from the open design. In the second form the application
 * passes the time of that version, or nothing for the newest one.
 */
function isInUse(version) {
    if (!isSecondForm) return input.inUseRowKey.replace(/:milestone$/, "") === version.versionUrn;
    return input.inUseRowKey ? input.inUseRowKey === timestampOf(version) : version.versionUrn === design.versions[0].versionUrn;
}

// ---- what the user can do

const canOpen = (row) =>
    !isInPanel() || (input.appType === "History" ? !isInUse(row) : isChoice() && !isSecondForm);
const canUse = (row) => isChoice() && !input.isParentDocumentReadOnly && !isInUse(row);

async function open(row, userActionKey) {
    const commit = { ...commitOf(row), extUrn: lineageOf(row), userActionKey };
    await call("openHistoryCommitStart");
    call("openHistoryCommit", commit);
}

const use = (row, userActionKey) => call("choose_commit", { ...commitOf(row), userActionKey });

/** A version from before the design was converted belongs to one of its configurations. */
const lineageOf = (row) => row.lineageUrn ?? input.sourceAssetUrn;

/** The action of the main button and of a double click. */
const mainAction = () => (isChoice() ? { title: texts.use, can: canUse, take: use } : { title: texts.open, can: canOpen, take: open });

async function run(id, row, more) {
    const about = { extUrn: lineageOf(row), fileUri: row.versionUrn, name: design.name, fileType: input.fileType ?? "" };
    call("sendAnalyticsReport", { commandName: id, type: "History", attributes: isInPanel() ? { cdeSelectedItemUrn: row.versionUrn } : {} });
    const isDone = await call("run", { id, arguments: { ...about, ...more } });
    if (isDone) fill(true);
    return isDone;
}

/**
 * Returns the reason why a version can't become a milestone; empty when it can. The reasons that concern the open
 * design only apply to the newest version.
 */
function whyNoMilestone(row) {
    if (row.milestone) return texts.isMilestone;
    if (design.whyNoMilestone) return design.whyNoMilestone;
    return isSecondForm && row.isTip ? input.whyNoVersion : "";
}

const createMilestone = (row) => run(isSecondForm && row.isTip ? "CreateVersionCommand" : "DashboardCreateMilestoneCommand", row);

/** If the command fails, it shows the error itself. The dialog stays open with the user's input. */
async function updateMilestone(row, changes) {
    if (!(await run("DashboardUpdateMilestoneCommand", row, changes))) throw new Error();
}

function renameMilestone(row) {
    const name = make("input", { value: row.milestone, required: true, maxLength: 1000 });
    const description = make("textarea", { value: row.milestoneDescription, rows: 3 });
    showDialog({
        title: texts.renameMilestone,
        content: [field(texts.name, name), field(texts.description, description)],
        confirm: texts.save,
        work: () => {
            // What the user hasn't changed isn't sent, since a colleague may have changed it meanwhile.
            const changes = {};
            if (name.value !== row.milestone) changes.milestoneName = name.value;
            if (description.value !== row.milestoneDescription) changes.milestoneDesc = description.value;
            return updateMilestone(row, changes);
        },
    });
    name.select();
}

/**
 * Changes the description that the row shows, which is that of the version or of its milestone. As in the dialog of a
 * save, the text can have any length, Enter saves it, and Shift+Enter starts a new line.
 */
function describe(row) {
    const onkeydown = (event) => {
        if (event.key !== "Enter" || event.shiftKey || event.isComposing) return;
        event.preventDefault();
        event.target.form.requestSubmit();
    };
    const input = make("textarea", { value: row.shown, rows: 3, required: true, onkeydown });
    const work = async () => {
        const description = input.value.trim();
        if (row.describesMilestone) return updateMilestone(row, { milestoneDesc: description });
        await ticket("describe_version", { id: row.versionUrn, description });
        fill(true);
    };
    showDialog({ title: texts.describe, content: field(texts.description, input), confirm: texts.save, work });
    input.select();
}

function ungroup({ id }) {
    ungrouped.add(id);
    draw();
}

function showRowMenu([row], anchor) {
    const entry = (title, work, more) => ({ title, run: () => work(row, "HistoryContextMenu"), ...more });
    const why = whyNoMilestone(row);
    const edits = [
        row.milestone ? entry(texts.renameMilestone, renameMilestone) : isOn("enable-milestone") && entry(texts.createMilestone, createMilestone, { disabled: Boolean(why), tooltip: why }),
        entry(texts.describe, describe),
    ];
    showMenu(anchor, [
        [
            isChoice() && entry(texts.use, use, { disabled: !canUse(row) }),
            !(isChoice() && isSecondForm) && entry(texts.open, open, { disabled: !canOpen(row) }),
            row.grouped > 0 && entry(texts.ungroup, ungroup),
        ],
        mayEdit() ? edits : [],
    ]);
}

function goToDate({ target }) {
    const end = new Date(`${target.value}T23:59:59.999`).getTime();
    const row = list.items.find(({ created }) => created <= end) ?? list.items.at(-1);
    if (row && target.value) list.select(row.id);
}

// ---- display

const badge = (text) => make("span", { className: "badge" }, text);

const list = new Collection({
    label: texts.title,
    view: "entries",
    glyph: () => "design",
    picture: ({ versionUrn }) => thumbnail(versionUrn),
    caption: ({ shown, created, createdBy, grouped }) => [
        make("div", { className: "clipped description", title: shown }, shown),
        make(
            "div",
            { className: "clipped", title: exactly(created) },
            `${when(created)} · ${createdBy}`,
            grouped > 0 && ` · ${format(texts.grouped, grouped)}`,
        ),
    ],
    badges: (row) => [
        row.isFlagged && icon(row.category === "revision" ? "check" : "flag", row.category === "revision" ? texts.revision : texts.milestone),
        isInPanel() && isInUse(row) ? badge(texts.inUse) : row.isTip && badge(texts.latest),
    ],
    onOpen: (row) => mainAction().can(row) && mainAction().take(row, "HistoryRowActivated"),
    onMenu: showRowMenu,
    onSelect([row]) {
        drawFooter();
        if (!isInPanel()) return;
        // The button of the panel is outside this page. It must not use a row that is no longer shown.
        const commit = row ? { ...commitOf(row), extraInfo: { id: row.versionUrn, version: row.number } } : { fileUrn: "" };
        call("setSelectedCommit", commit);
    },
});
const header = make("header");
const place = make("div", { className: "place" }, list.element);
const taking = make("button", { className: "main" });
const footer = make("footer", { className: "bar" }, taking);
const outline = make("section", { hidden: true });
document.body.prepend(header, place, footer, outline);

function drawHeader() {
    const focused = header.contains(document.activeElement) && document.activeElement.id;
    const tip = design.versions.length > 0 && { ...design.versions[0], isTip: true };
    const why = tip && whyNoMilestone(tip);
    const news = tip && ((input.isDocumentDirty && texts.unsaved) || (isWaiting() && texts.saveWaits));
    const filter = () => {
        onlyMilestones = !onlyMilestones;
        cover(place, draw());
    };
    const create = { id: "create", disabled: Boolean(why), title: why, onclick: () => createMilestone(tip) };
    put(
        header,
        make(
            "div",
            { className: "bar" },
            make("h1", { className: "grow clipped" }, design.name || input.documentName),
            tip && iconButton("flag", texts.onlyMilestones, filter, { id: "filter", "aria-pressed": onlyMilestones }),
            isSecondForm && !isOn("data-enable-history-eventing") && iconButton("refresh", texts.refresh, () => fill(true), { id: "refresh" }),
            tip && isOn("enable-milestone") && make("button", create, texts.createMilestone),
        ),
        tip && isOn("data-enable-datepicker-history-panel") && make("input", { id: "date", type: "date", "aria-label": texts.goToDate, onchange: goToDate }),
        news && make("div", { className: "caption" }, news),
    );
    if (focused) document.getElementById(focused)?.focus();
}

/**
 * A panel has its own button, except when the page has the date picker. So in a panel, the footer with its button is
 * only shown together with the date picker. The application can also switch the footer off.
 */
function drawFooter() {
    const [row] = list.selection;
    const { title, can, take } = mainAction();
    footer.hidden = input.enableFooter === false || !design.versions.length || (isInPanel() && !isOn("data-enable-datepicker-history-panel"));
    // The same button is used again, so that it keeps the keyboard focus.
    Object.assign(taking, { disabled: !row || !can(row), onclick: () => take(row, "HistoryDialogButtonClick") });
    put(taking, title);
}

/**
 * Writes the newest rows as plain elements for tests, grouped by day. The list itself only has elements for visible
 * rows.
 */
function drawOutline() {
    const day = new Intl.DateTimeFormat("en-US", { dateStyle: "medium" });
    const [latest, ...earlier] = list.items.slice(0, 100);
    const entries = latest ? [design.name, latest.name, latest.shown, latest.createdBy] : [];
    let date = latest && day.format(latest.created);
    if (latest) entries.push(date);
    for (const { name, shown, created, createdBy } of earlier) {
        if (date !== day.format(created)) entries.push((date = day.format(created)));
        entries.push(shown, name, createdBy);
    }
    put(outline, entries.map((text) => make("div", { className: "outline" }, text || "-")));
}

/** Draws the whole page. Returns the message for an empty list. */
function draw() {
    const interval = Number(config["data-history-records-grouping-interval"] ?? 0) * 60_000;
    const consolidated = isOn("data-consolidate-history-records");
    const rows = rowsOf(design.versions, { consolidated, onlyMilestones, interval, ungrouped, isKept: isInUse });
    if (rows.length !== list.items.length || rows.some(({ id }, index) => id !== list.items[index].id)) closeMenu();
    list.show(rows);
    drawHeader();
    drawFooter();
    drawOutline();
    if (!list.items.length) return { icon: "flag", text: texts.noMilestones };
}

function clear() {
    abandon(place);
    design = nothing;
    draw();
}

/**
 * Shows the loaded history and selects the version in use. If the user has selected another version, that selection
 * stays.
 */
function show(answer) {
    const isFollowing = design === nothing || list.selection[0]?.id === usedId;
    // A component can't be replaced by a version of another design.
    design = { ...answer, versions: answer.versions.concat((!isChoice() && answer.formerVersions) || []) };
    const state = draw();
    const used = list.items.find(({ id }) => id === input.inUseRowKey) ?? list.items.find(isInUse);
    if (used && isFollowing && used.id !== list.selection[0]?.id) list.select(used.id);
    if (used) usedId = used.id;
    return state;
}

/** Removes the former history when loading fails, and returns the error message. */
function showFailure({ message }) {
    call("historyV2Error", { operation: "getHistory" });
    log("ERROR", `The history can't be shown: ${message}`);
    design = nothing;
    draw();
    return { icon: "warning", title: texts.noHistory, text: message, action: { title: words.tryAgain, run: fill } };
}

const fetchHistory = () => (isUnitTest ? sampleHistory() : ticket("get_current_history", { id: input.sourceAssetUrn }).catch((error) => error));

/** Loads the history. With `quiet`, the present list stays visible meanwhile. */
async function fill(quiet) {
    if (!input.sourceAssetUrn || input.workingOffline) {
        clear();
        const reason = input.sourceAssetUrn
            ? { icon: "offline", text: texts.offline }
            : { icon: "info", text: isWaiting() ? texts.notUploaded : texts.neverSaved };
        cover(place, { title: texts.noHistory, ...reason });
    } else {
        await load(place, fetchHistory, (answer) => (answer instanceof Error ? showFailure(answer) : show(answer)), { quiet });
    }
    call("CDEDataLoadFinished");
}

function take({ inputData, commonConfig, featureConfig }) {
    const isSame = inputData.sourceAssetUrn === input.sourceAssetUrn;
    input = inputData;
    writeTimesAs(input.dateAndTime);
    config = { ...commonConfig, ...featureConfig };
    if (!isSame) clear();
    fill(isSame);
}

const refill = batched(() => input.sourceAssetUrn && call("getCDEConfig").then(take));
on("historyChanged", ({ versionUrn }) => {
    forgetThumbnail(versionUrn);
    if (!isSecondForm || isOn("data-enable-history-eventing")) refill();
});
on("CDERefresh", () => call("getCDEConfig").then(take));
on("CDEClose", () => {
    clear();
    input = {};
    onlyMilestones = false;
    ungrouped.clear();
    document.querySelector("dialog")?.close();
});
addEventListener("keydown", ({ key }) => key === "Escape" && call("closeCDEUI"));

take(await firstConfig);
list.focus();
