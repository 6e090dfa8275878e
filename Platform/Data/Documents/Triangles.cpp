#include "Platform/Data/Documents/Triangles.h"

#include "Platform/Base/LongWork.h"
#include "Platform/Data/Documents/Components.h"

#include <tbb/blocked_range.h>
#include <tbb/parallel_reduce.h>
#include <tbb/task_arena.h>

namespace Ks {

/// Collects the bodies of a component, to which `way` leads. `above` holds the components that contain it, so
/// that a circle of references ends.
static void collect(const Comp::Component& component, const DrGeMatrix3d& place, const HString& way,
                    std::vector<const Comp::Component*>& above, std::vector<PlacedBody>& bodies) {
    if (std::ranges::count(above, &component))
        return;
    above.push_back(&component);
    for (DesignObject* object : component.children<DesignObject>()) {
        if (!object->isVisible())
            continue;
        const HString own = way + "/" + std::to_string(object->id());
        if (const auto* instance = query<Comp::ComponentInstance>(object)) {
            if (const auto* target = instance->targetComponent())
                collect(*target, place * instance->transform(), own, above, bodies);
            continue;
        }
        const auto* body = query<Geometry::Body>(object);
        if (const auto mesh = body ? body->mesh() : nullptr)
            bodies.push_back({body->name(), mesh, place, body, own});
    }
    above.pop_back();
}

BBox boundsOf(const std::vector<std::array<float, 3>>& points) {
    using Range = tbb::blocked_range<std::size_t>;
    constexpr float far = std::numeric_limits<float>::infinity();
    const auto add = [&](const Range& range, BBox box) {
        std::array<float, 3> low{far, far, far}, high{-far, -far, -far};
        for (std::size_t i = range.begin(); i < range.end(); ++i) {
            const auto& point = points[i];
            if (!std::isfinite(double(point[0]) + point[1] + point[2]))
                continue;
            for (std::size_t axis = 0; axis < 3; ++axis) {
                low[axis] = std::min(low[axis], point[axis]);
                high[axis] = std::max(high[axis], point[axis]);
            }
        }
        box.add(BBox({low[0], low[1], low[2]}, {high[0], high[1], high[2]}));
        return box;
    };
    const auto join = [](BBox box, const BBox& other) {
        box.add(other);
        return box;
    };
    constexpr std::size_t chunk = 1 << 16;
    // Isolated, so that this thread doesn't start other tasks while it waits. They could need a lock that it
    // holds.
    return tbb::this_task_arena::isolate(
        [&] { return tbb::parallel_reduce(Range(0, points.size(), chunk), BBox(), add, join); });
}

Triangles PlacedBody::triangles() const {
    Triangles solid{name, {}};
    solid.corners.reserve(3 * mesh->triangles.size());
    const bool mirrored = place.determinant() < 0;
    for (auto triangle : mesh->triangles) {
        if (mirrored)
            std::swap(triangle[1], triangle[2]);
        for (const auto corner : triangle) {
            const auto& [x, y, z] = mesh->points[corner];
            const DrGePoint3d point = place * DrGePoint3d{x, y, z};
            solid.corners.push_back({float(point.x), float(point.y), float(point.z)});
        }
    }
    return solid;
}

bool addBodies(std::vector<Triangles> solids, Asset* into) {
    auto* const root = query<Comp::ComponentAssetAdapter>(into->adapter())->rootComponent();
    bool found = false;
    for (std::size_t i = 0; i < solids.size(); ++i) {
        const Progress::Step step(double(i) / double(solids.size()), double(i + 1) / double(solids.size()));
        const IString name = solids[i].name.empty() ? IString(L"Body") : solids[i].name;
        const auto mesh = joinTriangles(std::move(solids[i]));
        if (!mesh)
            continue;
        into->create<Geometry::Body>(root, name)->mesh(mesh);
        found = true;
    }
    return found;
}

std::vector<PlacedBody> visibleBodies(const Asset* asset) {
    std::vector<PlacedBody> bodies;
    std::vector<const Comp::Component*> above;
    if (const auto* root = Comp::rootComponentOf(asset))
        collect(*root, {}, {}, above, bodies);
    return bodies;
}

}  // namespace Ks
