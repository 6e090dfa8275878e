// Turns a menu of the schema into the entries for the items at hand.

import { format } from "../common/texts.js";
import { app } from "./session.js";

const levels = ["READER", "VIEWER", "EDITOR", "ADMIN"];
const isFile = (item) => item.type === "File";
/** Nobody may change the samples, but everybody may look at all of them. */
const permissionFor = (item) => (item.isSample ? "VIEWER" : item.permission);
/** A design that has not reached the service yet, and all that can be done with it. */
const isWaiting = (item) => item.savedOffline && !item.versionUrn;
const actionsWhileWaiting = ["openItem", "openSearchResult", "goTo"];
/** Names in a tooltip before "… more". */
const mostNames = 3;

/** The states that are not simply a field of the item. `situation` is `{ items, isSearchActive }`. */
const states = {
    workingOnline: () => app.online,
    brightwaterEnabled: () => app.isOptedIn,
    homeDetailsPageEnabled: () => app.isOn("data-home-detailspage"),
    appHomeMultiOpenEnabled: () => app.isOn("data-home-show-extended-commands-multi-open"),
    isSearchActive: (_, { isSearchActive }) => isSearchActive,
    bulkSelection: (_, { items }) => items.length > 1,
    isMixedBulkSelection: (_, { isMixed }) => isMixed,
    isCacheDisabledForMixedSelection: (item, { isMixed }) => isMixed && isFile(item) && !item.isVeltraFile,
    minPermissionLevel: (item, _, level) => levels.indexOf(permissionFor(item)) >= levels.indexOf(level),
    subTypes: (item, _, subType) => item.subType === subType,
    isEssentialDataMissing: (item) => isFile(item) && !item.versionUrn && !item.savedOffline,
    additionalDataLoaded: (item) => Boolean(item.versionUrn),
    isNonVeltraFileSupported: (item) => !isFile(item) || item.isNonVeltraFileSupported,
    isControlledProject: (item) => item.kind === "controlled",
    isLegacyProject: (item) => item.kind !== "controlled",
    isLibraryProject: (item) => item.isLibraryProject || item.kind === "library",
    // Designs get new versions by being saved.
    uploadNewVersion: (item) => item.isVeltraFile,
    uploadNewChange: (item) => item.isVeltraFile,
};

function holds({ when, value, is }, item, situation) {
    const field = () => (value === undefined ? item[when] : item[when] === value);
    return Boolean(when in states ? states[when](item, situation, value) : field()) === is;
}

/** The first condition of the first term that holds, or nothing. */
function reasonIn(block, item, situation) {
    const terms = block.or.map((term) => term.and ?? [term]);
    return terms.find((term) => term.every((condition) => holds(condition, item, situation)))?.[0].when;
}

function tooltipFor(reason, hindered, { items }) {
    const { texts } = app;
    if (reason === "workingOnline" && !app.online) return texts.offlineMenuTooltip;
    if (reason === "canLeaveProject") return format(texts.failedToLeaveProjectMessage, hindered[0].name);
    if (reason !== "minPermissionLevel" && reason !== "isManagerOrAdmin") return texts.loadingLocationInformationTooltip;
    if (items.length === 1) return texts.permissionTooltip;
    const names = hindered.slice(0, mostNames).map(({ name }) => name).join(", ");
    return hindered.length > mostNames
        ? format(texts.permissionBulkTooltipMoreItems, `${names} and ${hindered.length - mostNames}`)
        : format(texts.permissionBulkTooltip, names);
}

/** Files and folders have two ids for one action. */
const actionOf = ({ menuItem: { id } }) => (id === "deleteItem" ? "delete" : id);
const menuOf = (section, item) => app.menus[section].common ?? app.menus[section][item.type.toLowerCase()] ?? [];

/** An entry can end its group early. */
function parted(group) {
    const end = group.findIndex(({ divider }) => divider) + 1;
    return end ? [group.slice(0, end), group.slice(end)] : [group];
}

/**
 * The groups of a section's menu for some items, with entries `{ id, title, disabled, tooltip }`. An entry is there
 * when the menu of each item shows it, and can be used when none disables it.
 */
export function entriesFor(section, items, isSearchActive = false) {
    if (items.some(({ isArchived }) => isArchived)) return [[{ id: "restore", title: "Restore" }]];
    const situation = { items, isSearchActive, isMixed: items.some(({ type }) => type !== items[0].type) };
    const kinds = [...new Map(items.map((item) => [item.type, item])).values()];
    const resolve = (entry) => {
        const id = actionOf(entry);
        const find = (item) => menuOf(section, item).flat().find((other) => actionOf(other) === id)?.conditions;
        const conditions = Object.fromEntries(kinds.map((item) => [item.type, find(item)]));
        const reason = (block) => (item) => reasonIn(conditions[item.type][block], item, situation);
        if (!Object.values(conditions).every(Boolean) || items.some(reason("hide"))) return [];
        const { title } = entry.menuItem;
        const waiting = app.online && !actionsWhileWaiting.includes(id) && items.find(isWaiting);
        if (waiting) return { id, title, disabled: true, tooltip: `“${waiting.name}” has not been uploaded yet.` };
        const hindered = items.filter(reason("disable"));
        const tooltip = hindered.length ? tooltipFor(reason("disable")(hindered[0]), hindered, situation) : undefined;
        return { id, title, disabled: hindered.length > 0, tooltip };
    };
    return menuOf(section, items[0]).flatMap(parted).map((group) => group.flatMap(resolve));
}

// ---- the content panel in a browser of its own, whose menus are plain lists

const panelMenuNames = {
    recents: { File: "recentContextMenu" },
    search: { File: "searchContextMenu" },
    fileFolderNavigation: { File: "fileContextMenu", Folder: "folderContextMenu", Project: "projectContextMenu" },
    projectNavigation: { File: "fileInProjNavContextMenu", Folder: "folderContextMenu", Project: "projInProjNavContextMenu" },
};
const synonyms = { projectDetails: "openInWeb", openItem: "openSearchResult" };
const roles = { ADMIN: "PROJECT_ADMIN", EDITOR: "EDITOR" };

/** Nothing where the schema's own menu is shown. */
export const panelMenuName = ({ section, menuType }, [item]) => app.panelMenus && (menuType ?? panelMenuNames[section]?.[item.type]);

/** Puts the entries that apply to an item into the order and groups of one of the panel's menus. */
export function arranged(menu, entries, item) {
    const groups = [[]];
    const list = Array.isArray(menu) ? menu : Object.values(menu).flatMap((group) => [...group, { type: "divider" }]);
    for (const { id, type, title, allowedIf } of list) {
        const entry = entries.find((each) => each.id === id || each.id === synonyms[id]);
        const isAllowed = allowedIf?.includes(roles[item.permission] ?? "VIEWER") ?? true;
        if (type === "divider") groups.push([]);
        else if (entry) groups.at(-1).push({ ...entry, title, ...(!isAllowed && { disabled: true, tooltip: app.texts.permissionTooltip }) });
    }
    return groups;
}
