/*
 * Moves projects between hubs as stored jobs. startTransfer() checks the rights, saves a job and
 * hands its id to the Mover, whose thread reads the job again, checks the files and changes the
 * hub. The stored job is the only lasting state: the queue is lost when the program ends, and
 * resumeTransfers() fills it again from the jobs still in progress. The thread reports progress
 * and the result by saving the job, so callers read them from there.
 */
#include "Platform/Data/Service/ProjectTransfers.h"

#include "Platform/Base/Json.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Service/ContentStore.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/Retirement.h"

#include <deque>
#include <set>
#include <thread>

namespace Ks::Store {

namespace {

LocalService& service() {
    return *LocalService::get();
}

Status refusal(const char* code, const char* key, const char* text) {
    return StatusCode::makeError(StringTable::getLocalizedString("LocalService", key, text), code);
}

// Goes through the folder tree depth first. Each item also has a folder for its configurations,
// whose files must be intact too, so that is searched like a subfolder.
void collectVersions(const HString& folderId, std::vector<Version>& found) {
    for (const Item& item : service().items(folderId)) {
        std::ranges::copy(service().versions(item.id), std::back_inserter(found));
        collectVersions(configurationFolderId(item.id), found);
    }
    for (const Folder& folder : service().folders(folderId))
        collectVersions(folder.id, found);
}

// Hashes the stored file again and compares the result with the hash in the version. A file that
// can't be read counts as damaged too.
Status verify(const Version& version) {
    HString hash;
    if (hashFile(service().content(version.id), hash).isOk() && hash == version.content)
        return {};
    return refusal("DAMAGED", "TransferDamaged", "A file of this project is damaged.");
}

/// Works on the jobs one after the other, on a thread that exists only while there are jobs.
class Mover {
public:
    static Mover& get() {
        // Never deleted, since the detached thread may still use the mutex and the queue while the
        // program ends.
        static auto* instance = new Mover;
        return *instance;
    }

    void add(const Job& job) {
        const std::lock_guard lock(mutex_);
        // Only waiting jobs are compared. The job in work has left the queue and can be added
        // again, but run() then skips it if it has ended meanwhile.
        if (std::ranges::count(waiting_, job.id) == 0)
            waiting_.push_back(job.id);
        if (!std::exchange(running_, true))
            std::thread([this] { run(); }).detach();
    }

    void failOnce(const HString& projectName) {
        const std::lock_guard lock(mutex_);
        failing_.insert(projectName);
    }

private:
    // The lock is released during the work, so add() doesn't wait for a whole transfer, and
    // because move() locks the same mutex. The queue is found empty and `running_` cleared under
    // one lock. Otherwise a job added in between would find no thread to do it.
    void run() {
        std::unique_lock lock(mutex_);
        while (!waiting_.empty()) {
            const HString id = waiting_.front();
            waiting_.pop_front();
            lock.unlock();
            if (auto job = service().job(id); job && job->state == "IN_PROGRESS")
                finish(*job);
            lock.lock();
        }
        running_ = false;
    }

    void finish(Job& job) {
        // The calls to the service on this thread act for the owner of the job.
        const LocalServiceActor owner(job.ownerId);
        const Status status = move(job);
        // A job that was interrupted by the end of the service is not changed, so the next start continues
        // it.
        if (status.isOk() || status.matchingError("CLOSED"))
            return;
        // move() puts its result into a copy, so after a failure these are still the properties
        // from the start.
        const JSONNode properties(job.properties);
        properties["error"] = status.toString();
        job.properties = properties.stringify();
        job.state = "FAILED";
        appLog(LogType::error, L"A project transfer failed: " + status.toString());
        // Tried until it succeeds, since the user waits for the result. The disk may be full, for example.
        for (Status kept = service().saveJob(job); kept.isError() && !kept.matchingError("CLOSED");
             kept = service().saveJob(job))
            std::this_thread::sleep_for(std::chrono::seconds(1));
    }

    // Checks every version before anything changes, so a damaged file leaves the project in its
    // old hub. An interrupted job starts again with the first version, and its progress goes back
    // too.
    Status move(Job& job) {
        const JSONNode properties(job.properties);
        const Project project = service().project(properties["projectId"].asHString()).value_or(Project());
        std::vector<Version> versions;
        if (!project.id.empty())
            collectVersions(project.rootFolderId, versions);
        for (std::size_t done = 0; done < versions.size(); ++done) {
            // Stays below 100, which only a finished job has: with 8 versions the steps are 0, 12,
            // 25 and so on up to 87.
            Status status = step(job, int(100 * done / versions.size()));
            if (status.isError() || (status = verify(versions[done])).isError())
                return status;
        }
        if (const Status status = step(job, 99); status.isError())
            return status;
        // Erasing the name uses up the request of failOnce(), so the next try can succeed.
        if (const std::lock_guard lock(mutex_); failing_.erase(project.name) > 0)
            return failure();

        properties["result"] = project.id;
        Job finished = job;
        finished.properties = properties.stringify();
        finished.state = "FINISHED";
        finished.progress = 100;
        // The move and the finished job are stored together. If the job were saved separately, an
        // interruption in between would leave it in progress, and the next start would move the
        // project again.
        return service().atomically([&] {
            Status status = service().moveProject(project.id, properties["hubId"].asHString());
            // `project` was read before the move, so this is still the hub that the project has
            // left.
            if (status.isOk())
                status += closeIfRetiredAndEmpty(project.hubId);
            return status += service().saveJob(finished);
        });
    }

