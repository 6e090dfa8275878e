#pragma once

#include "Platform/Data/Documents/Mesh.h"

namespace Ks::MeshFile {

/// A mesh as it stands in design files: counts, then the plain numbers, then the names of the faces.
HString write(const Mesh& mesh);
/// Null for damaged content.
std::shared_ptr<const Mesh> read(std::string_view content);

}  // namespace Ks::MeshFile
