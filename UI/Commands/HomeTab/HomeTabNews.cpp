/*
 * Turns events of the application into messages for the home tab page. One class listens to
 * service news, notifications and options, the other to file operations, opened documents and
 * uploads. The handlers drop what the page needn't know and send the rest as small JSON objects.
 * Bursts are held back: changed files collect in sets until a timer fires, and upload snapshots
 * are delayed while the queue is long. Pending conversions, tracked archives and the open folder
 * are kept in the page object, so a handler often depends on what earlier events left there.
 */
#include "UI/Commands/HomeTab/HomeTabNews.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/Document.h"
#include "UI/Commands/CDE/SendJavascriptEventTask.h"
#include "UI/Commands/HomeTab/HomeTabPage.h"
#include "UI/Commands/HomeTab/HomeTabUtility.h"
#include "UI/Commands/HomeTab/Schemas/Schemas.h"

namespace Ku::Commands {

using HomeTabUtility::objectWith;
using Ks::CloudBrowser::Browser;
using ContentType = HomeTabPage::ContentType;
using Upload = HomeTabPage::Upload;

namespace {

/// Empty if the file is unknown.
Ks::HString parentFolderOf(const Ks::HString& id) {
    const auto file = Browser::get()->getFileById(id);
    return file ? file->parentFolderUrn() : Ks::HString();
}

/// Returns an object with the id under `key`, and with "parentId" if the folder is known.
Ks::JSONNode fileIn(const char* key, const Ks::HString& id, const Ks::HString& folderUrn) {
    // `const` fixes only the handle, not the contents: a const node can still be written to
    // through `[]`. Much of this code relies on that, also for nodes that are passed as const
    // references.
    const Ks::JSONNode json = objectWith(key, id);
    if (!folderUrn.empty())
        json["parentId"] = folderUrn;
    return json;
}

Ks::JSONNode createJSONPayloadForFileEvent(const Ks::AddInFileEvent& event) {
    const Ks::JSONNode json = objectWith("parentId", event.sourceFolderURN());
    // Gives the page an array even if the event names no files.
    json["files"].makeEmptyArray();
    for (const Ks::HString& file : event.fileNames())
        json["files"].push_back(file);
    json["error"] = event.getEventError();
    return json;
}

/// Returns the file that an event of the file store is about.
Upload uploadOf(const Ks::CloudFileStoreEvent& event) {
    const Ks::JSONNode news(Ks::ToHString(event.JSONParams()));
    const Ks::JSONRef item = news["itemJson"];
    // The folder falls back to "parentVd", the key that `trackZipUpload` reads, so that `sameAs`
    // can compare an event with a tracked archive.
    return {item["parentFolderUrn"].asHString(item["parentVd"].asHString()), item["name"].asHString(),
            item["fileName"].asHString(), item["entityId"].asHString()};
}

/// Returns a function that recognizes the same upload: in the same folder, with the same file name or the
/// same id. An archive gets its id only after the upload.
auto sameAs(const Upload& upload) {
    // The function keeps a reference, so it must not outlive `upload`. An archive tracked as
    // "Photos.zip" without an id matches an event with that name in the same folder. Once its id
    // is stored, it also matches by id if the name differs. Empty ids don't count, or else all
    // uploads without an id in a folder would be the same.
    return [&upload](const Upload& other) {
        return other.parentFolderUrn == upload.parentFolderUrn &&
               (other.fileName == upload.fileName ||
                (!other.fileUri.empty() && other.fileUri == upload.fileUri));
    };
}

}  // namespace

// ---- the service

HomeTabNews::HomeTabNews(HomeTabPage& page) : page_(page) {
    Ks::CloudBrowser::AggregatorEventSource::get()->subscribe(this);
    Ks::PushSubscriberEventSource::get()->subscribe(this);
    Ks::BrowserNotificationEventSource::get()->subscribe(this);
    Ks::OptionEventSource::get()->subscribe(this);
    fileTimer_.setSingleShot(true);
    fileTimer_.setInterval(50);
    fileTimer_.callOnTimeout([this] { sendFiles(); });
}

void HomeTabNews::executeJavascriptEvent(const Ks::HString& commandId, const Ks::JSONRef& json) {
    // Without a browser there is no target and the message is dropped. The JSON becomes text now,
    // so later changes to the node don't reach the queued task.
    if (JavaScriptObject* const target = page_.jsObject())
        Ks::Application::get()->urgentTasks()->add(
            new SendJavascriptEventTask(target, commandId, json.stringify()));
}

void HomeTabNews::onAggregatorEvent(Ks::CloudBrowser::AggregatorEvent& event) {
    if (event.commandId() == "AGG_EVENT")
        onNews(Ks::JSONNode(event.jsonArgs()));
    else if (event.commandId() == "AGG_RESPONSE")
        onResponse(Ks::JSONNode(event.jsonArgs()));
}

// Sorts the news by name. File changes and new versions are collected for the timer, some events
// are passed on unchanged, and others are rewritten first. Other names are ignored.
void HomeTabNews::onNews(const Ks::JSONNode& package) {
    // The page loads its lists of projects, folders and files itself. It repeats that after these events.
    static const std::set<Ks::HString> passedOn = {"folder_created", "folder_update", "project_updated",
                                                   "refreshRecentData"};
    const Ks::HString name = package["event"].asHString();
    // The page isn't told at once. The flag goes out with its next "ActivateHomeTab" or
    // "HomeTabCurrentContentType" message, which also clears it. For "moveItems" nothing else is
    // done here.
    if (name == "file_update" || name == "moveItems")
        page_.refreshRecentData = true;

    const Ks::JSONRef data = package["data"];
    if (name == "file_update") {
        const Ks::HString id = data["id"].asHString(), status = data["status"].asHString();
        changedFiles_[data["parentId"].asHString()].insert(id);
        // A file that is added and then removed before the timer fires stays in `changedFiles_`
        // but is no longer reported as added.
        if (status == "added")
            addedFiles_.insert(id);
        else if (status == "removed")
            addedFiles_.erase(id);
        sendFilesSoon();
    } else if (name == "get_versions_for_files") {
        newVersions_.insert(data["id"].asHString());
        sendFilesSoon();
    } else if (passedOn.contains(name)) {
        executeJavascriptEvent("AGG_EVENT", package);
    } else if (name == "project_created" || name == "project_creation_error") {
        package["event"] = "create_project";
        // Both outcomes reach the page as "create_project", and only a failure gets the error
        // status. `name` was copied before the event was renamed, so this test still sees the name
        // that arrived.
        if (name == "project_creation_error")
            package["status"] = "error";
        executeJavascriptEvent("AGG_EVENT", package);
    } else if (name == "tenant_allowed_actions_updated") {
        if (const auto hub = Browser::get()->currentTenant())
            page_.send("FolderPermissionsUpdated",
                       objectWith("canCreateControlledProject", hub->canCreateProjects()));
        else
            page_.send("HubDataChangedEvent", HomeTabUtility::describeCurrentHub());
    } else if (name == "new_milestone_created") {
        const Ks::HString id = data["id"].asHString();
        page_.send("MilestoneCreated", fileIn("lineageUrn", id, parentFolderOf(id)));
    }
}

void HomeTabNews::sendFilesSoon() {
    // A running timer isn't restarted. With changes at 0, 20 and 40 ms, all three are sent about
    // 50 ms after the first. Restarting would put off the message for as long as changes keep
    // coming.
    if (!fileTimer_.isActive())
        fileTimer_.start();
}

void HomeTabNews::sendFiles() {
    std::set<Ks::HString> folders;
    // `std::exchange` empties the member before the loop starts. The loop runs over its own set,
    // and a version that is recorded meanwhile waits for the next timer.
    for (const Ks::HString& lineage : std::exchange(newVersions_, {})) {
        const Ks::HString folder = parentFolderOf(lineage);
        // One message per folder is enough, because the page then loads the whole list. With A and
        // B in one folder and C in an unknown one, A and C are sent and B is left out. Files
        // without a known folder can't be grouped, so each of them is sent.
        if (folder.empty() || folders.insert(folder).second)
            page_.send("VersionCreated", fileIn("lineageUrn", lineage, folder));
    }
    for (const auto& [folder, files] : std::exchange(changedFiles_, {})) {
        const Ks::JSONNode json = objectWith("parentId", folder);
        for (const Ks::HString& id : files) {
            json["ids"].push_back(id);
            // Taking the id out while testing it also empties `addedFiles_`: each id in there was
            // put into `changedFiles_` too, so this loop comes across it.
            if (addedFiles_.erase(id) > 0)
                json["added"].push_back(id);
        }
        SendJavascriptEventTask::sendJSAggEvent(page_.jsObject(), "file_update", json.stringify());
    }
}

void HomeTabNews::onResponse(const Ks::JSONNode& response) {
    const Ks::JSONRef data = response["data"];
    const Ks::HString status = data["status"].asHString();
    const bool isPicture = data.exists("thumb") && data.exists("thumb_status");
    // `data` refers into `response`, so the folder that is added here is part of the message
    // passed on below. Only pictures get it, and only if their file is known.
    if (const auto folder = isPicture ? parentFolderOf(data["id"].asHString()) : Ks::HString();
        !folder.empty())
        data["parentId"] = folder;
    // A rename isn't passed on; it only marks the recent data as outdated. Other responses are
    // ignored.
    if (isPicture || status == "blocked_xref")
        executeJavascriptEvent("AGG_RESPONSE", response);
    else if (status == "renamed")
        page_.refreshRecentData = true;
}

void HomeTabNews::pushNotificationReceived(Ks::PushSubscriberEvent& event) {
    using Message = Ks::PushNotificationMessage;
    if (event.getSubscriberType() != "groupSubscription")
        return;
    const Ks::JSONNode notification(event.getMessage()), ids("[]");
    // One notification can hold several messages. New content is handled message by message, while
    // the ids of changed collaborations and properties are gathered into a single event after the
    // loop.
    for (const Ks::JSONRef& element : notification["message"].children()) {
        const Ks::JSONRef message = element["message"];
        const Ks::HString type = message["eventType"].asHString();
        if (type == Message::WipContentAvailable) {
            onContentAvailable(message);
        } else if (type == Message::CollaborationChanged || type == Message::LineagePropertiesChanged) {
            const Ks::HString lineage = message["wipLineageUrn"].asHString();
            // "wipLineageUrn" has priority; "lineageUrn" is used only if the former is empty.
            ids.push_back(lineage.empty() ? message["lineageUrn"].asHString() : lineage);
        }
    }
    if (ids.size() > 0)
        page_.send("CollaborationInfoChanged", objectWith("ids", ids));
}

void HomeTabNews::onContentAvailable(const Ks::JSONRef& message) {
    const Ks::HString folder = message["parentFolderUrn"].asHString();
    for (const Ks::JSONRef& conversion : page_.pendingConversions.children()) {
        // The record of a conversion doesn't know the new file's id yet, so it is found by file
        // name and folder. The lineage stored here is what `browserNotificationReceived` adds to
        // its message when the translation is finished. Only the first match is filled in.
        if (conversion["fileName"].asHString() == message["name"].asHString() &&
            conversion["parentFolderUrn"].asHString() == folder) {
            conversion["newFileLineageUrn"] =
                Ks::Store::lineageOfVersion(message["wipVersionUrn"].asHString());
            break;
        }
    }
    // This happens whether or not a conversion matched. The folder is only a condition here:
    // `sendFiles` looks it up again from the lineage.
    if (const Ks::HString lineage = message["wipLineageUrn"].asHString();
        !lineage.empty() && !folder.empty()) {
        newVersions_.insert(lineage);
        sendFilesSoon();
    }
}

void HomeTabNews::browserNotificationReceived(Ks::BrowserNotificationEvent& event) {
    const Ks::JSONNode notice(Ks::ToHString(event.jsonArgs()));
    const Ks::HString status = notice["status"].asHString();
    // Ends a conversion. A value that the pending record has under `knownKey` replaces the one in
    // the notice; without such a value the notice is sent as it came. The record is removed last,
    // since it must be read first. "ConversionStarted" doesn't come through here and so leaves the
    // record in place.
    const auto finish = [&](const char* name, const char* knownKey) {
        const Ks::HString lineage = notice["lineageUrn"].asHString();
        if (const auto known = page_.pendingConversions[lineage][knownKey].asHString(); !known.empty())
            notice[knownKey] = known;
        page_.send(name, notice);
        page_.pendingConversions.remove(lineage);
    };
    if (status == "ConversionStarted")
        page_.send("ConversionStartEvent", notice);
    else if (status == "TranslationFinished")
        finish("ConversionEvent", "newFileLineageUrn");
    else if (status == "ConversionFailed" || status == "TranslationFailed")
        finish("ConversionCanceledEvent", "fileName");
}

// ---- options

void HomeTabNews::optionValueChanged(Ks::OptionEvent& event) {
    // Before the change the option still has its old value, and the code below sends current
    // values.
    if (event.timing() == Ks::Event::before || !event.option())
        return;
    const Ks::HString& id = event.option()->id();
    if (id == "LogApphomePerformance")
        page_.send(id, objectWith("enablePerformanceLogs",
                                  HomeTabUtility::isApphomePerformanceLogsEnabled() ? "ON" : "OFF"));
    if (id == "cdeLogLevel")
        page_.send("cdeLogLevelUpdated", objectWith("cdeLogLevel", event.option()->toString()));
    if (id == "DefaultDocument" || Ks::GeneralOptionGroup::isIntentDrivenDesignExperienceOptionId(id))
        page_.sendEventToCDEApp("UpdateNewDocumentMenu", HomeTabSchemas::getNewDocumentTypes());
    // This option is recognized by its address, not by its id. `consent` must therefore stay a
    // reference, as the address of a copy would never match.
    if (const auto& consent = Ks::ProductUsageDataGroup::get()->dapEnabled; event.option() == &consent)
        page_.sendEventToCDEApp("DapEnabled", consent() ? "true" : "false");
    if (id == "FirstLaunchUserIntent")
        onIntentChanged();
}

void HomeTabNews::onIntentChanged() {
    auto* const options = Ks::GeneralOptionGroup::get();
    // The last shown notification is reset only if the intent really differs from the selected
    // one. The page is told in either case.
    if (options->selectedUserIntent() != options->userIntent()) {
        options->selectedUserIntent(options->userIntent());
        options->lastNotificationShown(0);
    }
    const Ks::JSONNode json;
    HomeTabUtility::describeUserIntent(json);
    page_.send("IntentChanged", json);
}

// ---- copying, moving, deleting

HomeTabFileNews::HomeTabFileNews(HomeTabPage& page) : page_(page) {
    Ks::AddInFileEventSource::get()->subscribe(this);
    Ks::DocumentEventSource::get()->subscribe(this);
    Ks::CloudFileStoreEventSource::get()->subscribe(this);
    UploadFilesSource::get()->subscribe(this);
    // No interval is set here, because `checkUploadQueueAndNotifyHomeTab` passes one with each
    // start.
    queueTimer_.setSingleShot(true);
    queueTimer_.callOnTimeout([this] { sendQueuedFiles(); });
}

void HomeTabFileNews::sendFileEvent(const char* name, const FileEvent& event) {
    // The files' source folder decides: if another folder is open, or the event names none,
    // nothing is sent.
    if (page_.isCurrentOpenFolder(event.sourceFolderURN()))
        page_.send(name, createJSONPayloadForFileEvent(event));
}

void HomeTabFileNews::sendCopyEvent(const char* name, const FileEvent& event) {
    // While the samples are shown, copies are reported whatever folder they come from.
    if (page_.isCurrentOpenFolder(event.sourceFolderURN()) || page_.shows(ContentType::Samples))
        page_.send(name, createJSONPayloadForFileEvent(event));
}

// ---- opening

void HomeTabFileNews::documentFullyOpened(Ks::DocumentEvent& event) {
    const Ks::Document* document = event.document();
    if (!document)
        return;
    // For a design in a project, the record of its cached file always has the present folder, even if the
    // design was moved.
    if (const auto file = Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(document->path())))
        return sendDocumentEventToCDEApp(file->parentFolderUrn, file->lineageUrn);
    // Documents without such a record are reported with the folder and lineage that they hold
    // themselves.
    sendDocumentEventToCDEApp(Ks::ToHString(document->parentFolderUrn()),
                              Ks::ToHString(document->lineageId()));
}

