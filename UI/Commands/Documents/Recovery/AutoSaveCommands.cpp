/*
 * Connects the backup controller with the user interface: one command backs up the current design,
 * another offers recovery copies. AutoSaveCmdDef runs by hand, or nominates itself as the next
 * command while the current document is among those whose backup failed. NotifyAutoSaveFilesCmdDef
 * starts the controller when the application is ready, then turns its events into notices, wait
 * cursors and the count in its label. A click on the recovery notice runs that command, which
 * shows the dialog. The text commands at the end give scripts the same notice and dialog.
 */
#include "Platform/Base/Application.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/Documents/Recovery/AutoSaveWorkflowTracker.h"
#include "UI/Commands/Documents/Recovery/QTFileRecovery.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <QtCore/QScopedValueRollback>
#include <QtGui/QGuiApplication>

namespace Ku::Commands {

using Ks::appLog;
using Ks::LogType;

namespace {

/// Returns the recovery copies of designs that are not open. A design that is open only as a component counts
/// as not open, since it is shown without the changes in its copy.
std::vector<Ks::AutoSavedFileInfo> recoverableFiles() {
    auto files = Ks::AutoSaveController::get()->getAllRecoverFiles();
    std::erase_if(files, [](const auto& file) {
        const Ks::Document* const open = Ks::DocumentMgr::get()->document(file.oriSourceFile);
        return open && !open->openedForReference();
    });
    return files;
}

// One fixed id for the failure and the success notice, which lets one replace the other and
// autoSaveTroubleChanged delete it.
constexpr const wchar_t* troubleNotice = L"autoSaveTrouble";

/// Shows a notice that backups fail, or that they work again. The new notice replaces the previous one.
void tellWhetherBackupsWork() {
    const Ks::Status& trouble = Ks::AutoSaveController::get()->trouble();
    Ks::NotificationInfo notice{.id = troubleNotice};
    if (trouble.isError()) {
        notice.type = Ks::NotificationInfo::error;
        notice.presentation = Ks::NotificationInfo::stickyToast;
        notice.heading = localizedString("AutoSaveFails", "Your changes can't be backed up");
        notice.message =
            Ks::Strings::sanitizeName(trouble.toString()) + L"\n" +
            localizedString("AutoSaveFailsAdvice", "Until then, a crash would cost what you haven't saved.");
    } else {
        notice.type = Ks::NotificationInfo::success;
        notice.presentation = Ks::NotificationInfo::unstickyToast;
        notice.heading = localizedString("AutoSaveWorksAgain", "Your changes are backed up again");
    }
    Ks::NotificationStore::get()->createNotification(notice);
}

/// Backs up the current design at once, because the last backup has failed, or the user or a script wants it.
void repeatBackup(const CommandContext& context, Ks::Status& status) {
    // Without an asset or document there is nothing to back up, and status stays as it was.
    Ks::Document* const document = context.asset() ? context.asset()->document() : nullptr;
    if (!document)
        return;
    auto* const autoSave = Ks::AutoSaveController::get();
    const Ks::ClockPerfLog clock("AutoSaveCmd::clockTime Auto Save");
    // Holds off other backups until this function returns.
    const Ks::AutoSaveDisabler noOtherBackups;
    appLog(LogType::information, L"Initiating force auto save for: " + document->displayName());
    autoSave->forgetNeedless();
    autoSave->forceCrashRecoveryBackup(document);
    // The forced backup returns no result here, so success is read from the document: if it still
    // needs a backup, the attempt failed.
    const bool failed = document->needsAutoSave();
    appLog(failed ? LogType::warning : LogType::information,
           (failed ? L"Force auto save failed for: " : L"Force auto save was successful for: ") +
               document->displayName());
    // Done after the attempt and whatever its outcome. If the document stayed in the set,
    // commandManagerNextCommand would nominate this command again and again.
    autoSave->removeAutoSaveFailingDoc(document);
    // A run started by program code shows no notice and learns of the failure through status.
    if (autoSave->trouble().isError() && context.commandAccessPoint() != CommandContext::programCode)
        tellWhetherBackupsWork();
    if (failed)
        status += autoSave->trouble();
    status.reported(true);  // by the notice
}

/// Shows the dialog in which the user can open or delete recovery copies.
void showRecoveryDialog() {
    // Guards against a second dialog, since events are handled while the first one runs and could
    // start the command again.
    static bool active = false;
    // Tests get no dialog unless the option asks for it, as it would wait for input.
    const bool unwanted =
        Ks::Test::TestMgr::testing() && !Ks::AutoSaveOptionsGroup::get()->crashRecoveryDuringTests();
    if (active || unwanted || !Ks::BaseAuth::isGlobalInstanceAuthenticated())
        return;
    // Sets the flag back on leaving the function, whichever way that happens.
    const QScopedValueRollback<bool> guard(active, true);
    auto* const autoSave = Ks::AutoSaveController::get();
    // Must precede the dialog, because the tracker puts this location into the reports that
    // follow.
    Ks::AutoSaveWorkflowTracker::get()->setRecoveryLocation(
        autoSave->needToShowDocumentRecoveryDialog() ? L"Automatic recovery dialog" : L"File menu");
    // The dialog has a parent window that could delete it while it runs. The pointer then becomes
    // null, and the delete below does nothing.
    const QPointer<QTFileRecovery> dialog(
        new QTFileRecovery(qobject_cast<QWidget*>(qObject(WorkspaceWindow::activeWorkspaceWindow()))));
    DialogScript::get()->run(*dialog);
    delete dialog;
    autoSave->recoveryDialogShown();
}

}  // namespace

/// Backs up the current design. If its last backup has failed, this command also runs by itself when the user
/// has ended the running command.
class AutoSaveCmdDef : public SimpleCommand, private CommandEventSite {
public:
    AutoSaveCmdDef()
        : SimpleCommand({.id = "AutoSaveFilesCommand",
                         .name = localizedString("AutoSaveFilesCommand", "AutoSave"),
                         .shortcut = "Ctrl+Shift+S",
                         .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
                         .applies = [](const CommandContext& context) { return context.assetSession(); },
                         .run = repeatBackup}) {
        CommandEventSource::get()->subscribe(this);
    }

private:
    // Puts this command in place of the default one if the current document's last backup failed.
    // repeatBackup then takes the document out of the set, so one failure leads to one nomination.
    void commandManagerNextCommand(CommandManagerEvent& event) override {
        const AssetSession* const session = event.commandManager()->assetSession();
        Ks::Document* const document = session ? session->asset()->document() : nullptr;
        if (!document || !Ks::AutoSaveController::get()->autoSaveFailingDocuments().contains(document))
            return;
        appLog(LogType::information,
               L"Nominating force auto save as next command. Current Document: " + document->displayName());
        event.defaultCommand = this;
    }

