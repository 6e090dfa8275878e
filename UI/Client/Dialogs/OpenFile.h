#pragma once

#include <filesystem>

namespace Ku {

/// Shows a file or folder in this computer's program for it. Without one, the user learns where it lies.
void openFile(const std::filesystem::path& file);

/// For pages that could not be shown.
void tellNoWebBrowser();

}  // namespace Ku
