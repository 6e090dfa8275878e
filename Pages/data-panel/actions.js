// The user's actions with projects, folders and files.

import { call, ticket } from "../common/bridge.js";
import { askName } from "../common/dialog.js";
import { moveToTrash } from "../common/trash.js";
import { showDetails, showMembers } from "./details.js";
import { openItem } from "./list.js";
import { folderId, isRecents, place } from "./places.js";
import { trashRefusals } from "./refusals.js";
import { app, ask, guarded, isDesign, mayWrite, run, showHistory, text, warn } from "./session.js";

async function openOnWeb({ id }) {
    if (!(await call("openOnWeb", { id }))) throw new Error(text("No web browser was found to show this page."));
}

const shareLink = ({ versionUrn }) => run("SimpleSharingPublicLinkCommand", { isOpenedDoc: "false", versionUrn, source: "DataPanelDashboard" });

// ---- creating

const create = (title, work) => askName({ title: text(title), label: text("NameValue"), confirm: text("Create"), work });
export const newProject = () => create("New Project", (name) => ticket("create_project", { name }));
/** The folder is determined first, since the panel may show another one when the user has entered the name. */
export function newFolder() {
    const parentId = folderId();
    create("New Folder", (name) => ticket("create_folder", { parentId, name }));
}

/**
 * Saves the active design into the folder that is shown. If the design was saved before, a copy is saved.
 */
export async function saveHere() {
    const into = folderId();
    const { name: folderName } = place.folder;
    const [{ currentIndex }, { current: meant, currentName, currentIsNew: isNew }] = await Promise.all([call("getTabTexts"), call("getLocalState")]);
    if (currentIndex < 0) return warn("Save Here", text("Open the design that you want to save."));
    // If no copy can be saved, the application tells the user why.
    if (!isNew && !(await call("canSaveCurrentDocumentAs"))) return;
    askName({
        title: text("Save in %s", folderName),
        label: text("NameValue"),
        name: currentName,
        confirm: text("Save"),
        // The user may have activated another design while the dialog was open.
        async work(name) {
            const { current, currentIsNew } = await call("getLocalState");
            if (current !== meant) throw new Error(text("Open the design that you want to save."));
            call(currentIsNew ? "saveCurrentDocument" : "saveCurrentDocumentAs", { name, folderId: into });
        },
    });
}

/** Drawings and electronics projects get new versions only by being saved. */
const takesUploads = ({ extension }) => !["v2d", "v2t", "vprj"].includes(extension);
const uploadNewVersion = ({ id }) => run("UploadCommand", { reImport: "true", dmsId: id, extUrn: id });

// ---- changing

/** Designs that wait for their first upload. Until then the service doesn't know them and can't change them. */
const newOnes = (items) => items.filter(({ versionUrn }) => !versionUrn);

/** Returns false, with a message, while one of the items is being uploaded. */
async function isSettled(items, refusal) {
    for (const { id } of items.filter(({ waitsForUpload }) => waitsForUpload)) {
        if (await call("isDocumentUploading", id)) return void warn(refusal, text("Document is still uploading..."));
    }
    return true;
}

async function rename(item) {
    if (!(await isSettled(newOnes([item]), "Rename is unavailable"))) return;
    const work = (name) => ticket("rename_item", { id: item.id, name });
    askName({ title: text("Rename"), label: text("NameValue"), name: item.name, confirm: text("Rename"), work });
}

async function remove(items) {
    // Any version that arrives after the deletion would restore its design.
    if (!(await isSettled(items, "Move to Trash is unavailable"))) return;
    const refusal = await moveToTrash(items);
    if (refusal) warn("Move to Trash is unavailable", text(trashRefusals[refusal]));
}

const change = (name, items, refusal) => async () => (await isSettled(newOnes(items), refusal)) && ticket(name, { items });

async function giveUp(project, leave) {
    const request = { leave, business: app.hub.business, projectId: project.id, projectName: project.name, projectType: project.projectType };
    const answer = await ask("showProjectConfirmationDialog", request, "confirmationAnswer");
    if (answer.accepted) call(answer.leave ? "leaveProject" : "archiveProject", { projectId: answer.projectId });
}

const convert = ({ id, versionUrn, parentId, projectId, name }) =>
    call("convertToVeltra", { lineageURN: id, versionUrn, parentFolderURN: parentId, projectId, fileName: name });

