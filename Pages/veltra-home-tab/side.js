// The side panel with the team, New and Open, the main entries (called pivots) and the help links.

import { call, on } from "../common/bridge.js";
import { make, put } from "../common/dom.js";
import { icon } from "../common/icons.js";
import { menuButton, showMenu } from "../common/menu.js";
import { avatar } from "./people.js";
import { app, listen, log, newDocument, pivots, run, selectPivot } from "./session.js";

/** The error code that tells the content panel that the user has no team any more. */
const noTeamLeft = 100;

const [team, primary, navigation, links] = ["team", "primary bar", "pivots", "links"].map((className) =>
    make("div", { className }),
);
let hubs = [];
/**
 * The team at the last check. If the user loses it, the application has already switched to another team at the next
 * check. Then only this variable still says which team was lost.
 */
let lastHubId = app.hub.id;
let current = app.firstPivot;
let isSearching = false;

const teamActions = {
    SidePanel_ContextMenu_Reload: () => call("reload"),
    SidePanel_ContextMenu_NewJoin: () => call("createOrJoinTeam"),
};

/** Returns the properties of a menu entry that can't be used now, with the reason as its tooltip. */
function hindrance({ offlineSupported, needAdminAccess }) {
    if (!app.online && !offlineSupported) return { disabled: true, tooltip: app.teamMenu.tooltips.offlineMenuTooltip };
    return needAdminAccess && !app.isAdmin ? { disabled: true, tooltip: app.texts.permissionTooltip ?? "For administrators of the team" } : {};
}

async function showTeamMenu() {
    const [{ openFilesCount }] = await Promise.all([call("getOpenFilesCount"), readHubs()]);
    const choice = ({ id, name }) => ({
        title: name,
        checked: id === app.hub.id,
        run: () => id !== app.hub.id && call("switchTeam", { hubId: id, name }),
        ...hindrance({ offlineSupported: id === app.hub.id }),
    });
    const action = (entry) => ({ title: entry.title, run: teamActions[entry.id] ?? (() => call("showTeamDialog", entry)), ...hindrance(entry) });
    const warning = hubs.length > 1 && Number(openFilesCount) > 0 && "Switching closes the open designs.";
    // The button may have been redrawn meanwhile, since the team was renamed.
    showMenu(document.getElementById("team"), [[...hubs.map(choice), warning], app.teamMenu.menu.map(action)]);
}

async function readHubs() {
    const [list, hub] = await Promise.all([call("GetVeltraHubs"), call("GET_CURRENT_HUB_INFORMATION")]);
    if (!Array.isArray(list)) return call("scopeNavigationStateChange", { uiState: "Error" });
    hubs = list;
    const lostId = hubs.some(({ id }) => id === lastHubId) ? undefined : lastHubId;
    lastHubId = hub.id;
    if (!hubs.length && app.online)
        return call("scopeNavigationStateChange", { uiState: "Empty", udaErrorCode: lostId ? noTeamLeft : 0 });
    if (lostId && hub.id) {
        call("OpenSelectScopeNotFoundDialog", { hubId: lostId });
        return call("switchTeam", { hubId: hub.id, name: hub.name });
    }
    if (hub.id !== app.hub.id || hub.name === app.hub.name) return;
    app.hub.name = hub.name;
    draw();
}

/** Updates the name of the team. The application informs the content panel. */
const followTeam = () => readHubs().then(() => call("HubChangedEvent"));

function drawTeam() {
    const name = app.hub.name ?? "No team";
    const label = make(
        "span",
        { className: "grow" },
        make("span", { className: "clipped" }, name),
        !app.online && make("span", { className: "caption warning", role: "status" }, icon("offline"), " Offline"),
    );
    const properties = { id: "team", className: "plain", title: name, "aria-haspopup": "menu", onclick: showTeamMenu };
    put(team, make("button", properties, avatar(name), label, icon("down")));
}

function drawPrimaryActions() {
    const { primaryActionButtons: titles, newFileOptions: options } = app.newDocuments;
    const choices = [...(options.defaultFileType ?? []), ...(options.otherFiletypes ?? [])];
    const entries = () => [choices.map((choice) => ({ title: choice.title, run: () => newDocument(choice) }))];
    const properties = { id: "new", className: "main labelled grow" };
    put(
        primary,
        choices.length > 1
            ? menuButton(properties, entries, titles[0], icon("down"))
            : make("button", { ...properties, onclick: () => newDocument() }, icon("add"), titles[0]),
        make("button", { id: "open", className: "grow", onclick: () => run("OpenDesignCommand") }, titles[1]),
    );
}

function sideButton(id, name, title, hindered, onclick) {
    return make(
        "button",
        {
            id,
            className: "plain entry",
            title: hindered.tooltip ?? title,
            "aria-disabled": hindered.disabled,
            "aria-current": id === current && !isSearching ? "page" : undefined,
            onclick: () => hindered.disabled || onclick(),
        },
        icon(name),
        make("span", { className: "clipped" }, title),
    );
}

function pivotButton(schema) {
    const [name, pivot] = Object.entries(pivots).find(([, { key }]) => key === schema.key);
    return sideButton(name, pivot.icon, schema.title, hindrance(schema), () => choose(name));
}

function choose(pivot) {
    current = pivot;
    draw();
    selectPivot(pivot);
}

/** If the side panel is a page of its own, the application tells it what happens in the content panel. */
function followContentPanel(element) {
    on("ChangePivot", ({ pivot }) => void (pivot in pivots && choose(pivot)));
    on("isGlobalSearchActive", (isOn) => {
        isSearching = isOn;
        draw();
    });
    on("modalOpened", (isOpen) => {
        if (element.inert && !isOpen) followTeam();
        element.inert = isOpen;
    });
    on("logSidepanelStore", ({ reason }) => log(`Side panel at "${reason}": ${current}, team ${app.hub.id}, ${hubs.length} teams`));
    // The content panel may still have the state from before the side panel was reloaded.
    if (app.hub.id) call("switchTeam", { hubId: app.hub.id, name: app.hub.name });
    choose(current);
}

function draw() {
    const focused = document.activeElement.closest(".side") && document.activeElement.id;
    const invite = () => call("HomeTabShowInviteModal", { accessPoint: "SidePanel", clickEvent: "Open" });
    const link = ({ title, url }) => url && make("a", { href: url, className: "entry" }, title, icon("external"));
    drawTeam();
    drawPrimaryActions();
    put(navigation, app.pivots.map(pivotButton));
    put(links, app.isAdmin && sideButton("invite", "invite", "Invite people", hindrance({}), invite), app.links.map(link));
    if (focused) document.getElementById(focused)?.focus();
}

export function sidePanel() {
    for (const news of ["configuration", "online"]) listen(news, draw);
    for (const news of ["hub", "online", "permissions"]) listen(news, readHubs);
    on("HomeTabCurrentContentType", ({ contentType }) => {
        if (!(contentType in pivots)) return;
        current = contentType;
        draw();
    });
    on("UserActive", (isActive) => void (isActive && followTeam()));
    on("ActivateHomeTab", () => void call("updateQAT"));
    draw();
    readHubs();
    const element = make("nav", { className: "side", "aria-label": "Home" }, team, primary, navigation, links);
    if (app.panel) followContentPanel(element);
    return element;
}
