// The actions of menus and toolbars.

import { call, ticket } from "../common/bridge.js";
import { askName, confirm, field, showDialog } from "../common/dialog.js";
import { make } from "../common/dom.js";
import { showMenu } from "../common/menu.js";
import { dismiss, notify } from "../common/notice.js";
import { format, rich } from "../common/texts.js";
import { moveToTrash } from "../common/trash.js";
import { arranged, entriesFor, panelMenuName } from "./conditions.js";
import { joinProject, showMembers } from "./people.js";
import { announce, answeredBy, app, log, run } from "./session.js";

/** The ids of items with running operations. */
export const busy = new Set();

/** The ids of files and versions that are being opened. */
const opening = new Set();

export function setBusy(ids, isBusy) {
    for (const id of ids) isBusy ? busy.add(id) : busy.delete(id);
    announce("busy");
}

const idsOf = (items) => ({ items: items.map(({ id }) => ({ id })) });
/** What hinders the user offline may be over when the application is online, so the notice closes then. */
const warn = (text) => notify(text, { level: "warning", key: app.online ? text : "offline" });

/** Opens a version of a file, by default the newest one. */
export async function openFile(file, versionUrn) {
    const id = versionUrn ?? file.id;
    // The file is already being opened, for example after a second double click.
    if (opening.has(id)) return;
    if (busy.has(file.id)) return warn(format(app.texts.failedToOpenMessage, file.name));
    if (!app.online && !file.fileCached && !file.waitsForUpload)
        return warn(`“${file.name}” is not on this computer. Go online to open it.`);
    if (app.online && !file.waitsForUpload) {
        const { isValidFileVersion } = await call("isValidFileVersion", { fileUri: versionUrn ?? file.versionUrn });
        if (!isValidFileVersion) {
            announce("changed");
            return warn(rich(app.texts.bannerStrings.failedToNavigateMessage, file.name));
        }
    }
    opening.add(id);
    setBusy([file.id], true);
    await call("openItemQuery", { fileUri: id, extUrn: file.id, loadOffline: !app.online });
    opening.delete(id);
    setBusy([file.id], false);
}

/** With more designs than this, the user is asked first, since opening them takes long and can't be stopped. */
const mostUnasked = 20;

async function openItem(items) {
    if (items[0].type !== "File") return announce("enter", items[0]);
    const question = { title: "Open", text: `Do you want to open ${items.length} designs? Each gets its own tab.`, confirm: "Open All" };
    if (items.length > mostUnasked && !(await confirm(question))) return;
    for (const file of items) await openFile(file);
}

async function goTo([file], title) {
    if (file.waitsForUpload || (await call("getRecentFileData", file.id)).fileData) return announce("reveal", file);
    await call("showWarning", { title, text: app.texts.bannerStrings.failedToGoToMessage });
}

async function openInWeb([{ id, name }]) {
    if (!(await call("openOnWeb", { id }))) throw new Error(`“${name}” could not be opened on the web.`);
}

async function createVersion([file], title) {
    const findNewest = () => call("getCreateVersionStatusCode", { lineageUrn: file.id });
    const [{ whyNoVersion, versionUrn }, milestones] = await Promise.all([findNewest(), call("getMileStones", { ids: [file.id] })]);
    if (whyNoVersion) return warn(whyNoVersion);
    if (milestones[file.id]?.versionUrn === versionUrn)
        return warn(app.texts.milestoneAlreadyCreatedTooltip);
    const name = make("input", { required: true, maxLength: 200 });
    const description = make("textarea", { rows: 3, maxLength: 2000 });
    await showDialog({
        title,
        content: [field("Name", name), field("Description", description)],
        confirm: "Create",
        work: async () => {
            // The design may have been saved while the dialog was open.
            const now = await findNewest();
            if (now.whyNoVersion) throw new Error(now.whyNoVersion);
            if (now.versionUrn !== versionUrn) throw new Error("The design was saved meanwhile. Close this dialog, then try again.");
            await ticket("create_milestone", { id: versionUrn, name: name.value, description: description.value });
        },
    });
}

