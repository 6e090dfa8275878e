// Text commands that prepare hubs, projects and the connection for a test.

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/TranscriptObject.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/Trash.h"
#include "Platform/Data/Session/NetworkMonitor.h"
#include "UI/Commands/Dashboard/DashboardUtils.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Dashboard/MainDashboardController.h"
#include "UI/Commands/Dashboard/Scripting/Erasing.h"
#include "UI/Commands/Dashboard/Scripting/PanelPage.h"
#include "UI/Commands/Dashboard/Scripting/Requests.h"
#include "UI/Commands/Support/CommandRun.h"

namespace Ku::Commands::Scripting {

namespace {

using namespace Ks::CloudBrowser;
using Ks::HString;
using Ks::IString;
using Ks::JSONNode;
using Ks::LogType;
using Ks::Status;
using Ks::ToIString;
using Ks::waitUnlessClosing;
using Parameters = Ks::TextCommandParameters;
using Result = Ks::TextCommandResult;

// Hubs and projects are found by comparing these names exactly. `makeAutomationHub` creates both
// under the same names, so a change here also changes what the other commands look for.
constexpr std::string_view automationHub = "Veltra Automation", automationSamples = "Automation Samples";
// The two projects that /default stands for. If `firstProject` is among the prepared ones, it
// becomes the active project at the end.
const HString firstProject = "Automations_1", secondProject = "Automations_2";

// Gives the first element with this name, or null. The pointer is returned by value, so the result
// doesn't refer into the list, which may be a temporary one.
template <class Things>
auto named(const Things& things, std::string_view name) {
    const auto found = std::ranges::find_if(things, [&](const auto& one) { return one->name() == name; });
    return found == things.end() ? nullptr : *found;
}

Status error(const IString& text) {
    return Ks::StatusCode::makeError(text);
}

// ---- projects

Status refreshProjectList() {
    // Asks for a list that bypasses the cache, since callers need to see projects that they have
    // just restored or created.
    const Status status = awaitTicket("get_projects_list", JSONNode(R"({"useCache":false})"));
    return status.isOk() ? status : error(L"Get Project List failed: " + status.toString());
}

/// With an empty id, no project is active any more.
Status setActivateProject(const HString& id) {
    // The null stays in the request if the id is empty, and that is what clears the stored
    // project.
    const JSONNode arguments(R"({"lastUsedProject":null,"op":"store"})");
    if (!id.empty())
        arguments["lastUsedProject"] = id;
    return awaitTicket("last_used_project", arguments);
}

// Archives the project. If it is the last used one, that setting is cleared first, so that it
// doesn't go on naming an archived project.
Status removeProject(const Group& project) {
    if (project.id() == Browser::get()->getLastUsedProjectId())
        setActivateProject({});
    const JSONNode arguments;
    arguments["projectID"] = project.id();
    const Status status = awaitTicket("deactivate_project", arguments);
    return status.isOk()
               ? status
               : error(L"Archive project " + ToIString(project.name()) + L" failed: " + status.toString());
}

/// Makes one attempt to prepare the named projects for tests, so that each exists exactly once, is empty and
/// is in the user's list. With `onlyRemoves`, the projects are removed instead.
class ProjectSetup {
public:
    ProjectSetup(const std::set<HString>& names, bool onlyRemoves)
        : names_(names), onlyRemoves_(onlyRemoves) {}

    // Each object is good for one run, because the hub is read at construction and the sorted
    // lists are only ever added to. A further attempt needs a new object, which sorts again and
    // then finds the projects that an earlier attempt has already created.
    Status run() {
        if (!Browser::get()->isOnline())
            return error(L"Veltra is not online");
        const Ks::AppLogBeginEndTime time("InitOnlineAutomations");
        if (!hub_)
            return error(L"No current tenant");
        // Has to come before the sorting. A restored project must be in the hub's list by then, or
        // its name would count as missing and `create` would ask for a name that is taken.
        if (const Status status = restoreArchived(); status.isError())
            return status;
        sortProjects();
        // The steps work on the lists from `sortProjects`. The check comes last, since it looks at
        // the hub's list after `create` has refreshed it.
        const std::pair<const char*, Status (ProjectSetup::*)()> steps[] = {
            {"Remove Project", &ProjectSetup::removeSurplus},
            {"Clean Projects", &ProjectSetup::clean},
            {"Create Projects", &ProjectSetup::create},
            {"Projects accessibility check", &ProjectSetup::check}};
        for (const auto& [title, step] : steps) {
            log(LogType::detail, title + HString(" start"));
            const Status status = (this->*step)();
            log(status.isOk() ? LogType::detail : LogType::error,
                title + HString(status.isOk() ? " end" : " failed"));
            // The first failing step ends the attempt, and its status decides whether the caller
            // tries again.
            if (status.isError())
                return status;
        }
        // The id is set only if `firstProject` was kept or created. For other names, and when
        // projects are only removed, no project is activated here.
        return activeId_.empty() ? Status() : setActivateProject(activeId_);
    }

private:
    static void log(LogType type, const HString& text) { Ks::appLog(type, "InitOnlineAutomations: " + text); }

