#pragma once

#include <functional>

namespace Ks {

/// Kinds of work that the service does for the user.
enum class JobType { transfer = 2 };

/// Brings the service's project transfers into the job manager, as jobs of the type `ProjectTransfer` with
/// "projectName", "targetProjectId", "targetHubId" and "targetHubName". On the user-interface thread.
class VeltraDMJobService {
public:
    static VeltraDMJobService* get();

    /// Lists the running transfers and those of the last day; listed ones then follow the service by
    /// themselves. `done` is called later, also when the service does not answer. Jobs that are found
    /// `quietly` don't open their list.
    void queryJobs(std::function<void()> done = {}, bool quietly = false);
};

class VeltraDMJobManager {
public:
    static VeltraDMJobManager* get();

    /// How many of the listed jobs still run.
    int activeJobsOfType(JobType type) const;
};

}  // namespace Ks
