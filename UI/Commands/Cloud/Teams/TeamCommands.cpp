/*
 * Declares the commands that take a user to a team: joining one, transferring projects, reporting
 * the outcome to the analytics and opening account pages. The joining commands share one path.
 * Their definition refuses to start offline, asks whether the open cloud designs may be closed,
 * and then creates a command whose base class closes them before the onboarding function runs. The
 * other commands are entries of one table, each with a lambda that returns its declaration.
 */
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/DocMgmtHandler.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Links.h"
#include "UI/Client/Dialogs/OpenFile.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Commands/Cloud/Teams/TeamPickerMgr.h"
#include "UI/Commands/Cloud/Teams/Transfer/TransferWizard.h"
#include "UI/Commands/Documents/Close/CloseAllDocumentsCommand.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

using Ks::CloudBrowser::Browser;

namespace {

// Handed over as a function, so the state is read whenever a command's visibility is asked for,
// and not once when the command is declared.
bool isOnline() {
    return Browser::get()->isOnline();
}

// As `visible` alone it hides a command that can still be started from code. `MyCloudCommand` uses
// it for `applies` as well.
bool never() {
    return false;
}

// ---- joining a team

using Onboarding = bool (*)(const CommandContext&);

/// Closes the designs of the current hub, and then opens the team picker.
class TeamOnboardingBaseCmd : public CloseAllDocumentsCmd {
public:
    TeamOnboardingBaseCmd(CommandDefinition* definition, const CommandContext& context, Onboarding onboarding)
        : CloseAllDocumentsCmd(definition, context), doTeamOnboarding_(onboarding) {
        // Must agree with `cloudDocuments`. If local designs were closed too, they would be closed
        // without having been passed to `mayClose`.
        keepLocalDocuments = true;
    }

private:
    void onPostCloseDocuments(const CommandContext& context) override {
        Ks::appLog(Ks::LogType::information, "TeamOnboardingBaseCmd::onPostCloseDocuments");
        // The result is dropped. The functions return false when a wizard is already open, and by
        // then the manager has brought that wizard to the front.
        doTeamOnboarding_(context);
    }

    // A plain function pointer, so the lambdas of the definitions below can't capture anything.
    // What they need has to come from the context.
    const Onboarding doTeamOnboarding_;
};

class TeamOnboardingBaseCmdDef : public SimpleCommand {
protected:
    // The identifier is also the key of the localized name, so changing it changes which
    // translation is found.
    TeamOnboardingBaseCmdDef(const char* id, const char* name, Onboarding onboarding)
        : SimpleCommand({.id = id,
                         .name = localizedString(id, name),
                         .groups = {CommandGroup::DocumentGroup, CommandGroup::BaseGroup},
                         .visible = isOnline,
                         .applies = isOnline}),
          onboarding_(onboarding) {}

private:
    // A design counts if it has a lineage address or calls itself a cloud design; one of the two
    // is enough. A design with neither is left out, and so stays open without being passed to
    // `mayClose`.
    static std::set<Ks::Document*> cloudDocuments() {
        std::set<Ks::Document*> found;
        for (Ks::Document* document : Ks::DocumentMgr::get()->openDocuments()) {
            if (!document->lineageUrl().empty() || document->isCloud())
                found.insert(document);
        }
        return found;
    }

    // Null means that no command is run. `applies` tests the connection too, but the connection
    // may be lost before the command is created, so it is tested again here.
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        // Offline, the team picker can't be loaded, so no design is closed for it.
        if (!isOnline()) {
            cacheCommandStatus(Ks::StatusCode::makeError(
                localizedString("JoinTeamOffline", "Teams can only be created or joined online.")));
            return nullptr;
        }
        // The question comes before the command exists, because the command goes straight on to
        // closing. A refusal gives null without an error status, unlike the offline case.
        return Ks::IDocMgmtHandler::mayClose(cloudDocuments())
                   ? std::make_unique<TeamOnboardingBaseCmd>(this, context, onboarding_)
                   : nullptr;
    }