    /// Restores the user's archived projects of these names, since nobody can create others with the same
    /// names.
    Status restoreArchived() const {
        Status status;
        const auto user = Browser::get()->getCurrentUserAsync();
        bool any = false;
        for (const auto& project : Ks::Store::archivedProjects(hub_->id())) {
            // Nothing is restored when projects are only to be removed, or when the current user
            // isn't known and ownership can't be compared.
            if (onlyRemoves_ || !user || project.ownerId != user->id() || !names_.contains(project.name))
                continue;
            // The `false` takes the project out of the archive. The statuses are summed up, so one
            // failure doesn't keep the other projects from being restored.
            status += Ks::LocalService::get()->archiveProject(project.id, false);
            any = true;
        }
        // The list is fetched again only if something was restored and nothing failed. Otherwise
        // the summed status is returned, which is a success if there was nothing to restore.
        return any && status.isOk() ? refreshProjectList() : status;
    }

    /// Only the user's own projects are changed. Other people may have projects with the same names.
    void sortProjects() {
        const auto user = Browser::get()->getCurrentUserAsync();
        // Starts with all names, and each is struck out when its first project is found. With the
        // names A and B and own projects A, A and C, the first A is kept, the second A is surplus,
        // C is ignored and B stays missing.
        missing_ = names_;
        for (const auto& project : hub_->groups()) {
            if (!user || project->ownerId() != user->id() || !names_.contains(project->name()))
                continue;
            // `erase` returns 1 for the first project of a name and 0 for further ones, which
            // makes those surplus. With `onlyRemoves_` it isn't even called, so all matching
            // projects are surplus.
            const bool isFirst = !onlyRemoves_ && missing_.erase(project->name());
            (isFirst ? kept_ : surplus_).push_back(project);
            if (isFirst && project->name() == firstProject)
                activeId_ = project->id();
        }
        // With nothing missing and nothing kept, the steps for cleaning and creating have no work
        // to do when projects are only removed.
        if (onlyRemoves_)
            missing_.clear();
    }

    // A project that can't be removed is logged, and the remaining ones are still tried. The step
    // itself reports success, so this doesn't end the attempt.
    Status removeSurplus() {
        for (const auto& project : surplus_) {
            if (const Status status = removeProject(*project); status.isError())
                log(LogType::error,
                    "Remove Project failed " + project->name() + ": " + Ks::ToHString(status.toString()));
        }
        return {};
    }

    // Unlike the removal, this stops at the first failure, because a kept project that isn't empty
    // is of no use to the tests. A project without a root folder counts as a failure too.
    Status clean() {
        for (const auto& project : kept_) {
            const auto root = project->rootFolder();
            const Status status =
                root ? emptyFolder(root->id(), true) : error(L"No root folder found in the project");
            if (status.isError()) {
                log(LogType::error, "Clean Project error " + project->name());
                return status;
            }
        }
        return {};
    }

    // Creates the names that `sortProjects` found no project for. The id of the first project is
    // taken from the answer, as the hub's list isn't refreshed until all are created.
    Status create() {
        for (const HString& name : missing_) {
            JSONNode arguments, created;
            arguments["name"] = name;
            if (const Status status = awaitTicket("create_project", arguments, &created); status.isError())
                return error(L"Create project " + ToIString(name) + L" failed: " + status.toString());
            if (name == firstProject)
                activeId_ = created["id"].asHString();
        }
        // One refresh serves all the created projects and lets `check` find them. If none was
        // missing, the request is saved.
        const Status status = missing_.empty() ? Status() : refreshProjectList();
        return status.isOk() ? status : error(L"InitOnlineAutomations:" + status.toString());
    }

