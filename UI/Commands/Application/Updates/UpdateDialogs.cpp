/*
 * Asks the user about updates and carries out the answer: opens the page with the installer,
 * exits, or records a postponement. The update itself is not installed from here. Questions for a
 * blocked version or at the start lead to an exit whatever the answer, while the hub switch and
 * the major update let the user go on. Most dialogs compare the result of the message box with the
 * ids of its buttons, so it matters which answer is tested when a box is closed in another way.
 * The two windows at the end serve the download: one shows its progress, the other asks for the
 * proxy login.
 */
#include "UI/Commands/Application/Updates/UpdateDialogs.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "Platform/Data/Updates/LiveUpdate.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Support/LiveUpdateAnalytics.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Application/Exit/Exit.h"
#include "UI/Commands/Application/Sites.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtWidgets/QFormLayout>
#include <QtWidgets/QProgressBar>

namespace Ku {

using Commands::localizedQString;
using Commands::localizedString;
using Ks::appLog;
using Ks::IString;
using Ks::LogType;

namespace {

IString product() {
    return Ks::ToIString(Ks::Services::ApplicationEditionService::get()->frontFacingProductName());
}

// Sanitized because the callers put the address into the markup of a message.
IString whatsNewAddress() {
    return Ks::Strings::sanitizeName(Ks::Services::ApplicationEditionService::get()->productWhatsNewURL());
}

// Other than restartAfter in CheckUpdatesCommand.cpp, this requests no restart from the service,
// so the program stays closed. The handler's name appears only in the log.
void exitOnIdle(const Ks::HString& handler, bool isRequested) {
    appLog(LogType::information, "CheckUpdatesCmdDef::" + handler + ": exitOnIdle");
    Utility::UI::exitApplication(Utility::UI::AfterExit::nothing, isRequested);
}

void openInstallerPage() {
    // The path is appended as it stands, so the setting must not end with a slash. A site S and
    // the application id 42 give S/install/app/42/.
    const IString site = Ks::ApplicationOptions::tryGet(L"installerSite");
    if (site.empty())
        // A message box, and not a topic of the manual, since the manual's window would close with the
        // program.
        MessageBox::information(
            localizedString("NoInstallerSite",
                            "This installation names no page with the new version. Ask whoever gave you "
                            "%1%, and install it once this program has closed.",
                            product()));
    else
        Ks::OS::platformShellOpen(site + L"/install/app/" +
                                  Ks::ApplicationOptions::tryGet(L"installerApplicationId") + L"/");
}

// Shared by the two questions after which the program ends even if the user refuses.
IString quitAndUpdateLater() {
    return localizedString("DraconianUpdateVersionDlgBtn_Quit", "Quit and update later");
}

/// Returns true if the user wants to update now.
bool askToUpdate(const IString& text, const IString& refusal) {
    MessageBox box;
    box.icon(MessageBox::errorIcon);
    box.title(localizedString("DraconianUpdateVersionDlg_Title", "Looks like you need to update Veltra"));
    box.text(text);
    box.addButton(refusal);
    // Buttons are told apart by the number that addButton returns. Only this one means yes, so any
    // other way to end the box counts as a refusal.
    const int update =
        box.addButton(localizedString("DraconianUpdateVersionDlgBtn_Update", "Update %1% now", product()));
    return box.show() == update;
}

// There is nothing to decide, so the result of the box is ignored. The exit is left to the caller.
void tellBeforeQuitting(const IString& title, const IString& text) {
    MessageBox box;
    box.icon(MessageBox::errorIcon);
    box.title(title);
    box.text(text);
    box.addButton(localizedString("DraconianUpdateSystemDlgBtn_Quit", "Quit %1%", product()));
    box.show();
}

/// Closes the data panel, but keeps the user's choice to show it.
void closeDataPanel() {
    auto& wanted = UIBaseOptionGroup::get()->wantToShowDataPanel;
    // Has to be read before the command runs, because closing the panel can change the setting.
    const bool before = wanted();
    CommandMgr::get()->executeCommand(L"DashboardModeCloseCommand",
                                      CommandContext::activeContext(CommandContext::programCode));
    wanted(before);
}

/// Asks the user whether to update, and exits in any case. Returns the answer for the analytics report.
const wchar_t* askAtStart() {
    // The box is shown before the type of installation is queried, so both kinds of users see the
    // same question.
    const bool update = askToUpdate(
        localizedString(
            "HubCompatibilityDlg_StartVeltra_Text",
            "Multiple changes have been made to %1% since you last updated. You need to update to the "
            "latest version.<br/><br/>Do you want to update now, or do you want to quit and do it "
            "later?",
            product()),
        quitAndUpdateLater());
    // For a shared installation no installer page is opened, even if the user agrees. The program
    // just exits, and the report gets an answer of its own for this case.
    const bool isShared = Ks::LiveUpdateBase::queryGlobal();
    if (update && !isShared)
        openInstallerPage();
    // Reached with either answer, since the program is too old for the hub it is starting with.
    exitOnIdle("updateByHubCompatibility", false);
    return !update ? L"QuitAndUpdateLater" : isShared ? L"UpdateVeltraNow_AdminInstall" : L"UpdateVeltraNow";
}

// Here a refusal is harmless: the user stays in the present hub and the program goes on. Only
// consent opens the installer page and exits.
const wchar_t* askAtSwitch() {
    if (!askToUpdate(localizedString("HubCompatibilityDlg_SwitchTeam_Text",
                                     "To switch to this hub, you need to update your %1% software. This will "
                                     "require a restart of Veltra.",
                                     product()),
                     localizedString("HubCompatibilityDlg_SwitchTeam_Btn_Quit", "Do not switch hubs")))
        return L"DoNotSwitchHubs";
    // The page is opened before the exit, while the program can still start a browser or show the
    // message that no site is set.
    openInstallerPage();
    exitOnIdle("updateByHubCompatibility - UpdateVeltraNow", true);
    return L"UpdateVeltraNow";
}

}  // namespace

// Distinguishes three reasons for a block, and each of them ends in the exit at the bottom. The
// answer decides only whether the installer page is opened first.
void Commands::UpdateDialogs::showBlocked(const Ks::LiveUpdateDraconianBlockEvent& event) {
    // A newer version wouldn't help on this system, so the user is pointed to the requirements and
    // gets no update button.
    if (event.blockType == event.systemTooOld) {
        const IString page = pageOfSite(L"systemRequirementsUrl", L"", L"system-requirements");
        tellBeforeQuitting(
            localizedString("DraconianUpdateSystemDlg_Title",
                            "Looks like you need to update the Operating System"),
            localizedString("DraconianUpdateSystemDlg_Text",
                            "Veltra no longer supports the operating system you're using. See the <a "
                            "href='%1%' target='_blank'>latest system requirements</a>.<br/><br/>We "
                            "recommend you update your OS, and then start Veltra again.",
                            Ks::Strings::sanitizeName(page)));
    } else if (event.blockType != event.versionTooOld) {
        // Every block type other than the two known ones ends up here. A type added later is thus
        // treated as a withdrawn version, without an offer to update, until it gets a branch of
        // its own.
        appLog(LogType::error, "Live-update|This version must not be used any more.");
        tellBeforeQuitting(
            localizedString("DraconianUpdateVersionDlg_Title", "Looks like you need to update Veltra"),
            localizedString("DraconianUpdateWithdrawn_Text",
                            "This version of %1% has been withdrawn and must not be used any more.",
                            product()));
    } else if (askToUpdate(
                   localizedString("DraconianUpdateVersionDlg_Text",
                                   "Many versions of %1% have been released since you last updated, and you "
                                   "need to get the latest version to continue.<br/><br/>Do you want to "
                                   "update now, or do you want to quit and do it later?",
                                   product()),
                   quitAndUpdateLater())) {
        openInstallerPage();
    }
    // Also reached after "Quit and update later", since a blocked version must not go on running.
    exitOnIdle("blockedByDraconian", false);
}

// The consent starts no installation here. It is passed to the service, which takes over from
// there.
void Commands::UpdateDialogs::askAboutMajorUpdate() {
    closeDataPanel();
    MessageBox box;
    box.title(localizedString("MajorUpdateNotificationDlgTitle_Update", "Update %1%", product()));
    box.text(
        localizedString("MajorUpdateNotificationDlgText_Update",
                        "As we continue to enhance and evolve the %1% experience, updating the software will "
                        "keep your work compatible with new features and enhancements.<br/><br/>For details, "
                        "see <a href='%2%'>What's New</a> on our learning site.",
                        product(), whatsNewAddress()));
    box.addButton(localizedString("MajorUpdateNotificationDlgBtn_UpdateNow", "Update Now"), true);
    const int quit =
        box.addButton(localizedString("MajorUpdateNotificationDlgBtn_Quit", "Quit %1%", product()));
    // The reverse of askToUpdate: anything but the quit button counts as consent, so a box that is
    // closed in another way doesn't end the program.
    const bool update = box.show() != quit;
    if (!update)
        exitOnIdle("majorUpdateRequested", true);
    // The service is told about both answers, so it also learns of a refusal, after the exit has
    // been requested.
    Ks::LiveUpdateBase::get()->draconianDialogComplete(update);
}

void Commands::UpdateDialogs::askAboutHub(const Ks::LiveUpdateHubCompatibilityEvent& event) {
    Ks::Analytics::Report report(L"HubCompatibility", {}, L"Cloud", event.workflowTypeStr());
    report.addAttribute(L"hubDataVersion", Ks::ToIString(event.targetHubDataVersion));
    // The question is asked while the report is being built, because its answer is one of the
    // attributes. If the answer leads to an exit, the report is sent after exitApplication has
    // been called, so it depends on that call returning.
    report.addAttribute(L"UserAction", event.workflowType == event.start ? askAtStart() : askAtSwitch());
    Ks::Analytics::trackEvent(report);
}

// Meant to be called while the program is already closing, so no answer starts an exit and there
// is no button to cancel it.
void Commands::UpdateDialogs::promptOnExit() {
    using Ks::LiveUpdateMgr;
    using namespace LiveUpdateAnalytics;
    // Both conditions are needed: updates can be postponed at all, and there is at present a
    // reason to ask.
    if (!LiveUpdateMgr::snoozeFeatureEnabled() || !LiveUpdateMgr::promptUpdate())
        return;
    // Read once, so that both places in the text name the same number. With 7, the text offers a
    // delay of 7 days and says that the update can be had before the 7 days end.
    const int days = LiveUpdateMgr::getPredefinedDurationDays();
    MessageBox box;
    box.icon(MessageBox::informationIcon);
    box.title(localizedString("AppClose_UpdateTitle", "Veltra needs to update"));
    box.text(localizedString(
                 "AppClose_UpdateText",
                 "<b>A new version of Veltra has landed.</b><br>\t\t\t\t\t\tTo download and install the new "
                 "version the next time you start Veltra, click Update Next Session.<br><br>\t\t\t\t\t\tTo "
                 "delay the new version for %1% days and exit Veltra, click Update Later.<br><br>"
                 "\t\t\t\t\t\tIf you click Update Later, you can still get the new version any time before "
                 "the %2% days end. In the Job Status menu, click Update Now, and restart Veltra when "
                 "prompted.",
                 days, days) +
             localizedString("AppClose_WhatsNew", "<br><br><a href='%1%'>What's New</a>", whatsNewAddress()));
    const int later = box.addButton(localizedString("AppClose_UpdateLater", "Update Later"));
    const int next =
        box.addButton(localizedString("AppClose_UpdateNextSession", "Update Next Session"), true);
    const int answer = box.show();
    // If the box is closed without either button, neither branch runs. Nothing is tracked and the
    // snooze state stays as it was.
    if (answer == later) {
        track(updateLater, exitPrompt);
        appLog(LogType::information, "Live-update|Update later triggered from \"Exit model dialog\"");
        // Starts the period of delay, whereas the other answer only stores a status for the next
        // session to act on.
        LiveUpdateMgr::startSnooze();
    } else if (answer == next) {
        track(updateNextSession, exitPrompt);
        appLog(LogType::information, "Live-update|Update next session triggered from \"Exit model dialog\"");
        LiveUpdateMgr::writeSnoozeStatus(LiveUpdateMgr::nextSession);
    }
}

// Shows itself at the end of construction and doesn't block, so the download and the user's work
// go on. The main window is the parent and deletes the dialog if it is destroyed first, which is
// why CheckUpdatesCmdDef keeps it in a QPointer.
UpdateProgressDialog::UpdateProgressDialog()
    : QTFrameWindow(Utility::UI::topLevelWidget()), bar_(new QProgressBar) {
    setObjectName("UpdateProgressDialog");
    auto* const column = DialogParts::addHeader(
        this, localizedQString("UpdateProgressTitle", "Downloading the new %1%", product()), 380);
    DialogParts::addText(
        column,
        localizedQString("UpdateProgressText",
                         "When it has arrived, you are asked about unsaved work and the program restarts. "
                         "It is not installed: you find it in %1%.",
                         Ks::Strings::sanitizeName(Ks::ToIString(Ks::LiveUpdateBase::packageFolder()))));
    // The layout hands the bar to the dialog, which then owns and deletes it.
    column->addWidget(bar_);
    auto* const button = DialogParts::addButton(DialogParts::addButtonRow(column), "hide",
                                                localizedQString("UpdateProgressHide", "Hide"), true);
    // Hides the window without stopping the download. Later progress changes only the bar and
    // doesn't bring the window back.
    connect(button, &QPushButton::clicked, this, &QDialog::reject);
    show();
}

void UpdateProgressDialog::displayProgress(double fraction) {
    // The fraction runs from 0 to 1, and the bar keeps Qt's default range of 0 to 100. Decimals
    // are cut off: 0.425 gives 42, and 100 is reached only when the download is complete.
    bar_->setValue(int(fraction * 100));
}

void QTProxyLoginDialog::ProxyLogin(const IString& reason, IString& user, IString& password) {
    // The parent is the main window. The active window may be the progress dialog, which is deleted when the
    // download stops.
    QTFrameWindow dialog(Utility::UI::topLevelWidget());
    dialog.setObjectName("ProxyLoginDialog");
    auto* const column =
        DialogParts::addHeader(&dialog, localizedQString("ProxyLoginTitle", "Proxy Login"), 380);
    // The reason is passed in by the caller and so is sanitized before it is displayed.
    DialogParts::addText(column, Ks::toQString(Ks::Strings::sanitizeName(reason)));
    auto* const form = new QFormLayout;
    column->addLayout(form);
    // The form gives each field to the dialog, which lives on the stack. The returned pointers are
    // therefore valid until this function ends.
    const auto addField = [form](const char* name, const QString& label, const IString& text) {
        auto* const edit = new QLineEdit(Ks::toQString(text));
        edit->setObjectName(name);
        form->addRow(label, edit);
        return edit;
    };
    auto* const userEdit = addField("proxyUser", localizedQString("ProxyLoginUser", "User name"), user);
    auto* const passwordEdit =
        addField("proxyPassword", localizedQString("ProxyLoginPassword", "Password"), password);
    // Shows dots in place of the stored password. The focus then goes to the first field the user
    // is likely to fill in: the name if none is stored, otherwise the password.
    passwordEdit->setEchoMode(QLineEdit::Password);
    (user.empty() ? userEdit : passwordEdit)->setFocus();
    DialogParts::addOkAndCancel(column, localizedQString("ProxyLoginOk", "Log In"));
    // Returning before the assignments is what leaves the caller's strings untouched after a
    // cancel.
    if (dialog.doModal() != QDialog::Accepted)
        return;
    user = userEdit->text().toStdWString();
    password = passwordEdit->text().toStdWString();
}

}  // namespace Ku
