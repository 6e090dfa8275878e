#pragma once

#include "Platform/Base/Text.h"

#include <concepts>
#include <filesystem>

namespace Ks {

// File names are UTF-8, independent of the user's language. Use these conversions between paths and wide
// texts. The standard library's own conversions, `path(wide)` and `wstring()`, throw an exception for each
// letter that isn't ASCII.

inline std::filesystem::path toPath(std::wstring_view text) {
    return ToHString(text);
}

/// A template, so that this function isn't called for narrow texts, which could also be converted to a path.
IString ToIString(const std::same_as<std::filesystem::path> auto& path) {
    return ToIString(path.native());
}

}  // namespace Ks