    // Strikes the listed names from the wanted ones; whatever is left isn't accessible. The
    // complete list is logged in either case, which helps to explain a failure.
    Status check() {
        HString listed;
        std::set<HString> absent = names_;
        for (const auto& project : hub_->groups()) {
            listed += project->name() + ", ";
            absent.erase(project->name());
        }
        log(LogType::detail, "Projects accessible names: " + listed);
        IString message = L"Not accessible projects: ";
        for (const HString& name : absent)
            message += ToIString(name) + L", ";
        // When projects are only removed, their absence is the aim, so it isn't an error.
        return absent.empty() || onlyRemoves_ ? Status() : error(message);
    }

    // Only a reference, so the caller's set must outlive this object.
    const std::set<HString>& names_;
    const bool onlyRemoves_;
    // May be null if there is no current hub. `run` checks this before any step uses it.
    const std::shared_ptr<Tenant> hub_ = Browser::get()->currentTenant();
    // `kept_` holds at most one project for each name; `surplus_` holds those to be archived.
    std::vector<std::shared_ptr<Group>> kept_, surplus_;
    std::set<HString> missing_;
    HString activeId_;
};

Result initOnlineAutomations(const Parameters& parameters) {
    // Comes before everything else, since the command empties and archives projects.
    if (!mayErase())
        return erasingRefused;
    std::set<HString> names;
    if (parameters.hasFlag("default"))
        names = {firstProject, secondProject};
    // Names given as parameters are added to the default ones, so /default with one more name
    // prepares three projects. The set drops repeated names.
    for (int i = 0; i < parameters.parameters(); ++i)
        names.insert(Ks::ToHString(parameters[i]));
    // This also applies to /removeonly alone: without a name or /default, nothing is removed.
    if (names.empty())
        return {4,
                L"Please specify /default to initialize projects Automations_1 and Automations_2. "
                L"Alternatively, specify project(s) you wish to initialize."};

    const auto isClosing = [] {
        return Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationClosing);
    };
    Status status = ProjectSetup(names, parameters.hasFlag("removeonly")).run();
    // After the first attempt there are up to five more, each after a wait of five seconds, so at
    // most six attempts with 25 seconds of waiting. The wait yields true once the application is
    // closing, which ends the loop. The status of the last attempt is the one that is returned.
    for (int tries = 5; tries > 0 && status.isError() && !waitUnlessClosing(isClosing, 5'000); --tries) {
        Ks::appLog(LogType::information, "_InitOnlineAutomations: trying again");
        status = ProjectSetup(names, parameters.hasFlag("removeonly")).run();
        Ks::appLog(
            status.isOk() ? LogType::detail : LogType::error,
            L"_InitOnlineAutomations: " + (status.isOk() ? L"succeeded" : L"failed " + status.toString()));
    }
    // After a failure the panel is left as it was.
    if (status.isOk()) {
        if (parameters.hasFlag("reload"))
            reloadPanel();
        MainDashboardController::get()->navigateToActiveProject();
    }
    return Result(status);
}

/// Shows the project in the panel, or as soon as the panel is opened.
Result activateProject(const Parameters& parameters) {
    if (parameters.parameters() == 0)
        return {1, L"No project specified"};
    const auto hub = Browser::get()->currentTenant();
    if (!hub)
        return {1, L"No current tenant"};
    // Waits for the list of projects, so that one that hasn't been loaded yet isn't reported as
    // missing.
    if (const Status listed = hub->awaitGroups(); listed.isError())
        return Result(listed);
    std::shared_ptr<Group> project = named(hub->groups(), Ks::ToHString(parameters[0]));
    // The parameter may be a path instead of a name. In that case the id found for the path
    // decides, and the result of the search by name is replaced.
    if (Transcript::Object found; found.isPath(parameters[0])) {
        if (const Status status = found.toObject(Ks::ToHString(parameters[0]), found.id, found.type);
            status.isError())
            return Result(status);
        project = hub->groups().find(found.id);
    }
    // The root folder is needed for the folder path below, so a project without one is treated
    // like one that doesn't exist.
    if (!project || !project->rootFolder())
        return {1, L"No such project " + parameters[0] + L"."};
    if (const Status status = setActivateProject(project->id()); status.isError())
        return Result(status);
    // The path is set before the reload, so that the panel comes up in the project's root folder.
    Browser::get()->setCurrentFolderPath({project->rootFolder()->id()});
    reloadPanel();
    return {};
}

// Reloads the panel. If it shows a controlled project while folder permissions are disabled, the
// project and the folder path are cleared first, so that the panel doesn't return to it.
Result sync(const Parameters&) {
    const auto folder = DataPanel::currentFolder().folder;
    const auto project = folder ? folder->group() : nullptr;
    if (project && project->type() == "controlled" && !Ks::Utility::FolderPermissions::enabled()) {
        setActivateProject({});
        Browser::get()->setCurrentFolderPath({});
    }
    reloadPanel();
    return {};
}

// ---- hubs

std::shared_ptr<Tenant> findAutomationTeamHub() {
    // The current hub is accepted by its name alone, which saves the search. Of the other hubs,
    // only teams are considered.
    if (const auto current = Browser::get()->currentTenant(); current && current->name() == automationHub)
        return current;
    for (const auto& hub : Browser::get()->getTenants()) {
        if (hub->type() == Tenant::team && hub->name() == automationHub)
            return hub;
    }
    return nullptr;
}

const Result noAutomationHub{1, L"No Automation Team Hub found."};

// Succeeds at once if the hub is already the current one, without running the command. A null hub
// gives an error, so callers may pass on the result of a search.
Result switchToHub(const std::shared_ptr<Tenant>& hub) {
    if (!hub)
        return {1, L"No hub found!"};
    // Asks for the current hub each time it is called, because it also serves as the condition of
    // the wait below.
    const auto isThere = [&] { return Browser::get()->currentHubId() == hub->id(); };
    if (isThere())
        return {};
    auto context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument("hub", ToIString(hub->hubUrl()));
    context.addArgument("name", ToIString(hub->name()));
    const CommandRun run(L"UserHubsCommand", context);
    if (run.status().isError())
        return run.result();
    // The command only queues the switch, and the user may refuse to close his designs. So this waits until
    // the other hub is the current one.
    return waitUnlessClosing(isThere, 30'000)
               ? Result()
               : Result(1, L"The hub has not become " + ToIString(hub->name()) + L".");
}

Result switchToAutomationTeamHub(const Parameters&) {
    const auto hub = findAutomationTeamHub();
    return hub ? switchToHub(hub) : noAutomationHub;
}

// Two names are no longer switched to as such: "Default" and that of the automation hub. For
// these, the fallback hub is used and the message says why.
Result switchToNonAutomationHub(const Parameters& parameters) {
    const HString name = Ks::ToHString(parameters[0]);
    const IString retired =
        name == "Default" ? L"Concept of \"Default Hub\" has been retired, switching to User's first hub."
        : name == automationHub ? L"Automation team hub has been retired, switching to User's first hub."
                                : L"";
    auto hub = Browser::get()->currentTenant();
    // The current hub has priority if its name fits, so the user stays there even if another hub
    // has the same name.
    if (!hub || hub->name() != name)
        hub = named(Browser::get()->getTenants(), name);
    // An unknown name also leads to the fallback hub, but without a note. If there is no fallback
    // hub either, `switchToHub` reports the error.
    const Result result = switchToHub(hub && retired.empty() ? hub : Browser::get()->getFallbackTenant());
    // The note precedes the message of the switch, so it is shown whether or not the switch
    // succeeded.
    return {result.code, retired + result.message};
}

Result getActiveHubType(const Parameters&) {
    const auto hub = Browser::get()->currentTenant();
    if (!hub)
        return {1, L"No hub found!"};
    // The name is added only for a hub that isn't personal, for example "Team Veltra Automation".
    // A personal hub gives just "Personal".
    return {0, hub->type() == Tenant::personal ? L"Personal" : L"Team " + ToIString(hub->name())};
}

Result getUsersHubs(const Parameters&) {
    IString names;
    for (const auto& hub : DashboardUtils::getUsersHubs())
        names += ToIString(hub.name) + L'\n';
    return {0, names};
}

// Does nothing if the hub is found, so it can be run before every test.
Result makeAutomationHub(const Parameters&) {
    if (findAutomationTeamHub())
        return {};
    Ks::LocalService& service = *Ks::LocalService::get();
    return Result(service.atomically([&] {
        Ks::Store::Hub hub;
        Ks::Store::Project samples;
        const Status status = service.createHub(HString(automationHub), "business", hub);
        // The project needs the id of the new hub, so it is created only if that succeeded.
        // Otherwise the status of the failed hub creation is returned.
        return status.isOk() ? service.createProject(hub.id, HString(automationSamples), samples, "library")
                             : status;
    }));
}

// ---- samples

bool onlineSampleOptionInterceptor(const IString& key, IString& value) {
    // Answers for the two options that say where the samples are, and returns true for them. For
    // other keys it returns false and leaves the value untouched.
    const auto* const options = Ks::CloudOptionGroup::get();
    if (key == ToIString(options->liveDataUrnKey.id()))
        value = Ks::Test::TestMgr::get()->getOnlineTestingLiveDataUrn();
    else if (key == ToIString(options->liveDataHubKey.id()))
        value = Ks::Test::TestMgr::get()->getOnlineTestingLiveDataHub();
    else
        return false;
    return true;
}

Result useOnlineSample(const Parameters& parameters) {
    // On is the default; only /off changes that.
    const bool on = !parameters.hasFlag("off");
    if (on) {
        const auto hub = findAutomationTeamHub();
        const auto samples = hub ? named(hub->groups(), automationSamples) : nullptr;
        if (!samples)
            return hub ? Result(1, L"No such project " + ToIString(automationSamples) + L".")
                       : noAutomationHub;
        // The ids are stored before the interceptor is installed, because it reads them from the
        // test manager whenever one of the two options is asked for.
        Ks::Test::TestMgr::get()->onlineTestingLiveData(ToIString(samples->record()->rootFolderId),
                                                        ToIString(hub->id()));
    }
    // Null takes the interceptor away again, so the options have their usual values after /off.
    Ks::ApplicationOptions::setTryGetInterceptor(on ? onlineSampleOptionInterceptor : nullptr);
    const Status status = refreshProjectList();
    if (status.isOk())
        reloadPanel();
    // The text names the chosen folder even if the refresh failed. The exit code and the appended
    // status tell whether it did.
    return {status.exitCode(),
            (on ? L"Using the automation sample folder." : L"Using the personal sample folder.") +
                status.toString()};
}

/// Removes `onlineSampleOptionInterceptor` before this module is unloaded, since it could still be called
/// after that.
const struct InterceptorGuard {
    ~InterceptorGuard() { Ks::ApplicationOptions::setTryGetInterceptor(nullptr); }
} interceptorGuard;

// ---- switches

bool isOn(const Parameters& parameters) {
    // On unless the single parameter is "false" in any case. No parameter, "true" and also "0" all
    // mean on.
    return parameters.parameters() != 1 || !Ks::Strings::equalIgnoringCase(parameters[0], L"false");
}

/// Only this program is disconnected, not the machine.
Result disconnectNetwork(const Parameters& parameters) {
    using Monitor = Ks::OS::NetworkMonitor;
    // On means disconnected here, so the parameter "false" restores the connection.
    Monitor::get()->status(isOn(parameters) ? Monitor::disconnected : Monitor::connected);
    return {};
}

Result simulateOfflineMode(const Parameters& parameters) {
    return Ks::TextCommandMgr::get()->executeCommandWithoutOutput(
        isOn(parameters) ? L"KuCommands.WorkOffline 1" : L"KuCommands.WorkOffline 0");
}

Result workflowTestsOn(const Parameters& parameters) {
    Ks::GeneralOptionGroup::get()->workflowTestsOn(isOn(parameters));
    return {};
}

// Each row gives the group, the name, the help text, the parameters and the function to run. The
// functions share one signature, which is why some take parameters that they don't use.
const Ks::TextCommandFunction commands[] = {
    {"Dashboard", "InitOnlineAutomations",
     "Clean-up projects for online automation. Use /Default or specify automation project(s). Use "
     "/removeonly to remove projects. Use /reload option to update side panel.",
     "[project ...]", initOnlineAutomations},
    {"Dashboard", "ActivateProject", "Activate project", "<project>", activateProject},
    {"Dashboard", "Sync", "Sync projects", "", sync},
    {"Dashboard", "UseOnlineSample",
     "Online Sample folder selection, Use /on to enable automation sample folder, use /off to enable "
     "personal sample folder",
     "", useOnlineSample},
    {"Dashboard", "GetUsersHubs", "Test getUsersHubs", "", getUsersHubs},
    {"Dashboard", "DisConnectNetwork", "<true or false> Disconnect from connection", "", disconnectNetwork},
    {"Dashboard", "SimulateOfflineMode", "<true or false> Work offline by choice", "", simulateOfflineMode},
    {"Dashboard", "WorkflowTestsOn", "<true or false> Run workflow tests", "", workflowTestsOn},
    {"CloudBrowser", "SwitchToAutomationTeamHub", "Switch to automation team hub", "",
     switchToAutomationTeamHub},
    {"CloudBrowser", "SwitchToNonAutomationHub", "Switch to non automation hub", "[hub]",
     switchToNonAutomationHub},
    {"CloudBrowser", "GetActiveHubType", "Get the type of active hub, whether it's personal or team hub", "",
     getActiveHubType},
    {"Store", "AutomationHub", "Gives you the team for automated tests, with a project for their samples.",
     "", makeAutomationHub},
};

}  // namespace
}  // namespace Ku::Commands::Scripting
