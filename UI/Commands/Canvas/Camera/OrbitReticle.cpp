/*
 * Draws the orbit reticle and tells which part of it a point lies on. The drawing is a view
 * fragment with its own scene and camera, so the camera of the design doesn't affect it. Drawing
 * and hit test use the same fractions of the canvas, and must be changed together. view_ and
 * fragment_ are set and cleared as a pair.
 */
#include "UI/Commands/Canvas/Camera/OrbitReticle.h"

namespace Ku::Commands {

namespace {

// The radius of the circle, the outer end of the ticks, and how far beside a tick a drag still starts on it.
// All are relative to the shorter side of the canvas.
constexpr double circle = 1 / 3.0;
constexpr double tickEnd = 5 / 12.0;
constexpr double tickWidth = 1 / 50.0;

}  // namespace

void OrbitReticle::show(GraphicsView* view) {
    // A null view leaves the present reticle where it is. The same view needs no rebuilding, so
    // this can be called on each mouse movement.
    if (!view || view == view_.get())
        return;
    hide();
    using namespace Ks::Scene;
    const double extent = Camera::defaultExtentsWidthAtUnitDistance();
    const double inner = circle * extent, outer = tickEnd * extent;
    const ShapeStyle style{view->viewNode()->colors().grid, 1.5f, false, ShapeStyle::show};
    const auto scene = Ks::makeRef<GroupNode>();
    DrGeCircArc3d ring;
    ring.radius = inner;
    scene->addChild(ShapeNode::arc(ring, style).get());
    const double lines[][4] = {
        {0, outer, 0, inner}, {0, -outer, 0, -inner},          {-outer, 0, -inner, 0},
        {outer, 0, inner, 0}, {inner / 10, 0, -inner / 10, 0}, {0, inner / 10, 0, -inner / 10}};
    for (const auto& [x0, y0, x1, y1] : lines)
        scene->addChild(ShapeNode::polyline({{x0, y0, 0}, {x1, y1, 0}}, style).get());

    view_ = view;
    fragment_ = ViewFragment::make("OrbitReticle");
    fragment_->scene(scene.get());
    fragment_->viewFragmentNode()->supportSelectBackground = false;
    CameraParameters camera;
    // The camera is one unit from the plane z = 0, where its visible width is exactly extent. The
    // lines drawn there therefore keep their fractions of the canvas, and clipFar lies behind
    // them.
    camera.position = {0, 0, -1};
    camera.clipFar = 2;
    camera.extentsWidth = camera.extentsHeight = extent;
    camera.projection = EProjection::perspective;
    fragment_->camera()->parameters(camera);
    view_->addFragment(fragment_.get());
}

void OrbitReticle::hide() {
    if (fragment_)
        view_->removeFragment(fragment_.get());
    fragment_ = {};
    view_ = {};
}

OrbitMode OrbitReticle::hitTest(QPoint screen) const {
    const GraphicsCanvas* canvas = view_ ? view_->canvas() : nullptr;
    if (!canvas)
        return OrbitMode::none;
    const QPoint off = canvas->screenToClient(screen) - QPoint(canvas->width() / 2, canvas->height() / 2);
    return hitTest(off.x(), off.y(), std::min(canvas->width(), canvas->height()));
}

OrbitMode OrbitReticle::hitTest(double dx, double dy, double extent) {
    // The reticle is symmetric, so one quadrant is enough. With an extent of 600, the circle is at
    // 200, ticks end at 250, the band is 10 and the tick width 12. Then (5, -220) gives axisX,
    // (140, 140) at distance 198 gives axisZ, (260, 0) gives free and (400, 0) none.
    dx = std::abs(dx), dy = std::abs(dy);
    const double inner = circle * extent, outer = tickEnd * extent, band = inner / 20,
                 width = tickWidth * extent;
    // Ticks are tested before the circle, because both match where they meet, such as at (0, 200)
    // in that example.
    if (dx < width && dy > inner - band && dy < outer)
        return OrbitMode::axisX;
    if (dy < width && dx > inner - band && dx < outer)
        return OrbitMode::axisY;
    const double distance = std::hypot(dx, dy);
    if (distance > inner - band && distance < inner + band)
        return OrbitMode::axisZ;
    const bool inside = distance<inner - band, around = distance> inner + band && distance < 1.5 * outer;
    return inside || around ? OrbitMode::free : OrbitMode::none;
}

}  // namespace Ku::Commands