    /// When the user has cancelled a backup, repeats it in the background after the next change.
    void commandEnd(CommandEvent& event) override {
        const Ks::Asset* const asset = event.command()->commandContext().asset();
        auto* const autoSave = Ks::AutoSaveController::get();
        // Read-only commands are passed over, so the repeat waits for a command that can change
        // the design. The asset is tested before its document is used.
        if (event.commandDefinition()->readonly() || !asset ||
            !autoSave->isAutoSaveCancelled(asset->document()))
            return;
        // Removed before the task is queued, so that the next command to end doesn't queue
        // another.
        autoSave->removeAutoSaveCancelledDoc(asset->document());
        Ks::Application::get()->tasks()->add(
            [autoSave, document = Ks::PassiveRef<Ks::Document>(asset->document())] {
                // Checked when the task runs, because by then the document may be gone, closed or
                // already backed up.
                if (document && document->isOpen() && document->needsAutoSave())
                    autoSave->backUpInBackground(document.get());
            },
            "Ks::AutoSaveInterruptTask");
    }
};

// Offers the recovery copies through a menu command and a notice, and shows the state of backups
// while the program runs.
class NotifyAutoSaveFilesCmdDef : public SimpleCommand,
                                  private Ks::NotificationsEventSite,
                                  private Ks::AutoSaveEventSite,
                                  private ApplicationEventSite {
public:
    NotifyAutoSaveFilesCmdDef()
        : SimpleCommand(
              {.id = "NotifyAutoSaveFilesCommand",
               .name = localizedString("NotifyAutoSaveFilesCommand", "Open Recovered Documents (%1%)", 0),
               .tooltip = {{},
                           localizedString("NotifyAutoSaveFilesCommand4",
                                           "Press <b>%1%</b> to manually back up data in the active design",
                                           L"Ctrl+Shift+S")},
               .scriptable = false,
               .repeatable = true,
               .run = showRecoveryDialog}) {
        // Called for its side effect: the first call creates the tracker, which subscribes to the
        // backup events.
        Ks::AutoSaveWorkflowTracker::get();
        Ks::NotificationsEventSource::get()->subscribe(this);
        Ks::AutoSaveEventSource::get()->subscribe(this);
        ApplicationEventSource::get()->subscribe(this);
    }

    /// Shows a notice with the names of the designs that can be recovered. A click on it opens the dialog.
    static Ks::TextCommandResult notify() {
        if (Ks::AutoSaveController::get()->getAutoSavedFiles().empty())
            return {0, localizedString("NoFileToRecover", "No files to recover.")};
        Ks::IString names;
        // The comma goes before each name but the first, so copies of Arm and Leg give "Arm, Leg".
        for (const auto& file : recoverableFiles())
            names +=
                (names.empty() ? L"" : L", ") + Ks::Strings::sanitizeName(file.withVersion(file.fileName));
        // Clears earlier notices even if no new one follows, as when the designs of all copies are
        // open.
        QTFileRecovery::clearRecoverySaveAvailableNotifications();
        if (!names.empty())
            Ks::OldNotificationCenter::get()->sendNotification(
                localizedString("FileRecovery", "File Recovery"), names,
                localizedString("ClkToViewAndRecoverFiles", "Click here to view and recover files."), {},
                QTFileRecovery::notificationClientID,
                Ks::OldNotificationType::makeByType(Ks::OldNotificationType::finished),
                Ks::AutoSaveController::get()->needToShowDocumentRecoveryDialog()
                    ? Ks::NotificationInfo::stickyToast
                    : Ks::NotificationInfo::unstickyToast);
        return {0, localizedString("FileRecovSuccessNotified", "Successfully notified.")};
    }

protected:
    // Besides answering, keeps the label up to date, since the number of copies can change between
    // two calls.
    bool onIsApplicable(const CommandContext*) const override {
        const std::size_t count = recoverableFiles().size();
        // exchange stores the new count and returns the old one. Going from 0 to 2 copies compares
        // 0 with 2 and relabels the command "Recover Documents (2)"; a second call compares 2 with
        // 2 and leaves it alone.
        if (std::exchange(count_, count) != count)
            const_cast<NotifyAutoSaveFilesCmdDef*>(this)->changeAppearance(label(count));
        return count > 0;
    }

private:
    static Ks::IString label(std::size_t count) {
        return localizedString("NotifyAutoSaveFilesCommandNew", "Recover Documents (%1%)", count);
    }

    void applicationReady(ApplicationEvent&) override { Ks::AutoSaveController::get()->start(); }
    void onActivateNotification(Ks::ActivateNotificationEvent& event) override {
        // Notices of other clients arrive here too and are left to them. Existence is tested
        // before the notice's context is read.
        if (!Ks::OldNotificationCenter::get()->exists(event.notification()) ||
            event.notification()->contextInfo().clientID() != QTFileRecovery::notificationClientID)
            return;
        executeCommand(CommandContext::activeContext(CommandContext::programCode));
        event.handled(false);
    }
    void recoverySavesAvailable(Ks::AutoSaveEvent&) override { notify(); }
    void autoSavedRecoveryFileDeleted(Ks::AutoSaveEvent&) override {
        // Counts the copies of open designs as well, so the notice stays until the last copy is
        // deleted.
        if (Ks::AutoSaveController::get()->getAllRecoverFiles().empty())
            QTFileRecovery::clearRecoverySaveAvailableNotifications();
    }
    // Without trouble, the event's file decides: if one is given, the success notice replaces the
    // failure notice, and if not, the notice just disappears.
    void autoSaveTroubleChanged(Ks::AutoSaveEvent& event) override {
        if (Ks::AutoSaveController::get()->trouble().isError() || !event.file.empty())
            tellWhetherBackupsWork();
        else
            Ks::NotificationStore::get()->deleteNotification(troubleNotice);
    }
    // Cancelling shares the cursor count with the backup itself. If both overlap, the count goes
    // 1, 2, 1, 0, and the wait cursor stays until the second one finishes.
    void autoSaveCancelStarted(Ks::AutoSaveEvent& event) override { autoSaveStarted(event); }
    void autoSaveCancelFinished(Ks::AutoSaveEvent& event) override { autoSaveFinished(event); }
    void autoSaveStarted(Ks::AutoSaveEvent&) override {
        // When the program ends because it has lost its display, loading a cursor would end it before the
        // backup.
        if (Ks::AutoSaveController::get()->remoteTermination())
            return;
        QGuiApplication::setOverrideCursor(Qt::WaitCursor);
        // Qt stacks override cursors, so each one set here needs its own restore.
        ++cursors_;
    }
    void autoSaveFinished(Ks::AutoSaveEvent&) override {
        // autoSaveStarted may have returned without setting a cursor. Restoring then would remove
        // one that other code has set.
        if (cursors_ == 0)
            return;
        QGuiApplication::restoreOverrideCursor();
        --cursors_;
    }

    // The count in the present label. It is mutable because onIsApplicable is const.
    mutable std::size_t count_ = 0;
    /// How many wait cursors are set.
    int cursors_ = 0;
};

KU_ADDIN_MEMBER(AutoSaveCmdDef);
KU_ADDIN_MEMBER(NotifyAutoSaveFilesCmdDef);

namespace {

const Ks::TextCommandFunction notifyText{
    "AutoSave", "NotifyAutoSavedFiles", "Notify backup files that can be recovered.", "",
    [](const Ks::TextCommandParameters&) { return NotifyAutoSaveFilesCmdDef::notify(); }};

const Ks::TextCommandFunction showText{
    "AutoSave", "ShowCrashRecoveryDialog", "Show Crash Recovery Dialog", "",
    [](const Ks::TextCommandParameters&) -> Ks::TextCommandResult {
        if (Ks::AutoSaveController::get()->getAutoSavedFiles().empty())
            return {0, localizedString("NoFileToRecover", "No files to recover.")};
        // Goes through the command instead of calling showRecoveryDialog, so it runs as it would
        // from the menu.
        CommandMgr::get()->executeCommand(L"NotifyAutoSaveFilesCommand", CommandContext::emptyContext());
        return {0, localizedString("FileRecovSuccessNotified2", "Dialog Shown.")};
    }};

}  // namespace
}  // namespace Ku::Commands
