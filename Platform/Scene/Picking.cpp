/*
 * Finds the object under a pixel by trying kinds of objects in a fixed order. `pick` chooses the
 * view fragment and wraps it in a `Look`, which the searches share. `pickIn` then looks for a
 * solid, whose depth decides which lines and points are hidden; a line or point within reach wins
 * over the solid, and filled areas are tried only when both searches fail. What is left is the
 * background. Whichever search succeeds, `Look::selection` turns its world points into the result.
 */
#include "Platform/Scene/Picking.h"

#include "Platform/Scene/Rays.h"

namespace Ks::Scene {

namespace {

/// A view fragment, with what is needed to find objects in it.
struct Look {
    // The references are borrowed from the caller of `pick`, so a `Look` must not outlive that
    // call.
    ViewFragment& fragment;
    ViewNode& view;
    // Has to stay declared before `projection`, whose initializer uses its size: members are
    // initialized in the order of their declaration.
    Rect2 area;
    Projection projection;
    std::shared_ptr<const TracedScene> scene;
    const Wanted& wanted;

    Look(ViewFragment& fragment, ViewNode& view, Size2 size, const Wanted& wanted)
        : fragment(fragment),
          view(view),
          area(fragment.viewport()->pixels(size)),
          projection(fragment.camera()->parameters(), area.size(), fragment.camera()->mirrorX(),
                     fragment.camera()->mirrorY()),
          scene(TracedScene::of(fragment.scene(), fragment.renderParams()->hiddenCategories())),
          wanted(wanted) {}

    // One unselectable ancestor is enough to rule a node out. An empty `wanted` accepts every node
    // that passes this test.
    bool selectable(const ARenderNode& node) const {
        for (const ARenderNode* part = &node; part; part = part->parent())
            if (!part->selectable())
                return false;
        return !wanted || wanted(node);
    }

    // Climbs from the node to the fragment's scene, which is included, and then reverses the order
    // so that the path starts at the root. A null node gives an empty path, which marks the
    // background.
    NodePath pathTo(ARenderNode* node) const {
        std::vector<ARenderNode*> upwards;
        for (; node; node = node == fragment.scene() ? nullptr : node->parent())
            upwards.push_back(node);
        NodePath path;
        for (auto at = upwards.rbegin(); at != upwards.rend(); ++at)
            path.push(*at);
        return path;
    }

