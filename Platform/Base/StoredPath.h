#pragma once

#include <filesystem>

namespace Ks {

/// How a record names a file. One in the cache is also found after the data folder was moved or copied.
std::filesystem::path toStoredPath(const std::filesystem::path& path);
std::filesystem::path fromStoredPath(const std::filesystem::path& stored);

}  // namespace Ks
