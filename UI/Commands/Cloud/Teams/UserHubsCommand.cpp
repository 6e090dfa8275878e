#include "Platform/Base/Application.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/ConfigurationTable.h"
#include "Platform/Data/Documents/DocMgmtHandler.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/VeltraDMJobService.h"
#include "Platform/Data/Updates/LiveUpdate.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Application/Exit/Exit.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/Documents/Close/CloseAllDocumentsCommand.h"
#include "UI/Commands/Documents/Close/DocumentUtilities.h"
#include "UI/Commands/Documents/Open/OtherTeams.h"
#include "UI/Commands/Documents/Save/SaveRefusals.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QScopeGuard>
#include <QtGui/QCursor>
#include <QtGui/QGuiApplication>

#include <boost/format.hpp>

namespace Ku::Commands {

using Ks::appLog;
using Ks::LogType;
using Ks::OperationContext;
using Hub = std::shared_ptr<Ks::CloudBrowser::Tenant>;

namespace {

Ks::IString argument(const CommandContext& context, const char* name) {
    return context.argumentAsString(name);
}

/// Finds a hub by its address or its id. "any" means the first hub.
Hub findHub(const Ks::IString& url) {
    auto* browser = Ks::CloudBrowser::Browser::get();
    return Ks::Strings::equalIgnoringCase(url, L"any") ? browser->getTenants()[0]
                                                       : browser->getTenantByHubUrl(Ks::ToHString(url));
}

/// Switches to another hub after the command that has requested it has ended.
class SwitchUserHubTask : public Ks::Task {
    KS_INTERFACE("Ku::Commands::SwitchUserHubTask", SwitchUserHubTask, Ks::Task)
public:
    explicit SwitchUserHubTask(const CommandContext& context)
        : hub_(argument(context, "hub")),
          name_(argument(context, "name")),
          fileUrl2Open_(argument(context, "fileUrl2Open")),
          projectId_(argument(context, "projectId")),
          queryJobType_(argument(context, "queryJobType")),
          fromHomeTab_(argument(context, "source") == L"Hometab") {}

    static void add(const CommandContext& context) {
        if (!argument(context, "hub").empty())
            Ks::Application::get()->tasks()->add(std::make_unique<SwitchUserHubTask>(context));
    }

protected:
    bool onExecute() override {
        appLog(LogType::information, "SwitchUserHubTask: onExecute");
        const AssetSession* design = SessionMgr::get()->activeAssetSession();
        if (design && design->currentInteraction() != 0) {
            appLog(LogType::information, "SwitchUserHubTask: interactions active");
            return false;
        }
        for (const int type : {OperationContext::eApplicationExit, OperationContext::eApplicationClosing,
                               OperationContext::eUserLoggingOut}) {
            if (OperationContext::isOperationActive(type) || !Ks::BaseAuth::isGlobalInstanceAuthenticated()) {
                appLog(LogType::warning, "SwitchUserHubTask: interrupted");
                return true;
            }
        }
        QGuiApplication::setOverrideCursor(Qt::WaitCursor);
        const auto cursor = qScopeGuard([] { QGuiApplication::restoreOverrideCursor(); });
        if (Ks::CloudBrowser::Browser::get()->getTenants().empty()) {
            appLog(LogType::error, "SwitchUserHubTask: Found no tenants!");
            // Without this argument, the command would go online if the program is offline.
            CommandContext offline = CommandContext::activeContext(CommandContext::programCode);
            offline.addArgument("goOffline", 1);
            CommandMgr::get()->executeCommand(L"WorkOfflineCommand", offline);
            return true;
        }
        const Hub hub = findHub(hub_);
        if (!hub) {
            showMessageWhenSwitchNoAccessHub();
            return true;
        }
        if (auto* jobs = QTJobManagerDlg::get())
            jobs->closeUI();
        appLog(LogType::information, "ClientDelivery Side :: Hub Switch : SwitchUserHubTask::onExecute");
        CloudSessionManager::get()->setHubAndSendEvent(hub, projectId_);
        if (Ks::OptionMgr::get()->save().isError())
            KS_BUG("status.isOk()");
        if (!fileUrl2Open_.empty()) {
            CommandContext open(CommandContext::programCode);
            open.addArgument("url", fileUrl2Open_);
            CommandMgr::get()->executeCommand(L"EditFileFromUrlCommand", open);
        }
        if (Ks::JobManager::Manager::jobType(queryJobType_) == Ks::JobManager::Job::ProjectTransfer)
            Ks::VeltraDMJobService::get()->queryJobs();
        else if (!queryJobType_.empty())
            KS_BUG("jobType == Ks::JobManager::Job::ProjectTransfer");
        if (fromHomeTab_)
            HomeTabSelectionUtility::reloadUDAHomeTab();
        appLog(LogType::information, Ks::HString("[BW] SwitchUserHubTask: Brightwater Opt-in status is : ") +
                                         (Ks::Utility::isBrightwaterOptInEnabledHub() ? "true" : "false"));
        return true;
    }

private:
    void showMessageWhenSwitchNoAccessHub() const {
        MessageBox::information(
            localizedString("HubSwitchNoAccess", "You don't have access to <b>") +
                Ks::Strings::sanitizeName(name_) + L"</b>.<br>" +
                localizedString("HubSwitchContactAdmin", "Contact the admin to request access."),
            localizedString("AccessDenied", "Access Denied"));
        // Ends an automated run, because its next lines would work in the previous team.
        Ks::TextCommandMgr::get()->fail(L"There is no team \"" + hub_ + L"\" for you.");
    }

