#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/ReplayAnswers.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Session/JobManager.h"
#include "UI/Client/Cloud/OptionFiles.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/Cloud/Session/OptionsUpload.h"
#include "UI/Commands/Cloud/Session/UserMenuCommands.h"
#include "UI/Commands/Documents/Close/CloseAllDocumentsCommand.h"
#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"
#include "UI/Commands/Support/Cancelled.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

#include <QtCore/QScopedValueRollback>

#include <boost/format.hpp>

namespace Ku::Commands {

using Ks::appLog;
using Ks::BaseAuth;
using Ks::LogType;
using Ks::OperationContext;

namespace {

bool isNotOffline() {
    return !Ks::OfflineFileCache::get()->isOffline();
}

void signOut() {
    if (!BaseAuth::isGlobalInstanceAuthenticated())
        return;
    if (!BaseAuth::globalInstance()->logOut()) {
        MessageBox::error(localizedString("CLOUD_LOGOUT_ERR", "User could not be logged out"));
        return;
    }
    auto* const menu = CommandDefinitionMgr::get()->findCommandDefinitionById(L"ShareCommand");
    if (auto* const share = dynamic_cast<ShareCmdDef*>(menu))
        share->updateInfo({});
}

bool confirmUploads() {
    if (Ks::AutoSaveController::get()->remoteTermination() || Ks::ApplicationOptions::hasKey(L"bearer"))
        return true;
    const auto text = localizedString(
        "SignOut-UploadingCloudFile",
        "You have data uploads in progress which will be stopped if you sign out.\n\nUploads will "
        "automatically resume next time you sign in to %1%.\n\nAre you sure you want to sign out?");
    const auto product = Ks::Services::ApplicationEditionService::get()->frontFacingProductName();
    MessageBox box;
    box.title(localizedString("QuitSignOut-UploadingCloudFile", "Upload in progress"));
    box.text((boost::wformat(text) % Ks::ToIString(product)).str());
    box.icon(MessageBox::question);
    const int yes = box.addButton(MessageBox::yes);
    box.addButton(MessageBox::no, true);
    return box.show() == yes;
}

bool shouldCancelSignOut() {
    if (const auto leaves = Ks::leaveDuringUploads.answered())
        return !*leaves;
    QTJobManagerDlg* const list = QTJobManagerDlg::get();
    const bool wasShown = list && list->isVisible();
    if (wasShown)
        list->closeUI();
    QTSignOutMenu menu(Utility::UI::topLevelWidget());
    {
        const Ks::JobManager::DontShowDialog noJobList(true);
        if (!menu.hasEntries() || menu.ask())
            return false;
    }
    if (wasShown)
        list->showNonModal(QTJobManagerDlg::kUploadsTab);
    return true;
}

void signOutWithCare(const CommandContext&, Ks::Status& status) {
    // Ignores a second run, since the user can choose this command again while the preferences are uploaded.
    static bool running = false;
    if (running)
        return;
    const QScopedValueRollback once(running, true);
    auto* store = Ks::CloudService::CloudFileStore::get();
    const bool asks = Ks::OfflineFileCache::get()->isOnline() && !Ks::Test::TestMgr::testing();
    const auto stay = [&status] {
        status += cancelledByUser();
        // Not recorded, since a replay would sign out without a question.
        CommandTranscript::drop();
    };
    if (asks && !showOptionsUploadSignoutDialog())
        return stay();
    UploadOptionsThread::get()->stop();
    const bool stopsUploads = asks && store->isUploading();
    if ((stopsUploads && !confirmUploads()) || shouldCancelSignOut())
        return stay();
    if (stopsUploads)
        store->stopUploadThreads();
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    CommandMgr::get()->executeCommand(L"CloseAllDocumentsAndLogoutCommand", context);
    if (OperationContext::isOperationActive(OperationContext::eUserLoggingOut))
        return;
    stay();
    if (stopsUploads)
        store->startUploadThreads();
}

}  // namespace

/// Signs out without asking the user about unfinished work. Unsaved changes are backed up, and all designs
/// are closed.
struct CloudLogoutCmdDef : SimpleCommand {
    CloudLogoutCmdDef()
        : SimpleCommand({.id = "CloudLogoutCommand",
                         .name = localizedString("CloudLogoutCommand", "Sign Out of Nimbo"),
                         .icon = Resources::CloudLogout(),
                         .textCommand = {"CloudLogoutCmd", "Log off cloud."},
                         .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
                         .applies = BaseAuth::isGlobalInstanceAuthenticated,
                         .run = signOut}) {}
};
KU_ADDIN_MEMBER(CloudLogoutCmdDef);

/// Signs out after asking the user about uploads and other unfinished work.
struct LoquoLogoutCmdDef : SimpleCommand {
    LoquoLogoutCmdDef()
        : SimpleCommand(
              {.id = "LoquoLogoutCommand",
               .name = localizedString("LoquoLogoutCommand", "Sign Out"),
               .icon = Resources::CloudLogout(),
               .textCommand = {"LoquoLogoutCmd", "Log off cloud."},
               .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
               .readonly = false,
               .visible = isNotOffline,
               .applies = [] { return isNotOffline() && BaseAuth::isGlobalInstanceAuthenticated(); },
               .run = signOutWithCare}) {}
};
KU_ADDIN_MEMBER(LoquoLogoutCmdDef);

/// Closes all designs after the usual questions. Signs out, unless the user has kept a changed design open.
class CloseAllDocumentsAndLogoutCmdDef : public CloseAllDocumentsCmdDef {
public:
    CloseAllDocumentsAndLogoutCmdDef() : CloseAllDocumentsCmdDef(info()) {}
    static Info* info() {
        static Info info{L"CloseAllDocumentsAndLogoutCommand",
                         localizedString("CloseAllDocumentsAndLogoutCommand", "Close All and Sign Out"),
                         Resources::CloseAll()};
        return &info;
    }

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
};

class CloseAllDocumentsAndLogoutCmd : public CloseAllDocumentsCmd {
public:
    using CloseAllDocumentsCmd::CloseAllDocumentsCmd;

protected:
    void onPreCloseDocuments(const CommandContext&) override {
        appLog(LogType::information, "CloseAllDocumentsAndLogoutCmd::onPreCloseDocuments");
        OperationContext::startOperation(OperationContext::eUserLoggingOut, L"User started logging out");
    }

    void onPostCloseDocuments(const CommandContext&) override {
        appLog(LogType::information, "CloseAllDocumentsAndLogoutCmd::onPostCloseDocuments");
        if (!Ks::DocumentMgr::get()->dirtyDocuments().empty()) {
            // The user has kept a changed design open.
            OperationContext::endOperation(OperationContext::eUserLoggingOut, L"User stays logged in");
            return;
        }
        Ks::OptionMgr::get()->save();
        CloudSessionManager::get()->addLogoutTask();
    }
};

std::unique_ptr<CommandBase> CloseAllDocumentsAndLogoutCmdDef::onCreateCommand(
    const CommandContext& context) {
    // Backs up all changes, in case the program ends while questions are open.
    Ks::AutoSaveController::get()->backUpAll();
    if (notifyDocumentsHandlers())
        return std::make_unique<CloseAllDocumentsAndLogoutCmd>(this, context);
    cacheCommandStatus(cancelledByUser());
    return nullptr;
}

KU_ADDIN_MEMBER(CloseAllDocumentsAndLogoutCmdDef);

}  // namespace Ku::Commands
