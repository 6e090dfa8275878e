// The sources of the lists. A source has a `pivot`, a `title`, the `section` of its menus, and `read(mayBePartial)`,
// which returns a promise of `{ items, columns, order, path, folder, filters, toolbar, access, uploads, isPartial }`,
// or of `{ isGone }` for a folder that can't be shown any more. `empty()` and `failure(error)` return the messages for
// an empty list and for an error.

import { call, ticket } from "../common/bridge.js";
import { notify } from "../common/notice.js";
import { announce, answeredBy, app, newDocument, pivotSchema, selectPivot, stateOf } from "./session.js";

const byName = { id: "name", descending: false };
const column = (id) => app.fileColumns.find(({ propertyId }) => propertyId === id);

/** Returns the message for an error. The service's reason replaces the general text, since it is more precise. */
function failureOf(texts, error) {
    const state = stateOf(texts, app.online ? "error" : "offline");
    return { ...state, text: error.message || state.text, action: { title: texts.handlerTitle } };
}
function listFailure(error) {
    const { projectFilesFolderError, projectFilesFolderOffline } = app.texts.stateHandler;
    return failureOf(app.online ? projectFilesFolderError : projectFilesFolderOffline, error);
}

/**
 * Tells the application which folder is shown, since it reports some changes, such as a copied file, only for that
 * folder. Returns a promise of the files that are being uploaded to it.
 */
const showsFolder = (id) => call("getQueuedFiles", { folderurn: id, id, isDetailsPageOrOffline: !id || !app.online });

// ---- recent files

const askRecents = answeredBy("getRecentFiles", "RecentDataLoaded", {
    unasked: ({ files }) => announce("recents", files),
});

export const recents = () => ({
    pivot: "Recents",
    title: app.texts.recentLayout.recentTitle,
    section: "recents",
    async read() {
        const [{ files }, table, filters] = await Promise.all([
            askRecents(),
            call("getRecentsTableSchema"),
            call("getRecentFilterSchema"),
            showsFolder(""),
        ]);
        const order = { id: table.defaultSortColumnId, descending: table.defaultSortOrder === "desc" };
        return { items: files, columns: [column("name"), ...table.schema], order, filters };
    },
    empty() {
        const texts = app.texts.stateHandler.recentFirstUse;
        const action = [
            { title: "New design", run: () => newDocument() },
            { title: "Browse the samples", run: () => selectPivot("Samples") },
            app.texts.bannerUrls.learnMoreUrl && { title: texts.handlerTitle, run: () => window.open(app.texts.bannerUrls.learnMoreUrl) },
        ];
        return { ...stateOf(texts, "design"), action };
    },
    failure: (error) => failureOf(app.texts.stateHandler.recentError, error),
});

// ---- projects and their folders

const isMigrated = () => ["", "HUB_MIGRATED", "PROJECT_MIGRATED"].includes(app.migration ?? "");

/** Archived projects are only shown if the user selects them with this filter. */
const projectFilters = [
    {
        groupId: "state",
        displayValue: "Projects",
        type: "radioBox",
        options: [
            { filterValue: "active", displayValue: "Active", selected: true },
            { filterValue: "archived", displayValue: "Archived" },
        ],
    },
];

export const projects = () => ({
    pivot: "Projects",
    title: pivotSchema("Projects").title,
    section: "fileFolderNavigation",
    async read() {
        if (!isMigrated()) app.migration = (await call("checkHubMigrationStatus", { hubId: app.hub.id })).hubMigrationStatus;
        const [found] = await Promise.all([isMigrated() && ticket("get_projects_list", { archived: true }), showsFolder("")]);
        const columns = [column("name"), { ...column("createdBy"), propertyId: "ownerFullName" }, column("lastModifiedTime")];
        const filters = found ? projectFilters : undefined;
        return { items: found.projects ?? [], columns, filters, order: byName, toolbar: found && app.toolbars.scopeToolbarButtons };
    },
    empty() {
        const { projectEmptyHub, hubMigration } = app.texts.stateHandler;
        return isMigrated() ? stateOf(projectEmptyHub, "project") : stateOf(hubMigration, "clock", () => announce("changed"));
    },
    failure: listFailure,
});

/** The number of files in a partial list. This is more than a large screen shows. */
const firstScreen = 200;
const emptyFolder = () => ({ icon: "folder", title: "This folder is empty." });

