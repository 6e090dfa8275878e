// The part above the list: the path to the folder, the toolbar, and the search.

import { call } from "../common/bridge.js";
import { make, put } from "../common/dom.js";
import { icon } from "../common/icons.js";
import { menuButton } from "../common/menu.js";
import { isOffered, perform, showItemMenu } from "./actions.js";
import { entriesFor } from "./conditions.js";
import { announce, app, listen } from "./session.js";

/** Creates the path. `steps` are `{ name, run, item }`; the last one is the current place. */
export function breadcrumbs(steps, section) {
    const onMenu = (item) => (event) => {
        event.preventDefault();
        if (item && section) showItemMenu({ section }, [item], event);
    };
    const link = ({ name, run, item }) => [
        make("button", { className: "plain clipped", onclick: run, oncontextmenu: onMenu(item) }, name),
        icon("forward"),
    ];
    const { name, item } = steps.at(-1);
    const here = make("h1", { className: "clipped", title: name, oncontextmenu: onMenu(item) }, name);
    return [...steps.slice(0, -1).flatMap(link), here];
}

/** The user's role in a project, with the names that the toolbars use. */
const roleIn = (access) => (access?.projectAdmin ? "PROJECT_ADMIN" : access?.write ? "EDITOR" : "VIEWER");

const isForFolder = (id) => id === "upload" || id === "createFolder";

function refusal(id, { path, folder }) {
    const { texts } = app;
    // Offline, files are added to the upload queue.
    if (!app.online && id !== "upload") return texts.offlineMenuTooltip;
    if (id === "createProject" && !app.canCreateProjects) return texts.createProjectTooltip.disabled;
    if (id === "leaveProject" && path[0].ownedByMe) return texts.leaveProjectAdminTooltip;
    if (isForFolder(id) && !["EDITOR", "ADMIN"].includes(folder.permission)) return texts.permissionTooltip;
}

/** The tooltip for creating a project. It depends on the kind of projects that the team creates. */
const newProject = () => app.texts.createProjectTooltip[app.hasFolderPermissions ? "flProject" : "closedProject"];

/** Creates the toolbar. Entries before the divider of the schema become buttons, the others go into a menu. */
export function toolbar(data) {
    const { toolbar: buttons, access, path, folder } = data;
    if (!buttons) return [];
    // The schema has two entries for the list of members. The one that the project's menu contains is used.
    const inMenu = path ? entriesFor("projectNavigation", [path[0]]).flat().map(({ id }) => id) : [];
    const applies = (id) =>
        /members/i.test(id) ? inMenu.includes(id) : id !== "leaveProject" || path[0].membershipStatusInfo === "SUCCESSFUL";
    const fits = ({ id, allowedIf }) => isOffered(id) && applies(id) && (allowedIf?.includes(roleIn(access)) ?? true);
    const entry = (button) => {
        const refused = refusal(button.id, data);
        const tooltip = refused ?? (button.id === "createProject" ? newProject() : undefined);
        const run = () => perform(button, [isForFolder(button.id) ? folder : path?.[0]]);
        return { ...button, tooltip, disabled: Boolean(refused), run };
    };
    const divider = buttons.findIndex(({ type }) => type === "divider");
    const [shown, folded] = [buttons.slice(0, divider < 0 ? undefined : divider), divider < 0 ? [] : buttons.slice(divider)].map(
        (part) => part.filter(fits).map(entry),
    );
    const button = ({ id, title, tooltip, disabled, run }) =>
        make("button", { id, className: "labelled", title: tooltip, "aria-disabled": disabled, onclick: () => disabled || run() }, title);
    const more = { id: "project", className: "labelled" };
    if (buttons.some(({ id }) => id === "upload")) shown.push(entry({ id: "createFolder", title: "New Folder" }));
    return [...shown.map(button), folded.length > 0 && menuButton(more, () => [folded], "Project", icon("down"))];
}

const keptSearches = 8;

/** Typing filters the present list. Enter searches in all projects. */
export function searchBox({ narrow, search }) {
    const input = make("input", { id: "search", type: "search", spellcheck: false, autocomplete: "off" });
    const past = () => (Array.isArray(app.searchHistory[app.hub.id]) ? app.searchHistory[app.hub.id] : []);
    const start = (text) => {
        if (!text) return;
        app.searchHistory = {
            ...app.searchHistory,
            [app.hub.id]: [text, ...past().filter((other) => other !== text)].slice(0, keptSearches),
        };
        call("saveGlobalSearchHistory", { globalSearchHistory: JSON.stringify(app.searchHistory) });
        search(text);
        input.value = text;
        update();
    };
    const label = "Recent searches";
    const history = menuButton(
        { className: "plain square", title: label, "aria-label": label },
        () => [[label, ...past().map((text) => ({ title: text, run: () => start(text) }))]],
        icon("clock"),
    );
    const hint = make("button", { className: "hint plain", onclick: () => start(input.value.trim()), hidden: true });
    const update = () => {
        input.placeholder = input.ariaLabel = app.texts.searchPlaceholder;
        history.hidden = !past().length || input.value !== "";
        hint.hidden = true;
    };
    input.oninput = () => {
        const text = input.value.trim();
        update();
        hint.hidden = !text;
        put(hint, icon("search"), make("span", { className: "clipped" }, `Search all projects for “${text}”`), make("kbd", {}, "Enter"));
        narrow(text);
    };
    input.onkeydown = (event) => {
        if (event.key === "Enter") start(input.value.trim());
        if (event.key === "ArrowDown") announce("focusList");
    };
    listen("clearSearch", () => {
        input.value = "";
        update();
    });
    listen("configuration", update);
    update();
    return { input, hint, element: make("div", { className: "search", role: "search" }, icon("search"), input, history) };
}
