/*
 * Moves meshes between designs and the loose triangles of other formats. On the way in, each solid
 * is joined to a mesh and placed in a component at the solid's origin. On the way out, a walk
 * through the component tree from the root multiplies the transforms of the instances and yields
 * placed bodies, which can then be turned into loose triangles. In both directions points are
 * single precision and measured from a nearby origin, so points and origin must stay together.
 */
#include "Platform/Data/Documents/Triangles.h"

#include "Platform/Base/LongWork.h"
#include "Platform/Data/Documents/Components.h"

#include <tbb/blocked_range.h>
#include <tbb/parallel_reduce.h>
#include <tbb/task_arena.h>

namespace Ks {

namespace {

// Fewer than three values mean that the body has no colour of its own; values after the third are
// ignored.
std::optional<Color> colorOf(const Geometry::Body& body) {
    const auto color = body.color();
    return color.size() >= 3 ? std::optional(Color{float(color[0]), float(color[1]), float(color[2])})
                             : std::nullopt;
}

struct BodyCollector {
    const bool withHidden;
    std::vector<PlacedBody> bodies;
    /// The components that contain the present one, so that a circle of references ends.
    std::vector<const Comp::Component*> above;

    /// Adds the bodies of a component, to which `way` leads.
    void add(const Comp::Component& component, const DrGeMatrix3d& place, const HString& way, bool isShown) {
        // Only components on the present path count. One that is used twice side by side is
        // therefore collected twice, each time with its own place and way.
        if (std::ranges::count(above, &component))
            return;
        above.push_back(&component);
        for (DesignObject* object : component.children<DesignObject>()) {
            // Visibility is passed down, so a hidden instance hides everything below it.
            const bool isVisible = isShown && object->isVisible();
            if (!isVisible && !withHidden)
                continue;
            // Another version may have another object with the same id.
            const auto identity = object->get<HString>("identity");
            // For example, object 7 in component "C1" gives "C1/7/". If it is an instance of "C2",
            // object 3 there with the identity "ab" gives "C1/7/C2/3:ab/".
            const HString own = way + component.persistentIdentifier() + "/" + std::to_string(object->id()) +
                                (identity.empty() ? "" : ":" + identity) + "/";
            if (const auto* instance = query<Comp::ComponentInstance>(object)) {
                // The instance's own transform is the right factor, so it is applied to a point
                // before those of the outer components.
                if (const auto* target = instance->targetComponent())
                    add(*target, place * instance->transform(), own, isVisible);
                continue;
            }
            const auto* const body = query<Geometry::Body>(object);
            // Hidden bodies are listed with a null mesh. A body that has no mesh although it is
            // visible is listed only if hidden ones are wanted.
            const auto mesh = body && isVisible ? body->mesh() : nullptr;
            if (mesh || (body && withHidden))
                bodies.push_back({body->name(), mesh, place, body, own, colorOf(*body), above});
        }
        above.pop_back();
    }
};

std::vector<PlacedBody> collect(const Asset* asset, bool withHidden) {
    BodyCollector collector{withHidden};
    if (const auto* root = Comp::rootComponentOf(asset))
        collector.add(*root, {}, {}, true);
    // The move is needed because a member of a local variable would otherwise be copied on return.
    return std::move(collector.bodies);
}

}  // namespace

BBox boundsOf(const std::vector<std::array<float, 3>>& points) {
    using Range = tbb::blocked_range<std::size_t>;
    constexpr float far = std::numeric_limits<float>::infinity();
    // TBB may pass in a box that already covers other points, so the result is added to it and
    // doesn't replace it.
    const auto add = [&](const Range& range, BBox box) {
        // The limits start inside out, so that the first finite point sets both.
        std::array<float, 3> low{far, far, far}, high{-far, -far, -far};
        for (std::size_t i = range.begin(); i < range.end(); ++i) {
            const auto& point = points[i];
            // One NaN or infinite coordinate makes the sum not finite. In double precision, three
            // finite floats can't overflow.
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
    // Up to 65536 points are handled in one piece, since splitting them further isn't worth the
    // overhead.
    constexpr std::size_t chunk = 1 << 16;
    // Isolated, so that this thread doesn't start other tasks while it waits. They could need a lock that it
    // holds.
    return tbb::this_task_arena::isolate(
        [&] { return tbb::parallel_reduce(Range(0, points.size(), chunk), BBox(), add, join); });
}

// Needs a mesh, which hidden bodies from allBodies() lack. Clamping 0 to the box finds its nearest
// point to the mesh's origin on each axis: 200 to 500 gives 200, and -50 to 30 gives 0.
DrGePoint3d PlacedBody::origin() const {
    const BBox box = boundsOf(mesh->points);
    const DrGePoint3d low = box.minPt(), high = box.maxPt();
    return originNear(place * DrGePoint3d{std::clamp(0.0, low.x, high.x), std::clamp(0.0, low.y, high.y),
                                          std::clamp(0.0, low.z, high.z)});
}

Triangles PlacedBody::triangles() const {
    Triangles solid{.name = name, .corners = {}, .origin = origin(), .color = color};
    solid.corners.reserve(3 * mesh->triangles.size());
    // A mirroring transform reverses the order of corners, which would turn the faces inside out.
    // Swapping two corners restores it.
    const bool mirrored = place.determinant() < 0;
    for (auto triangle : mesh->triangles) {
        if (mirrored)
            std::swap(triangle[1], triangle[2]);
        for (const auto corner : triangle) {
            const auto& [x, y, z] = mesh->points[corner];
            // The origin is subtracted before the conversion to float. Near 1000000, floats are
            // 0.0625 apart; measured from there, 1000003.2 becomes about 3.2 and keeps its digits.
            const DrGeVector3d point = place * DrGePoint3d{x, y, z} - solid.origin;
            solid.corners.push_back({float(point.x), float(point.y), float(point.z)});
        }
    }
    return solid;
}

DrGePoint3d originNear(const DrGePoint3d& point) {
    constexpr double width = 1e4;
    // 14000 gives 10000 and 16000 gives 20000. Adding 0.0 turns the negative zero that -3000 would
    // give into plain zero.
    const auto nearest = [](double value) { return std::round(value / width) * width + 0.0; };
    return {nearest(point.x), nearest(point.y), nearest(point.z)};
}

DrGePoint3d Origins::near(const DrGePoint3d& point) {
    constexpr double farthest = 1.5e4;
    if (point.distanceTo({}) <= farthest)
        return {};
    // A point at x = 16000 chooses 20000, and a following one at 30000 shares it. The negated test
    // also holds for a NaN distance, so a place computed from a NaN point is replaced at the next
    // far point.
    if (!(point.distanceTo(last_) <= farthest))
        last_ = originNear(point);
    return last_;
}

void BodyAdder::add(const IString& name, std::shared_ptr<const Mesh> mesh, const DrGePoint3d& origin,
                    const std::optional<Color>& color) {
    const auto* const adapter = query<Comp::ComponentAssetAdapter>(into_->adapter());
    const IString ownName = name.empty() ? IString(L"Body") : name;
    // The reference stores the component chosen below in the map, so later bodies with exactly the
    // same origin reuse it.
    Comp::Component*& place = places_[{origin.x, origin.y, origin.z}];
    if (!place && origin == DrGePoint3d()) {
        place = adapter->rootComponent();
    } else if (!place) {
        // Named after the first body at this origin. The translation restores the distance by
        // which the mesh's points were shifted.
        place = adapter->newComponent(ownName);
        adapter->insert(place, adapter->rootComponent(), DrGeMatrix3d::translation(origin.asVector()));
    }
    auto* const body = into_->create<Geometry::Body>(place, ownName);
    body->mesh(std::move(mesh));
    if (color)
        body->color({color->red, color->green, color->blue});
}

bool addBodies(std::vector<Triangles> solids, Asset* into) {
    BodyAdder adder(into);
    bool found = false;
    for (std::size_t i = 0; i < solids.size(); ++i) {
        const Progress::Step step(double(i) / double(solids.size()), double(i + 1) / double(solids.size()));
        // Copied first, because the solid is moved into the join to avoid a second copy of its
        // corners.
        const Triangles kept{solids[i].name, {}, solids[i].origin, solids[i].color};
        const auto mesh = joinTriangles(std::move(solids[i]));
        if (!mesh)
            continue;
        adder.add(kept.name, mesh, kept.origin, kept.color);
        found = true;
    }
    return found;
}

std::vector<PlacedBody> visibleBodies(const Asset* asset) {
    const auto* const adapter = asset ? query<Comp::ComponentAssetAdapter>(asset->adapter()) : nullptr;
    // Turning off the eye of the whole design hides all its bodies, which the walk from the root
    // component wouldn't notice.
    const auto* const whole = adapter ? adapter->rootComponentInstance() : nullptr;
    return whole && whole->isVisible() ? collect(asset, false) : std::vector<PlacedBody>();
}

std::vector<PlacedBody> allBodies(const Asset* asset) {
    return collect(asset, true);
}

}  // namespace Ks
