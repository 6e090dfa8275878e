#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Data/Documents/Asset.h"

namespace Ks {

namespace Geometry {
class Body;
}

/// A solid as separate triangles of three corners each, as in files of other programs, but in centimetres.
struct Triangles {
    IString name;
    std::vector<std::array<float, 3>> corners;
};

/// Joins triangles to a mesh. Faces end at sharp bends, where edges are added. Triangles without area are
/// left out. Returns null when nothing remains, when there are too many triangles (over 700 million), or when
/// the thread's progress is cancelled.
std::shared_ptr<const Mesh> joinTriangles(Triangles solid);

/// Adds a body for each solid to the root of the design. Returns false when no body was added.
bool addBodies(std::vector<Triangles> solids, Asset* into);

/// The box around the points. Points that aren't finite are left out.
BBox boundsOf(const std::vector<std::array<float, 3>>& points);

/// A body at its place in a design. It can still be used when the design has changed, except for `body`,
/// which may have been deleted.
struct PlacedBody {
    IString name;
    std::shared_ptr<const Mesh> mesh;
    DrGeMatrix3d place;
    const Geometry::Body* body = nullptr;
    /// The ids of the instances that contain it, from the outermost, and its own, each after a slash. They
    /// are the same in all versions of the design.
    HString way;

    Triangles triangles() const;
};

std::vector<PlacedBody> visibleBodies(const Asset* asset);

}  // namespace Ks
