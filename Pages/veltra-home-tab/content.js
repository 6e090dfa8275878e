// The content panel with its lists, and the navigation between them.

import { call, on, ticket } from "../common/bridge.js";
import { askName } from "../common/dialog.js";
import { batched, make, put, reloader } from "../common/dom.js";
import { dismiss, notify } from "../common/notice.js";
import { abandon, cover, load } from "../common/state.js";
import { rich } from "../common/texts.js";
import { detailsPanel } from "./details.js";
import { breadcrumbs, searchBox, toolbar } from "./heading.js";
import { Listing } from "./listing.js";
import { followNews } from "./news.js";
import { invite, showMembers } from "./people.js";
import { announce, answeredBy, app, listen, logTime, parsed, pivots, pivotSchema, selectPivot, stateOf } from "./session.js";
import * as sources from "./sources.js";
import { welcome } from "./welcome.js";

const listing = new Listing((state) => cover(place, state));
const place = make("div", { className: "place" }, listing.list.element);
const page = make("div", { className: "place", hidden: true });
const way = make("nav", { className: "way grow", "aria-label": "Location" });
const tools = make("div", { className: "bar" });
const searching = searchBox({
    narrow: (text) => (source?.isSearch ? text || go(beforeSearch) : listing.narrow(text)),
    search: (text) => go(sources.search(text, pivot)),
});

let pivot = app.firstPivot;
/** The source of the present list, and its last answer. Undefined while another page or a message is shown. */
let source;
let data = {};
let beforeSearch;
/** The list to show after the next change of the pivot, the main entry in the side panel, instead of its usual list. */
let destination;
let wantedSelection;
/** The folder that the user had to leave because it was no longer available. */
let lostFolderId;
let isStale = false;
/** The user's last folder in each team, `{ projectId, folderId, name }`, by the id of the team. */
const locations = new Map();

const folderIdOf = (item) => item.rootFolderUrn ?? item.id;
const folderSource = (id, name) => (pivot === "Samples" ? sources.sampleFolder : sources.folder)(id, name);
const startSource = () => (pivot === "Samples" ? sources.samples() : sources.projects());

function steps() {
    if (!source?.folderId) return [{ name: source?.title ?? pivotSchema(pivot).title }];
    const step = (item) => ({ name: item.name, item, run: () => go(folderSource(folderIdOf(item), item.name)) });
    const start = { name: pivotSchema(pivot).title, run: () => go(startSource()) };
    const rest = data.path?.map(step) ?? [{ name: source.title }];
    // If the project with the samples has the same name as the pivot, it is shown only once.
    return [start, ...(pivot === "Samples" && rest[0].name === start.name ? rest.slice(1) : rest)];
}

function drawHeading() {
    const focused = tools.contains(document.activeElement) && document.activeElement.id;
    put(way, breadcrumbs(steps(), pivot === "Projects" && "projectNavigation"));
    put(tools, toolbar(data));
    searching.element.hidden = listing.controls.hidden = !source;
    if (focused) document.getElementById(focused)?.focus();
}

function rememberLocation() {
    if (pivot !== "Projects" || source.isSearch) return;
    const location = { hubId: app.hub.id, projectId: data.path?.[0].id, folderId: source.folderId, name: source.title };
    if (JSON.stringify(location) === JSON.stringify(locations.get(app.hub.id))) return;
    locations.set(app.hub.id, location);
    call("saveProjectsLocation", location);
    call("setExpandedUrns", { expandedUrns: data.path?.map(folderIdOf) ?? [] });
}

function show(answer) {
    if (answer.isGone) {
        const { failedToNavigateMessage } = app.texts.bannerStrings;
        const wasProject = data.path?.length === 1;
        const text = wasProject ? app.texts.stateDialogStrings.activeProjectNotExists.message : rich(failedToNavigateMessage, source.title);
        notify(text, { level: "warning", key: "gone" });
        lostFolderId = source.folderId;
        return void queueMicrotask(steps().at(-2)?.run ?? (() => go(startSource())));
    }
    data = answer;
    if (data.items?.some((item) => folderIdOf(item) === lostFolderId && item.permission && !item.isArchived)) dismiss("gone");
    // The notice "archived" offers to restore a project. Somebody else may have restored or deleted it.
    if (!data.items?.some(({ isArchived }) => isArchived)) dismiss("archived");
    const state = listing.show(data);
    if (listing.list.select(wantedSelection)) wantedSelection = undefined;
    drawHeading();
    rememberLocation();
    if (data.isPartial) refresh();
    logTime(`${pivot} shown`);
    return state;
}

function read(quiet) {
    const wanted = source;
    isStale = false;
    return source && load(place, () => wanted.read(!quiet && listing.hasUsualOrder), show, { quiet, failure: source.failure });
}

