/*
 * Answers questions about hubs, projects, folders and files from objects in `Memory`, which are
 * loaded from the local service when they are asked for. The asynchronous variants return what is
 * known at once and also queue a request. One worker thread takes the requests in turn, waits for
 * the service's answer, runs the work and hands the completion to the delayed-event manager. The
 * chosen hub and the last hubs document have their own mutex, apart from the one for the queue.
 * The last project and folder path are kept for each hub as JSON text in options. Joining the
 * worker finishes the queue, and a later request starts a new thread.
 */
#include "Platform/Data/Cloud/Browser.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/Memory.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Cloud/ProjectForNewFiles.h"
#include "Platform/Data/Cloud/Tickets.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/HubDocuments.h"

#include <condition_variable>
#include <deque>
#include <future>

namespace Ks::CloudBrowser {

namespace {

LocalService& service() {
    return *LocalService::get();
}

/// The folders that the user has visited last.
class PlaceOptions : public OptionGroup {
public:
    static PlaceOptions* get() {
        // The object is never deleted, so the options stay usable while other static objects are
        // destroyed at exit.
        static auto* instance = new PlaceOptions;
        return instance;
    }
    /// The project that was used last in each hub: {"<hub>": "<project>"}.
    Option<HString> lastProjects{"LastUsedProjects", "{}", this};
    /// The only project that earlier releases remembered. It holds for hubs that `lastProjects` doesn't have.
    Option<HString> formerProject{"LastUsedProject", "", this};
    /// The ids of the folders from the root to the current one, for each hub: {"<hub>": ["<folder>", …]}.
    Option<HString> folderPaths{"CurrentFolderPaths", "{}", this};

private:
    PlaceOptions() : OptionGroup("CloudBrowser") {}
};

// The message depends on the language, but the code "NOT_FOUND" doesn't, so callers can recognize
// the error by it.
Status notFound(const char* key, const char* text) {
    return StatusCode::makeError(StringTable::getLocalizedString("LocalService", key, text), "NOT_FOUND");
}

/// Removes the quotes around an id, which some callers pass as a JSON string.
std::string_view bare(std::string_view id) {
    // Repeated quoting is removed too: ""p1"" becomes "p1" and then p1. A quote at only one end
    // stays, and so does a text that is a single quote. The result points into the caller's text
    // and must not outlive it.
    while (id.size() >= 2 && id.front() == '"' && id.back() == '"')
        id = id.substr(1, id.size() - 2);
    return id;
}

// Adds only the answers about supported features to the base class, which does all the other work.
// The overrides are private, but callers reach them through `Browser`, where they are public. The
// answers are worked out on each call, so a change of the connection shows at once.
class LocalBrowser : public Browser {
    /// Teams can only be created online.
    bool supportsTeamHubOnboarding() const override { return isOnline(); }
    bool enablePunchOutRequestAccess() const override {
        return FlagsManager::get()->isOn("veltra-punch-out-request-access", false);
    }
    bool enableCrossProjectReference_Move_Copy() const override {
        return FlagsManager::get()->isOn("veltra-cross-project-move-copy", true);
    }
    bool enableCrossProjectReference_Harmolinedm() const override {
        return FlagsManager::get()->isOn("veltra-cross-project-harmolinedm", true);
    }
};

// The lambda runs during static initialization and is needed only for its side effect; the bool
// just gives it a place to run. This early creation works because the constructor of `Browser`
// merely allocates its data: it neither starts the thread nor calls the service.
const bool registered = [] {
    MockableSingleton<Browser>::instance(new LocalBrowser);
    return true;
}();

}  // namespace

/// The queue of requests to the service, which are answered in their order on a thread of their own.
struct Browser::Data {
    // `userId` is the user who made the request, so the work is done in his name even if somebody
    // else has signed in before its turn comes. `asked` is filled in by its initializer when the
    // request is created, so the service learns when the request was made and not when the worker
    // got to it.
    struct Request {
        HString operation;
        HString userId;
        std::function<Status()> work;
        std::function<void(const Status&)> done;
        std::chrono::steady_clock::time_point asked = std::chrono::steady_clock::now();
    };