    // `onRay` and `onObject` are in world coordinates and are converted here; `normal` must
    // already be local to the node.
    SceneSelection selection(ARenderNode* node, const DrGeMatrix3d& toWorld, const DrGePoint3d& onRay,
                             const DrGePoint3d& onObject, const DrGeVector3d& normal) const {
        SceneSelection result;
        result.scenePath = pathTo(node);
        const auto toLocal = toWorld.inverse();
        result.hitInfo = {fragment.viewFragmentNode(),
                          &view,
                          toLocal * onRay,
                          toLocal * onObject,
                          normal,
                          toWorld,
                          ViewFragmentTransformer(projection, toWorld)};
        return result;
    }
};

struct SolidHit {
    const TracedScene::Solid* solid = nullptr;
    std::uint32_t face = 0;
    // Stays infinite when no solid is hit, so `hitShape` then treats no line or point as hidden.
    double depth = std::numeric_limits<double>::infinity();
    DrGeVector3d localNormal;
};

// Here `y` is counted from the top, unlike in `hitShape`.
SolidHit hitSolid(const Look& look, double x, double y) {
    const Rays rays(look.projection, *look.scene);
    if (!rays.areTraceable())
        return {};
    Vec origin, direction;
    rays.at(float(x), float(y), origin, direction);
    RTCIntersectContext context;
    rtcInitIntersectContext(&context);
    float begin = 0;
    // Skips objects that can't be selected. The limit ends the search in time if there are very many of them.
    for (int layer = 0; layer < 100; ++layer) {
        RTCRayHit ray{};
        ray.ray = {origin.x,    origin.y,    origin.z,
                   begin,       direction.x, direction.y,
                   direction.z, 0,           std::numeric_limits<float>::infinity(),
                   ~0u,         0,           0};
        // Embree leaves these fields untouched on a miss, so they must be invalid beforehand for
        // the test below to recognize one.
        ray.hit.geomID = ray.hit.instID[0] = RTC_INVALID_GEOMETRY_ID;
        rtcIntersect1(look.scene->scene(), &context, &ray);
        if (ray.hit.geomID == RTC_INVALID_GEOMETRY_ID)
            return {};
        // The instance's number is also the index of its solid.
        const auto& solid = look.scene->solids()[ray.hit.instID[0]];
        // `tfar` counts from where the ray starts, so `rays.begin()` is added to get the depth
        // that the projection uses. Embree gives the normal of an instance in the coordinates of
        // its mesh, and not with unit length.
        if (look.selectable(*solid.node))
            return {&solid, solid.mesh->faceOf(ray.hit.primID), double(ray.ray.tfar) + rays.begin(),
                    DrGeVector3d{ray.hit.Ng_x, ray.hit.Ng_y, ray.hit.Ng_z}.normal()};
        // Starts the next search just behind this hit, or the same surface would be found again.
        // The step grows with the distance, as the spacing of floats does: from 1000 it goes to
        // about 1000.001. `nextafter` moves on even from 0.
        begin = std::nextafter(ray.ray.tfar * 1.000001f, std::numeric_limits<float>::infinity());
    }
    return {};
}

struct ShapeHit {
    const TracedScene::Shape* shape = nullptr;
    DrGePoint3d point;
    // In `hitShape` this is in pixels on the screen, less the head start of points; in `hitArea`
    // it is measured along the ray.
    double distance = std::numeric_limits<double>::infinity();
};

/// The nearest line or point within reach that no solid hides. Points are preferred to the lines that end in
/// them.
ShapeHit hitShape(const Look& look, double x, double y, double solidDepth, int tolerance) {
    ShapeHit best;
    const auto& projection = look.projection;
    for (const auto& shape : look.scene->shapes()) {
        if (shape.node->points().empty() || !look.selectable(*shape.node))
            continue;
        const auto points = shape.pointsIn(projection);
        // `head` is a lead in pixels that is taken off the distance. With a width of 6 and a
        // tolerance of 5, a point gets 3 + 2.5 = 5.5, so it is found up to 10.5 pixels away and
        // beats a line that ends in its middle.
        const auto consider = [&](const DrGePoint3d& world, double head) {
            const auto p = projection.worldToScreen(world);
            const double off = std::hypot(p.x - x, p.y - y) - head;
            // The slack of three pixels, measured at the solid's depth, keeps lines that lie on a
            // solid's surface from being hidden by it. Shapes with the style `show` are found even
            // behind solids.
            const bool hidden = p.z > solidDepth + 3 * projection.pixelSize(std::abs(solidDepth)) &&
                                shape.node->style().hidden != ShapeStyle::show;
            if (off <= tolerance && off < best.distance && !hidden &&
                (p.z > 0 || !projection.isPerspective()))
                best = {&shape, world, off};
        };
        if (shape.node->isPoint()) {
            consider(points[0], shape.node->style().width / 2 + tolerance / 2.0);
            continue;
        }
        for (std::size_t i = 0; i + 1 < points.size(); ++i) {
            const auto &a = points[i], &b = points[i + 1];
            const auto from = projection.worldToScreen(a), to = projection.worldToScreen(b);
            const double wayX = to.x - from.x, wayY = to.y - from.y, square = wayX * wayX + wayY * wayY;
            // The place on the segment nearest to the pixel, from 0 to 1 after clamping. A segment
            // seen end-on has no length on the screen, so its start is taken.
            double part = square > 0 ? ((x - from.x) * wayX + (y - from.y) * wayY) / square : 0;
            part = std::clamp(part, 0.0, 1.0);
            // In perspective, the middle on the screen is not the middle in the world.
            if (projection.isPerspective() && from.z > 0 && to.z > 0)
                part = part * from.z / (to.z + part * (from.z - to.z));
            // With ends at depths 1 and 3, the middle on the screen has become 0.5 * 1 / (3 + 0.5
            // * (1 - 3)) = 0.25 of the way in the world.
            consider(a + (b - a) * part, 0);
        }
    }
    return best;
}

/// The nearest area, such as a work plane, that the ray goes through.
ShapeHit hitArea(const Look& look, const DrGePoint3d& origin, const DrGeVector3d& direction) {
    ShapeHit best;
    for (const auto& shape : look.scene->shapes()) {
        const auto& outline = shape.node->points();
        // The loop below doesn't join the last point to the first, so a closed outline repeats its
        // first point, and even a triangle has four.
        if (!(shape.node->fill() > 0) || outline.size() < 4 || !look.selectable(*shape.node))
            continue;
        const auto normal = (outline[1] - outline[0]).crossProduct(outline[2] - outline[0]);
        const auto toLocal = shape.toWorld.inverse();
        DrGePoint3d point;
        if (!DrGeLine3d(toLocal * origin, toLocal * direction)
                 .intersectWith(DrGePlane(outline[0], normal), point))
            continue;
        // The point is inside if the outline turns once round it.
        double turns = 0;
        // Adds the signed angles under which the edges are seen from the point. Inside a square
        // they sum to about 6.28, outside to about 0, so 3 separates the cases. The sign of the
        // sum depends on the corner that gave `normal`, hence the absolute value below.
        for (std::size_t i = 0; i + 1 < outline.size(); ++i) {
            const auto a = outline[i] - point, b = outline[i + 1] - point;
            const auto cross = a.crossProduct(b);
            turns += std::copysign(a.angleTo(b), cross.dotProduct(normal));
        }
        // In a parallel projection an area may also lie behind the ray's origin, so negative
        // distances count there, and the smallest one wins.
        const double distance = direction.dotProduct(shape.toWorld * point - origin);
        const bool isShown = distance > 0 || !look.projection.isPerspective();
        if (std::abs(turns) > 3 && distance < best.distance && isShown)
            best = {&shape, shape.toWorld * point, distance};
    }
    return best;
}

SceneSelection pickIn(const Look& look, Point2 at, int tolerance) {
    // The middle of the pixel. `down` is counted from the top, `y` from the bottom.
    const double x = at.x - look.area.topLeft().x + 0.5, down = at.y - look.area.topLeft().y + 0.5;
    // In an area 100 pixels high, a click 20 pixels below its top gives `down` = 20.5 and `y` =
    // 79.5. `hitSolid` needs the former, the projection the latter.
    const double y = look.area.height() - down;
    const auto solid = hitSolid(look, x, down);
    if (const auto near = hitShape(look, x, y, solid.depth, tolerance); near.shape) {
        // The point on the ray gets the depth of the point found on the shape but stays under the
        // pixel, so the two differ when the click was only near the shape.
        const auto depth = look.projection.worldToScreen(near.point).z;
        return look.selection(near.shape->node.get(), near.shape->toWorld,
                              look.projection.screenToWorld({x, y, depth}), near.point, {});
    }
    if (solid.solid) {
        const auto point = look.projection.screenToWorld({x, y, solid.depth});
        auto result =
            look.selection(solid.solid->node.get(), solid.solid->toWorld, point, point, solid.localNormal);
        result.face = solid.face;
        return result;
    }
    // Reached only without a solid, line or point, so an area never takes a click from them, even
    // when it lies in front.
    DrGePoint3d origin;
    DrGeVector3d direction;
    look.projection.ray(x, y, origin, direction);
    if (const auto area = hitArea(look, origin, direction); area.shape)
        return look.selection(area.shape->node.get(), area.shape->toWorld, area.point, area.point, {});
    // The lower limit keeps the depth positive when the target's isn't.
    const auto beside = look.projection.screenToWorld({x, y, std::max(look.projection.targetDepth(), 1e-9)});
    return look.selection(nullptr, {}, beside, beside, {});
}

}  // namespace

std::optional<SceneSelection> pick(ViewNode& view, Size2 size, Point2 at, int tolerance,
                                   const Wanted& wanted) {
    const auto& fragments = view.viewFragments();
    // Goes from the last fragment to the first, so where two overlap the later one gets the click.
    // The first that contains the point decides, even if only its background is there.
    for (auto fragment = fragments.rbegin(); fragment != fragments.rend(); ++fragment) {
        if (!(*fragment)->viewFragmentNode()->supportSelectBackground)
            continue;
        const Look look(**fragment, view, size, wanted);
        if (look.area.contains(at))
            return pickIn(look, at, tolerance);
    }
    return {};
}

}  // namespace Ks::Scene
