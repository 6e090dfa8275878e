#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Documents/Triangles.h"

/// Readers for mesh formats in text form. For a file that they can't understand with certainty they return no
/// solids and an error.
namespace Ks::MeshReaders {

/// A file that ends too early gives its complete part and a warning.
std::vector<Triangles> textStl(std::string_view content, const IString& path, Status& status);
std::vector<Triangles> obj(std::string_view content, const IString& path, Status& status);
std::vector<Triangles> threeMf(const IString& path, Status& status);

}  // namespace Ks::MeshReaders
