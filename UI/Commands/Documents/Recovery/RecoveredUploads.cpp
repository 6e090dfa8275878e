#include "Platform/Data/Cloud/CloudFileStore.h"
#include "UI/Commands/Documents/CyclonNotifyMessage.h"

namespace Ku::Commands {

namespace {

using Ks::OldNotificationCenter;
using Ks::CloudService::CloudFileStore;

/// Shows a notice about the files that an earlier session has left in the upload queue, until they have
/// arrived.
class RecoveredUploads : public Ks::CloudFileStoreEventSite, public Ks::NotificationsEventSite {
public:
    RecoveredUploads() {
        Ks::CloudFileStoreEventSource::get()->subscribe(this);
        Ks::NotificationsEventSource::get()->subscribe(this);
    }

private:
    void userAuthenticated(Ks::CloudFileStoreEvent&) override {
        // A design may have been saved several times.
        std::set<Ks::HString> waiting;
        for (const auto& upload : CloudFileStore::get()->getAllQueuedFiles())
            waiting.insert(upload.lineageUrn);
        if (waiting.empty())
            return;
        withdraw(CyclonNotifyMessageCmdDef::notificationClientID());
        OldNotificationCenter::get()->sendNotification(
            localizedString("RecoveredUploadsTitle", "Uploads from your last session"),
            localizedString("RecoveredUploads",
                            "Files that had not reached their project yet: %1%. Their upload goes on while "
                            "you are online.",
                            waiting.size()),
            localizedString("RecoveredUploadsLink", "Show the uploads"), {},
            CyclonNotifyMessageCmdDef::notificationClientID(),
            Ks::OldNotificationType::makeByType(Ks::OldNotificationType::started));
    }

    /// When the upload queue is empty, removes the warnings about uploads. The event that is fired here makes
    /// `CyclonNotifyMessageCmdDef` remove the notice that this class has shown.
    void fileUploaded(Ks::CloudFileStoreEvent& event) override {
        if (CloudFileStore::get()->numQueuedFiles() > 0)
            return;
        Ks::CloudFileStoreEventSource::get()->fireRecoveryFileDeleted(event);
        withdraw(CloudFileStore::notificationWarningClientID());
    }
    void uploadCanceled(Ks::CloudFileStoreEvent& event) override { fileUploaded(event); }

    void onActivateNotification(Ks::ActivateNotificationEvent& event) override {
        if (event.notification()->contextInfo().clientID() !=
            CyclonNotifyMessageCmdDef::notificationClientID())
            return;
        CommandContext context = CommandContext::activeContext(CommandContext::click);
        context.addArgument("tab", L"UploadsTab");
        CommandDefinitionMgr::get()->executeCommand(L"ShowJobManagerDlgCmd", context);
    }

    static void withdraw(const Ks::IString& client) {
        std::vector<Ks::Notification*> notices;
        OldNotificationCenter::get()->notificationsByClientID(client, notices);
        for (const Ks::Notification* notice : notices)
            OldNotificationCenter::get()->remove(notice);
    }
};
RecoveredUploads recoveredUploads;

}  // namespace
}  // namespace Ku::Commands
