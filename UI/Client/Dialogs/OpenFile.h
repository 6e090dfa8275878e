#pragma once

#include <filesystem>

namespace Ku {

/// Shows a file or folder in this computer's program for it. Without one, the user learns where it lies.
void openFile(const std::filesystem::path& file);

}  // namespace Ku
