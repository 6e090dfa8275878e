#pragma once

#include "Platform/Data/Documents/Mesh.h"

class TopoDS_Shape;

namespace Ks {

/// Triangles as fine as the eye wants them, in centimetres. Faces, edges and normals are those of the exact
/// surfaces. Without triangles when the shape has no surface.
Mesh tessellate(const TopoDS_Shape& shape);

}  // namespace Ks
