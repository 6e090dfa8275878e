#pragma once

#include "Platform/Data/Documents/Mesh.h"

class TopoDS_Shape;

namespace Ks {

/// Gives the faces and edges of a shape triangles as fine as the eye wants them. Processors can share the
/// faces.
void triangulate(const TopoDS_Shape& shape, bool inParallel);

/// The triangles that the shape got, in centimetres. Faces, edges and normals are those of the exact
/// surfaces. Without triangles when the shape has no surface.
Mesh meshOf(const TopoDS_Shape& shape);

}  // namespace Ks
