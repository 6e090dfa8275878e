// What the application reports while it happens, and how the page shows it.

import { on } from "../common/bridge.js";
import { dismiss, notify } from "../common/notice.js";
import { format } from "../common/texts.js";
import { forgetThumbnail } from "../common/thumbnails.js";
import { setBusy } from "./actions.js";
import { announce, app, listen, parsed } from "./session.js";

/** After these the lists that show the item or its folder are read again. */
const changes = [
    "file_update",
    "folder_created",
    "folder_update",
    "project_updated",
    "create_project",
    "VersionCreated",
    "MilestoneCreated",
    "FileUploadCompleteEvent",
    "FileOpenEvent",
];

/** By the start of their events' names: what is said during the work and after it. */
const operations = {
    FileCopy: ["Copying %1%…", "Copied %1%."],
    FileMove: ["Moving %1%…", "Moved %1%."],
    FileDelete: ["Deleting %1%…", "Deleted %1%."],
};

const named = (files) => (files.length === 1 ? `“${files[0]}”` : `${files.length} items`);

function followFiles() {
    // A design that waits for its upload may be saved again; a new version gets its picture after the upload.
    on("file_update", ({ id }) => void forgetThumbnail(id));
    on("AGG_RESPONSE", ({ data }) => {
        if (!data?.thumb) return;
        forgetThumbnail(data.versionUrn);
        announce("touched", data.id);
    });
    for (const event of changes)
        on(event, ({ id, fileId, lineageUrn, parentId } = {}) => announce("touched", id ?? fileId ?? lineageUrn, parentId));
    on("CollaborationInfoChanged", ({ ids }) => announce("touched", ...ids));
    on("refreshRecentData", () => announce("touched"));
    on("CDERefresh", () => announce("changed"));
    on("RecentFileDataUpdated", ({ lineageUrn }) => announce("touched", lineageUrn));

    for (const [key, [during, done]] of Object.entries(operations)) {
        on(`${key}StartEvent`, ({ files }) => notify(format(during, named(files)), { level: "busy", key }));
        on(`${key}CanceledEvent`, () => dismiss(key));
        on(`${key}Event`, ({ files, error, parentId }) => {
            // Whoever asked for the work tells why it failed.
            error ? dismiss(key) : notify(format(done, named(files)), { level: "good", key });
            announce("touched", parentId);
        });
    }

    // Without uploads the event is an empty list.
    on("FileUploadEvent", ({ files }) => announce("uploads", parsed(files, [])));
    // A failed one has its notice, with the reason, from the application.
    on("FileUploadCancelEvent", ({ fileId, parentId }) => announce("touched", fileId, parentId));
}

/** Work on one item that takes a while: it is marked, and a notice follows it. */
function progress(id, text, level, action) {
    setBusy([id], level === "busy");
    notify(text, { level, action, key: id });
}

function followConversions() {
    on("ConversionStartEvent", ({ lineageUrn }) => progress(lineageUrn, "Creating a Veltra design…", "busy"));
    on("ConversionEvent", ({ lineageUrn, newFileLineageUrn }) => {
        progress(lineageUrn, "The Veltra design is ready.", "good");
        announce("changed", newFileLineageUrn);
    });
    on("ConversionCanceledEvent", ({ lineageUrn, fileName = "this file", error_reason: reason = "" }) =>
        progress(lineageUrn, `${format(app.texts.bannerStrings.couldNotCreateVeltraDesignMessage, fileName)} ${reason}`, "error"),
    );
}

function followProjects() {
    on("ArchiveProjectStart", ({ projectId }) => progress(projectId, "Archiving the project…", "busy"));
    on("ArchiveProjectCompleted", ({ projectId }) => {
        progress(projectId, "The project is archived.", "good");
        announce("left", projectId);
    });
    on("ArchiveProjectFailed", ({ projectId, error_reason: reason = "" }) =>
        progress(projectId, `The project could not be archived. ${reason}`, "error"),
    );
    const key = "team";
    on("ScopeChangeInProgress", (isOn) => (isOn ? notify("Switching the team…", { level: "busy", key }) : dismiss(key)));
    listen("hub", () => dismiss(key));
}

export function followNews() {
    followFiles();
    followConversions();
    followProjects();
}
