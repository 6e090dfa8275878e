#pragma once

#include <filesystem>

namespace Ks {

/// The form in which records store a path. Paths in the cache stay valid when the data folder is moved or
/// copied.
std::filesystem::path toStoredPath(const std::filesystem::path& path);
std::filesystem::path fromStoredPath(const std::filesystem::path& stored);

}  // namespace Ks
