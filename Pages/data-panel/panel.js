// Starts the data panel and handles the application's events.

import { call, on, ticket } from "../common/bridge.js";
import { batched, reloader } from "../common/dom.js";
import { dismiss, notify } from "../common/notice.js";
import { format, named, words } from "../common/texts.js";
import { forgetThumbnail } from "../common/thumbnails.js";
import { itemMenu, performKey } from "./actions.js";
import { drawHeader, drawHub, followHub, followRole } from "./header.js";
import { clear, followChanges, forgetUsers, goTo, list, makeList, refresh } from "./list.js";
import { folderId, place } from "./places.js";
import { app, guarded, option, readLocalState, readSession, run, text } from "./session.js";
import { drawStatus, followStatus } from "./status.js";

const redraw = batched(() => list.redraw());
const relist = reloader(
    async () => {
        const loss = await followChanges();
        if (loss) notify(loss, { level: "warning", key: "lostPlace" });
    },
    () => list.items.length,
);
const remark = reloader(
    () => readLocalState().then(redraw),
    () => app.cached.size,
);

async function openLastProject() {
    const here = () => place.path.at(-1)?.id;
    const left = here();
    const [{ lastUsedProject }, { projects }] = await Promise.all([ticket("last_used_project"), ticket("get_projects_list")]);
    // The user may have opened another folder meanwhile.
    if (here() !== left) return;
    const project = projects.find(({ id }) => id === lastUsedProject);
    goTo(project ? [{ id: project.rootFolderUrn, name: project.name }] : []);
}

function followApplication() {
    const each = (events, handler) => events.forEach((event) => on(event, handler));
    each(["project_created", "project_updated", "folder_created", "folder_update", "file_update"], relist);
    each(["get_versions_for_files", "tenant_allowed_actions_updated", "refreshProjectsAfterTranfer"], relist);
    each(["updateProjects", "updateDataForSaveDlg", "ReloadDesigns"], relist);
    on("tenant_allowed_actions_updated", followHub);
    // The thumbnail of a design that waits for its upload changes with each save.
    on("file_update", ({ id }) => void forgetThumbnail(id));
    // The thumbnail of a version may arrive only after the version.
    on("AGG_RESPONSE", ({ data }) => {
        if (!data?.thumb) return;
        forgetThumbnail(data.versionUrn);
        redraw();
    });
    on("refreshRecentData", () => void (folderId() || relist()));
    on("refreshDashboard", ({ parentFolderUrn }) => void (folderId() && parentFolderUrn !== folderId() ? null : relist()));
    each(["documentOpened", "documentFullyOpened", "documentActivated", "documentPreClose", "documentClosed", "updateProgress"], remark);
    on("takesDesigns", ({ now }) => void (app.takesDesigns = now));
    each(["localCacheFileAdded", "localCacheFileRemoved", "localCacheScanned"], remark);
    each(["SignOut", "ApplicationClosing"], clear);

    on("onlineStatusChange", ({ status }) => {
        app.online = status === "connected";
        if (app.online) dismiss("offline");
        drawHeader();
        drawStatus();
        forgetUsers();
        relist();
        followRole();
    });
    on("FileCopyEvent", ({ files, error }) => {
        if (!error && !document.hidden) notify(format(words.copied, named(files)), { level: "good", key: "FileCopy" });
    });
    on("featureFlagsDownloaded", () => readSession().then(relist));
    on("showSpinner", ({ show, id }) => {
        show ? app.busy.add(id) : app.busy.delete(id);
        redraw();
    });
    on("inUseByChangedEvent", ({ designId, collaborationData, disableDataPanelCollaborationAvatars }) => {
        app.collaboration.set(designId, disableDataPanelCollaborationAvatars ? {} : collaborationData);
        redraw();
    });
    on("waitCursor", ({ show }) => void (document.body.style.cursor = show ? "wait" : ""));
    // Repeats a value from the theme's style sheet, which `SingleTabBrowser` updates.
    on("UpdateUiTheme", ({ ThemeName }) => void (document.body.style.colorScheme = /dark/i.test(ThemeName) ? "dark" : "light"));
    on("DashboardModeSwitch", () => void option("View", (list.view = "rows")));
    on("ActivateProjectFilter", () => document.getElementById("search").focus());

    on("openProject", guarded(openLastProject));
    on("showInLocation", (steps) => goTo(steps.slice(0, -1), steps.at(-1).id).then(() => list.focus()));
    on("OpenRelatedItem", async ({ lineageUrn, time, historyChangeId }) => {
        const fileUri = historyChangeId?.startsWith("urn:") ? historyChangeId : lineageUrn;
        await run("CyclonOpenAttachmentCommand", { fileUri, extUrn: lineageUrn, ...(time && { timestamp: time }) });
        call("showInLocation", { id: lineageUrn });
    });
    on("showGoToLocationError", ({ name, reason }) => {
        const unknown = text("Cannot access %s. It may have been moved or deleted.", name || text("item"));
        notify(reason && name ? `${name}: ${reason}` : reason || unknown, { level: "error" });
    });
}

/**
 * Defines the functions with which the application starts tests:
 * `korvane.dashboard.tests.<name>.run.withContext([…]).withStartTime(time).all()`.
 */
function offerTests() {
    const start = (...args) => import("./suites.js").then(({ runSuite }) => runSuite(...args));
    const get = (_, name) => ({ run: { withContext: (context) => ({ withStartTime: (time) => ({ all: () => start(name, context, time) }) }) } });
    globalThis.korvane = { dashboard: { tests: new Proxy({}, { get }) } };
}

offerTests();
const [path, view, order] = await Promise.all([call("getCurrentFolderPath"), option("View"), option("Order"), readSession()]);
Object.assign(place, { path, order: order || "name" });
Object.assign(words, { cancel: text("Cancel"), close: text("Close"), loading: text("Loading...") });
makeList(view || "rows", { menuOf: itemMenu, onKey: performKey, onPlace: drawHeader });
drawHub();
drawHeader();
const firstList = refresh();
followApplication();
followStatus();
call("DashboardReady", { online: app.online });
await firstList;
if (document.activeElement === document.body) list.focus();
// Reports whether the list came from the cache, which is only used offline.
call(app.online ? "renderFromCacheWasDisabled" : "firstRenderFromCacheDone");
call("dataViewIsready");
