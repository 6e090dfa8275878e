#pragma once

#include "Platform/Base/Status.h"

#include <filesystem>

namespace Ks {

class Asset;

namespace Scene::UsdzFile {

/// The entry for file dialogs.
inline constexpr wchar_t filter[] = L"USDZ Files (*.usdz)";
/// Whether the name of the file has this format's extension.
bool isNamed(const std::filesystem::path& file);
/// Writes the visible bodies of a design. Appearances from other programs are replaced by "Steel Satin",
/// since only their names are known.
Status write(const Asset& design, const std::filesystem::path& file);

}  // namespace Scene::UsdzFile
}  // namespace Ks
