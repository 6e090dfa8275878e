#pragma once

#include "Platform/Base/Text.h"

#include <concepts>
#include <filesystem>

namespace Ks {

// File names are UTF-8, whatever the user's language is. The standard library's own conversions between paths
// and wide texts, `path(wide)` and `wstring()`, throw on every letter beyond ASCII: use these instead.

inline std::filesystem::path toPath(std::wstring_view text) {
    return ToHString(text);
}

/// A template, so that narrow texts, which also convert to paths, keep their own overload.
IString ToIString(const std::same_as<std::filesystem::path> auto& path) {
    return ToIString(path.native());
}

}  // namespace Ks
