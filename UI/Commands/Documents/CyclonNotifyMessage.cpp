#include "UI/Commands/Documents/CyclonNotifyMessage.h"

#include "Platform/Base/Log.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

using Ks::CloudService::CloudFileStore;

KU_ADDIN_MEMBER(CyclonNotifyMessageCmdDef);

CyclonNotifyMessageCmdDef::CyclonNotifyMessageCmdDef() : CommandDefinition(info(), true) {
    joinCommandGroup(CommandGroup::BaseGroup);
    scriptable(false);
    Ks::NotificationsEventSource::get()->subscribe(this);
    Ks::CloudFileStoreEventSource::get()->subscribe(this);
}

Info* CyclonNotifyMessageCmdDef::info() {
    static Info info{L"CyclonNotifyMessageCommand",
                     localizedString("CyclonNotifyMessageCommand", "Veltra Team Notification")};
    return &info;
}

const Ks::IString& CyclonNotifyMessageCmdDef::notificationClientID() {
    static const Ks::IString id = L"CyclonNotifyRecovery";
    return id;
}

bool CyclonNotifyMessageCmdDef::onIsApplicable(const CommandContext*) const {
    const auto* store = CloudFileStore::get();
    return store && !store->isBlocking();
}

std::unique_ptr<CommandBase> CyclonNotifyMessageCmdDef::onCreateCommand(const CommandContext& context) {
    /// Others hear of the activation; there is nothing more to do.
    class NotifyMessageCmd : public Command {
    public:
        using Command::Command;

    protected:
        ECommandType onCommandType() const override { return undisturbing; }
    };
    return std::make_unique<NotifyMessageCmd>(this, context);
}

void CyclonNotifyMessageCmdDef::errorMessage(Ks::CloudFileStoreErrorEvent& event) {
    if (!event.flag)
        Ks::appLog(Ks::LogType::error, event.message);
    const Ks::IString link =
        localizedString("CyclonErrorMessageInformationText", "Click here to view error message.");
    Ks::OldNotificationCenter::get()->sendNotification(event.title, event.message, link, {},
                                                       CloudFileStore::notificationErrorClientID(),
                                                       Ks::OldNotificationType::makeByType(5));
}

void CyclonNotifyMessageCmdDef::onActivateNotification(Ks::ActivateNotificationEvent& event) {
    const Ks::Notification* notification = event.notification();
    if (!Ks::OldNotificationCenter::get()->exists(notification))
        return;
    const Ks::IString& client = notification->contextInfo().clientID();
    const Ks::IString text = Ks::Strings::sanitizeName(notification->subTitle());
    if (client == CloudFileStore::notificationErrorClientID()) {
        MessageBox::error(text);
    } else if (client == CloudFileStore::notificationWarningClientID()) {
        MessageBox::warning(text);
    } else if (client == notificationClientID()) {
        executeCommand(CommandContext::activeContext(CommandContext::click));
        event.handled(false);
    }
}

void CyclonNotifyMessageCmdDef::recoveryFileDeleted(Ks::CloudFileStoreEvent&) {
    const auto* store = CloudFileStore::get();
    if (!store || !store->getAllQueuedFiles().empty())
        return;
    std::vector<Ks::Notification*> notices;
    Ks::OldNotificationCenter::get()->notificationsByClientID(notificationClientID(), notices);
    if (notices.size() == 1)
        Ks::OldNotificationCenter::get()->remove(notices.front());
}

}  // namespace Ku::Commands