/**
 * Returns a promise of the content of a folder, together with its path. `isGone` means that the folder doesn't exist
 * any more or the user can't access it.
 */
async function withPath(id, content) {
    const [way, listed] = await Promise.all([ticket("get_folder_path", { id }), content.catch((error) => error)]);
    if (!way.project) return { isGone: true };
    if (listed instanceof Error) throw listed;
    const items = [...listed.folders, ...listed.files];
    return { items, path: [way.project, ...way.folders], folder: listed.folder, isPartial: listed.isPartial, order: byName };
}

export const folder = (id, title) => ({
    pivot: "Projects",
    title,
    folderId: id,
    section: "fileFolderNavigation",
    async read(mayBePartial) {
        const content = ticket("get_folder_content", { id, first: mayBePartial ? firstScreen : 0 });
        const [found, queued] = await Promise.all([withPath(id, content), showsFolder(id)]);
        if (found.isGone) return found;
        const access = await call("getProjectOtherInfo", { projectId: found.path[0].id });
        const toolbar = found.path.length > 1 ? app.toolbars.folderToolbarButtons : app.toolbars.projectToolbarButtons;
        return { ...found, columns: app.fileColumns, toolbar, access, uploads: queued || [] };
    },
    empty: emptyFolder,
    failure: listFailure,
});

// ---- samples

const askSamples = answeredBy("get_samples_projects_list", "SAMPLES_PROJECTS_FETCHED");
const askSampleFolder = answeredBy("get_samples_folder_content", "SAMPLES_FOLDER_CONTENT_FETCHED", {
    // An error event contains no folder, so it answers any request.
    fits: ({ folder }, { id }) => !folder || folder.id === id,
});

async function readSampleFolder(id) {
    const [found] = await Promise.all([withPath(id, askSampleFolder({ id })), showsFolder(id)]);
    return { ...found, columns: app.sampleColumns };
}

export const sampleFolder = (id, title) => ({
    pivot: "Samples",
    title,
    folderId: id,
    section: "samples",
    read: () => readSampleFolder(id),
    empty: emptyFolder,
    failure: listFailure,
});

export const samples = () => ({
    pivot: "Samples",
    title: app.texts.samplesLayout.sampleTitle,
    section: "samples",
    async read() {
        const { projects } = await askSamples();
        // If there is only one project, its content is shown instead of the list of projects.
        if (projects.length === 1) return { ...(await readSampleFolder(projects[0].rootFolderUrn)), path: [] };
        return { items: projects, columns: app.projectColumns, order: byName };
    },
    empty: () => ({
        icon: "samples",
        title: "This team has no samples.",
        action: { title: "New design", run: () => newDocument() },
    }),
    failure: listFailure,
});

// ---- the search in all projects

/** The largest number of results in the service's answer. */
const mostResults = 100;
const askRecentsForSearch = answeredBy("getRecentSearchFiles", "RecentSearchDataLoaded");

export const search = (text, pivot) => ({
    pivot,
    title: `Results for “${text}”`,
    isSearch: true,
    section: "search",
    async read() {
        const [{ files }, recent, table] = await Promise.all([
            ticket("search_items", { text }),
            askRecentsForSearch(),
            call("getRecentsTableSchema"),
            showsFolder(""),
        ]);
        if (files.length >= mostResults) notify(`Only the first ${mostResults} results are shown. Try a longer name.`);
        // The service can't find files that still wait for their upload, so the recent files are searched here too. They
        // are sorted to the top, since only they have a "lastOpenedDate".
        const known = recent.files.filter(({ name }) => name.toLowerCase().includes(text.toLowerCase()));
        const items = [...new Map([...files, ...known].map((file) => [file.id, file])).values()];
        const columns = [column("name"), ...table.schema.filter(({ propertyId }) => propertyId !== "lastOpenedDate")];
        const location = (each) => (each.propertyId === "location" ? { ...each, gridData: { displayType: "SECONDARY" } } : each);
        return { items, columns: columns.map(location), order: { id: "lastOpenedDate", descending: true } };
    },
    empty: () => ({ icon: "search", title: app.texts.stateHandler.recentNoData.mainMsg, text: "No file has this in its name." }),
    failure: listFailure,
});
