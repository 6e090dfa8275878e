#include "UI/Commands/Collaboration/Comments/CommentsFollower.h"

#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Collaboration/Comments/ActivityFeedController.h"
#include "UI/Commands/Collaboration/Comments/CommentCommands.h"
#include "UI/Commands/Collaboration/Comments/CommentsHandler.h"

namespace Ku::Commands {

using Comments::Service;
using Ks::HString;
using Ks::JSONNode;
using Ks::CloudService::CloudFileStore;

namespace {

CommentsHandler& handler() {
    return CommentsHandler::instance();
}

/// Returns the file of a design in a project, even while its first version is still being uploaded.
std::unique_ptr<Ks::CloudService::CloudFile> cloudFileOf(const Ks::IString& path) {
    return CloudFileStore::get()->fileByPath(Ks::toPath(path));
}

bool isMissing(const HString& lineage) {
    return Ks::DesignStates::get()->of(lineage).isMissing();
}

}  // namespace

CommentsFollower::CommentsFollower(ActivityFeedController& panel) : panel_(panel) {
    Ks::DocumentEventSource::get()->subscribe(this);
    Ks::AssetEventSource::get()->subscribe(this);
    Ks::DRSEventSource::get()->subscribe(this);
    Ks::CloudFileStoreEventSource::get()->subscribe(this);
    SessionEventSource::get()->subscribe(this);
    Ks::OnlineStatusEventSource::get()->subscribe(this);
    Ks::PulsaroEventSource::get()->subscribe(this);
}

void CommentsFollower::stop() {
    Service::get()->taskExecutor()->stop();
    Ks::DocumentEventSource::get()->unsubscribe(this);
    Ks::AssetEventSource::get()->unsubscribe(this);
    Ks::OnlineStatusEventSource::get()->unsubscribe(this);
    Ks::PulsaroEventSource::get()->unsubscribe(this);
}

// ---- the session

bool CommentsFollower::hasSession() {
    return CloudFileStore::get()->isSignedIn();
}

/// Receives the comments of other people only while the user is online.
void CommentsFollower::updateOnline() {
    handler().isOnline(hasSession() && Ks::OnlineStatusController::get()->isOnline());
    Comments::ServiceTaskExecutor& executor = *Service::get()->taskExecutor();
    if (handler().isOnline())
        executor.currentStatus() == executor.paused ? executor.resume() : executor.start();
    else if (executor.currentStatus() == executor.running)
        executor.pause();
}

void CommentsFollower::hubSwitched(Ks::CloudFileStoreEvent&) {
    panel_.load(true);
}

void CommentsFollower::onPulsaroNotificationEvent(Ks::PulsaroEvent& event) {
    panel_.load(event.messageType() == Ks::PulsaroEvent::signedIn);
}

void CommentsFollower::onlineStatusChanged(Ks::OnlineStatusChangeEvent&) {
    panel_.load(true);
    panel_.fillEmptyPlace();
    if (!handler().isOnline())
        return;
    for (const auto& session : SessionMgr::documentSessions())
        Service::get()->onDocumentSwitched(session->document());
}

void CommentsFollower::onSignOut(Ks::CloudFileStoreEvent&) {
    handler().onSignOut();
    Service::get()->taskExecutor()->stop();
    panel_.releaseWebControl();
}

// ---- designs

Ks::Document* CommentsFollower::shownDocument() {
    const DocumentSession* const session = SessionMgr::get()->activeDocumentSession();
    return session ? session->document() : nullptr;
}

void CommentsFollower::documentSwitched() {
    const Ks::Document* const document = currentDocument_.get();
    const JSONNode json;
    json["lineage"] = document ? document->lineageUrl() : Ks::IString();
    json["documentUri"] = document ? document->url() : Ks::IString();
    panel_.sendJavascriptEvent("preDocumentSwitch", json.stringify());
    using Operation = Ks::OperationContext;
    if (!document || Operation::isOperationActive(Operation::eApplicationClosing) ||
        Operation::isOperationActive(Operation::eUserLoggingOut))
        return;
    updateOnline();
    if (handler().isOnline())
        Service::get()->onDocumentSwitched(document);
    sendDocumentInfo("DocumentSwitched");
}

void CommentsFollower::sendDocumentInfo(const HString& event) {
    // While the home tab is shown, the page keeps the last active design, to which the user will return.
    const Ks::Document* const document = currentDocument_.get();
    if (!panel_.jsObject() || !document || !document->activeAsset())
        return;
    const auto file = cloudFileOf(document->path());
    const bool isEarlier = Ks::EarlierVersions::isEarlierVersion(*document);
    const JSONNode json;
    json["whileSaving"] = file && file->isUploading();
    json["documentInfo"]["documentUri"] = file ? file->versionUrn : "";
    json["documentInfo"]["lineageUri"] = file ? file->lineageUrn : "";
    json["documentInfo"]["isEarlierVersion"] = isEarlier;
    json["documentInfo"]["docTypeName"] = document->documentType()->identifier();
    // What the user has begun to write about these designs belongs to the shown one now. A configuration that
    // is older than its configured design was the standard design before. If the user still looks at it, his
    // text stays there.
    const auto design = file && !isEarlier ? Ks::LocalService::get()->item(file->lineageUrn) : std::nullopt;
    if (design) {
        for (const auto& [row, configuration] : Ks::Store::configurationsOf(design->id)) {
            if (configuration.created < design->created && !CommentsHandler::openDesign(configuration.id))
                json["documentInfo"]["formerDesigns"].push_back(configuration.id);
        }
        // If the former design was restored meanwhile, his text stays there, too.
        const auto former = formerDesigns_.find(document->path());
        if (former != formerDesigns_.end() && isMissing(former->second))
            json["documentInfo"]["formerDesigns"].push_back(former->second);
    }
    panel_.sendJavascriptEvent(event, json.stringify());
}

void CommentsFollower::sessionPostActivateForAsset(SessionEvent& event) {
    if (!event.assetSession())
        return;
    Ks::Document* const document = event.assetSession()->documentSession()->document();
    const bool isOther = document && document != currentDocument_.get();
    if (isOther) {
        CommentCommands::end();
        currentDocument_ = document;
    }
    // Also needed for the same design: the service may have reported that it is a sample while the home tab
    // was shown.
    panel_.updateVisibility();
    if (isOther)
        documentSwitched();
    handler().onSessionPostActivateForAsset();
}

/// The service reports that a design is a sample only when the design is already shown.
void CommentsFollower::readOnlyStateChanged(Ks::DRSEvent& event) {
    if (event.document() == shownDocument())
        panel_.updateVisibility();
}

void CommentsFollower::documentPreSave(Ks::DocumentEvent& event) {
    if (event.document() == shownDocument())
        panel_.sendJavascriptEvent("SavingDocument", "{}");
}

void CommentsFollower::documentSaved(Ks::DocumentEvent& event) {
    // Noted now, since a design that is deleted only after it was copied keeps what was written about it.
    const Ks::IString& path = event.document()->path();
    const Ks::IString& formerPath = event.document()->previousSavePath();
    const auto former = formerPath != path ? cloudFileOf(formerPath) : nullptr;
    if (former && isMissing(former->lineageUrn))
        formerDesigns_[path] = former->lineageUrn;
    if (event.document() != shownDocument())
        return;
    panel_.updateVisibility();
    // Tells the page which design the tab shows, since that is another one after Save As.
    sendDocumentInfo("ActivityFeedRefresh");
}

/// Update References can bring another shape to the point of a comment that isn't posted yet.
void CommentsFollower::assetRefAdded(Ks::AssetEvent& event) {
    if (currentDocument_ && event.asset() == currentDocument_->activeAsset())
        sendDocumentInfo("ActivityFeedRefresh");
}

void CommentsFollower::documentPreClose(Ks::DocumentEvent& event) {
    const auto file = cloudFileOf(event.document()->path());
    // The comments are still needed if another version of the design is open.
    if (file && !CommentsHandler::openDesign(file->lineageUrn, event.document()))
        Service::get()->onCloudFileToBeClosed(*file);
    if (event.document() != currentDocument_.get())
        return;
    currentDocument_ = nullptr;
    documentSwitched();
}

void CommentsFollower::fileUploaded(Ks::CloudFileStoreEvent& event) {
    const auto file = cloudFileOf(event.getFilePath());
    if (!file || !file->isReady())
        return;
    updateOnline();
    Service::get()->onCloudFileUploaded(*file);
    handler().onDocumentUploaded(*file);
    // The comments of a new design can be received only after its upload.
    if (const Ks::Document* const design = CommentsHandler::openDesign(file->lineageUrn))
        Service::get()->onDocumentSwitched(design);
    if (currentDocument_ && currentDocument_->path() == event.getFilePath())
        sendDocumentInfo("ActivityFeedRefresh");
}

void CommentsFollower::uploadCanceled(Ks::CloudFileStoreEvent& event) {
    const Ks::JSONNode news(Ks::ToHString(event.JSONParams()));
    handler().onDocumentUploadCanceled(Ks::ToHString(event.getLineageUri()), news["reason"].asIString());
    sendDocumentInfo("ActivityFeedRefresh");
}

}  // namespace Ku::Commands
