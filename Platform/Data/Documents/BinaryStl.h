#pragma once

#include "Platform/Data/Documents/Triangles.h"

#include <filesystem>
#include <optional>

namespace Ks::BinaryStl {

/// A header, the number of triangles, and a record for each: its normal, its corners and two spare bytes.
constexpr std::size_t header = 80, start = header + 4, record = 50;

/// Reads straight into the corners, multiplied by `scale`, without ever holding the file. Nothing when it is
/// no binary STL file, or can't be read. Some begin with "solid" as text files do, so the size decides.
std::optional<Triangles> read(const std::filesystem::path& file, float scale);

}  // namespace Ks::BinaryStl