    const Onboarding onboarding_;
};

// The context isn't needed, because this flow starts without data about an invitation.
struct JoinTeamCmdDef : TeamOnboardingBaseCmdDef {
    JoinTeamCmdDef()
        : TeamOnboardingBaseCmdDef("JoinTeamCommand", "Join Team",
                                   [](const CommandContext&) { return TeamPickerMgr::get()->joinTeam(); }) {}
};
KU_ADDIN_MEMBER(JoinTeamCmdDef);

// Passes the context on, because `startOldUserFromInvite` reads the invitation's hub from the
// command's arguments.
struct OldUserToTeamFromInviteCmdDef : TeamOnboardingBaseCmdDef {
    OldUserToTeamFromInviteCmdDef()
        : TeamOnboardingBaseCmdDef("OldUserToTeamFromInviteCommand", "Old User To Team From Invite",
                                   [](const CommandContext& context) {
                                       return TeamPickerMgr::get()->startOldUserFromInvite(context);
                                   }) {}
};
KU_ADDIN_MEMBER(OldUserToTeamFromInviteCmdDef);

// `TeamPickerMgr` treats this workflow apart from the others: its page is always loaded directly,
// without the loading page.
struct PersonalHubRetirementCmdDef : TeamOnboardingBaseCmdDef {
    PersonalHubRetirementCmdDef()
        : TeamOnboardingBaseCmdDef(
              "PersonalHubRetirementCommand", "Personal HubRetirement",
              [](const CommandContext&) { return TeamPickerMgr::get()->startPersonalHubRetirement(); }) {}
};
KU_ADDIN_MEMBER(PersonalHubRetirementCmdDef);

// ---- transferring projects

void transferProjects(const CommandContext& context) {
    const Ks::HString project = Ks::ToHString(context.argumentAsString("projectId"));
    // Only the side panel can preselect a project. With the access point "SidePanel" and the
    // project "p1" the dialog gets a list with "p1", and without a project it gets an empty list.
    // For other access points `projectId` is ignored.
    if (context.argumentAsString("accessPoint") != L"SidePanel")
        TransferProjectsDialogs::transferProjects();
    else
        TransferProjectsDialogs::transferProjectsForSidePanel(project.empty() ? std::vector<Ks::HString>()
                                                                              : std::vector{project});
}

// Searches the links of the assembly for the part. Exactly one document must have the assembly's
// lineage: with none there is nothing to search, and with two it would be unclear which is meant,
// so both cases give false.
bool isInserted(const Ks::IString& partId, const Ks::IString& assemblyId) {
    const auto assemblies = Ks::DocumentMgr::get()->documentsByLineage(assemblyId);
    return assemblies.size() == 1 &&
           std::ranges::any_of(assemblies.front()->linkMgr()->allLinkInfos(), [&](const auto& entry) {
               // A link may have no document, so `target` is tested before its lineage is read.
               // Links of the type `own` don't count, even if they lead to the part.
               const Ks::Document* const target = entry.second->toDocument();
               return entry.second->linkType() != Ks::LinkInfo::own && target &&
                      target->lineageId() == partId;
           });
}

