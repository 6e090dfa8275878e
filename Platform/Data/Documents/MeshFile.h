#pragma once

#include "Platform/Base/Zip.h"
#include "Platform/Data/Documents/Mesh.h"

namespace Ks::MeshFile {

/// A mesh as design files store it: the lists of points, triangles, edges and faces, each after its length,
/// and the normals if there are any. The result refers to the mesh's long lists instead of copying them.
ZipPieces pieces(std::shared_ptr<const Mesh> mesh);
/// Returns the same data in one text.
HString write(const Mesh& mesh);

/// Returns null for damaged content.
std::shared_ptr<const Mesh> read(std::string_view content);
/// Returns null also when the thread's progress is cancelled.
std::shared_ptr<const Mesh> read(const ZipPart& part);

}  // namespace Ks::MeshFile