/** Names the newest work on a design. The version in its row may be an older one. */
function createMilestone({ id, name, extension }) {
    const command = app.commands.includes("CreateVersionCommand") ? "CreateVersionCommand" : "DashboardCreateMilestoneCommand";
    return run(command, { extUrn: id, fileUri: id, name, fileType: extension });
}

// ---- the menu

const keys = { F2: "Rename", Delete: "Move to Trash" };
const showsRecents = () => isRecents() && !place.search;

/** Performs the action for a key, as on the home tab, if the menu of the items contains it. */
export function performKey(key, items) {
    const title = key === "Delete" && showsRecents() ? "Remove from Recent" : keys[key];
    const entry = title && items.length && itemMenu(items).flat().find((each) => each && each.title === text(title));
    if (entry?.disabled) warn(`${title} is unavailable`, text(app.online ? "InsufficientPermissions" : "Offline Mode"));
    else entry?.run();
}

export function itemMenu(items) {
    const [item] = items;
    const one = (type) => items.length === 1 && (!type || item.type === type);
    const entry = (title, work, isPossible = true) => ({ title: text(title), run: guarded(work), disabled: !isPossible });
    const open = one() && entry("Open", () => openItem(item));
    if (items.some(({ type }) => type === "Clock")) return [[entry("Open", () => openItem(item))]];

    const { online } = app;
    const areContents = items.every(({ type }) => type !== "Project");
    const mayChange = online && items.every(mayWrite);
    const isOwnProject = one("Project") && item.kind !== "sample";
    // A new design has no details before its first upload has ended.
    const hasDetails = online && (item.type !== "File" || Boolean(item.versionUrn));
    const transfer = () => run("TransferToTeamHubCommand", { accessPoint: "SidePanel", projectId: item.id });
    const isKept = items.every(({ versionUrn }) => app.kept.has(versionUrn));
    const mayInsert = one() && isDesign(item) && app.takesDesigns && item.id !== app.currentLineage;
    const insert = () => run("VeltraImportCommand", { DashboardImportFile: item.id });
    const cache = () => Promise.all(items.map(({ id }) => ticket("start_download", { id })));
    return [
        [
            open,
            mayInsert && entry("Insert into Current Design", insert),
            one("File") && item.isFileConversionSupported && entry("Create Veltra Design", () => convert(item), mayChange),
            one("File") && (place.search || isRecents()) && entry("View in Data Panel", () => call("showInLocation", item)),
        ],
        [
            one("File") && entry("Document Details", () => showDetails(item), hasDetails),
            one("File") && entry("Show History", () => showHistory(item), online && item.versionUrn),
            one("File") && entry("Share File Link", () => shareLink(item), mayChange && item.versionUrn),
            one("Project") && entry("Project Members", () => showMembers(item), online),
            one() && { ...entry("Open Details on Web", () => openOnWeb(item), hasDetails), external: true },
            !isKept && entry(one("Project") ? "Cache This Project" : "Make Available Offline", cache, online),
        ],
        [
            one("File") && takesUploads(item) && entry("Upload New Version", () => uploadNewVersion(item), mayChange && item.versionUrn),
            one() && isDesign(item) && {
                ...entry("Create Milestone", () => createMilestone(item), mayChange && item.versionUrn && !item.whyNoMilestone),
                tooltip: item.whyNoMilestone,
            },
            one() && entry("Rename", () => rename(item), mayChange),
            areContents && entry("Move", change("move_items", items, "Move is unavailable"), mayChange),
            areContents && entry("Copy", change("copy_items", items, "Copy is unavailable"), online),
            areContents && entry("Move to Trash", () => remove(items), mayChange),
            showsRecents() && entry("Remove from Recent", () => ticket("remove_item_from_recent", { items }), online),
            isOwnProject && app.hub.business === false && entry("Transfer", transfer, online && item.permission === "ADMIN"),
            // Administrators of the team have access to all its projects, so leaving one would change nothing.
            isOwnProject && entry("Leave", () => giveUp(item, true), online && !item.ownedByMe && !app.hub.isAdmin),
            isOwnProject && entry("Archive", () => giveUp(item, false), online && item.isManagerOrAdmin),
        ],
    ];
}
