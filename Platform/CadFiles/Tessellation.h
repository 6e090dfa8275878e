#pragma once

#include "Platform/Data/Documents/Mesh.h"

class TopoDS_Shape;

namespace Ks {

/// Divides the faces of a shape into triangles, and its edges into lines, that are fine enough to look
/// smooth. With `inParallel`, all processors share the faces.
void triangulate(const TopoDS_Shape& shape, bool inParallel);

/// Returns the triangles that `triangulate` has made, in centimetres, with the faces, edges and normals of
/// the exact surfaces. Empty when the shape has no surface.
Mesh meshOf(const TopoDS_Shape& shape);

}  // namespace Ks