/// Tells the analytics whether the user has switched to the team that he joined in order to insert a part,
/// and whether the part was inserted.
void checkHubSwitch(const CommandContext& context) {
    // Without a current hub nothing is reported, not even that the switch failed.
    const auto hub = Browser::get()->currentTenant();
    if (!hub)
        return;
    const auto track = [](const wchar_t* action) {
        AnalyticsMgr::get()->track(Ks::Analytics::Report(L"THOXrefWizard", {}, L"CrossProjectXRef", action));
    };
    // The hub must be a team, be writable and have the expected address. The right team in a
    // read-only state is therefore reported as not switched.
    const bool switched = hub->type() == hub->team && !hub->isReadOnly() &&
                          hub->hubUrl() == Ks::ToHString(context.argumentAsString("hubUrl"));
    track(switched ? L"Hub was switched." : L"Hub wasn't switched.");
    // Reported regardless of the switch, so each run with a current hub sends one message about
    // the hub and one about the part.
    track(isInserted(context.argumentAsString("partId"), context.argumentAsString("assemblyId"))
              ? L"Part was inserted."
              : L"Part wasn't inserted.");
    // The argument is a list separated by semicolons. With "a;b", an open design of project "c"
    // triggers the report below, while designs of "a" or "b", or without a project, don't. An
    // empty argument names no project, so any open design that has a project triggers it.
    const QStringList moved = Ks::toQString(context.argumentAsString("transferredProjects")).split(';');
    if (std::ranges::any_of(Ks::DocumentMgr::get()->openDocuments(), [&](const Ks::Document* document) {
            return !document->projectId().empty() && !moved.contains(Ks::toQString(document->projectId()));
        }))
        track(L"Some document wasn't closed even if it should");
}

// ---- the user's pages

void openPage(const Ks::IString& address) {
    // An empty address is passed over in silence. The message about the browser appears only if
    // there was an address and it couldn't be opened.
    if (!address.empty() && !Ks::BaseAuth::globalInstance()->openOnWeb(address))
        tellNoWebBrowser();
}

// The lambda keeps the pointer `option` and not a copy of the text, so callers must pass a string
// that outlives the command, such as a literal. The option is read on each run, so a changed
// address takes effect without declaring the command again.
CommandDeclaration userPage(const char* id, const char* name, const wchar_t* option) {
    return {.id = id,
            .name = localizedString(id, name),
            .undisturbing = true,
            .visible = isOnline,
            .applies = isOnline,
            .run = [option] { openPage(Ks::ApplicationOptions::tryGet(option)); }};
}

const SimpleCommands commands{
    {"TransferDocumentsToTeamHubCmdDef",
     []() -> CommandDeclaration {
         // Hidden, so it is meant to be started by its identifier. The caller supplies
         // `accessPoint` and, for the side panel, `projectId` as arguments.
         return {
             .id = "TransferToTeamHubCommand",
             .name = localizedString("TransferToTeamHubCommand", "Transfer files from personal to team hub"),
             .icon = Resources::DeselectedListItem(),
             .readonly = false,
             .undisturbing = true,
             .visible = never,
             .run = transferProjects};
     }},
    {"THOAnalyticsCmdDef",
     []() -> CommandDeclaration {
         return {.id = "THOAnalyticsCommand",
                 .name = localizedString("THOAnalyticsCommand", "Team Hub Onboarding Analytics"),
                 .textCommand = {"THOAnalyticsCmd", "THOAnalytics."},
                 .undisturbing = true,
                 .visible = isOnline,
                 .applies = isOnline,
                 // Queued, so that it runs after a switch that `UserHubsCommand` has just queued.
                 .run = [](const CommandContext& context) {
                     // The task holds a copy of the context, because the reference is only good
                     // while the command runs.
                     Ks::Application::get()->tasks()->add([context] { checkHubSwitch(context); },
                                                          "CheckHubSwitchTask");
                 }};
     }},
    {"GoToMyAccountCmdDef",
     [] { return userPage("GoToMyAccountCommand", "Varnholt Account", L"accountsPageUrl"); }},
    {"GoToMyProfileCmdDef", [] { return userPage("GoToMyProfileCommand", "My Profile", L"profilePageUrl"); }},
    {"MyCloudCmdDef",
     []() -> CommandDeclaration {
         return {
             .id = "MyCloudCommand",
             .name = localizedString("MyCloudCommand", "My Cloud"),
             .undisturbing = true,
             .visible = never,
             .applies = never,
             .run = [] { openPage(L"https://accounts.varn.local/cep/#reporting/cloud-usage/individual"); }};
     }},
};

}  // namespace
}  // namespace Ku::Commands
