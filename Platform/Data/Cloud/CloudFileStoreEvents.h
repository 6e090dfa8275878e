#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Object.h"
#include "Platform/Base/Text.h"

namespace Ks {

/// An event about hubs, the session or files that are being uploaded. Each kind of event sets only the
/// members that it needs.
class CloudFileStoreEvent : public Event {
public:
    explicit CloudFileStoreEvent(HString regionId = {}, int timing = plain)
        : Event(timing), regionId_(std::move(regionId)) {}

    const HString& regionId() const { return regionId_; }
    void regionId(HString id) { regionId_ = std::move(id); }
    const IString& getFilePath() const { return filePath; }
    const IString& getDisplayName() const { return displayName; }
    const IString& getLineageUri() const { return lineageUri; }
    const IString& getFolderId() const { return folderId; }
    const IString& JSONParams() const { return jsonParams; }
    void JSONParams(IString json) { jsonParams = std::move(json); }
    /// The script object of the page that is being closed.
    Object* getBrwoserJsObject() const { return browserJsObject; }

    HString hubUrl;
    /// The id of the project for which the user has switched the hub, or empty.
    IString contextText;
    /// The cached file. For an import, no file exists at this path.
    IString filePath;
    /// The user's file for an import, otherwise the cached file.
    IString queuedFilePath;
    IString displayName;
    IString lineageUri;
    IString versionUri;
    IString folderId;
    HString objectUrl;
    HString workflowId;
    HString workflowType;
    IString jsonParams;
    Object* browserJsObject = nullptr;

private:
    HString regionId_;
};

/// A message of the file store for the user.
class CloudFileStoreErrorEvent : public Event {
public:
    CloudFileStoreErrorEvent(IString message, bool isLogged, IString title)
        : message(std::move(message)), title(std::move(title)), isLogged(isLogged) {}
    IString message;
    IString title;
    /// Whether the message is in the log already.
    bool isLogged;
};

class CloudFileStoreEventSite : public EventSite {
public:
    virtual void userAuthenticated(CloudFileStoreEvent&) {}
    virtual void sessionReady(CloudFileStoreEvent&) {}
    virtual void hubReady(CloudFileStoreEvent&) {}
    virtual void newHubReady(CloudFileStoreEvent&) {}
    virtual void hubSwitched(CloudFileStoreEvent&) {}
    virtual void onPreSignOut(CloudFileStoreEvent&) {}
    virtual void onSignOut(CloudFileStoreEvent&) {}
    virtual void browserViewerDestroying(CloudFileStoreEvent&) {}
    virtual void documentQueued(CloudFileStoreEvent&) {}
    virtual void fileUploadProgress(CloudFileStoreEvent&) {}
    virtual void fileUploaded(CloudFileStoreEvent&) {}
    virtual void uploadCanceled(CloudFileStoreEvent&) {}
    virtual void recoveryFileDeleted(CloudFileStoreEvent&) {}
    virtual void errorMessage(CloudFileStoreErrorEvent&) {}
};

class CloudFileStoreEventSource : public EventSource<CloudFileStoreEventSite> {
public:
    static CloudFileStoreEventSource* get();

    using Site = CloudFileStoreEventSite;
    void fireUserAuthenticated(CloudFileStoreEvent& event) { fire(&Site::userAuthenticated, event); }
    void fireSessionReady(CloudFileStoreEvent& event) { fire(&Site::sessionReady, event); }
    void fireHubReady(CloudFileStoreEvent& event) { fire(&Site::hubReady, event); }
    void fireNewHubReady(CloudFileStoreEvent& event) { fire(&Site::newHubReady, event); }
    void fireHubSwitched(CloudFileStoreEvent& event) { fire(&Site::hubSwitched, event); }
    void firePreSignOut(CloudFileStoreEvent& event) { fire(&Site::onPreSignOut, event); }
    void fireSignOut(CloudFileStoreEvent& event) { fire(&Site::onSignOut, event); }
    void fireBrowserViewerDestroying(CloudFileStoreEvent& event) {
        fire(&Site::browserViewerDestroying, event);
    }
    void fireDocumentQueued(CloudFileStoreEvent& event) { fire(&Site::documentQueued, event); }
    void fireFileUploadProgress(CloudFileStoreEvent& event) { fire(&Site::fileUploadProgress, event); }
    void fireFileUploaded(CloudFileStoreEvent& event) { fire(&Site::fileUploaded, event); }
    void fireUploadCanceled(CloudFileStoreEvent& event) { fire(&Site::uploadCanceled, event); }
    void fireRecoveryFileDeleted(CloudFileStoreEvent& event) { fire(&Site::recoveryFileDeleted, event); }
    void fireErrorMessage(CloudFileStoreErrorEvent& event) { fire(&Site::errorMessage, event); }
};

}  // namespace Ks
