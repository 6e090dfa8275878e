#pragma once

#include "Platform/Data/Documents/Triangles.h"

#include <filesystem>
#include <optional>

namespace Ks::BinaryStl {

/// A header, the number of triangles, and a record for each: its normal, its corners and two spare bytes.
constexpr std::size_t header = 80, start = header + 4, record = 50;

/// Reads the corners, multiplied by `scale`, without loading the whole file. Returns nothing when the file is
/// no binary STL file or can't be read. The size decides, since some binary files begin with "solid" as text
/// files do.
std::optional<Triangles> read(const std::filesystem::path& file, float scale);

}  // namespace Ks::BinaryStl
