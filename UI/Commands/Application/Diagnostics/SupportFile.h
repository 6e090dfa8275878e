#pragma once

#include <filesystem>

namespace Ku {

/// Tells the user where a file for support was saved, and offers to open its folder.
void showSupportFile(const Ks::IString& title, const Ks::IString& text, const std::filesystem::path& file);

}  // namespace Ku
