// Handles events of the application about files and running operations.

import { on } from "../common/bridge.js";
import { dismiss, notify } from "../common/notice.js";
import { format, named, words } from "../common/texts.js";
import { forgetThumbnail } from "../common/thumbnails.js";
import { setBusy } from "./actions.js";
import { announce, app, listen, parsed } from "./session.js";

/** After these events, the lists that show the item or its folder are loaded again. */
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

/** The texts during and after an operation, by the beginning of the names of its events. */
const operations = {
    FileCopy: ["Copying %1%…", words.copied],
    FileMove: ["Moving %1%…", "Moved %1%."],
    FileDelete: ["Deleting %1%…", "Deleted %1%."],
};

function followFiles() {
    // The thumbnail of a design that waits for its upload changes with each save.
    on("file_update", ({ ids }) => ids.forEach(forgetThumbnail));
    // The thumbnail of a version may arrive only after the version.
    on("AGG_RESPONSE", ({ data }) => {
        if (!data?.thumb) return;
        forgetThumbnail(data.versionUrn);
        announce("touched", data.id);
    });
    for (const event of changes)
        on(event, ({ id, fileId, lineageUrn, ids = [id ?? fileId ?? lineageUrn], parentId } = {}) => announce("touched", parentId, ...ids));
    on("CollaborationInfoChanged", ({ ids }) => announce("touched", ...ids));
    on("refreshRecentData", () => announce("touched"));
    on("CDERefresh", () => announce("changed"));
    on("RecentFileDataUpdated", ({ lineageUrn }) => announce("touched", lineageUrn));

    for (const [key, [during, done]] of Object.entries(operations)) {
        on(`${key}StartEvent`, ({ files }) => notify(format(during, named(files)), { level: "busy", key }));
        on(`${key}CanceledEvent`, () => dismiss(key));
        on(`${key}Event`, ({ files, error, parentId }) => {
            // The part of the page that has started the operation shows the error.
            error ? dismiss(key) : notify(format(done, named(files)), { level: "good", key });
            announce("touched", parentId);
        });
    }

    // If there are no uploads, the event has no `files`.
    on("FileUploadEvent", ({ files }) => announce("uploads", parsed(files, [])));
    // Also sent when an upload has failed. The application itself shows the reason.
    on("FileUploadCancelEvent", ({ fileId, parentId }) => announce("touched", fileId, parentId));
}

/** Marks an item while an operation is running, and shows a notice about it. */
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
