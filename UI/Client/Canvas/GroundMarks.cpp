/*
 * Draws marks over the canvases: numbers along the grid, short lines along face normals, and a
 * square on the ground with an arrow that can be dragged. `Ground` takes the grid and the
 * projection of one canvas, turns world points into widget positions and tells how much world
 * length a pixel covers at a point, so marks keep their pixel size at different zooms. Picks on
 * meshes decide which numbers are hidden and where normals start. `GroundManipulator` paints and
 * grabs the same `arrow()`; a drag starts by storing a grip, from which later moves calculate the
 * input's value.
 */
#include "UI/Client/Canvas/GroundMarks.h"

#include "Platform/Scene/GraphicsOptions.h"
#include "Platform/Scene/Grid.h"
#include "Platform/Scene/Picking.h"
#include "UI/Client/Canvas/SnapAndGridManager.h"
#include "UI/Client/Styles/Theme.h"

#include <QtGui/QPainter>

namespace Ku {

namespace {

// In pixels.
constexpr double halfSquare = 100;
constexpr double arrowLength = 70;
// Used twice: as the shortest arrow that is drawn or can be grabbed, and as the greatest distance
// from the arrow at which a press still grabs it.
constexpr double arrowReach = 12;
constexpr double numberDistance = 56;
constexpr int normalDistance = 32;
constexpr double normalLength = 18;

/// The ground in the projection of a canvas.
struct Ground {
    // Needs a canvas with a view, a model fragment and a camera, so callers check the view first.
    explicit Ground(const GraphicsCanvas& canvas)
        : size{canvas.width(), canvas.height()},
          grid(Ks::Scene::Grid::of(*canvas.view()->modelFragment(), size)),
          projection(canvas.view()->camera()->shown(), size) {}

    // The projection counts y from the bottom, the widget from the top: in a canvas 600 high, a
    // screen y of 200 becomes 400.
    QPointF place(const DrGePoint3d& point) const {
        const auto screen = projection.worldToScreen(point);
        return {screen.x, size.height - screen.y};
    }
    // In perspective, a point behind the eye would still get a screen position, but a meaningless
    // one. An orthographic view has no such limit.
    bool isBeforeEye(const DrGePoint3d& point) const {
        return !projection.isPerspective() || projection.worldToScreen(point).z > 0;
    }
    // The depth is kept above zero, so that a point at or behind the eye still gives a usable
    // size.
    double pixelAt(const DrGePoint3d& point) const {
        return projection.pixelSize(std::max(projection.worldToScreen(point).z, 1e-9));
    }