void HomeTabFileNews::documentOpenFailed(Ks::DocumentOpenFailedEvent& event) {
    sendDocumentEventToCDEApp(event.parentFolderUrn(), event.lineageId());
}

void HomeTabFileNews::nonVeltraCADDocumentOpened(Ks::NonVeltraCADDocumentEvent& event) {
    sendDocumentEventToCDEApp(event.parentFolderUrn(), event.lineageUrl());
}

void HomeTabFileNews::sendDocumentEventToCDEApp(const Ks::HString& folderUrn, const Ks::HString& lineage) {
    // The erasure stands outside the condition below, where a short circuit could skip it. So the
    // entry is used up by the first result, even a failed opening, and a file opened from a search
    // is reported even if its folder isn't shown.
    const bool wasSearched = std::erase(page_.searchedFilesBeingOpened, lineage) > 0;
    if (wasSearched || page_.isCurrentOpenFolder(folderUrn) || page_.isCurrentExpandedFolder(folderUrn) ||
        page_.shows(ContentType::Samples) || page_.shows(ContentType::Recents))
        page_.send("FileOpenEvent", fileIn("fileId", lineage, folderUrn));
}

// ---- uploading

void HomeTabFileNews::fileUploadProgress(Ks::CloudFileStoreEvent& event) {
    const Ks::JSONNode news(Ks::ToHString(event.JSONParams()));
    const Ks::HString progress = news["itemProgress"].asHString();
    if (progress == Browser::kCreated) {
        // The archive must be tracked first, so that the snapshot sent next can list it.
        trackZipUpload(news["itemJson"]);
        checkUploadQueueAndNotifyHomeTab();
    } else if (progress == Browser::kFailed) {
        uploadCanceled(event);
    } else if (progress == Browser::kComplete) {
        const Upload upload = uploadOf(event);
        // A finished archive leaves the list before the snapshot is made. For other files nothing
        // was removed, so no snapshot is needed here, but the completion below is still sent.
        if (std::erase_if(page_.nonImmediateUploadFiles, sameAs(upload)) > 0)
            checkUploadQueueAndNotifyHomeTab();
        sendUploadCompleteEvent(upload.fileUri, upload.parentFolderUrn);
    }
}