    /// Reports the progress. Here text commands can delay the transfer or let it fail. It also goes on while
    /// the program is offline, since the service does this work.
    static Status step(Job& job, int progress) {
        service().answer("transfer");
        if (service().answerCode("transfer") >= 400)
            return failure();
        // Saves only when the percentage changes. With 1000 versions, ten steps in a row share one
        // value, and only the first of them writes.
        return std::exchange(job.progress, progress) == progress ? Status() : service().saveJob(job);
    }

    static Status failure() {
        return refusal("TRANSFER", "TransferFailed", "The service could not transfer this project.");
    }

    std::mutex mutex_;
    std::deque<HString> waiting_;
    std::set<HString> failing_;
    bool running_ = false;
};

// The project is checked first, since the later conditions use its id. A missing hub gets the same
// answer as one that the user may not use.
Status checkTransfer(const std::optional<Project>& project, const std::optional<Hub>& hub) {
    if (!project)
        return refusal("NOT_FOUND", "ProjectNotFound", "This project no longer exists. Choose another one.");
    if (service().role(project->id, true) != Role::administrator)
        return refusal("NO_PERMISSION", "TransferNotAllowed",
                       "Only its administrators can transfer a project.");
    if (!hub || hub->isPersonal() || hub->status != "Active" || service().role(hub->id) < Role::editor)
        return refusal("NO_PERMISSION", "TransferTarget",
                       "This team can't take your projects. Choose another team.");
    return {};
}

const TextCommandFunction failCommand("Store", "FailTransfer",
                                      "The next transfer of the project with this name fails.",
                                      "Store.FailTransfer <project>",
                                      [](const TextCommandParameters& parameters) {
                                          Mover::get().failOnce(ToHString(parameters[0]));
                                          return TextCommandResult();
                                      });

}  // namespace

Status startTransfer(const HString& projectId, const HString& hubId, Job& job) {
    // The search for a former job and the saving are one step, so two calls at the same time can't
    // both create a job for the project.
    const Status status = service().atomically([&] {
        const auto project = service().project(projectId);
        const auto hub = service().hub(hubId);
        if (const Status refused = checkTransfer(project, hub); refused.isError())
            return refused;
        job = {.type = transferJobType};
        for (const Job& former : transfers()) {
            const JSONNode known(former.properties);
            if (known["projectId"].asHString() != projectId)
                continue;
            // An ended job passes on its id, so the new attempt replaces it instead of adding a
            // second one. The other fields start afresh.
            job.id = former.id;
            if (former.state != "IN_PROGRESS")
                continue;
            // The caller gets the running job even when the other hub makes this an error.
            job = former;
            return known["hubId"].asHString() == hubId
                       ? Status()
                       : refusal("TRANSFER", "TransferRuns", "This project is on its way to another team.");
        }
        const JSONNode properties;
        properties["projectId"] = projectId;
        properties["projectName"] = project->name;
        properties["hubId"] = hubId;
        properties["hubName"] = hub->name;
        job.properties = properties.stringify();
        return service().saveJob(job);
    });
    // Only after the job is stored, since the thread looks it up by its id and drops an id that it
    // can't find. Adding a job that already runs does no harm.
    if (status.isOk())
        Mover::get().add(job);
    return status;
}

void resumeTransfers() {
    for (const Job& job : transfers()) {
        if (job.state == "IN_PROGRESS")
            Mover::get().add(job);
    }
}

std::vector<Job> transfers() {
    std::vector<Job> jobs = service().jobs();
    std::erase_if(jobs, [](const Job& job) { return job.type != transferJobType; });
    return jobs;
}

std::vector<Project> transferableProjects(const HString& hubId) {
    std::vector<Project> projects = service().projects(hubId);
    // The same condition as in checkTransfer(), so the list offers no project that would then be
    // refused for lack of rights on it.
    std::erase_if(projects, [](const Project& project) {
        return service().role(project.id, true) != Role::administrator;
    });
    return projects;
}

}  // namespace Ks::Store
