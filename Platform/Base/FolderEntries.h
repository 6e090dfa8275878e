#pragma once

#include <filesystem>
#include <vector>

namespace Ks {

/// The paths of the files and folders in a folder, without those in its subfolders. If reading the folder
/// fails, returns those that were read before; the standard library's loop would throw an exception.
std::vector<std::filesystem::path> folderEntries(const std::filesystem::path& folder);

}  // namespace Ks
