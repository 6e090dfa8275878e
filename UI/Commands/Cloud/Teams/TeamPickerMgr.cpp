/*
 * Leads users to a team, both during the sign-in and after it. During the sign-in, `ask` runs a
 * local picker and returns the address of the chosen team to its caller. Later on, a single wizard
 * is kept in a member; when it exits, a queued task refreshes the hubs and starts the command that
 * switches to the new team. Logging out closes whichever of the two is open. Project transfers
 * noticed during the sign-in are remembered until `listTransfers` can query them online.
 */
#include "UI/Commands/Cloud/Teams/TeamPickerMgr.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Service/Retirement.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/VeltraDMJobService.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/Cloud/Session/HubsData.h"
#include "UI/Commands/Cloud/Teams/Picker/TeamPickerWebController.h"

namespace Ku {

using Ks::appLog;
using Ks::LogType;
using Ks::CloudBrowser::Browser;
using LoadingMode = OnboardingWebController::LoadingMode;

namespace {

bool isShowDirectly() {
    return Ks::ApplicationOptions::tryGet(L"teamPicker") == L"show-directly";
}

// Both flags must be on. Those that are off are collected into one line of the log, which shows
// why the user wasn't asked. If both are on, nothing is logged.
bool isRetirementEnforced() {
    Ks::HString off;
    for (const char* flag : {"vt-retire-personal-hubs", "vt-retire-personal-hubs-enforce-on-login"}) {
        if (!Ks::FlagsManager::get()->isOn(flag, true))
            off += Ks::HString(" ") + flag + " OFF";
    }
    if (!off.empty())
        appLog(LogType::information, "TeamPicker:" + off);
    return off.empty();
}

}  // namespace

TeamPickerMgr* TeamPickerMgr::get() {
    static TeamPickerMgr instance;
    return &instance;
}

// Runs at the first call of `get`, so events before that call don't reach the manager.
TeamPickerMgr::TeamPickerMgr() {
    ApplicationEventSource::get()->subscribe(this);
    Ks::PulsaroEventSource::get()->subscribe(this);
    Ks::CloudFileStoreEventSource::get()->subscribe(this);
    Ks::OnlineStatusEventSource::get()->subscribe(this);
}

TeamPickerMgr::~TeamPickerMgr() = default;

void TeamPickerMgr::applicationClosing(ApplicationEvent& event) {
    // The wizard is destroyed at the event before the closing, while the application that it
    // depends on is still there.
    if (event.timing() == Ks::Event::before)
        wizard_.reset();
}

/// Closes the pages, so that the next user doesn't see them.
void TeamPickerMgr::onLoggedOut(Ks::AuthenticationEvent&) {
    wizard_.reset();
    // The picker belongs to `ask`, which is still waiting in `start`, so it is closed here but not
    // destroyed. `ask` then goes on and clears the pointer itself.
    if (asking_)
        asking_->close();
    hasTransfers_ = false;
}

void TeamPickerMgr::listTransfers() {
    // The connection is tested first, so an offline call leaves the flag set for a later one.
    // Online, `exchange` clears it, so one noticed transfer leads to one query and not to one on
    // each call.
    if (Ks::OnlineStatusController::get()->isOnline() && std::exchange(hasTransfers_, false))
        Ks::VeltraDMJobService::get()->queryJobs();
}

// ---- during the sign-in

Ks::HString TeamPickerMgr::ask(TeamWorkflow type) {
    appLog(LogType::information, "TeamPicker: show team picker");
    TeamPickerWebController picker(type, "TeamOnboarding_NewUser");
    picker.loadingMode = isShowDirectly() ? LoadingMode::page : LoadingMode::background;
    // Lets `onLoggedOut` reach the picker while `start` is waiting. It is cleared right after,
    // because the picker is a local object and the pointer would dangle.
    asking_ = &picker;
    picker.start();
    asking_ = nullptr;
    hasTransfers_ = picker.hasProjectTransfer();
    const Ks::HString chosen = picker.newTeamUrl().empty() ? picker.newTeamId() : picker.newTeamUrl();
    // The list of hubs is refreshed before the lookup, because a team that has just been made or
    // joined may not be in it yet.
    if (!chosen.empty())
        refreshHubs();
    const auto team = Browser::get()->getTenantByHubUrl(chosen);
    // A team that the browser doesn't find gives an empty address, just as if none had been
    // chosen.
    const Ks::HString url = team ? team->hubUrl() : Ks::HString();
    appLog(LogType::information, "TeamPicker: get new team url: " + url);
    return url;
}

// Returns true even if the user has chosen no team, and `url` is then empty.
// `getNewTeamUrlForRetirement` differs: it returns true only with an address.
bool TeamPickerMgr::getNewTeamUrl(Ks::HString& url) {
    url = ask(TeamWorkflow::newUserToTeam);
    return true;
}

bool TeamPickerMgr::getNewTeamUrlForRetirement(Ks::HString& url) {
    const auto hub = Browser::get()->getPersonalHub();
    const auto retirement = hub ? Ks::Store::retirementOf(hub->id()) : std::nullopt;
    // Without a retirement the time isn't looked at, as there is no value to read. A postponed
    // question is due as soon as the time is reached: with `skipUntil` at 100, 99 returns false
    // and 100 asks. An early return leaves `url` as it was.
    if (!retirement || !isRetirementEnforced() || Ks::Store::now() < retirement->skipUntil)
        return false;
    url = ask(TeamWorkflow::personalHubRetirement);
    return !url.empty();
}

// ---- after the sign-in

bool TeamPickerMgr::prepareWizard(TeamWorkflow type) {
    // Only one wizard runs at a time. An open one is brought to the front, and false tells the
    // caller not to start anything. A closed one stays in the member until it is replaced below or
    // reset.
    if (wizard_ && !wizard_->isClosed()) {
        appLog(LogType::information,
               wizard_->workflowType == TeamWorkflow::joinTeam
                   ? "TeamPicker: Join Team wizard is still running, fail to invoke a new one."
                   : "TeamPicker: On boarding for old user is still running, fail to invoke a new one.");
        wizard_->showViewer();
        return false;
    }
    const bool joins = type == TeamWorkflow::joinTeam;
    // Retirement always loads its page directly, and joining a team does so only if the option
    // asks for it. Other workflows show the loading page first.
    const bool isDirect = type == TeamWorkflow::personalHubRetirement || (joins && isShowDirectly());
    // Destroys the old controller before the new one is built. With the assignment alone, the new
    // one would be built first and both would exist for a moment.
    wizard_.reset();
    wizard_ = std::make_unique<TeamPickerWebController>(
        type, joins ? "TeamOnboarding_JoinTeam" : "TeamOnboarding_OldUser");
    wizard_->fillParent = false;
    wizard_->loadingMode = isDirect ? LoadingMode::page : LoadingMode::loadingPage;
    wizard_->onExitWizard = [this] { onExitWizard(); };
    return true;
}

bool TeamPickerMgr::start(TeamWorkflow type) {
    if (!prepareWizard(type))
        return false;
    // Reached only with a fresh wizard, whose mode and exit callback are already set.
    wizard_->start(type != TeamWorkflow::personalHubRetirement);
    return true;
}

bool TeamPickerMgr::joinTeam() {
    return start(TeamWorkflow::joinTeam);
}

bool TeamPickerMgr::startPersonalHubRetirement() {
    return start(TeamWorkflow::personalHubRetirement);
}

bool TeamPickerMgr::startOldUserFromInvite(const CommandContext& context) {
    // `start` can't be used here, because the invitation's hub has to be given to the wizard after
    // it is prepared and before it is started.
    if (!prepareWizard(TeamWorkflow::oldUserToTeamFromInvite))
        return false;
    // The bypass is tried only if the argument is exactly "true". If it is refused, a warning is
    // logged and the flow starts nevertheless.
    if (context.argumentAsString("byPassHubInviteEmail") == L"true" &&
        !wizard_->bypassHubInviteEmail(Ks::ToHString(context.argumentAsString("hubId")),
                                       Ks::ToHString(context.argumentAsString("hubUrl"))))
        appLog(LogType::warning, "TeamPicker: the invitation's address is not that of its hub");
    wizard_->start();
    return true;
}

void TeamPickerMgr::onExitWizard() const {
    // Build machines and tests stay in their current hub, and no exit is reported for them.
    if (Ks::Utility::isBuildMachine() || Ks::Test::TestMgr::testing())
        return;
    wizard_->report(L"ExitWizardWithTeam");
    // Delayed, because the switch asks questions and may destroy the controller whose callback is still
    // running.
    Ks::Application::get()->tasks()->add(
        [id = wizard_->newTeamId(), hasJobs = wizard_->hasProjectTransfer()] {
            // The refresh must come first, or the lookup could miss a new team. The identifier and
            // the job flag were copied when the task was queued, since the wizard may be gone by
            // now.
            refreshHubs();
            if (const auto hub = Browser::get()->getTenantByHubId(id))
                switchToTeamHub(Ks::ToIString(hub->hubUrl()), hasJobs);
            else
                KS_BUG("pTenant");
        });
}

// Doesn't switch by itself, but hands the address to `UserHubsCommand` as an argument. The job
// type is added only on request, so that the command can look for the transfers that the user has
// started.
void TeamPickerMgr::switchToTeamHub(const Ks::IString& hub, bool queryProjectTransferJobs) {
    using namespace Ks::JobManager;
    auto context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument("hub", hub);
    if (queryProjectTransferJobs)
        context.addArgument("queryJobType", Manager::jobTypeDescription(Job::ProjectTransfer));
    CommandMgr::get()->executeCommand(L"UserHubsCommand", context);
}

namespace {

Ks::TextCommandFunction flowCommand(const char* name, const char* help, TeamWorkflow type) {
    return {"THO", name, help, {}, [type](const Ks::TextCommandParameters&) {
                // On such a machine no flow is started, and the command returns the code 1.
                if (Ks::Utility::isAppStreamMachine())
                    return Ks::TextCommandResult(1, {});
                Ks::HString ignored;
                // A new user takes the path of the sign-in, whose address is dropped, so no switch
                // of the hub follows. The other flows use the wizard. The invitation flow goes
                // through `start` as well, so it runs without the hub of an invitation.
                type == TeamWorkflow::newUserToTeam ? TeamPickerMgr::get()->getNewTeamUrl(ignored)
                                                    : TeamPickerMgr::get()->start(type);
                return Ks::TextCommandResult();
            }};
}

// Objects in one source file are constructed from top to bottom, so the area exists before the
// commands that refer to it by "THO". Keep this order.
const Ks::TextCommandSubjectArea area("THO", "Team hub onboarding text commands");
const Ks::TextCommandFunction flowCommands[] = {
    flowCommand("joinTeam", "For user to create or join team.", TeamWorkflow::joinTeam),
    flowCommand("newUser", "Onboarding new user who has no personal or team hub",
                TeamWorkflow::newUserToTeam),
    flowCommand("oldUser",
                "Onboarding old user show has personal hub, needs to create team or transfer project.",
                TeamWorkflow::oldUserToTeam),
    flowCommand("oldUserInvite", "Onboarding old user from invite restriction",
                TeamWorkflow::oldUserToTeamFromInvite),
    flowCommand("transferProject", "Transfer projects of the personal hub to a team.",
                TeamWorkflow::transferProject),
};

}  // namespace
}  // namespace Ku
