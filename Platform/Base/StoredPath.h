#pragma once

#include <filesystem>

namespace Ks {

/// Converts a path to the form in which it is stored. Stored paths of cached files remain valid when the data
/// folder is moved or copied.
std::filesystem::path toStoredPath(const std::filesystem::path& path);
std::filesystem::path fromStoredPath(const std::filesystem::path& stored);

}  // namespace Ks