void HomeTabFileNews::trackZipUpload(const Ks::JSONRef& item) {
    if (item["fileExtension"].asHString() != "zip" || !item.exists("entityExtension") ||
        !item.exists("parentVd"))
        return;
    const Ks::HString name = item["name"].asHString();
    // `name` is either the whole file name, as for "Photos.zip", or only the first part of it, as for
    // "Bracket.step.zip".
    const Ks::HString fileName =
        name.ends_with(".zip") ? name : name + "." + item["entityExtension"].asHString() + ".zip";
    // The id stays empty until `fileUploaded` fills it in. With the name "Bracket" and the entity
    // extension "step", the file name becomes "Bracket.step.zip".
    const Upload archive{item["parentVd"].asHString(), name, fileName, {}};
    // A repeated progress event for the same archive adds no second entry.
    if (std::ranges::none_of(page_.nonImmediateUploadFiles, sameAs(archive)))
        page_.nonImmediateUploadFiles.push_back(archive);
}

void HomeTabFileNews::fileUploaded(Ks::CloudFileStoreEvent& event) {
    const Upload upload = uploadOf(event);
    const auto archive = std::ranges::find_if(page_.nonImmediateUploadFiles, sameAs(upload));
    // For a tracked archive the upload isn't the end. Only its id is stored, and the completion is
    // sent when `fileUploadProgress` reports it as complete. Other files are finished here.
    if (archive != page_.nonImmediateUploadFiles.end()) {
        archive->fileUri = upload.fileUri;
        return;
    }
    checkUploadQueueAndNotifyHomeTab();
    sendUploadCompleteEvent(upload.fileUri, upload.parentFolderUrn);
}

