#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Data/Documents/Asset.h"

namespace Ks {

namespace Geometry {
class Body;
}

/// A solid as other programs write it: loose triangles, three corners each, in centimetres.
struct Triangles {
    IString name;
    std::vector<std::array<float, 3>> corners;
};

/// Joins triangles to a mesh: faces end where the surface bends sharply, and edges run between them.
/// Triangles without area are left out. Null when nothing remains, or the thread's progress is cancelled.
std::shared_ptr<const Mesh> joinTriangles(Triangles solid);

/// Adds a body for each solid to the design's root. False when there was nothing to add.
bool addBodies(std::vector<Triangles> solids, Asset* into);

/// Around the points of a mesh. Those that are not numbers are left out.
BBox boundsOf(const std::vector<std::array<float, 3>>& points);

/// A body at its place in a design. It stays as it is when the design changes.
struct PlacedBody {
    IString name;
    std::shared_ptr<const Mesh> mesh;
    DrGeMatrix3d place;
    const Geometry::Body* body = nullptr;

    Triangles triangles() const;
};

std::vector<PlacedBody> visibleBodies(const Asset* asset);

}  // namespace Ks
