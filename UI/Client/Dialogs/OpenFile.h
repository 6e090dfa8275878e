#pragma once

#include <filesystem>

namespace Ku {

/// Opens a file or folder in the program that this computer has for it. If there is none, the user is told
/// where the file is.
void openFile(const std::filesystem::path& file);

/// Tells the user that a page can't be shown, since there is no web browser.
void tellNoWebBrowser();

}  // namespace Ku