void HomeTabFileNews::uploadCanceled(Ks::CloudFileStoreEvent& event) {
    const Upload upload = uploadOf(event);
    // Removed before the queue is checked, so that the next snapshot doesn't list the archive.
    // Failed uploads come through here as well.
    std::erase_if(page_.nonImmediateUploadFiles, sameAs(upload));
    sendUploadCancelEvent(upload.fileUri, upload.parentFolderUrn);
    checkUploadQueueAndNotifyHomeTab();
}

/// Tells the page which files are being uploaded to the open folder. The longer the upload queue is, the less
/// often it is told, so that a long queue doesn't keep the window busy.
void HomeTabFileNews::checkUploadQueueAndNotifyHomeTab() {
    // With 20 waiting files the page is told at once, with 21 after 500 ms, and with 3000 after
    // 3000 ms, that is 1 ms per file above the minimum. A running timer keeps the delay it was
    // started with.
    constexpr int shortQueue = 20, shortest = 500;
    const int waiting = Ks::CloudService::CloudFileStore::get()->numQueuedFiles();
    if (waiting <= shortQueue)
        sendQueuedFiles();
    else if (!queueTimer_.isActive())
        queueTimer_.start(std::max(shortest, waiting));
}

void HomeTabFileNews::sendQueuedFiles() {
    // The folder is read now, not when the timer was started, so a delayed snapshot describes the
    // folder that is open at this moment.
    const Ks::HString files = page_.getQueuedFilesJson(page_.pageState["currentOpenFolderUrn"].asHString());
    // An empty list is sent too, so that the page learns that no upload is left.
    if (files.empty())
        return page_.sendEventToCDEApp("FileUploadEvent", "[]");
    const Ks::JSONNode snapshot = objectWith("files", files);
    snapshot["parentId"] = page_.pageState["currentOpenFolderId"].asHString();
    page_.send("FileUploadEvent", snapshot);
}

void HomeTabFileNews::sendUploadCompleteEvent(const Ks::HString& id, const Ks::HString& folderUrn) {
    // The presence of "lastUploadFolderUrn" is enough; its value isn't compared with the folder.
    // Without an id there is nothing the page could match, so nothing is sent.
    if (!id.empty() &&
        (page_.pageState.exists("lastUploadFolderUrn") || page_.isCurrentOpenFolder(folderUrn)))
        page_.send("FileUploadCompleteEvent", fileIn("fileId", id, folderUrn));
}

void HomeTabFileNews::sendUploadCancelEvent(const Ks::HString& id, const Ks::HString& folderUrn) {
    // Unlike a completion, a cancellation is sent whatever folder is open. `fileUploadCanceled`
    // passes no folder, so it is looked up by the id.
    if (!id.empty())
        page_.send("FileUploadCancelEvent",
                   fileIn("fileId", id, folderUrn.empty() ? parentFolderOf(id) : folderUrn));
}

}  // namespace Ku::Commands
