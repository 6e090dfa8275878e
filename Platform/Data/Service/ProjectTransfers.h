#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

/// The job that moves a project into another hub. It checks the stored versions and then changes the hub in
/// one step, so the project is always complete in exactly one hub. Can be used on any thread.
namespace Ks::Store {

/// The type of these jobs. Their properties are "projectId", "projectName", "hubId" and "hubName", later also
/// "result", the id of the moved project, or "error", the reason as text for users.
inline constexpr char transferJobType[] = "moveProject";

/// Each user has only one job for a project. A second call returns the running one, or an error if that leads
/// to another hub. An ended job starts again.
Status startTransfer(const HString& projectId, const HString& hubId, Job& job);
/// Continues the jobs that were interrupted by the end of the program.
void resumeTransfers();
/// The signed-in user's transfers, newest first.
std::vector<Job> transfers();
/// The projects of a hub that the user may move, also archived ones.
std::vector<Project> transferableProjects(const HString& hubId);

}  // namespace Ks::Store
