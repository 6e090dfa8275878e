#pragma once

#include <filesystem>

namespace Ku {

/// Opens a file or folder in the program that this computer has for it. If there is none, the user is told
/// where the file is.
void openFile(const std::filesystem::path& file);

/// For pages that could not be shown.
void tellNoWebBrowser();

}  // namespace Ku
