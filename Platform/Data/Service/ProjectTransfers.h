#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

/// The service moves a project into another hub as a job. It checks every stored version, then changes the
/// hub in one step, so the project is whole in exactly one hub at any moment. From any thread.
namespace Ks::Store {

/// The type of these jobs. Their properties are "projectId", "projectName", "hubId" and "hubName", later also
/// "result" or "error".
inline constexpr char transferJobType[] = "moveProject";

/// A project has one job at most: asking again returns the running one, or starts the ended one anew.
Status startTransfer(const HString& projectId, const HString& hubId, Job& job);
/// Goes on with the jobs that the end of the program interrupted.
void resumeTransfers();
/// The signed-in user's transfers, newest first.
std::vector<Job> transfers();
/// The projects of a hub that the user may take along.
std::vector<Project> transferableProjects(const HString& hubId);

}  // namespace Ks::Store
