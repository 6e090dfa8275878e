/*
 * Paths below the cloud cache are stored relative to it; other paths are stored unchanged.
 */
#include "Platform/Base/StoredPath.h"

#include "Platform/Base/Files.h"

namespace fs = std::filesystem;

namespace Ks {

fs::path toStoredPath(const fs::path& path) {
    const fs::path cache = PathInfo::cloudCacheDirectory();
    return FileUtil::isBelow(path, cache) ? path.lexically_relative(cache) : path;
}

fs::path fromStoredPath(const fs::path& stored) {
    // Appending an absolute path replaces the folder, so such paths come back unchanged.
    return stored.empty() ? stored : PathInfo::cloudCacheDirectory() / stored;
}

}  // namespace Ks
