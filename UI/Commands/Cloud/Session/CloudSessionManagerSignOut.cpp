#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Session/CloudNotifications.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Session/PushNotifications.h"
#include "UI/Client/Cloud/OptionFiles.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/Application/Exit/Exit.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/Support/Localized.h"

#include <QtWidgets/QDialog>

namespace Ku {

using Ks::appLog;
using Ks::BaseAuth;
using Ks::LogType;
using Ks::OperationContext;

namespace {

constexpr int patienceForUploads = 60000;

void endSigningOut() {
    if (OperationContext::isOperationActive(OperationContext::eUserLoggedOutElsewhere))
        OperationContext::endOperation(OperationContext::eUserLoggedOutElsewhere,
                                       L"User logged out using single sign on");
    OperationContext::endOperation(OperationContext::eUserLoggingOut, L"User logged out");
}

/// Backs up unsaved changes, so that the designs can be closed without questions.
class UnsavedWork {
public:
    /// Returns whether all designs were backed up. The others keep their changes, and the user is asked about
    /// them.
    bool backUp() {
        return Ks::AutoSaveController::get()->backUpAll([this](Ks::Document* document) {
            document->clearChange();
            backedUp_.push_back(document->sessionWideID());
        });
    }
    /// Marks the designs that are still open as changed again. Otherwise they could be closed without a
    /// question, which deletes their backups.
    ~UnsavedWork() {
        for (const std::uint32_t id : backedUp_) {
            if (Ks::Document* const document = Ks::DocumentMgr::get()->documentBySessionWideId(id))
                document->markDirty(false);
        }
    }

private:
    std::vector<std::uint32_t> backedUp_;
};

/// Closes open questions and wizards, because they are about this user's designs and teams. Also closes a
/// dialog that can't be cancelled at the moment; what it has started in the service continues there.
void closeDialogs() {
    while (auto* const dialog = qobject_cast<QDialog*>(DialogScript::get()->current())) {
        dialog->done(QDialog::Rejected);
        if (dialog == DialogScript::get()->current())
            return;
    }
}

/// Marks beside the recovery copies that the user has signed out. The next session deletes the mark. Nothing
/// in the program reads it.
void leaveCrashRecoveryMark() {
    const auto folder = Ks::PathInfo::crashRecoveryDirectory();
    std::error_code ignored;
    if (std::filesystem::exists(folder, ignored) &&
        !std::filesystem::exists(folder / "VeltraClosed.txt", ignored))
        Ks::FileUtil::writeFile(folder / "VeltraClosed.txt", Ks::HString());
}

class LogoutTask : public Ks::Task {
    KS_INTERFACE("Ku::Cloud::LogoutTask", LogoutTask, Ks::Task)

protected:
    bool onExecute() override {
        const WorkspaceWindow::WorkspaceWallpaperEnabler wallpaper(WorkspaceWindow::activeWorkspaceWindow());
        CloudSessionManager::showStage("SplashSigningOut", "Signing out");
        CloudSessionManager::get()->logOut(false);
        // Also needed if nobody was signed in. Otherwise nobody could sign in any more.
        endSigningOut();
        return true;
    }
};

}  // namespace

void CloudSessionManager::pulsaroEventHandler(Ks::PulsaroEvent& event) {
    switch (event.messageType()) {
        case Ks::PulsaroEvent::signedIn:
            return whenSignedIn();
        case Ks::PulsaroEvent::signingOut:
            return whenSigningOut();
        case Ks::PulsaroEvent::signedOut:
            return whenSignedOut();
        default:
            return;
    }
}

void CloudSessionManager::whenSignedIn() {
    auto* service = BaseAuth::globalInstance();
    if (!service->getUserId(userId))
        return;
    OptionFileUtility::setUserId(userId);
    auto* network = Ks::NetworkOptionGroup::get();
    Ks::IString name;
    if (network->lastFullUserName().empty() && service->getUserName(name))
        network->lastFullUserName(name);
    userIdUpdated();
    Ks::OfflineFileCache::get()->reinitOfflineCache();
}

void CloudSessionManager::whenSigningOut() {
    appLog(LogType::detail, "LoggingOut event: starting logout process");
    Ks::AutoSaveController::get()->remoteTermination(true);
    UnsavedWork work;
    const bool complete = work.backUp();
    if (!complete)
        MessageBox::warning(Commands::localizedString(
            "SignOut_BackupFailed",
            "Some changes could not be backed up. Save them now, or they are lost when you are signed out."));
    if (!OperationContext::isOperationActive(OperationContext::eUserLoggingOut)) {
        // During `eUserLoggedOutElsewhere`, documents are closed without questions.
        if (complete)
            OperationContext::startOperation(OperationContext::eUserLoggedOutElsewhere,
                                             L"User started logging out using single sign on");
        OperationContext::startOperation(OperationContext::eUserLoggingOut, L"User started logging out");
    }
    closeDialogs();
    closeAllDocuments();
    Ks::CloudFileStoreEvent event(Ks::CloudBrowser::Browser::get()->currentRegionId());
    Ks::CloudFileStoreEventSource::get()->firePreSignOut(event);
    UIBaseOptionGroup::get()->lastVersionLaunched(
        Ks::ToIString(Ks::SoftwareVersion::currentSoftwareVersion()));
    Ks::OptionMgr::get()->save();
    OptionFileUtility::forceUploadFiles();
    leaveCrashRecoveryMark();
}

void CloudSessionManager::closeAllDocuments() const {
    auto* definition = CommandDefinitionMgr::get()->findCommandDefinitionById(L"CloseAllDocumentsCommand");
    if (!definition)
        return;
    const auto closeAll = [definition] {
        definition->executeCommand(CommandContext::activeContext(CommandContext::programCode));
    };
    closeAll();
    // The command Sign Out has already asked the user about uploads, which continue at the next sign-in.
    if (!OperationContext::isOperationActive(OperationContext::eUserLoggedOutElsewhere))
        return;
    // The user can work in the window during the uploads, so he must be asked about changed designs again.
    OperationContext::endOperation(OperationContext::eUserLoggedOutElsewhere, L"All designs are closed");
    // Waits for the uploads, but not for long. Unfinished uploads continue at the next sign-in.
    auto* store = Ks::CloudService::CloudFileStore::get();
    Ks::HString token;
    BaseAuth::globalInstance()->getAccessToken(token);
    const auto hasEnded = [&token] {
        Ks::HString now;
        return !BaseAuth::globalInstance()->getAccessToken(now) || now != token;
    };
    Ks::waitUnlessClosing([&] { return !store->isUploading() || hasEnded(); }, patienceForUploads);
    // The user has signed out himself meanwhile. What is open now belongs to the next session.
    if (hasEnded())
        return;
    UnsavedWork since;
    if (Ks::DocumentMgr::get()->documents() > 0 && since.backUp()) {
        const Ks::OperationContextSetter unasked(OperationContext::eUserLoggedOutElsewhere,
                                                 L"Closing what was opened since");
        closeAll();
    }
}

void CloudSessionManager::forgetUser() {
    stop();
    Ks::CloudService::CloudFileStore::get()->logOut();
    Ks::JobManager::Manager::get()->logOut();
    Ks::OfflineFileCache::get()->saveCurrentOfflineCache();
    OptionFileUtility::setUserId({});
    Ks::NetworkOptionGroup::get()->proxyPassword({});
    Ks::AppLogMgr::get()->clearHidden();
    Ks::PIM::PIMNotificationMgr::get()->jobStatus({}, {});
}

void CloudSessionManager::whenSignedOut() {
    forgetUser();
    Ks::AutoSaveController::get()->remoteTermination(false);
    Ks::OldNotificationCenter::get()->removeAll();
    // These notices also contain the names of this user's designs and teams.
    Ks::NotificationStore::get()->clearNotifications();
    WorkspaceWindow::updateTitleOfAllWindows(L"");
    Ks::CloudBrowser::Browser::get()->startDateEstimate({});
    endSigningOut();

    if (OperationContext::isOperationActive(OperationContext::eApplicationExit) ||
        Ks::Test::TestMgr::testing()) {
        appLog(LogType::detail, "LoggingOut event: Skipping login page.");
        return;
    }
    appLog(LogType::detail, "LoggedOut event: scheduling login page display");
    Ks::Application::get()->tasks()->add(
        [this] {
            appLog(LogType::detail, "Deferred task: showing login page after logout");
            if (!OperationContext::isOperationActive(OperationContext::eApplicationExit) &&
                !Ks::Test::TestMgr::testing() && !buildMachine)
                ensureSessionAndActivateUI();
        },
        "ShowLoginAfterLogout");
}

void CloudSessionManager::addLogoutTask() {
    Ks::Application::get()->tasks()->add(std::make_unique<LogoutTask>());
}

bool CloudSessionManager::logOut(bool exitApplication) const {
    std::optional<Ks::OperationContextSetter> loggingOut;
    if (!OperationContext::isOperationActive(OperationContext::eUserLoggingOut))
        loggingOut.emplace(OperationContext::eUserLoggingOut, L"CloudSessionManager::logOut");
    bool done = true;
    if (BaseAuth::isGlobalInstanceAuthenticated()) {
        Ks::PushNotificationManager::get()->logout();
        done = BaseAuth::globalInstance()->logOut();
        Ks::NetworkOptionGroup::get()->lastFullUserName(L"");
        Ks::NetworkOptionGroup::get()->lastUserId(L"");
    }
    if (exitApplication) {
        Commands::leaveApplication();
        appLog(LogType::warning, "Logout and Exit");
    }
    return done;
}

}  // namespace Ku
