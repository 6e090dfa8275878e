/*
 * Shows the service's project transfers as jobs in the job manager and keeps them up to date.
 * `queryJobs` puts them in the list, and from then on `TransferWatch` follows the service's events
 * and renews those already listed. Both go through `list`, which updates a known job or adds a new
 * one, with the fields that `describe` fills in.
 */
#include "Platform/Data/Session/VeltraDMJobService.h"

#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Service/ProjectTransfers.h"
#include "Platform/Data/Session/JobManager.h"

#include <QtCore/QDateTime>

namespace Ks {

using JobManager::Job;
using JobManager::Manager;

namespace {

void describe(const Store::Job& job, const JSONRef& description) {
    const JSONNode properties(job.properties);
    description["name"] = properties["projectName"].asHString();
    description["projectName"] = properties["projectName"].asHString();
    description["targetProjectId"] = properties["projectId"].asHString();
    description["targetHubId"] = properties["hubId"].asHString();
    description["targetHubName"] = properties["hubName"].asHString();
    description["workerLog"] = properties["error"].asHString();
    // Any state other than these two counts as running, including one that is new to this code.
    description["status"] = job.state == "FINISHED" ? "complete"
                            : job.state == "FAILED" ? "failed"
                                                    : "running";
    description["progress"] = job.progress;
    // `created` is in milliseconds since 1970 in UTC: 0 becomes "1970-01-01T00:00:00.000Z".
    description["createdTime"] =
        QDateTime::fromMSecsSinceEpoch(job.created).toUTC().toString(Qt::ISODateWithMs).toStdString();
}

void list(const Store::Job& job, bool quietly = false) {
    // Looks for the id first, so listing a transfer twice gives one job. `bind_front` stores its
    // own copy of `job`, so the update doesn't depend on the caller's. `quietly` matters only for
    // new jobs.
    if (const auto known = Manager::get()->getJob(ToIString(job.id)))
        return known->update(std::bind_front(describe, job));
    const JSONNode description;
    describe(job, description);
    if (quietly)
        description["suppressUI"] = true;
    Manager::get()->add(std::make_shared<Job>(Job::ProjectTransfer, job.id, description));
}

class TransferWatch : CloudFileStoreEventSite, LocalServiceEventSite {
public:
    TransferWatch() {
        CloudFileStoreEventSource::get()->subscribe(this);
        LocalServiceEventSource::get()->subscribe(this);
    }

private:
    void sessionReady(CloudFileStoreEvent&) override { Store::resumeTransfers(); }
    void serviceChanged(LocalServiceEvent& event) override {
        // Transfers that were never listed are ignored here; `queryJobs` has to add them first.
        if (event.kind != LocalServiceEvent::job || !Manager::get()->getJob(ToIString(event.id)))
            return;
        if (const auto job = LocalService::get()->job(event.id); job && job->type == Store::transferJobType)
            list(*job);
    }
};

// Created while the program's static objects are set up, and never deleted. Nothing reads the
// pointer: the constructor's subscriptions are its whole purpose.
[[maybe_unused]] const auto* const watch = new TransferWatch;

}  // namespace

VeltraDMJobService* VeltraDMJobService::get() {
    static VeltraDMJobService instance;
    return &instance;
}

void VeltraDMJobService::queryJobs(std::function<void()> done, bool quietly) {
    constexpr Store::Time day = 24 * 60 * 60 * 1000;
    // The first function has no work to do and only returns success. The call serves to run the
    // second one later, with a status that tells whether the transfers may be read.
    CloudBrowser::Browser::get()->laterOnline(
        "jobs", [] { return Status(); },
        [done = std::move(done), quietly](const Status& status) {
            // Reads the transfers here, and not on the cloud browser's thread: `serviceChanged` updates only
            // jobs that are in the list already, so it would miss a change between reading and listing.
            for (const Store::Job& job : status.isOk() ? Store::transfers() : std::vector<Store::Job>()) {
                // A transfer in progress is listed however old it is. Others need a change within
                // the last 86,400,000 ms: one that finished 25 hours ago is left out.
                if (job.state == "IN_PROGRESS" || job.modified > Store::now() - day)
                    list(job, quietly);
            }
            // Runs after the loop, so the caller finds the jobs listed; after an error it runs
            // with nothing added.
            if (done)
                done();
        });
}

VeltraDMJobManager* VeltraDMJobManager::get() {
    static VeltraDMJobManager instance;
    return &instance;
}

int VeltraDMJobManager::activeJobsOfType(JobType type) const {
    switch (type) {
        case JobType::transfer:
            // Counts the listed jobs whose `complete` is false, so transfers that `queryJobs`
            // hasn't added are not included.
            return int(
                std::ranges::count(Manager::get()->jobsOfType(Job::ProjectTransfer), false, &Job::complete));
    }
    return 0;
}

}  // namespace Ks
