#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Data/Documents/Asset.h"

namespace Ks {

namespace Comp {
class Component;
}
namespace Geometry {
class Body;
}

/// The place from which to measure the points of a body: the nearest point of a grid with a width of 100
/// metres. Points have single precision, in which a body that lies far away would become a jagged lump.
DrGePoint3d originNear(const DrGePoint3d& point);

/// Chooses the places from which the bodies of a file are measured, one after the other. All within 150
/// metres share one, so that a building stays in one component; up to there, single precision is exact to
/// 0.005 mm.
class Origins {
public:
    DrGePoint3d near(const DrGePoint3d& point);

private:
    DrGePoint3d last_;
};

/// A solid as separate triangles of three corners each, as in files of other programs, but in centimetres.
struct Triangles {
    IString name;
    /// Measured from `origin`.
    std::vector<std::array<float, 3>> corners;
    DrGePoint3d origin = {};
    std::optional<Color> color = {};
};

/// Joins triangles to a mesh. Faces end at sharp bends, where edges are added. Triangles without area and
/// repeated ones are left out. Returns null when nothing remains, when there are too many triangles (over 700
/// million), or when the thread's progress is cancelled.
std::shared_ptr<const Mesh> joinTriangles(Triangles solid);

/// Adds bodies to a new design. Those that lie far from its origin get a component at their place.
class BodyAdder {
public:
    explicit BodyAdder(Asset* into) : into_(into) {}
    /// The points of the mesh are measured from `origin`. Without a name, the body is called "Body".
    void add(const IString& name, std::shared_ptr<const Mesh> mesh, const DrGePoint3d& origin,
             const std::optional<Color>& color);

private:
    Asset* const into_;
    std::map<std::array<double, 3>, Comp::Component*> places_;
};

/// Adds a body for each solid to the design. Returns false when no body was added.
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
    /// The ids of the components and instances that contain it, from the outermost, and its own. They are the
    /// same in all versions of the design, unless these are files of another program.
    HString way;
    /// The body's own colour, if it has one.
    std::optional<Color> color = {};
    /// The components that contain it, from the outermost. They may have been deleted, too.
    std::vector<const Comp::Component*> components = {};

    /// The place from which to measure its points in the design: near that point which is nearest to the
    /// origin of the mesh, since the mesh has it most exactly.
    DrGePoint3d origin() const;
    Triangles triangles() const;
};

/// The bodies that the design shows in its own tab.
std::vector<PlacedBody> visibleBodies(const Asset* asset);
/// Also returns hidden bodies, without their meshes. The eye of the whole design doesn't count, as in designs
/// that refer to this one.
std::vector<PlacedBody> allBodies(const Asset* asset);

}  // namespace Ks
