#pragma once

#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

/// Turns what goes wrong with uploads and downloads into notices, and shows the whole text when one is
/// clicked.
class CyclonNotifyMessageCmdDef : public SimpleCommand,
                                  private Ks::NotificationsEventSite,
                                  private Ks::CloudFileStoreEventSite {
public:
    CyclonNotifyMessageCmdDef();
    /// The sender of notices about recovered designs.
    static const Ks::IString& notificationClientID();

private:
    void errorMessage(Ks::CloudFileStoreErrorEvent& event) override;
    void userAuthenticated(Ks::CloudFileStoreEvent& event) override;
    void recoveryFileDeleted(Ks::CloudFileStoreEvent& event) override;
    void onActivateNotification(Ks::ActivateNotificationEvent& event) override;
};

}  // namespace Ku::Commands