/** Loads the list again. While the page is hidden, this is postponed until it becomes visible. */
const refresh = batched(() => (document.hidden ? (isStale = true) : read(true)));

const follow = reloader(refresh, () => data.items?.length ?? 0);

/** The files that are being uploaded to the open folder. Undefined until an event reports them. */
let uploads;

/**
 * Shows the uploads, but not after each change: small files are uploaded in milliseconds, and drawing a long list takes
 * longer.
 */
const showUploads = reloader(
    () => uploads && source?.folderId && data.columns && cover(place, listing.show({ uploads })),
    () => data.items?.length ?? 0,
);

/** Whether a folder or an item is visible: in the list, or in the path above it. */
function isShown(id) {
    const has = (item) => id && (item.id === id || item.rootFolderUrn === id);
    return id === source.folderId || data.path?.some(has) || data.items?.some(has);
}

function leave(showsPage) {
    abandon(place);
    abandon(page);
    announce("clearSearch");
    if (app.panel && source?.isSearch) call("isGlobalSearchActive", { isGlobalSearchActive: false });
    source = uploads = undefined;
    data = {};
    place.hidden = showsPage;
    put(page).hidden = !showsPage;
}

function go(next, selection) {
    if (!next) return showPivot(pivot);
    if (!source?.isSearch) beforeSearch = source;
    const hadFocus = [way, place, page].some((part) => part.contains(document.activeElement));
    leave(false);
    source = next;
    if (app.panel && source.isSearch) call("isGlobalSearchActive", { isGlobalSearchActive: true });
    wantedSelection = selection;
    listing.reset(source);
    // The control that had the focus may disappear now.
    if (hadFocus) listing.list.focus();
    drawHeading();
    return read(false);
}

/** Shows a message instead of the list. */
function showState(state) {
    leave(true);
    drawHeading();
    cover(page, state);
}

/** Requests the data of the current hub. The application switches only if the message names another hub. */
const confirmTeam = answeredBy("switchTeam", "ScopeChanged");

/**
 * Returns the source for the user's last folder, or for the list of projects if there is none. If the content panel is
 * a page of its own, the last folder is in its initial data, otherwise in the answer to `confirmTeam`.
 */
async function lastProjectsSource() {
    const hubId = app.hub.id;
    if (!locations.has(hubId) && app.panel) locations.set(hubId, parsed(app.savedLocation));
    if (!locations.has(hubId) && (await call("GET_CURRENT_HUB_INFORMATION")).id === hubId)
        locations.set(hubId, parsed((await confirmTeam({ hubId, name: app.hub.name })).projectsLocation));
    const { projectId, folderId, name } = locations.get(hubId) ?? {};
    const isThere = folderId && (await call("getProjectDataFromWipId", projectId)).id;
    return isThere ? sources.folder(folderId, name) : sources.projects();
}

async function showPivot(name) {
    // If Projects is already shown, another click on it opens the list of projects. While the last folder is still loading,
    // the user doesn't know yet that it comes.
    const isAgain = name === pivot && source && place.getAttribute("aria-busy") !== "true";
    const wanted = destination;
    pivot = name;
    destination = undefined;
    if (!app.hub.id) return showState(noTeam());
    if (wanted) return go(...wanted);
    if (name === "Recents") return go(sources.recents());
    if (name === "Samples" || (name === "Projects" && isAgain)) return go(startSource());
    leave(true);
    drawHeading();
    return name === "MyVeltra" ? welcome(page) : load(page, lastProjectsSource, (last) => void go(last));
}

function noTeam() {
    const { noHubState, projectFilesFolderOffline } = app.texts.stateHandler;
    return app.online
        ? stateOf(noHubState, "people", () => call("createOrJoinTeam"))
        : stateOf(projectFilesFolderOffline, "offline", () => call("reload", { reloadOnlyRightPanelContent: true }));
}

function onContentType({ contentType, udaErrorCode }) {
    if (contentType === "Error" && app.panel) call("logSidepanelStore", { reason: contentType });
    if (contentType === "Error") return showState(stateOf(app.texts.errorLayout, "error", () => call("reload")));
    if (contentType in pivots) return void showPivot(contentType);
    if (contentType !== "Empty") return;
    if (udaErrorCode) {
        const { title, message } = app.texts.stateDialogStrings.lastActiveHubNotExists;
        notify(`${title}. ${message}`, { level: "warning" });
    }
    showState(noTeam());
}

function reveal(file) {
    const isSample = Boolean(file.isSample);
    const name = file.location?.split(" > ").at(-1) ?? "";
    destination = [(isSample ? sources.sampleFolder : sources.folder)(file.parentId, name), file.configuredDesignId ?? file.id];
    selectPivot(isSample ? "Samples" : "Projects");
    listing.list.focus();
}