    void add(Request request) {
        const std::lock_guard lock(mutex);
        requests.push_back(std::move(request));
        // A thread isn't joinable before the first request or after `join` has moved it away. In
        // both cases a new one is started here. It first blocks in `serve` until this function
        // releases the mutex.
        if (!thread.joinable())
            thread = std::thread([this] { serve(); });
        wake.notify_all();
    }

    // Holds the mutex except while it handles a request, so others can add requests during a long
    // wait for the service.
    void serve() {
        std::unique_lock lock(mutex);
        // Published under the mutex so that `join` can cancel a wait from another thread. If
        // `join` came before this point, it found no progress to cancel and only set `ending`, so
        // the thread then cancels its own progress.
        waiting = &Progress::current();
        if (ending)
            waiting->cancel();
        for (;;) {
            // `ending` alone doesn't stop the loop: the thread returns only when the queue is
            // empty. Requests that are still queued at sign-out are therefore worked off, and each
            // `done` is still handed on.
            wake.wait(lock, [&] { return ending || !requests.empty(); });
            if (requests.empty()) {
                // Cleared under the mutex, so `join` can't reach the progress of a thread that has
                // finished.
                waiting = nullptr;
                return;
            }
            Request request = std::move(requests.front());
            requests.pop_front();
            lock.unlock();
            Status status = service().answer(request.operation, request.asked);
            // The service completes a request even if the wait for its answer was cancelled, so this is no
            // error.
            if (LongWork::wasCancelled(status) && service().answerCode(request.operation) == 200)
                status = {};
            // Captures the request by reference, which is possible because this thread waits for
            // the result even when the work runs on another one. That wait also keeps the requests
            // in order. The actor lives as long as the work and is created inside the lambda, so
            // it exists on the thread that really runs the work.
            const auto work = [&request] {
                const LocalServiceActor actor(request.userId);
                return request.work();
            };
            // After a cancellation this thread's progress stays cancelled, which would prevent `work` from
            // writing files. So it runs on another thread.
            if (status.isOk())
                status =
                    Progress::current().isCancelled() ? std::async(std::launch::async, work).get() : work();
            // `done` is handed on after failures too, in which case `work` may not have run.
            // Completions must therefore look at the status before they use anything that `work`
            // should have filled in.
            DelayedEventMgr::get()->add(std::make_shared<Event>(),
                                        [done = std::move(request.done), status] { done(status); });
            // The condition variable needs the mutex to be held again before the next wait.
            lock.lock();
        }
    }

    /// Cancels the wait for the service, since the user signs out or closes the program.
    void join() {
        // The thread is moved out and joined without the mutex, because `serve` needs the mutex to
        // finish; joining while holding it would block both forever. Must not be called on the
        // worker itself, since a thread can't join itself. Without a running thread this only sets
        // and resets `ending`.
        std::thread former;
        {
            const std::lock_guard lock(mutex);
            ending = true;
            if (waiting)
                waiting->cancel();
            former = std::move(thread);
        }
        wake.notify_all();
        if (former.joinable())
            former.join();
        // Reset so that requests after the next sign-in are served normally. Otherwise the new
        // thread would cancel its progress as soon as it starts.
        const std::lock_guard lock(mutex);
        ending = false;
    }

    // Guards the queue, the thread, `waiting` and `ending`.
    std::mutex mutex;
    std::condition_variable wake;
    std::deque<Request> requests;
    std::thread thread;
    /// The progress of the thread, used to cancel its wait for the service.
    Progress* waiting = nullptr;
    bool ending = false;

