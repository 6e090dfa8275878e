// The part above the list: the hub, the path to the current folder, and buttons.

import { call, ticket } from "../common/bridge.js";
import { iconButton, make, put } from "../common/dom.js";
import { icon } from "../common/icons.js";
import { menuButton, showMenu } from "../common/menu.js";
import { newFolder, newProject, saveHere } from "./actions.js";
import { goTo, list, refresh } from "./list.js";
import { place, upload } from "./places.js";
import { app, guarded, mayWrite, option, run, text } from "./session.js";

const part = (id) => document.getElementById(id);

/** Offline, the user can see the hubs but not switch. */
async function chooseHub({ currentTarget }) {
    if (app.online) return run("TeamSwitcherCommand");
    const [hubs, current] = await Promise.all([call("getUserHubs"), call("currentUserHub")]);
    const entry = ({ name, url }) => ({ title: name, checked: url === current, disabled: true });
    showMenu(currentTarget, [hubs.map(entry)]);
}

/** Creates the button with which the owner of a personal hub can create a team. */
function teamButton() {
    const explain = ({ currentTarget }) => {
        const { x, y, width } = currentTarget.getBoundingClientRect();
        call("displayCustomToolTip", { target_data: { x: Math.round(x + width / 2), y: Math.round(y) } });
    };
    const hide = () => call("hideCustomToolTip");
    const onclick = () => hide().then(() => call("displayTeamHubPromo"));
    // Mouse events are used, since elements get no pointerleave event when the pointer leaves the page.
    return make("button", { id: "team", onclick, onmouseenter: explain, onmouseleave: hide }, icon("people"), text("Work in Team"));
}

/**
 * Shows a hint that points at the element. The application shows it only once. While the panel is hidden, the hint
 * waits until it becomes visible.
 */
function pointAt(element) {
    if (document.hidden) {
        document.addEventListener("visibilitychange", () => element.isConnected && pointAt(element), { once: true });
        return;
    }
    const [x, y, w, h] = ["x", "y", "width", "height"].map((name) => Math.round(element.getBoundingClientRect()[name]));
    call("displayTeamHubPromoCoachMark", {
        target_rectangle: { l: x, t: y, w, h },
        position: { x, y },
        size: { w: 360, h: 190 },
        arrow: { x: 0, y: 28 },
    });
}

export function drawHub() {
    const kind = text(app.hub.business ? "Team Account" : "Single-user storage");
    const switcher = make(
        "button",
        { id: "switcher", className: "plain", title: kind, "aria-haspopup": "menu", onclick: chooseHub },
        make("span", { className: "clipped" }, app.hub.title),
        icon("down"),
    );
    const team = app.hub.business === false && teamButton();
    put(part("hub"), switcher, make("span", { className: "grow" }), team);
    part("hub").classList.toggle("promoted", Boolean(team));
    if (team) pointAt(team);
    followRole();
}

/** Asks the service for the user's role in the hub. */
export async function followRole() {
    if (!app.online) return;
    app.role = (await call("currentUserHubInfo")).currentUserRole ?? app.role;
    drawHeader();
}

/**
 * Shows the name of the current hub after it was renamed, or after the user was removed from the former one. In the
 * second case, the application has selected another hub, but reloads the page for it only after the questions about
 * unsaved designs.
 */
export async function followHub() {
    const hub = await call("getCurrentHubInfo");
    if (!hub.title || hub.title === app.hub.title) return followRole();
    app.hub = hub;
    drawHub();
}

function crumbs() {
    const steps = [{ name: text("All Projects") }, ...place.path];
    const crumb = ({ name }, depth) => [
        depth > 0 && icon("forward"),
        make(
            "button",
            {
                className: "plain",
                title: name,
                "aria-current": depth === place.path.length ? "location" : undefined,
                onclick: () => goTo(place.path.slice(0, depth)).then(() => list.focus()),
            },
            make("span", { className: "clipped" }, name),
        ),
    ];
    return steps.flatMap(crumb);
}

function viewOptions() {
    const view = (id, name) => ({ title: text(name), checked: list.view === id, run: () => option("View", (list.view = id)) });
    const order = (id, name) => ({
        title: text(name),
        checked: place.order === id,
        run: () => {
            option("Order", (place.order = id));
            refresh({ quiet: true });
        },
    });
    return [
        [view("rows", "View as List"), view("grid", "View as Grid")],
        [order("name", "Sort by Name"), order("time", "Sort by Last Updated")],
    ];
}

/** Refreshes the list. Offline, also tries to go online. */
function refreshOrReconnect() {
    if (!app.online) ticket("switch_to_online");
    refresh();
}

function creationTools() {
    const tool = (id, title, work, refusal) =>
        make("button", { id, disabled: Boolean(refusal), title: refusal || undefined, onclick: guarded(work) }, text(title));
    if (!place.path.length) {
        const refusal = !app.online
            ? text("You are offline. You must be online to create projects.")
            : !mayWrite({ permission: app.role }) && text("You need permission to create projects.");
        return [tool("newProject", "New Project", newProject, refusal)];
    }
    if (!place.folder) return [];
    const refusal = !mayWrite(place.folder) && text("Read Only");
    return [
        tool("saveHere", "Save Here", saveHere, refusal),
        tool("upload", "Upload", upload, refusal),
        iconButton("add", text("New Folder"), newFolder, { id: "newFolder", disabled: Boolean(refusal) || !app.online }),
    ];
}

export function drawHeader() {
    // The page is empty if the session has ended before an answer arrived.
    if (!part("path")) return;
    const focused = document.activeElement.id;
    put(part("path"), crumbs());
    put(
        part("tools"),
        creationTools(),
        make("span", { className: "grow" }),
        iconButton("refresh", text("Refresh"), refreshOrReconnect, { id: "refresh" }),
        menuButton({ id: "options", className: "plain square", title: text("View Options"), "aria-label": text("View Options") }, viewOptions, icon("sort")),
    );
    if (focused) part(focused)?.focus();
}
