#pragma once

#include "Platform/Base/Text.h"
#include "Platform/Base/Thread.h"

#include <filesystem>
#include <vector>

namespace Ks::OS {

inline bool platformIsUIThread() { return isUIThread(); }

/// Opens an address in the user's browser or mail program, wherever it comes from: http, https, mailto and the
/// application's own scheme. Anything else is refused and logged.
bool platformShellOpen(const IString& address);
/// Opens a file or folder that the program itself names. Never give it text from a page or a design.
bool openFile(const std::filesystem::path& path);

/// An automated run opens nothing and lists here what a person would have seen open.
void recordOpening(bool record);
std::vector<IString> opened();

}  // namespace Ks::OS