    // Guards the fields below it. It is separate from `mutex`, so reading the current hub never
    // has to wait for the queue.
    mutable std::mutex stateMutex;
    // Empty as long as no hub has been chosen; the fallback hub applies then.
    HString hubId;
    /// The last list of hubs from the service, and the user whom it belongs to.
    HString hubsDocument, hubsUserId;
    HString startDateEstimate;
};

Browser::Browser() : data_(std::make_unique<Data>()) {}
Browser::~Browser() {
    // Destroying a `std::thread` that is still joinable would terminate the program.
    data_->join();
}

void Browser::later(const HString& operation, std::function<Status()> work,
                    std::function<void(const Status&)> done) {
    // The user is read here, on the caller's thread, and not when the request is served. Both
    // functions are called without a test, so neither may be empty; callers with an optional
    // completion must check it themselves.
    data_->add({operation, service().currentUserId(), std::move(work), std::move(done)});
}

void Browser::laterOnline(const HString& operation, std::function<Status()> work,
                          std::function<void(const Status&)> done) {
    // The connection is tested on the worker when the turn of the request comes, so it counts
    // whether the user is online then and not when he asked.
    const auto check = [work = std::move(work)] {
        const Status status = requireOnline();
        return status.isOk() ? work() : status;
    };
    later(operation, check, std::move(done));
}

void Browser::joinThread() {
    // On return, the work of the queued requests is over, but their completions may still be
    // waiting in the delayed-event manager.
    data_->join();
}

bool Browser::isOnline() const {
    return !OfflineFileCache::get()->isOffline();
}

void Browser::forceLoadCache() {
    // The results are dropped, since the calls are made only to get the objects loaded. Just the
    // files directly in each root folder are asked for, not those in subfolders.
    for (const auto& hub : getTenants()) {
        for (const auto& group : hub->groups()) {
            if (const auto root = group->rootFolder())
                root->files();
        }
    }
}

// ---- hubs

std::shared_ptr<Tenant> Browser::currentTenant() const {
    // The id is copied so that the mutex is free again before the hub is looked up, which may call
    // the service.
    HString id;
    {
        const std::lock_guard lock(data_->stateMutex);
        id = data_->hubId;
    }
    // The lookups aren't const, although this function changes no choice: if the chosen hub is
    // gone, the fallback is returned but `hubId` stays as it is.
    auto* self = const_cast<Browser*>(this);
    const auto chosen = id.empty() ? nullptr : self->getTenantByHubId(id);
    return chosen ? chosen : self->getFallbackTenant();
}

bool Browser::supportCrossProjectReference() const {
    const auto hub = currentTenant();
    // Only a personal hub rules this out. Without a hub the answer is true.
    return !hub || hub->type() != Tenant::personal;
}

HString Browser::currentHubId() const {
    const auto hub = currentTenant();
    return hub ? hub->id() : HString();
}

HString Browser::currentRegionId() const {
    const auto hub = currentTenant();
    return hub ? hub->region() : HString();
}

HString Browser::currentHubUrl() const {
    const auto hub = currentTenant();
    return hub ? hub->hubUrl() : HString();
}

Status Browser::switchHub(const std::shared_ptr<Tenant>& hub, const HString& reason) {
    // Tested before anything is changed, so after this error the former hub is still the current
    // one.
    if (hub && !getTenantByHubId(hub->id()))
        return notFound("HubNotFound", "This team no longer exists, or you are not a member of it.");
    appLog(LogType::information, "Browser::switchHub " + (hub ? hub->id() : HString("none")) + " " + reason);
    const std::lock_guard lock(data_->stateMutex);
    data_->hubId = hub ? hub->id() : HString();
    return {};
}

Collection<Tenant> Browser::getTenants() {
    return Memory::get().load<Tenant>([] { return service().hubs(); });
}

Status Browser::getTenants(Collection<Tenant>& hubs) {
    hubs = getTenants();
    return {};
}

Collection<Tenant> Browser::getTenantsAsync(const TenantsCompletion& completion) {
    // The work is empty because the request only waits for the service's answer. The list is then
    // read again, so the completion can get newer hubs than the caller got from the return value.
    if (completion)
        later(
            "hubs", [] { return Status(); },
            [this, completion](const Status& status) { completion(status, getTenants()); });
    return getTenants();
}

std::shared_ptr<Tenant> Browser::getTenantByHubId(std::string_view id) {
    return getTenants().find(bare(id));
}

std::shared_ptr<Tenant> Browser::getTenantByHubUrl(std::string_view url) {
    // Callers may write the address with a slash at its end, or in another case.
    QString wanted = QString::fromUtf8(url.data(), qsizetype(url.size())).toLower();
    // For example, "ABC//" has become "abc//" above and ends as "abc".
    while (wanted.endsWith('/'))
        wanted.chop(1);
    for (const auto& hub : getTenants()) {
        // A hub's id is accepted in place of its address.
        if (wanted == QString::fromStdString(hub->hubUrl()) || wanted == QString::fromStdString(hub->id()))
            return hub;
    }
    return nullptr;
}

std::shared_ptr<Tenant> Browser::getPersonalHub() {
    for (const auto& hub : getTenants()) {
        if (hub->type() == Tenant::personal)
            return hub;
    }
    return nullptr;
}

std::shared_ptr<Tenant> Browser::getFallbackTenant() {
    const auto hubs = getTenants();
    // Prefers the first team hub in which the user can change something. If there is none, the
    // first hub serves, even if it is personal or can only be read.
    for (const auto& hub : hubs) {
        if (hub->type() == Tenant::team && !hub->isReadOnly())
            return hub;
    }
    return hubs[0];
}

std::pair<HString, int> Browser::getLatestTenants() {
    // Waits on the calling thread and doesn't go through the queue.
    const Status status = service().answer("hubs");
    // In this case the caller gets a text that isn't JSON together with the code 200, so the code
    // alone doesn't prove that the document can be parsed. The stored document is left as it was.
    if (status.matchingError("CB_NONSENSE"))
        return {"<html>", 200};
    if (status.isError())
        return {"", service().answerCode("hubs")};
    const HString userId = service().currentUserId(), document = Store::hubsDocument(service());
    const std::lock_guard lock(data_->stateMutex);
    // Document and user are stored under one lock, so that `hubsDataJson` never pairs one user's
    // document with another user's id.
    data_->hubsDocument = document;
    data_->hubsUserId = userId;
    return {document, 200};
}

HString Browser::hubsDataJson() const {
    const std::lock_guard lock(data_->stateMutex);
    // A document that was fetched for another user is ignored after a change of user.
    const bool isKnown = !data_->hubsDocument.empty() && data_->hubsUserId == service().currentUserId();
    return isKnown ? data_->hubsDocument : Store::hubsDocument(service());
}

void Browser::createHub(bool personal, const HString& name, const Completion<Tenant>& completion) {
    // Carries the new hub from the worker to the completion. Both lambdas share it, and the
    // completion is queued only after the work has ended, so the two don't use it at the same
    // time. The completion reads the id only after success and otherwise passes null.
    auto created = std::make_shared<Store::Hub>();
    laterOnline(
        "createHub",
        [name, personal, created] {
            return service().createFilledHub(name, personal ? "personal" : "business", {}, *created);
        },
        [this, completion, created](const Status& status) {
            if (completion)
                completion(status, status.isOk() ? getTenantByHubId(created->id) : nullptr);
        });
}

HString Browser::startDateEstimate() const {
    const std::lock_guard lock(data_->stateMutex);
    return data_->startDateEstimate;
}

void Browser::startDateEstimate(const HString& milliseconds) {
    const std::lock_guard lock(data_->stateMutex);
    data_->startDateEstimate = milliseconds;
}

// ---- people

Status Browser::getUser(std::shared_ptr<User>& user, const HString& userId) {
    // `user` is overwritten in any case and is null after an error.
    user = Memory::get().load<User>([&] { return service().user(userId); });
    return user ? Status() : notFound("UserNotFound", "This person is not known here.");
}

std::shared_ptr<User> Browser::getUserAsync(const Completion<User>& completion, const HString& userId) {
    std::shared_ptr<User> user;
    const Status found = getUser(user, userId);
    if (completion)
        later(
            "users", [found] { return found; },
            [completion, user](const Status& status) { completion(status, user); });
    return user;
}

Status Browser::getCurrentUser(std::shared_ptr<User>& user) {
    return getUser(user, service().currentUserId());
}

std::shared_ptr<User> Browser::getCurrentUserAsync(const Completion<User>& completion) {
    return getUserAsync(completion, service().currentUserId());
}

// ---- projects

Status Browser::areProjectsAvailable() {
    const auto hub = currentTenant();
    // Until the service has answered, the list of projects is empty, but there may be some.
    const bool isUnknown = hub && !hub->isReadOnly() && isOnline() && !service().answersAtOnce("projects");
    // A hub that can only be read passes as long as it has projects. Otherwise it gets a message
    // of its own, while an empty writable hub whose list is known, or no hub at all, leads to the
    // advice to create a project.
    if (isUnknown || (hub && !hub->groups().empty()))
        return {};
    return StatusCode::makeError(
        hub && hub->isReadOnly()
            ? StringTable::getLocalizedString("LocalService", "ReadOnlyHub",
                                              "This team can only be read. Choose another team.")
            : StringTable::getLocalizedString("LocalService", "NoProjects",
                                              "There is no project to work in. Create a project first."),
        "NO_PROJECTS");
}

Status Browser::getGroupById(std::string_view id, std::shared_ptr<Group>& group) {
    // An object that is already held is returned without asking the service. `group` is null after
    // an error.
    group = Memory::get().held<Group>(bare(id));
    if (!group)
        group = Memory::get().load<Group>([&] { return service().project(HString(bare(id))); });
    return group ? Status()
                 : notFound("ProjectNotFound", "This project no longer exists. Choose another one.");
}

std::shared_ptr<Group> Browser::getGroupByIdAsync(const HString& id, const Completion<Group>& completion) {
    std::shared_ptr<Group> group;
    const Status found = getGroupById(id, group);
    if (completion)
        later(
            "projects", [found] { return found; },
            [completion, group](const Status& status) { completion(status, group); });
    return group;
}

Collection<Group> Browser::getGroupsFromTenant(const std::shared_ptr<Tenant>& hub) {
    return hub ? hub->groups() : Collection<Group>();
}

std::shared_ptr<Group> Browser::getDemoProject() {
    for (const auto& group : getGroupsFromTenant(currentTenant())) {
        if (group->isDemo())
            return group;
    }
    return nullptr;
}

WIPFolderColl Browser::getSamplesAndLibrariesAsync(const SamplesCompletion& completion) {
    std::vector<std::shared_ptr<Folder>> folders;
    for (const auto& group : getGroupsFromTenant(currentTenant())) {
        if (group->isSample() || group->type() == "library")
            folders.push_back(group->rootFolder());
    }
    // The projects are represented by their root folders. The caller and the completion get the
    // same collection.
    const WIPFolderColl samples(std::move(folders));
    if (completion)
        later(
            "projects", [] { return Status(); },
            [completion, samples](const Status& status) { completion(status, samples); });
    return samples;
}

/// Returns the first of these projects in which the user can save, or else an empty id.
static HString firstForSaving(const Collection<Group>& groups) {
    // The order of the collection decides when several projects are suitable.
    for (const auto& group : groups) {
        if (!group->isExcluded() && group->permission(Actions::WRITE_ACTION))
            return group->id();
    }
    return {};
}

/// Returns the project that was used last in the current hub, even if it is gone.
static HString lastProject() {
    // For example, with {"h1": "p1"} and the former project "p0", hub h1 gives p1 and hub h2 gives
    // p0.
    const JSONNode projects(PlaceOptions::get()->lastProjects());
    return projects[Browser::get()->currentHubId()].asHString(PlaceOptions::get()->formerProject());
}

static void lastProject(const HString& id) {
    // The id is filed under the hub that the project belongs to, which needn't be the current one.
    // Only if the project is unknown does the current hub take its place. The whole text is read,
    // changed in one entry and written back, so the other hubs keep theirs.
    const auto project = service().project(id);
    const JSONNode projects(PlaceOptions::get()->lastProjects());
    projects[project ? project->hubId : Browser::get()->currentHubId()] = id;
    PlaceOptions::get()->lastProjects(projects.stringify());
}

HString Browser::getLastUsedProjectId() {
    const auto groups = getGroupsFromTenant(currentTenant());
    const HString last = lastProject();
    // A remembered project in the current hub is kept even if the user can't save in it. The
    // result is empty when it isn't there and no other project can be written.
    return groups.find(last) ? last : firstForSaving(groups);
}

std::shared_ptr<Folder> folderForNewFiles(std::shared_ptr<Folder> folder) {
    // Climbs to the nearest folder in which the user may write, starting with the given one. The
    // result is null if there is none up to the root, or if null was passed.
    while (folder && !folder->permission(Actions::WRITE_ACTION))
        folder = folder->parent();
    return folder;
}

// Chooses the project for a new file: the last one if it can be written, or else the first that
// can. If none can be written, the id from `getLastUsedProjectId` stays, so a result doesn't prove
// that saving is permitted.
HString projectForNewFiles() {
    const bool isForScript = TextCommandMgr::get()->runningTextCmds();
    const auto hub = Browser::get()->currentTenant();
    // A running script waits for the list of projects, since with an incomplete list the last
    // project would seem to be lost.
    if (isForScript && hub)
        hub->awaitGroups();
    const HString last = lastProject();
    HString id = Browser::get()->getLastUsedProjectId();
    const auto groups = Browser::get()->getGroupsFromTenant(hub);
    const auto used = groups.find(id);
    const HString other = used && used->permission(Actions::WRITE_ACTION) ? id : firstForSaving(groups);
    if (!other.empty())
        id = other;
    const auto project = service().project(last);
    const bool isInOtherHub = project && project->hubId != Browser::get()->currentHubId();
    // Suppose p1 was remembered, but is gone, and p2 can be written. Then `id` is p2 and `isLost`
    // is true: a script gets an empty id rather than a file in an unexpected project, while an
    // interactive user gets p2. If p1 merely belongs to another hub, nothing is lost, and the
    // script gets p2 as well.
    const bool isLost = !last.empty() && id != last && !isInOtherHub;
    return isLost && isForScript ? HString() : id;
}

void rememberProjectForNewFiles(const HString& id) {
    // Fills a gap only: a remembered project that still exists in the current hub isn't replaced.
    // Unlike `setLastUsedProjectId`, this sends no events.
    const auto last = service().project(lastProject());
    if (!last || last->hubId != Browser::get()->currentHubId())
        lastProject(id);
}

void Browser::setLastUsedProjectId(const HString& id) {
    // Must be read before the new id is stored, since the first event below is about the former
    // project. Both events are sent after the change, so whoever reacts to them and asks for the
    // last project gets the new one. If a project can't be found, its event is left out.
    const HString former = lastProject();
    if (former == bare(id))
        return;
    lastProject(HString(bare(id)));
    std::shared_ptr<Group> project;
    if (getGroupById(former, project).isOk())
        Aggregator::get()->sendEvent(AggregatorGroupEvent("last_user_project_reset", project));
    if (getGroupById(id, project).isOk())
        Aggregator::get()->sendEvent(AggregatorGroupEvent("last_user_project_set", project));
}

bool Browser::supportManyform() const {
    return FlagsManager::get()->isOn("veltra-manyform-preview", false);
}

void Browser::deleteGroupById(std::string_view id) {
    Memory::get().forget<Group>(id);
}

// ---- folders and files

std::shared_ptr<Folder> Browser::getCachedFolderById(std::string_view id) {
    std::shared_ptr<Folder> folder;
    // The error is dropped; callers recognize an unknown folder by the null result.
    getFolderById(id, folder);
    return folder;
}

Status Browser::getFolderById(std::string_view id, std::shared_ptr<Folder>& folder) {
    folder = Memory::get().held<Folder>(bare(id));
    if (!folder)
        folder = Memory::get().load<Folder>([&] { return service().folder(HString(bare(id))); });
    return folder ? Status()
                  : notFound("FolderNotFound", "This folder no longer exists. Choose another one.");
}

std::shared_ptr<File> Browser::getCachedFileById(std::string_view id) {
    return getFileById(id);
}

std::shared_ptr<File> Browser::getFileById(std::string_view id, bool refresh) {
    // Version and lineage URNs both lead to the lineage, so all versions of a file share one
    // object.
    const HString lineage = Store::lineageOf(bare(id));
    const auto held = Memory::get().held<File>(lineage);
    if (held && !refresh)
        return held;
    return Memory::get().load<File>([&] { return service().item(lineage); });
}

std::shared_ptr<File> Browser::getFileByIdAsync(const HString& id, const Completion<File>& completion) {
    // An unknown file isn't reported as an error: the completion gets a successful status with
    // null. It also gets null, but with the error, if the service's answer fails.
    const auto file = getFileById(id);
    if (completion)
        later(
            "files", [] { return Status(); },
            [completion, file](const Status& status) { completion(status, status.isOk() ? file : nullptr); });
    return file;
}

bool Browser::setFileStatus(std::string_view id, int status) {
    const auto file = getFileById(id);
    // Changes only the object in memory; nothing is sent to the service.
    if (file)
        file->status_ = status;
    return file != nullptr;
}

void Browser::addRecentItemToTop(const HString& id) {
    const HString lineage = Store::lineageOf(bare(id));
    // An item that the service doesn't know is still added, under its lineage.
    const auto item = service().item(lineage);
    // The list of recent files shows a configured design in place of its configurations.
    const HString design = item ? Store::configuredDesignOf(item->folderId) : HString();
    service().addRecent(design.empty() ? lineage : design);
}

bool Browser::getcurrentPath(std::vector<HString>& ids, const GroupFilter& filter) {
    ids.clear();
    // The number of ids up to the deepest folder that the user may read. Closed folders in between
    // stay in the path: if the second of three is closed and the third is open, all three remain;
    // if the third is closed too, only the first does.
    std::size_t length = 0;
    std::shared_ptr<Folder> folder;
    for (const JSONRef& id : JSONNode(PlaceOptions::get()->folderPaths())[currentHubId()].children()) {
        if (getFolderById(id.asHString(), folder).isError())
            break;
        // Somebody may have moved the folder: within the project the path leads to its new place, but the
        // user's new files don't follow it to another project.
        if (const auto parent = folder->parent(); !ids.empty() && (!parent || parent->id() != ids.back())) {
            std::shared_ptr<Folder> first;
            if (getFolderById(ids.front(), first).isError() || first->projectId() != folder->projectId())
                break;
            // The path is built anew from the parents. For example, when b in the stored path r,
            // a, b has been moved into x, which lies in r, the ids r, a are replaced by r, x, and
            // b follows below. Each parent goes in at the front because the walk leads upwards,
            // and it ends after the root has been added.
            ids.clear();
            for (auto above = parent; above; above = above->isRoot() ? nullptr : above->parent())
                ids.insert(ids.begin(), above->id());
        }
        ids.push_back(folder->id());
        if (folder->permission(Actions::READ_ACTION))
            length = ids.size();
    }
    // The path ends with the last folder that the user can still open. Others may have been deleted since, or
    // closed to him.
    ids.resize(length);
    if (ids.empty())
        return false;
    // The loop has left its last folder in `folder`, so the first of the path is fetched again to
    // find the project. An empty `filter` accepts any project.
    getFolderById(ids.front(), folder);
    const auto group = folder->group();
    if (group && group->hubId() == currentHubId() && group->hasAccess() && !group->isArchived() &&
        (!filter || filter(group)))
        return true;
    ids.clear();
    return false;
}

void Browser::setCurrentFolderPath(const std::vector<HString>& ids) {
    const JSONNode paths(PlaceOptions::get()->folderPaths());
    // Replaces the path of the current hub only. With no ids an empty array is stored, for which
    // `getcurrentPath` returns false.
    const JSONRef path = paths[currentHubId()].makeEmptyArray();
    for (const HString& id : ids)
        path.push_back(HString(bare(id)));
    PlaceOptions::get()->folderPaths(paths.stringify());
}

void Browser::getJobStatus(const HString& jobId, const JobCompletion& completion) {
    // Filled on the worker and read by the completion. For an unknown job it keeps its initial
    // values, and these are passed along with the error.
    auto job = std::make_shared<Store::Job>();
    later(
        "jobs",
        [jobId, job]() -> Status {
            const auto found = service().job(jobId);
            if (found)
                *job = *found;
            return found ? Status() : notFound("JobNotFound", "This job is no longer known.");
        },
        [completion, job](const Status& status) {
            if (completion)
                completion(status, job->state, std::to_string(job->progress),
                           JSONNode(job->properties)["result"].asHString());
        });
}

// ---- pictures

HString Browser::getCachedThumbnail(std::string_view id) {
    // A lineage stands for the latest version of its file, whereas a version URN is used as it is.
    // An unknown file gives an empty version.
    const HString version = Store::isLineageId(bare(id)) ? [&] {
        const auto file = getFileById(id);
        return file ? file->tipVersionUrn() : HString();
    }() : HString(bare(id));
    QFile picture(QString::fromStdString(service().thumbnail(version).string()));
    // No picture is an ordinary result and not an error: an empty path or a file that can't be
    // opened gives an empty text.
    if (picture.fileName().isEmpty() || !picture.open(QFile::ReadOnly))
        return {};
    return "data:image/png;base64," + picture.readAll().toBase64().toStdString();
}

HString Browser::getThumbnailAsync(const HString& id, const ThumbnailCompletion& completion) {
    const HString picture = getCachedThumbnail(id);
    if (completion)
        later(
            "thumbnails", [] { return Status(); },
            [completion, picture](const Status& status) { completion(status, picture); });
    return picture;
}

HString Browser::toBase64(std::string_view text, bool forAddresses) {
    // The text "a" gives "YQ==", or "YQ" for addresses, and ">>>" gives "Pj4+" or "Pj4-". The two
    // variants can't be exchanged: whoever decodes the text must know which one was used.
    const auto options = forAddresses ? QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals
                                      : QByteArray::Base64Encoding | QByteArray::KeepTrailingEquals;
    return QByteArray(text.data(), qsizetype(text.size())).toBase64(options).toStdString();
}

BrowserEventSource* BrowserEventSource::get() {
    // Created at the first call and never deleted, so sites can still use it while the program
    // ends.
    static auto* instance = new BrowserEventSource;
    return instance;
}

/// Only line breaks and the like are forbidden, since names are shown in one line. Other characters are
/// allowed, because the names of cached files get "_" in their place if a file system could refuse them.
bool SystemForbiddenChars::check(std::wstring_view text) {
    // A tab (9) or a line feed (10) is refused, and so are the Unicode separators for lines and
    // paragraphs, while a space (32) or a slash passes. An empty text contains none of them and
    // gives false.
    return std::ranges::any_of(text,
                               [](wchar_t c) { return c < 32 || c == 127 || c == 0x2028 || c == 0x2029; });
}

}  // namespace Ks::CloudBrowser
