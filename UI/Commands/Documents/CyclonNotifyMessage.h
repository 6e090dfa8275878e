#pragma once

#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

/// Shows a notice for each error of an upload or download, and the whole text when the user clicks the
/// notice.
class CyclonNotifyMessageCmdDef : public SimpleCommand,
                                  private Ks::NotificationsEventSite,
                                  private Ks::CloudFileStoreEventSite {
public:
    CyclonNotifyMessageCmdDef();
    /// The client ID of the notice about uploads that the last session has left.
    static const Ks::IString& notificationClientID();

private:
    void errorMessage(Ks::CloudFileStoreErrorEvent& event) override;
    void userAuthenticated(Ks::CloudFileStoreEvent& event) override;
    void recoveryFileDeleted(Ks::CloudFileStoreEvent& event) override;
    void onActivateNotification(Ks::ActivateNotificationEvent& event) override;
};

}  // namespace Ku::Commands
