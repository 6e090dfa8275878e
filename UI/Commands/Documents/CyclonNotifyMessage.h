#pragma once

#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Framework/Command.h"

namespace Ku::Commands {

/// Turns what goes wrong with uploads and downloads into notices, and shows the whole text when one is
/// clicked.
class CyclonNotifyMessageCmdDef : public CommandDefinition,
                                  private Ks::NotificationsEventSite,
                                  private Ks::CloudFileStoreEventSite {
public:
    CyclonNotifyMessageCmdDef();
    static Info* info();
    /// The sender of notices about recovered designs.
    static const Ks::IString& notificationClientID();

protected:
    bool onIsApplicable(const CommandContext* context) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;

private:
    void errorMessage(Ks::CloudFileStoreErrorEvent& event) override;
    void recoveryFileDeleted(Ks::CloudFileStoreEvent& event) override;
    void onActivateNotification(Ks::ActivateNotificationEvent& event) override;
};

}  // namespace Ku::Commands
