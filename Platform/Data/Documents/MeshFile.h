#pragma once

#include "Platform/Base/Zip.h"
#include "Platform/Data/Documents/Mesh.h"

namespace Ks::MeshFile {

/// A mesh as it stands in design files: counts, then the plain numbers, then the names of the faces, then the
/// normals if it has any. The numbers are not copied.
ZipPieces pieces(std::shared_ptr<const Mesh> mesh);
/// The same in one piece.
HString write(const Mesh& mesh);

/// Null for damaged content.
std::shared_ptr<const Mesh> read(std::string_view content);
/// Null also when the thread's progress is cancelled.
std::shared_ptr<const Mesh> read(const ZipPart& part);

}  // namespace Ks::MeshFile