/** Opens a folder. If its team isn't active yet, the folder is opened after the page has switched to that team. */
function onOpenProject({ hubId, folderId, name }) {
    destination = [sources.folder(folderId, name)];
    if (hubId === app.hub.id) selectPivot("Projects");
}

function onKey(event) {
    const isTyping = event.target.matches("input, textarea");
    if (event.key === "F5") read(false);
    else if ((event.key === "f" && event.ctrlKey) || (event.key === "/" && !isTyping)) searching.input.focus();
    else if ((event.key === "Backspace" && !isTyping) || (event.key === "ArrowUp" && event.altKey)) steps().at(-2)?.run();
    else if (event.key.startsWith("Arrow") && document.activeElement === document.body)
        (document.querySelector("main .state button") ?? listing.list).focus();
    else return;
    event.preventDefault();
}

/** Shows the first list. If the page was reloaded, this is the folder that was open before. */
async function start() {
    const { selectedPivot, currentOpenFolderUrn: id } = await call("getInitializationInfo");
    if (id && selectedPivot === "Projects" && pivot === "Projects") destination = [sources.folder(id, "")];
    await showPivot(pivot);
    call("CDEDataLoadFinished");
}

const teamDialogs = {
    SidePanel_ContextMenu_TeamSettings: (title) =>
        askName({
            title,
            label: "Name of the team",
            name: app.hub.name,
            confirm: "Save",
            work: (name) => ticket("rename_hub", { id: app.hub.id, name }).then(() => announce("permissions")),
        }),
    SidePanel_ContextMenu_MembersAndRoles: (title) => showMembers(title, app.hub.id),
};

/** Tells the side panel when a dialog is open, since the dialog only blocks its own browser. */
function reportDialogs() {
    let wasOpen;
    const report = () => {
        const isOpen = Boolean(document.querySelector("dialog"));
        if (isOpen !== wasOpen) call((wasOpen = isOpen) ? "modalOpened" : "modalClosed");
    };
    new MutationObserver(report).observe(document.body, { childList: true });
    // The page may have been reloaded while a dialog or a search was open, so the state is reported once at the start.
    report();
    call("isGlobalSearchActive", { isGlobalSearchActive: false });
}

export function contentPanel() {
    listen("enter", (item) => go(folderSource(folderIdOf(item), item.name)));
    listen("reveal", reveal);
    listen("left", (projectId) => (data.path?.[0]?.id === projectId ? go(sources.projects()) : refresh()));
    listen("changed", (selection) => {
        wantedSelection = selection ?? wantedSelection;
        refresh();
    });
    listen("touched", (...ids) => (!source?.folderId || ids.some(isShown)) && follow());
    listen("recents", (items) => source?.section === "recents" && data.columns && cover(place, listing.show({ items })));
    listen("uploads", (files) => {
        uploads = files;
        showUploads();
    });
    listen("busy", () => listing.list.redraw());
    listen("focusList", () => listing.list.focus());
    listen("permissions", refresh);
    listen("hub", () => {
        // The dialog belongs to the former team. Its action would affect the new one.
        document.querySelector("dialog")?.close();
        // The notice "gone" says that a folder is no longer available. But it still exists in the former team.
        dismiss("gone");
        source = undefined;
        destination ? selectPivot("Projects") : showPivot(pivot);
    });
    listen("online", () => {
        if (!app.online && !pivotSchema(pivot).offlineSupported) return selectPivot("Recents");
        if (!source) return showPivot(pivot);
        drawHeading();
        refresh();
    });

    on("HomeTabCurrentContentType", onContentType);
    on("OpenProject", onOpenProject);
    on("ActivateHomeTab", ({ refreshRecentData }) => void ((refreshRecentData || isStale) && read(true)));
    on("ShowInviteModal", ({ captureType }) => void invite(captureType));
    on("IntentChanged", () => void (pivot === "MyVeltra" && showPivot(pivot)));
    on("ShowTeamDialog", ({ id, title }) => void teamDialogs[id](title));
    on("ScopeSelectNotFound", () => void notify(app.texts.stateDialogStrings.activeHubNotExists.message, { level: "warning" }));
    if (app.panel) reportDialogs();
    document.addEventListener("visibilitychange", () => isStale && refresh());
    document.addEventListener("keydown", onKey);
    followNews();
    start();

    const header = make("header", { className: "bar" }, way, tools, searching.element, listing.controls);
    const main = make("main", {}, header, searching.hint, place, page);
    return make("div", { className: "content" }, main, detailsPanel());
}
