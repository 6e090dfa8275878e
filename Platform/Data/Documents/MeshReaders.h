#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Documents/Triangles.h"

#include <filesystem>

/// Readers for STL files in text form, OBJ files and 3MF files. For a file that they can't understand with
/// certainty they return no solids and an error.
namespace Ks::MeshReaders {

/// If the file ends too early, returns the triangles that are complete, and a warning.
std::vector<Triangles> textStl(std::string_view content, const IString& path, Status& status);
std::vector<Triangles> obj(std::string_view content, const IString& path, Status& status);
/// The files beside an OBJ file that have its colours.
std::vector<std::filesystem::path> materialFilesOf(const std::filesystem::path& obj);
/// The colours in such a file, by their names. Empty if there is no such file.
std::map<HString, Color> materialsIn(const std::filesystem::path& file);
std::vector<Triangles> threeMf(const IString& path, Status& status);
void warnOfEarlyEnd(const IString& path, Status& status);

}  // namespace Ks::MeshReaders