const sendLeave = answeredBy("leaveProject", "leaveProject", {
    fits: ({ projectId }, { projectID }) => projectId === projectID,
});

async function leave(project) {
    const texts = app.texts.leaveProjectStrings;
    try {
        await sendLeave({ projectID: project.id });
        announce("left", project.id);
        const remark = app.isAdmin ? " As an administrator of the team you still see it." : "";
        notify(`You have left ${project.name}.${remark}`, { level: "good" });
    } catch (error) {
        const action = { title: texts.leaveProjectRetryCTA, run: () => leave(project) };
        notify(`${format(texts.leaveProjectBanner, project.name)} ${error.message}`, { level: "error", action });
    }
}

async function leaveProject([project]) {
    const texts = app.texts.leaveProjectStrings;
    const mayLeave = async () => (await call("canLeaveProject", { projectId: project.id })).canLeaveProject;
    const refuse = () => warn(format(app.texts.failedToLeaveProjectMessage, project.name));
    if (!(await mayLeave())) return refuse();
    const questions = {
        OPEN: texts.leaveProjectModalMessage,
        CLOSED: texts.leaveProjectClosedProjectModalMessage,
    };
    const agreed = await confirm({
        title: texts.leaveAction,
        text: questions[project.projectType] ?? texts.leaveProjectSecretProjectModalMessage,
        confirm: texts.leaveProjectPrimaryCTA,
        cancel: texts.leaveProjectSecondaryCTA,
        isFinal: true,
    });
    // The user may have opened a design while the question was shown.
    if (agreed) await ((await mayLeave()) ? leave(project) : refuse());
}

async function createProject(_, title) {
    const { canCreateControlledProject } = await call("canCreateControlledProjectInfo");
    if (!canCreateControlledProject) return warn(app.texts.createProjectTooltip.disabled);
    const work = async (name) => announce("changed", (await ticket("create_project", { name })).id);
    await askName({ title, label: "Name", confirm: "Create", work });
}

async function remove(items) {
    const refusal = await moveToTrash(items);
    if (refusal) notify(format(app.texts.bannerStrings[refusal], items[0].name), { level: "warning", key: remove });
    else dismiss(remove);
}

async function restore(projects) {
    await ticket("restore_items", idsOf(projects));
    dismiss("archived");
    notify("The project is no longer archived.", { level: "good" });
}

/** Shows the members of the project. The dialog also has a button for creating a public link. */
function share([{ name, projectId, versionUrn }], title) {
    const onclick = () => run("SimpleSharingPublicLinkCommand", { isOpenedDoc: "false", versionUrn, source: "AppHome" });
    const introduction = make(
        "span",
        { className: "bar" },
        make("span", { className: "grow quiet" }, "Whoever has a role in its project can open it."),
        versionUrn && make("button", { type: "button", className: "labelled", onclick }, "Share File Link..."),
    );
    return showMembers(`${title}: ${name}`, projectId, introduction);
}

const members = ([project], title) => showMembers(`${title}: ${project.name}`, project.id);
const inspect = (tab) => (items) => announce("inspect", tab, items);

const uploadNewVersion = ([file]) => run("UploadCommand", { reImport: "true", dmsId: file.id, extUrn: file.id });

