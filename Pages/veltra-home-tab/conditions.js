// Creates the menu entries for items. The application sends the menus with the conditions for their entries; they are
// called the schema and come from HomeTab/Schemas/Menus.cpp.

import { format } from "../common/texts.js";
import { app } from "./session.js";

const levels = ["READER", "VIEWER", "EDITOR", "ADMIN"];
const isFile = (item) => item.type === "File";
/** Samples are read-only for everybody, whatever the user's role is. */
const permissionFor = (item) => (item.isSample ? "VIEWER" : item.permission);
/** Whether a design waits for its first upload. Then only the actions in the next line are possible. */
const isWaiting = (item) => item.waitsForUpload && !item.versionUrn;
const actionsWhileWaiting = ["openItem", "openSearchResult", "goTo"];
/** The number of names in a tooltip. Further items are only counted. */
const mostNames = 3;

/** The conditions that aren't simply a property of the item. `situation` is `{ items, isSearchActive, isMixed }`. */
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
    isEssentialDataMissing: (item) => isFile(item) && !item.versionUrn && !item.waitsForUpload,
    additionalDataLoaded: (item) => Boolean(item.versionUrn),
    isNonVeltraFileSupported: (item) => !isFile(item) || item.isNonVeltraFileSupported,
    isControlledProject: (item) => item.kind === "controlled",
    isLegacyProject: (item) => item.kind !== "controlled",
    isLibraryProject: (item) => item.isLibraryProject || item.kind === "library",
    // Each of these two conditions hides the menu entry with the same id. Users normally don't upload the program's own
    // files, but open and save them.
    uploadNewVersion: (item) => item.isVeltraFile,
    uploadNewChange: (item) => item.isVeltraFile,
};

function holds({ when, value, is }, item, situation) {
    const field = () => (value === undefined ? item[when] : item[when] === value);
    return Boolean(when in states ? states[when](item, situation, value) : field()) === is;
}

/**
 * `block` has terms, each with conditions that must all be true. Returns the name of the first condition in the first
 * term that is true, or undefined if there is none.
 */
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

/** Files and folders use different ids for the same action. */
const actionOf = ({ menuItem: { id } }) => (id === "deleteItem" ? "delete" : id);
const menuOf = (section, item) => app.menus[section].common ?? app.menus[section][item.type.toLowerCase()] ?? [];

/** Splits a group at an entry with `divider`. */
function parted(group) {
    const end = group.findIndex(({ divider }) => divider) + 1;
    return end ? [group.slice(0, end), group.slice(end)] : [group];
}

/**
 * Returns the groups of a section's menu for some items. The entries are `{ id, title, disabled, tooltip }`. An entry
 * is included if the menus of all items contain it, and enabled if it is enabled for all items.
 */
export function entriesFor(section, items, isSearchActive = false) {
    if (items.some(({ isArchived }) => isArchived)) {
        const disabled = !items.every(({ isManagerOrAdmin }) => isManagerOrAdmin);
        return [[{ id: "restore", title: "Restore", disabled, tooltip: disabled ? app.texts.permissionTooltip : undefined }]];
    }
    const situation = { items, isSearchActive, isMixed: items.some(({ type }) => type !== items[0].type) };
    const kinds = [...new Map(items.map((item) => [item.type, item])).values()];
    const resolve = (entry) => {
        const id = actionOf(entry);
        const find = (item) => menuOf(section, item).flat().find((other) => actionOf(other) === id)?.conditions;
        const conditions = Object.fromEntries(kinds.map((item) => [item.type, find(item)]));
        const reason = (block) => (item) => reasonIn(conditions[item.type][block], item, situation);
        if (!Object.values(conditions).every(Boolean) || items.some(reason("hide"))) return [];
        if (id === "cacheItems" && items.every(({ keptOffline }) => keptOffline)) return [];
        const { title } = entry.menuItem;
        const waiting = app.online && !actionsWhileWaiting.includes(id) && items.find(isWaiting);
        if (waiting) return { id, title, disabled: true, tooltip: `“${waiting.name}” has not been uploaded yet.` };
        const hindered = items.filter(reason("disable"));
        const refusal = ["createVersion", "createMilestone"].includes(id) ? items[0].whyNoMilestone : undefined;
        const tooltip = hindered.length ? tooltipFor(reason("disable")(hindered[0]), hindered, situation) : refusal;
        return { id, title, disabled: hindered.length > 0 || Boolean(refusal), tooltip };
    };
    return menuOf(section, items[0]).flatMap(parted).map((group) => group.flatMap(resolve));
}

// ---- the content panel in its own browser. For most of its menus, a list from `getRightPanelContextMenus` says which
// entries can appear, and in which order.

const panelMenuNames = {
    recents: { File: "recentContextMenu" },
    search: { File: "searchContextMenu" },
    fileFolderNavigation: { File: "fileContextMenu", Folder: "folderContextMenu", Project: "projectContextMenu" },
    projectNavigation: { File: "fileInProjNavContextMenu", Folder: "folderContextMenu", Project: "projInProjNavContextMenu" },
};
const synonyms = { projectDetails: "openInWeb", openItem: "openSearchResult" };
const roles = { ADMIN: "PROJECT_ADMIN", EDITOR: "EDITOR" };

/** Returns the name of the list for the menu of some items. Undefined if the menu stays as in the schema. */
export const panelMenuName = ({ section, menuType }, [item]) => app.panelMenus && (menuType ?? panelMenuNames[section]?.[item.type]);

/** Arranges the entries for an item in the order and groups of a menu of the content panel. */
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
