#pragma once

#include "Platform/Data/Service/Records.h"

/// The service's data can have been put back from a backup that is older than what the cache holds.
namespace Ks::CloudService {

class FileCache;

/// At sign-in, before anything is opened or uploaded: cached versions that their projects don't have any more
/// become recovery copies, and the cache gets what the projects have. What waits in the folder `uploads`
/// stays on its way.
void keepLostVersions(FileCache& cache, const std::filesystem::path& uploads);

/// The version that the work in a file builds on: the given one, unless the service has lost it.
HString knownVersion(const HString& versionUrn, const std::filesystem::path& work);

}  // namespace Ks::CloudService