/** The actions, by the ids of their menu entries and buttons. Each receives the items and the title of the entry. */
const actions = {
    openItem,
    openSearchResult: async (files) => {
        for (const { id } of files) call("openSearchedFiles", { fileUri: id });
        await openItem(files);
    },
    openInWeb,
    projectDetails: openInWeb,
    showDetails: inspect("details"),
    showProperties: inspect("properties"),
    showHistory: inspect("history"),
    goTo,
    rename: ([{ id, name }], title) =>
        askName({ title, label: "Name", name, confirm: title, work: (name) => ticket("rename_item", { id, name }) }),
    copy: (items) => ticket("copy_items", idsOf(items)),
    move: (items) => ticket("move_items", idsOf(items)),
    delete: remove,
    restore,
    cacheItems: (items) => call("cacheItems", idsOf(items)),
    removeFromRecent: (files) => call("removeItemFromRecent", idsOf(files)),
    createVersion,
    createMilestone: createVersion,
    createVeltraDesign: ([file]) =>
        call("createVeltraDesign", {
            lineageURN: file.id,
            versionUrn: file.versionUrn,
            parentFolderURN: file.parentId,
            projectId: file.projectId,
            fileName: file.name,
        }),
    share,
    uploadNewVersion,
    uploadNewChange: uploadNewVersion,
    upload: async ([folder]) => {
        await call("setLastUploadFolder", { folderurn: folder.id });
        await run("UploadCommand", { folder: folder.id });
    },
    createFolder: ([folder], title) =>
        askName({ title, label: "Name", confirm: "Create", work: (name) => ticket("create_folder", { parentId: folder.id, name }) }),
    createProject,
    joinProject: async (_, title) => (await joinProject(title)) && announce("changed"),
    projectMembers: members,
    membersAndPermissions: members,
    leaveProject,
    archiveItem: ([project]) =>
        call("archiveItem", {
            projectId: project.id,
            projectName: project.name,
            projectType: project.projectType,
            parentId: app.hub.id,
            business: true,
        }),
};

export const isOffered = (id) => id in actions && (id !== "upload" || app.commands.has("UploadCommand"));

export async function perform({ id, title }, items) {
    try {
        await actions[id](items, title);
    } catch (error) {
        log(`Home tab: ${id} failed: ${error.message}`);
        notify(error.message, { level: "error" });
    }
}

async function menuFor(place, items) {
    const groups = entriesFor(place.section, items, place.isSearchActive);
    const menuType = panelMenuName(place, items);
    if (!menuType || items[0].isArchived) return groups;
    const [{ type, fileType: extensionType, mimeType }] = items;
    const menu = type === "File" ? await call("getFilteredContextMenu", { menuType, extensionType, mimeType }) : app.panelMenus[menuType];
    // The menus in the details also contain entries of the menu that a file has in its folder.
    const inFolder = place.menuType ? entriesFor("fileFolderNavigation", items) : [];
    return arranged(menu, [...groups, ...inFolder].flat(), items[0]);
}

/**
 * Opens the menu of items. `place` is the part of the page that shows them: `{ section, isSearchActive, menuType }`.
 * `section` is the name of their menus in the schema. If the home tab consists of two pages, `panelMenuName` can
 * choose another menu for the section. Only the details panel names that menu itself, with `menuType`.
 */
export async function showItemMenu(place, items, anchor) {
    if (items[0].type === "Project")
        Object.assign(items[0], await call("canLeaveProject", { projectId: items[0].id }));
    // Several projects have no common menu.
    const found = items[0].type === "Project" && items.length > 1 ? [] : await menuFor(place, items);
    const groups = found.map((group) =>
        group.filter(({ id }) => isOffered(id)).map((entry) => ({ ...entry, run: () => perform(entry, items) })),
    );
    const count = items.length > 1 && format(app.texts.selectedCount, items.length);
    showMenu(anchor, [[count, !groups.flat().length && app.texts.noCommandsAvailable], ...groups]);
}

/**
 * Performs the action for a key or a double click, if the menu of the items allows it. Returns whether the menu
 * contains the action.
 */
export function performFromMenu({ section, isSearchActive }, ids, items) {
    const entry = items.length && entriesFor(section, items, isSearchActive).flat().find(({ id }) => ids.includes(id));
    if (entry) entry.disabled ? warn(entry.tooltip) : perform(entry, items);
    return Boolean(entry);
}

/** Opens an item. If its menu has no entry for that, shows its details or offers to restore the archived project. */
export function open(place, item) {
    if (performFromMenu(place, ["openItem", "openSearchResult"], [item])) return;
    if (!item.isArchived) return announce("inspect", "details", [item]);
    const [[restoring]] = entriesFor(place.section, [item]);
    const action = !restoring.disabled && { title: restoring.title, run: () => perform(restoring, [item]) };
    notify(`“${item.name}” is archived. ${restoring.tooltip ?? "Restore it to see its files."}`, { key: "archived", action });
}
