#include "Platform/Base/FolderEntries.h"

namespace Ks {

std::vector<std::filesystem::path> folderEntries(const std::filesystem::path& folder) {
    std::vector<std::filesystem::path> found;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(folder, error), end; entry != end; entry.increment(error))
        found.push_back(entry->path());
    return found;
}

}  // namespace Ks
