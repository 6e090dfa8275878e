#pragma once

#include "Platform/Base/Option.h"
#include "Platform/Data/Cloud/AddInFileEvents.h"
#include "Platform/Data/Cloud/AggregatorEvent.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Session/PushNotifications.h"
#include "UI/Commands/Projects/Upload/UploadEvents.h"

#include <QtCore/QTimer>

namespace Ku::Commands {

class HomeTabPage;

/// Tells a page about changes in the service and in the options, as long as this object exists.
class HomeTabNews : private Ks::CloudBrowser::AggregatorEventSite,
                    private Ks::PushSubscriberEventSite,
                    private Ks::BrowserNotificationEventSite,
                    private Ks::OptionEventSite {
public:
    explicit HomeTabNews(HomeTabPage& page);

private:
    void onAggregatorEvent(Ks::CloudBrowser::AggregatorEvent& event) override;
    void pushNotificationReceived(Ks::PushSubscriberEvent& event) override;
    void browserNotificationReceived(Ks::BrowserNotificationEvent& event) override;
    void optionValueChanged(Ks::OptionEvent& event) override;

    void onNews(const Ks::JSONNode& package);
    void onResponse(const Ks::JSONNode& response);
    void onContentAvailable(const Ks::JSONRef& message);
    void onIntentChanged();
    /// Later sends one message for all changes in a folder. Thousands of files may arrive during an import,
    /// and the page loads the whole list after each message.
    void sendFilesSoon();
    void sendFiles();
    /// Passes a message of the `AggregatorEventSource` to the page, but later, so that the page gets it after
    /// the events that are sent now.
    void executeJavascriptEvent(const Ks::HString& commandId, const Ks::JSONRef& json);

    HomeTabPage& page_;
    /// The lineages of changed files, by the ids of their folders.
    std::map<Ks::HString, std::set<Ks::HString>> changedFiles_;
    /// Those of them that are new in their folder, or restored.
    std::set<Ks::HString> addedFiles_;
    /// The lineages that have a new version.
    std::set<Ks::HString> newVersions_;
    QTimer fileTimer_;
};

/// Tells a page about files that are copied, moved, deleted, opened or uploaded in the lists that it shows,
/// as long as this object exists.
class HomeTabFileNews : private Ks::AddInFileEventSite,
                        private Ks::DocumentEventSite,
                        private Ks::CloudFileStoreEventSite,
                        private UploadFilesSite {
public:
    explicit HomeTabFileNews(HomeTabPage& page);

private:
    using FileEvent = Ks::AddInFileEvent;
    void preCopy(FileEvent& event) override { sendCopyEvent("FileCopyStartEvent", event); }
    void postCopy(FileEvent& event) override { sendCopyEvent("FileCopyEvent", event); }
    void copyCanceled(FileEvent& event) override { sendCopyEvent("FileCopyCanceledEvent", event); }
    void preMove(FileEvent& event) override { sendFileEvent("FileMoveStartEvent", event); }
    void postMove(FileEvent& event) override { sendFileEvent("FileMoveEvent", event); }
    void moveCanceled(FileEvent& event) override { sendFileEvent("FileMoveCanceledEvent", event); }
    void preDelete(FileEvent& event) override { sendFileEvent("FileDeleteStartEvent", event); }
    void postDelete(FileEvent& event) override { sendFileEvent("FileDeleteEvent", event); }
    void deleteCanceled(FileEvent& event) override { sendFileEvent("FileDeleteCanceledEvent", event); }
    void sendFileEvent(const char* name, const FileEvent& event);
    void sendCopyEvent(const char* name, const FileEvent& event);

    void documentAlreadyOpen(Ks::DocumentEvent& event) override { documentFullyOpened(event); }
    void documentFullyOpened(Ks::DocumentEvent& event) override;
    void documentOpenFailed(Ks::DocumentOpenFailedEvent& event) override;
    void nonVeltraCADDocumentOpened(Ks::NonVeltraCADDocumentEvent& event) override;
    void sendDocumentEventToCDEApp(const Ks::HString& folderUrn, const Ks::HString& lineage);

    void fileUploadCanceled(FileUploadCancelEvent& event) override {
        sendUploadCancelEvent(Ks::ToHString(event.fileId()), {});
    }
    void documentQueued(Ks::CloudFileStoreEvent&) override { checkUploadQueueAndNotifyHomeTab(); }
    void fileUploadProgress(Ks::CloudFileStoreEvent& event) override;
    void fileUploaded(Ks::CloudFileStoreEvent& event) override;
    void uploadCanceled(Ks::CloudFileStoreEvent& event) override;
    void trackZipUpload(const Ks::JSONRef& item);
    void checkUploadQueueAndNotifyHomeTab();
    void sendQueuedFiles();
    void sendUploadCompleteEvent(const Ks::HString& id, const Ks::HString& folderUrn);
    void sendUploadCancelEvent(const Ks::HString& id, const Ks::HString& folderUrn);

    HomeTabPage& page_;
    QTimer queueTimer_;
};

}  // namespace Ku::Commands
