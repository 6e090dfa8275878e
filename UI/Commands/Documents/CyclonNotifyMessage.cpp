/*
 * Turns error events of the cloud file store into notices, and answers clicks on notices with a
 * message box or a command. The constructor subscribes to both event sources, and from then on
 * events drive the handlers. The client ID of a notice ties them together: it decides what a click
 * does, and which notices are withdrawn after a sign-in or once no queued files are left.
 */
#include "UI/Commands/Documents/CyclonNotifyMessage.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

using Ks::CloudService::CloudFileStore;

namespace {

/// Shows an error, and offers to write a support request if that is possible.
void showError(const Ks::IString& text) {
    const auto context = CommandContext::activeContext(CommandContext::click);
    auto* const support = CommandDefinitionMgr::get()->findCommandDefinitionById(L"ChatCommand");
    MessageBox box;
    box.text(text);
    box.icon(MessageBox::errorIcon);
    box.addButton(localizedString("CloseDiagnosticsDialog", "Close"), true);
    // Stays empty if the support button isn't offered. An empty optional equals no button number,
    // so the comparison below can't start the support command by mistake.
    std::optional<int> request;
    if (support->isAvailable(context))
        request = box.addButton(localizedString("SupportRequestEntry", "Write a Support Request..."));
    if (box.show() == request)
        support->executeCommand(context);
}

/// Returns what a notice has room for, and the number of the other lines.
Ks::IString firstLines(const Ks::IString& text) {
    constexpr qsizetype most = 10;
    const QStringList lines = Ks::toQString(text).split('\n');
    if (lines.size() <= most)
        return text;
    // A text of 12 lines keeps its first ten, and "and 2 more" follows on the tenth line. A text
    // of exactly ten lines is returned unchanged above.
    return lines.first(most).join('\n').toStdWString() + L" " +
           localizedString("MoreLines", "and %1% more", lines.size() - most);
}

}  // namespace

KU_ADDIN_MEMBER(CyclonNotifyMessageCmdDef);

CyclonNotifyMessageCmdDef::CyclonNotifyMessageCmdDef()
    : SimpleCommand({.id = "CyclonNotifyMessageCommand",
                     .name = localizedString("CyclonNotifyMessageCommand", "Veltra Team Notification"),
                     .readonly = false,
                     .scriptable = false,
                     .repeatable = true,
                     .undisturbing = true,
                     // Runs when the user clicks the notice about uploads of the last session.
                     // `RecoveredUploads` then shows the uploads, so nothing is left to do here.
                     .run = [] {}}) {
    Ks::NotificationsEventSource::get()->subscribe(this);
    Ks::CloudFileStoreEventSource::get()->subscribe(this);
}

const Ks::IString& CyclonNotifyMessageCmdDef::notificationClientID() {
    static const Ks::IString id = L"CyclonNotifyRecovery";
    return id;
}

void CyclonNotifyMessageCmdDef::errorMessage(Ks::CloudFileStoreErrorEvent& event) {
    // The flag keeps a message that was already logged from appearing in the log twice.
    if (!event.isLogged)
        Ks::appLog(Ks::LogType::error, event.message);
    Ks::IString link =
        localizedString("CyclonErrorMessageInformationText", "Click here to view error message.");
    if (Ks::GeneralOptionGroup::get()->inDevelopmentCode())
        link += L" Look at file " + Ks::AppLogMgr::get()->getAppLogFile() + L" for more details";
    // The notice itself shows the shortened text, but carries the whole message along as user
    // data. `onActivateNotification` reads it from there, so a click shows the lines that were cut
    // off.
    Ks::OldNotificationCenter::get()->sendNotification(
        event.title, firstLines(event.message), link, event.message,
        CloudFileStore::notificationErrorClientID(), Ks::OldNotificationType::makeByType(5));
}

/// Removes the error notices, since the missing sign-in may have caused these errors.
void CyclonNotifyMessageCmdDef::userAuthenticated(Ks::CloudFileStoreEvent&) {
    std::vector<Ks::Notification*> notices;
    auto* const center = Ks::OldNotificationCenter::get();
    center->notificationsByClientID(CloudFileStore::notificationErrorClientID(), notices);
    for (Ks::Notification* notice : notices)
        center->remove(notice);
}

void CyclonNotifyMessageCmdDef::onActivateNotification(Ks::ActivateNotificationEvent& event) {
    const Ks::Notification* notification = event.notification();
    // This check must come before the first use of the pointer, because notices can be removed
    // from the center, as the handlers for sign-in and deleted recovery files do.
    if (!Ks::OldNotificationCenter::get()->exists(notification))
        return;
    const Ks::IString& client = notification->contextInfo().clientID();
    // The senders have already escaped the names in these texts.
    if (client == CloudFileStore::notificationErrorClientID()) {
        showError(notification->contextInfo().userData());
    } else if (client == CloudFileStore::notificationWarningClientID()) {
        // A warning has no separate long text here, so the box repeats the subtitle of the notice.
        MessageBox::warning(notification->subTitle());
    } else if (client == notificationClientID()) {
        executeCommand(CommandContext::activeContext(CommandContext::click));
        // The command that was just run has an empty action, so the event stays marked as not
        // handled.
        event.handled(false);
    }
}

void CyclonNotifyMessageCmdDef::recoveryFileDeleted(Ks::CloudFileStoreEvent&) {
    // The notice concerns all leftover uploads together. If one of three queued files is deleted,
    // two remain and the notice stays. It goes with the last one.
    if (!CloudFileStore::get()->getAllQueuedFiles().empty())
        return;
    std::vector<Ks::Notification*> notices;
    Ks::OldNotificationCenter::get()->notificationsByClientID(notificationClientID(), notices);
    if (notices.size() == 1)
        Ks::OldNotificationCenter::get()->remove(notices.front());
}

}  // namespace Ku::Commands