    const Ks::IString hub_, name_, fileUrl2Open_, projectId_, queryJobType_;
    const bool fromHomeTab_;
};

std::set<Ks::Document*> hubDocuments(bool automated) {
    std::set<Ks::Document*> result;
    for (Ks::Document* const document : Ks::DocumentMgr::get()->openDocuments()) {
        if (belongsToTeam(document) && isAutomatedDrawing(document) == automated)
            result.insert(document);
    }
    return result;
}

Ks::IString currentTeamName() {
    const auto hub = Ks::CloudBrowser::Browser::get()->currentTenant();
    return Ks::Strings::sanitizeName(hub ? Ks::ToIString(hub->name()) : Ks::IString());
}

Ks::IString hubSwitchDirtyDocumentMessage(Ks::Document* document) {
    if (!document)
        return {};
    // The design may have been moved to another team since it was opened. Then it is saved there.
    const auto item = Ks::LocalService::get()->item(Ks::ToHString(document->lineageUrl()));
    const auto project = item ? Ks::LocalService::get()->project(item->projectId) : std::nullopt;
    const bool hasMoved = project && project->hubId != Ks::CloudBrowser::Browser::get()->currentHubId();
    if (hasMoved || document->linkMgr()->allLinkInfos().empty())
        return (boost::wformat(
                    localizedString("ClosingDirtyDocumentOnHubSwitch_generic",
                                    "If you don't save, your unsaved changes to <b>%1%</b> will be "
                                    "discarded.")) %
                Utils::shownName(document))
            .str();
    return (boost::wformat(
                localizedString("ClosingDirtyDocumentWithExtRefOnHubSwitch",
                                "The design contains references from <b>%1%</b> so it must be saved in this "
                                "team.<br></br><br></br>If this design is not saved before switching to a "
                                "different Team, then it will be closed without saving.")) %
            currentTeamName())
        .str();
}

bool confirmSwitch(const Ks::IString& title, const Ks::IString& text) {
    MessageBox box;
    box.icon(MessageBox::warningIcon);
    box.title(title);
    box.text(text);
    const int yes = box.addButton(localizedString("HubSwitch_SwitchAnyway", "Switch Anyway"));
    box.addButton(localizedString("ButtonCancel", "Cancel"), true);
    return box.show() == yes;
}

bool confirmSwitchDuringAutomation() {
    return confirmSwitch(
        localizedString("AutomationIncomplete", "Drawing automation in progress"),
        localizedString(
            "HubSwitch_AutomationIncompleteText",
            "If you switch team now, drawing automation will be cancelled.\nDo you really want to "
            "switch team?"));
}

/// Uploads to another team, from before the last switch, aren't the user's concern now.
bool isUploadingToCurrentTeam() {
    const auto* const store = Ks::CloudService::CloudFileStore::get();
    const Ks::HString hub = Ks::CloudBrowser::Browser::get()->currentHubId();
    return store->isUploading() && std::ranges::any_of(store->getAllQueuedFiles(), [&](const auto& file) {
               const auto project = Ks::LocalService::get()->project(file.projectId);
               return !project || project->hubId == hub;
           });
}

/// Warns the user, because the uploads continue after the switch, but aren't visible in the other team.
bool confirmSwitchDuringUploads() {
    return !isUploadingToCurrentTeam() ||
           confirmSwitch(
               localizedString("WorkOffline-FileUploadsInProgress", "File uploads in progress..."),
               localizedString("HubSwitch_UploadsText",
                               "Your uploads to <b>%1%</b> will go on after you switch, and you find the "
                               "files there when you come back.",
                               currentTeamName()));
}

bool hasUnsavedConfigurations() {
    for (Ks::Document* const document : Ks::DocumentMgr::get()->openDocuments()) {
        if (Ks::ConfigurationTable::of(document) && !Ks::UnsavedWork(document).isEmpty())
            return true;
    }
    return false;
}

/// A personal hub has no configurations, so changed configured designs have to be saved before the switch.
bool confirmPersonalHub(const Hub& hub) {
    if (hub->type() != Ks::CloudBrowser::Tenant::personal || !hasUnsavedConfigurations())
        return true;
    MessageBox::error(
        localizedString("PersonalHubWarning",
                        "Cannot switch to <b>Personal Storage</b> because one or more open designs contains "
                        "<b>Configuration</b> data.<br></br><br></br>Save and close all <b>Configured "
                        "Designs</b> in this team, then switch to <b>Personal Storage</b>."),
        localizedString("PersonalHubTitle", "<b>Cannot switch to Personal Storage</b>"));
    return false;
}

/// Asks the user about all consequences of the switch. If he has lost his access to the current hub, he isn't
/// asked about uploads, because the service refuses them anyway.
bool closingIsFine(bool isHubLost) {
    // Asks about uploads first, since saving the open designs starts further ones.
    if (!isHubLost && !confirmSwitchDuringUploads())
        return false;
    GivenUpChanges givenUp;
    const auto confirmChanges = [&givenUp] {
        return givenUp.ask(hubDocuments(false), hubSwitchDirtyDocumentMessage);
    };
    if (!confirmChanges())
        return false;
    if (!hubDocuments(true).empty() && !confirmSwitchDuringAutomation())
        return false;
    for (const Ks::Document* drawing : hubDocuments(true))
        givenUp.add(drawing);
    // Asks again, since designs can change during these questions. Drawings whose automation has ended
    // meanwhile can have unsaved changes, too.
    return confirmChanges();
}

/// Updates the page on which the user has chosen the other hub, because the switch was cancelled.
void notifyHomeTabSwitchCancelled(const CommandContext& context) {
    if (argument(context, "source") == L"UDAHometab")
        HomeTabSelectionUtility::hubSwitchCancelled();
}

/// Switches to another hub without closing the open designs.
class UserHubsKeepDocumentsOpenCmd : public Command {
public:
    using Command::Command;

protected:
    void onExecute(Ks::Status& status) override {
        appLog(LogType::information, "UserHubsKeepDocumentsOpenCmd::onExecute");
        if (argument(commandContext(), "hub").empty())
            status.addError(localizedString("HubSwitch_NoHub", "No team was named. Write: hub string::ID"));
        SwitchUserHubTask::add(commandContext());
    }
};

/// Closes the designs of the old hub before the switch.
class UserHubsCmd : public CloseAllDocumentsCmd {
public:
    UserHubsCmd(CommandDefinition* definition, const CommandContext& context)
        : CloseAllDocumentsCmd(definition, context) {
        keepLocalDocuments = true;
    }

protected:
    void onPostCloseDocuments(const CommandContext& context) override {
        appLog(LogType::information, "CloseAllDocumentsAndSwitchHubCmd::onPostCloseDocuments");
        SwitchUserHubTask::add(context);
    }
};

}  // namespace

/// Switches to another hub, which is a team or the personal hub.
class UserHubsCmdDef : public CommandDefinition {
public:
    UserHubsCmdDef() : CommandDefinition(info()) {
        joinCommandGroup(CommandGroup::DocumentGroup);
        joinCommandGroup(CommandGroup::BaseGroup);
        readonly(true);
    }
    static Info* info() {
        static Info info{L"UserHubsCommand", localizedString("UserHubsCommand", "Switch Team")};
        return &info;
    }

protected:
    bool onIsApplicable(const CommandContext*) const override { return false; }

    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        const Hub hub = findHub(argument(context, "hub"));
        if (hub && Ks::HubCompatibilityMgr::get()->triggerUpdateBuildIfNeed(hub->hubId(), false)) {
            notifyHomeTabSwitchCancelled(context);
            return nullptr;
        }
        const bool isHubLost = argument(context, "hub") == L"any";
        const bool isHere =
            hub && !isHubLost && hub->id() == Ks::CloudBrowser::Browser::get()->currentHubId();
        // The designs stay open if the user has no access to the other hub, which the command only tells him.
        if (!hub || isHere || argument(context, "closeDocuments") == L"no")
            return std::make_unique<UserHubsKeepDocumentsOpenCmd>(this, context);
        if (!confirmPersonalHub(hub))
            return nullptr;
        if (closingIsFine(isHubLost))
            return std::make_unique<UserHubsCmd>(this, context);
        // A user who has lost his access to the hub can keep the designs open, but he can't stay there.
        if (isHubLost)
            return std::make_unique<UserHubsKeepDocumentsOpenCmd>(this, context);
        notifyHomeTabSwitchCancelled(context);
        return nullptr;
    }
};

namespace {
KU_ADDIN_MEMBER(UserHubsCmdDef);
}

}  // namespace Ku::Commands
