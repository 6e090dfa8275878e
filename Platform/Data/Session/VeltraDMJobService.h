#pragma once

#include <functional>

namespace Ks {

/// Kinds of work in the service.
enum class JobType { transfer = 2 };

/// Adds the service's transfers to the job manager, as jobs of the type `ProjectTransfer` with "projectName",
/// "targetProjectId", "targetHubId" and "targetHubName". Must be used on the user-interface thread.
class VeltraDMJobService {
public:
    static VeltraDMJobService* get();

    /// Adds the running transfers and those of the last day. Their jobs are then updated automatically.
    /// `done` is always called later, even if the service does not answer. With `quietly`, the job list isn't
    /// opened.
    void queryJobs(std::function<void()> done = {}, bool quietly = false);
};

class VeltraDMJobManager {
public:
    static VeltraDMJobManager* get();

    /// How many jobs of this type are running.
    int activeJobsOfType(JobType type) const;
};

}  // namespace Ks
