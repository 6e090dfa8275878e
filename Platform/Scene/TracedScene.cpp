/*
 * Flattens a tree of nodes into lists of solids and shapes with their places in the world, and
 * builds an Embree scene whose instances refer to the scenes of the meshes. `of` keeps the result
 * in the root node and builds it anew when the revision or the hidden list differs. `add` first
 * fills the lists and `met_`; `trace` then chooses the origin for rays, which needs the box around
 * all solids, and commits the instances. An instance's id is an index into `solids_`, which leads
 * from a hit back to its solid.
 */
#include "Platform/Scene/TracedScene.h"

namespace Ks::Scene {

namespace {

/// Whether the ray tracer can handle a solid. Rays are converted into the frame of each solid, and their
/// numbers have to stay valid there too.
bool isTraceable(const BBox& inWorld, const DrGeMatrix3d& toWorld, const DrGeMatrix3d& toLocal) {
    // The comparison below is negated so that NaN fails too. The inverse counts as well: a scale
    // of 1e-7 looks harmless but becomes 1e7 there.
    constexpr double largestScale = 1e6;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            if (!(std::abs(toLocal.entry[row][column]) + std::abs(toWorld.entry[row][column]) < largestScale))
                return false;
    return std::abs(toWorld.determinant()) > 0 && !inWorld.isEmpty() && Vec(toWorld.origin()).isTraceable() &&
           Vec(inWorld.minPt()).isTraceable() && Vec(inWorld.maxPt()).isTraceable();
}

}  // namespace

Vec TracedScene::Solid::normalAt(std::uint32_t triangle, float u, float v, const Vec& flat,
                                 const Vec& rayDirection) const {
    const auto& corners = mesh->mesh().triangles[triangle];
    const auto& normals = mesh->normals();
    const bool isExact = mesh->hasExactNormals();
    const Vec own = flat.unit();
    const auto corner = [&](std::size_t i) {
        // A mean normal that differs from the triangle's by more than this was taken across an edge or a tip.
        constexpr float furthest = 0.82f;  // 35 degrees
        const Vec normal(normals[corners[i]]);
        return isExact || normal.dot(own) > furthest ? normal : own;
    };
    const auto inWorld = [this](const Vec& n) {
        return Vec(normalToWorld[0].dot(n), normalToWorld[1].dot(n), normalToWorld[2].dot(n));
    };
    const Vec smooth = corner(0) * (1 - u - v) + corner(1) * u + corner(2) * v;
    // The triangle's own normal decides the side, since near an outline the smooth normal may point away
    // already.
    const bool turned = (inWorld(own).dot(rayDirection) > 0) != (smooth.dot(own) < 0);
    // The result points against the ray. If the ray runs along `own` and `smooth` lies on the same
    // side as `own`, the sign flips; if `smooth` already opposes `own`, the two reversals cancel.
    return inWorld(smooth).unit() * (turned ? -1 : 1);
}

std::shared_ptr<const TracedScene> TracedScene::of(GroupNode* root, const std::vector<HString>& hidden,
                                                   const std::function<void()>& goOn) {
    // Never destroyed, so that its Embree scene isn't released while the program exits.
    static const auto* nothing = new std::shared_ptr(
        std::make_shared<const TracedScene>(*makeRef<GroupNode>(), std::vector<HString>()));
    if (!root)
        return *nothing;
    auto& traced = root->traced;
    if (!traced || traced->revision_ != root->revision() || traced->hidden_ != hidden)
        traced = std::make_shared<const TracedScene>(*root, hidden, goOn);
    return traced;
}

TracedScene::TracedScene(GroupNode& root, const std::vector<HString>& hidden,
                         const std::function<void()>& goOn)
    : revision_(root.revision()), hidden_(hidden), scene_(rtcNewScene(rayDevice())) {
    add(root, {});
    goOn();
    trace();
}

TracedScene::TracedScene(std::vector<const Placed*>& meshes)
    : revision_(0), scene_(rtcNewScene(rayDevice())) {
    // The list is refilled with the accepted solids in their order, so its indices match those of
    // `solids_` and the instance ids.
    for (const Placed* solid : std::exchange(meshes, {})) {
        if (add(*solid, nullptr))
            meshes.push_back(solid);
    }
    trace();
}

ShapeNode::Points TracedScene::Shape::pointsIn(const Projection& projection) const {
    ShapeNode::Points points = node->points();
    for (DrGePoint3d& point : points)
        point = toWorld * point;
    if (node->pixelScale() > 0 && !points.empty()) {
        // The first point stays in place and the others move towards or away from it. With a pixel
        // size of 0.05 and a scale of 2, a point 10 units away ends up 1 unit away.
        const DrGePoint3d centre = points.front();
        const double depth = std::max(0.0, projection.worldToScreen(centre).z);
        const double unit = projection.pixelSize(depth) * node->pixelScale();
        for (DrGePoint3d& point : points)
            point = centre + (point - centre) * unit;
    }
    return points;
}

// The members are destroyed after this body, so the meshes in `solids_` outlive the scene that
// refers to them.
TracedScene::~TracedScene() {
    rtcReleaseScene(scene_);
}

void TracedScene::add(ARenderNode& node, const DrGeMatrix3d& toWorld) {
    if (!node.isShown(hidden_))
        return;
    if (auto* group = dynamic_cast<GroupNode*>(&node)) {
        // A child's point goes through the group's own transform first, then through those of its
        // parents.
        const auto inner = toWorld * group->transform();
        for (const auto& child : group->children())
            add(*child, inner);
    } else if (auto* shape = dynamic_cast<ShapeNode*>(&node)) {
        shapes_.push_back({shape, toWorld});
    } else if (auto* solid = dynamic_cast<MeshNode*>(&node)) {
        add({solid->mesh(), toWorld}, solid);
    }
}

bool TracedScene::add(const Placed& solid, MeshNode* node) {
    const DrGeMatrix3d& toWorld = solid.toWorld;
    const auto inverse = toWorld.inverse();
    const BBox box = solid.mesh->bounds().transformedBy(toWorld);
    if (!isTraceable(box, toWorld, inverse))
        return false;
    Solid entry{node, solid.mesh, toWorld, {}, surfaces_, node && !node->emphases().empty()};
    // Row `row` is a column of the inverse, which makes this the inverse transpose. It keeps
    // normals perpendicular under uneven scaling: with x doubled, (1, 1, 0) becomes (0.5, 1, 0).
    for (int row = 0; row < 3; ++row)
        entry.normalToWorld[std::size_t(row)] =
            Vec(DrGeVector3d{inverse.entry[0][row], inverse.entry[1][row], inverse.entry[2][row]});
    // Numbers start at 1, and copies take their own too. After solids with 6 and 3 faces, the next
    // one begins at 10.
    surfaces_ += entry.mesh->faceCount();
    solids_.push_back(std::move(entry));
    bounds_.add(box);

    // Only one of several copies in the same place is traced. Rays would hit one or the other at random.
    const std::size_t own = solids_.size() - 1;
    // If solid 9 is an emphasized copy of a plain solid 4, rays report 9. Both stay in `solids_`.
    const auto [met, isFirst] = met_.try_emplace(solid, own);
    if (!isFirst && solids_[own].emphasized && !solids_[met->second].emphasized)
        met->second = own;
    return true;
}

/// Gives the solids to the ray tracer.
void TracedScene::trace() {
    constexpr double far = 100;
    if (!bounds_.isEmpty() && bounds_.midPt().asVector().length() > far * bounds_.diameter())
        rayOrigin_ = bounds_.midPt();
    for (const auto& [solid, number] : met_) {
        const auto instance = rtcNewGeometry(rayDevice(), RTC_GEOMETRY_TYPE_INSTANCE);
        rtcSetGeometryInstancedScene(instance, solid.mesh->scene());
        // Subtracted in double precision, before the conversion to float would lose the small
        // digits of a distant place.
        const DrGeMatrix3d toRays = DrGeMatrix3d::translation(-rayOrigin_.asVector()) * solid.toWorld;
        float matrix[12];
        for (int column = 0; column < 4; ++column)
            for (int row = 0; row < 3; ++row)
                matrix[3 * column + row] = float(toRays.entry[row][column]);
        rtcSetGeometryTransform(instance, 0, RTC_FORMAT_FLOAT3X4_COLUMN_MAJOR, matrix);
        rtcCommitGeometry(instance);
        rtcAttachGeometryByID(scene_, instance, unsigned(number));
        rtcReleaseGeometry(instance);
    }
    met_ = {};
    commit(scene_);
}

// Leaves out rotation and scale. Copies that differ only in these share a hash, and `==` tells
// them apart.
std::size_t TracedScene::PlaceHash::operator()(const Placed& solid) const {
    const DrGePoint3d at = solid.toWorld.origin();
    std::size_t hash = std::hash<const void*>()(solid.mesh.get());
    for (const double each : {at.x, at.y, at.z})
        hash = hash * 31 + std::hash<double>()(each);
    return hash;
}

// The order counts too. Emphasis and shapes are ignored.
bool TracedScene::hasSameSolids(const TracedScene& other) const {
    return this == &other || std::ranges::equal(solids_, other.solids_, [](const Solid& a, const Solid& b) {
               return a.mesh == b.mesh && a.toWorld == b.toWorld;
           });
}

}  // namespace Ks::Scene
