#pragma once

#include <filesystem>

struct zip;

namespace Ks {

/// A new archive that `zip_close` writes to the file; null when that can't be made. The bytes go out in large
/// blocks and start on their way to the disk at once, so that a flush afterwards finds little left to do.
/// Writing reports to the thread's progress, and fails when that is cancelled.
::zip* createZipFile(const std::filesystem::path& file, std::uint64_t expectedSize);

}  // namespace Ks
