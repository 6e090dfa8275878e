#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Documents/Triangles.h"

/// The mesh formats that are text. A file that can't be understood for certain gives no solids and an error,
/// never a guess.
namespace Ks::MeshReaders {

/// A file that ends too early gives what it holds, and a warning.
std::vector<Triangles> textStl(std::string_view content, const IString& path, Status& status);
std::vector<Triangles> obj(std::string_view content, const IString& path, Status& status);
std::vector<Triangles> threeMf(const IString& path, Status& status);

}  // namespace Ks::MeshReaders