    // Must stay the first member: members are initialised in the order of their declaration, and
    // the other two are made from it.
    const Ks::Size2 size;
    const Ks::Scene::Grid grid;
    const Ks::Scene::Projection projection;
};

// Picks meshes only, so grids and other helper nodes don't count as solid. The background gives an
// empty result, so a returned hit lies on a mesh.
std::optional<Ks::Scene::RawHitInfo> solidAt(const GraphicsCanvas& canvas, const Ground& ground, QPoint at) {
    const auto hit = pick(*canvas.view()->viewNode(), ground.size, {at.x(), at.y()}, 0, [](const auto& node) {
        return dynamic_cast<const Ks::Scene::MeshNode*>(&node) != nullptr;
    });
    return hit && !hit->isBackground() ? std::optional(hit->hitInfo) : std::nullopt;
}

// Compares depths along the view direction. If that is (0, 0, -1), the hit has z = 5 and the point
// z = 0, the product is -5, and the point is hidden. A point exactly on the face gives 0 and
// counts as visible.
bool isBehindSolid(const GraphicsCanvas& canvas, const Ground& ground, const DrGePoint3d& point, QPoint at) {
    const auto hit = solidAt(canvas, ground, at);
    return hit && (hit->worldPoint() - point).dotProduct(ground.projection.direction()) < 0;
}

void paintManipulator(QPainter& painter, GraphicsCanvas& canvas) {
    if (!canvas.view())
        return;
    const Ground ground(canvas);
    const auto& grid = ground.grid;
    if (!ground.isBeforeEye(grid.middle))
        return;
    // Half a side in world units, measured at the middle of the square, so zooming doesn't change
    // its size on the screen.
    const double half = halfSquare * ground.pixelAt(grid.middle);
    QPolygonF square;
    // The corners go round the square. In another order, the edges would cross.
    for (const auto& corner : {grid.u + grid.v, grid.v - grid.u, -grid.u - grid.v, grid.u - grid.v})
        square << ground.place(grid.middle + corner * half);
    painter.setPen(QPen(QColor::fromRgbF(0.2f, 0.2f, 0.2f, 0.8f), 1));
    painter.setBrush(QColor::fromRgbF(0.86f, 0.55f, 0.16f, 0.3f));
    painter.drawPolygon(square);

    // When the camera looks nearly along the arrow, only the square is painted. The early return
    // also keeps the division by the length below away from zero.
    const QLineF arrow = GroundManipulator::arrow(canvas);
    if (arrow.length() < arrowReach)
        return;
    const QColor accent = Theme::get()->color("accent");
    const QPointF along = (arrow.p2() - arrow.p1()) / arrow.length(), across(-along.y(), along.x());
    const QPointF neck = arrow.p2() - along * 16;
    painter.setPen(QPen(Theme::get()->color("raised"), 1.5));
    painter.setBrush(accent);
    // The shaft is 6 pixels wide, the head 18 wide and 16 long. An arrow with its full 70 pixels
    // has a shaft of 54.
    painter.drawPolygon(QPolygonF({arrow.p1() + across * 3, neck + across * 3, neck + across * 9, arrow.p2(),
                                   neck - across * 9, neck - across * 3, arrow.p1() - across * 3}));
}

}  // namespace

void paintGridNumbers(QPainter& painter, GraphicsCanvas& canvas) {
    const auto* const params = canvas.view() ? canvas.view()->modelFragment()->renderParams() : nullptr;
    if (!params || !params->layoutGrid() || !params->gridNumbers())
        return;
    const Ground ground(canvas);
    const auto& grid = ground.grid;
    const DrGePoint3d& target = ground.projection.camera().target;
    // A dense grid has numbers at every second, fourth … major line, a wide one also at the minor lines.
    const double wanted = numberDistance * ground.pixelAt(target);
    // With lines at 1 and 5 and a wanted distance of 12, the step goes from 5 to 10 to 20. With a
    // wanted distance of 0.8, it is 1. The doubling relies on a major distance above 0.
    double step = grid.minor >= wanted ? grid.minor : grid.major;
    while (step < wanted)
        step *= 2;
    const Ks::Color ink = canvas.view()->viewNode()->colors().grid;
    painter.setPen(QColor::fromRgbF(ink.red, ink.green, ink.blue));
    // Shared by both axes, so the second one doesn't write its 0 over that of the first.
    std::vector<QRectF> written;
    for (const DrGeVector3d& axis : {grid.u, grid.v}) {
        // If an axis points towards the eye, all its numbers would be in the same place.
        if (!ground.projection.isPerspective() &&
            std::abs(axis.dotProduct(ground.projection.direction())) > 0.99)
            continue;
        // Counts in whole steps from the grid's origin, so the numbers stay multiples of the step
        // while they follow the target. With the target at 47 and a step of 10, `nearest` is 5,
        // and the loop covers -110 to 210.
        const double nearest = std::round((target - grid.origin).dotProduct(axis) / step);
        for (int i = -16; i <= 16; ++i) {
            const double distance = (nearest + i) * step;
            const DrGePoint3d point = grid.origin + axis * distance;
            // Eight digits hide rounding errors: 0.30000000000000004 is written as 0.3.
            const QString text = QString::number(distance / params->gridUnit() + 0.0, 'g', 8);
            const QRectF room(ground.place(point) + QPointF(3, 1), painter.fontMetrics().size(0, text));
            // The pick is the costly test, so it comes last and runs only for numbers that would
            // otherwise be written.
            if (!ground.isBeforeEye(point) || !QRectF(canvas.rect()).contains(room) ||
                std::ranges::any_of(written, [&](const QRectF& other) { return other.intersects(room); }) ||
                isBehindSolid(canvas, ground, point, room.center().toPoint()))
                continue;
            painter.drawText(room, Qt::TextDontClip, text);
            // Widened on both sides, so neighbouring numbers keep a gap of at least 6 pixels.
            written.push_back(room.adjusted(-6, 0, 6, 0));
        }
    }
}

void paintSurfaceNormals(QPainter& painter, GraphicsCanvas& canvas) {
    if (!canvas.view() || !Ks::Scene::GraphicsOptionGroup::get()->enableSurfaceNormalDisplay())
        return;
    const Ground ground(canvas);
    painter.setPen(Theme::get()->color("accent"));
    // Takes one pick for each cell of 32 pixels, at its middle: 16, 48, 80 and so on. A canvas of
    // 800 by 600 needs 25 × 19 = 475 picks for a repaint.
    for (int y = normalDistance / 2; y < canvas.height(); y += normalDistance) {
        for (int x = normalDistance / 2; x < canvas.width(); x += normalDistance) {
            const auto hit = solidAt(canvas, ground, {x, y});
            if (!hit)
                continue;
            const DrGePoint3d foot = hit->worldPoint();
            // Normalised after the transform, since a scaled node would otherwise change the
            // length of the line.
            const DrGeVector3d normal = (hit->localToWorldTransform * hit->localNormal).normal();
            painter.drawLine(ground.place(foot),
                             ground.place(foot + normal * (normalLength * ground.pixelAt(foot))));
        }
    }
}

// The input isn't owned and must outlive the manipulator. `this` is the key of the overlay, by
// which the destructor takes it away again.
GroundManipulator::GroundManipulator(RealValueCommandInput* input, double start)
    : input_(input), start_(start) {
    MouseEventSource::get()->subscribe(this);
    GraphicsCanvas::overlayAll(this, paintManipulator);
}

GroundManipulator::~GroundManipulator() {
    GraphicsCanvas::overlayAll(this, {});
}

// The length of 70 pixels holds for an arrow seen from the side; it gets shorter as the camera
// tilts towards the normal. The canvas must have a view.
QLineF GroundManipulator::arrow(const GraphicsCanvas& canvas) {
    const Ground ground(canvas);
    const DrGePoint3d& foot = ground.grid.middle;
    return {ground.place(foot),
            ground.place(foot + ground.grid.normal * (arrowLength * ground.pixelAt(foot)))};
}

void GroundManipulator::mouseDragBegin(MouseEvent& event) {
    const GraphicsCanvas* const canvas = event.sender();
    if (event.button() != Qt::LeftButton || !canvas || !canvas->view())
        return;
    const QLineF line = arrow(*canvas);
    if (line.length() < arrowReach)
        return;
    const QPointF at = event.logicalPosition(), way = line.p2() - line.p1();
    // The place along the arrow, 0 at its foot and 1 at its tip. The clamp below measures to the
    // arrow itself, not to its endless line. For an arrow from (100, 100) to (100, 30) and a press
    // at (108, 60), `part` is 0.57, the nearest point (100, 60) and the distance 8, so it is
    // grabbed.
    const double part = QPointF::dotProduct(at - line.p1(), way) / QPointF::dotProduct(way, way);
    if (QLineF(at, line.pointAt(std::clamp(part, 0.0, 1.0))).length() > arrowReach)
        return;
    const Ground ground(*canvas);
    // If a pixel covers 0.1 units, the arrow stands for 7 units, and a `way` of (0, -70) gives a
    // unit of (0, -10).
    grip_ = {at, way / (arrowLength * ground.pixelAt(ground.grid.middle)), input_->value()};
}

void GroundManipulator::mouseDrag(MouseEvent& event) {
    if (!grip_ || !event.sender()->view())
        return;
    const auto& [at, unit, value] = *grip_;
    // Only movement along the arrow counts. With a unit of (0, -10), a move by (5, -30) gives 300
    // / 100 = 3. The unit can't be zero, since too short an arrow is never grabbed.
    const double moved =
        QPointF::dotProduct(event.logicalPosition() - at, unit) / QPointF::dotProduct(unit, unit);
    // Adds to the value from the start of the drag, not to the current one, so snapped values
    // don't pile up from move to move.
    input_->change(
        Inference::SnapAndGridManager::get()->snapDistance(start_, value + moved, *event.sender()->view()),
        CommandInputEvent::inCanvas);
}

}  // namespace Ku
