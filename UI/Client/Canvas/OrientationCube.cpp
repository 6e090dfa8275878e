/*
 * Draws a small cube in the top right corner of a canvas, turned as the camera sees the design,
 * and lets the user turn the camera with it. `sides()` calculates the visible sides for the
 * current camera; painting and `sideAt` both use it, so a click meets what is drawn. A press
 * stores the position, and moves then turn the camera once they are a drag. A release without a
 * drag goes home or looks from the chosen side, edge or corner. Scene events repaint the cube only
 * when the camera's revision has changed.
 */
#include "UI/Client/Canvas/OrientationCube.h"

#include "Platform/Data/Documents/AssetSettings.h"
#include "UI/Client/Canvas/MouseScript.h"
#include "UI/Client/Canvas/OrbitUtil.h"
#include "UI/Client/Canvas/TransitionMgr.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/Icons.h"

#include <QtGui/QMouseEvent>
#include <QtGui/QPainter>
#include <QtWidgets/QApplication>

namespace Ku {

namespace {

constexpr int side = 104;
// A corner of the cube is at most 26 × √3 ≈ 45 pixels from the middle, so it stays inside the
// widget, which has 52 on each side.
constexpr double halfCube = 26;
/// Where the inner part of a side ends: 0 is the middle of the side, 1 its edge.
constexpr double rim = 0.62;
constexpr QRect house(2, 2, 18, 18);

// A `part` of 0 gives `a`, 1 gives `b`; 100 and 200 with 0.24 give 124. The alpha of both is
// dropped, so the result is opaque.
QColor mixed(const QColor& a, const QColor& b, double part) {
    const auto mix = [part](int x, int y) { return int(x + (y - x) * part); };
    return {mix(a.red(), b.red()), mix(a.green(), b.green()), mix(a.blue(), b.blue())};
}

/// The corners of a square around the origin, clockwise from the top left. `top` is the y coordinate of its
/// upper edge: `half` if y points up, `-half` if it points down.
QPolygonF square(double half, double top) {
    // `quadToQuad` pairs corners by their index, so the polygons of the sides must keep this same
    // order.
    return QPolygonF() << QPointF(-half, top) << QPointF(half, top) << QPointF(half, -top)
                       << QPointF(-half, -top);
}

const Ks::Asset* designOf(const GraphicsCanvas& canvas) {
    const auto* const view = Ks::query<AssetGraphicsView>(canvas.view());
    return view && view->assetSession() ? view->assetSession()->asset() : nullptr;
}

}  // namespace

OrientationCube::OrientationCube(GraphicsCanvas* canvas) : QWidget(canvas), canvas_(canvas) {
    setObjectName("orientationCube");
    // Without tracking, Qt sends moves only while a button is pressed, and nothing would light up
    // under the mouse.
    setMouseTracking(true);
    setFixedSize(side, side);
    setCursor(Qt::ArrowCursor);
    // The cube is placed from the canvas's width, so it has to hear when that changes.
    canvas->installEventFilter(this);
    Ks::Scene::SceneEventSource::get()->subscribe(this);
    Ks::OptionEventSource::get()->subscribe(this);
    place();
}

void OrientationCube::place() {
    move(canvas_->width() - width() - 8, 8);
    // Without a view, the cube has no sides to draw, so only drawings have to be handled here.
    const bool isPaper = canvas_->view() && isDrawing(*canvas_->view());
    // The canvas must be wider than 312 and higher than 208 pixels, or the cube would cover too
    // much of it.
    setVisible(UIBaseOptionGroup::get()->wantToShowOrientix() && !isPaper && canvas_->width() > 3 * side &&
               canvas_->height() > 2 * side);
}

bool OrientationCube::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::Resize || event->type() == QEvent::Show)
        place();
    // The canvas still has to handle the event itself.
    return false;
}

void OrientationCube::optionValueChanged(Ks::OptionEvent& event) {
    // `place` reads the option's current value, so the event before the change is of no use.
    if (event.option() == &UIBaseOptionGroup::get()->wantToShowOrientix &&
        event.timing() != Ks::Event::before)
        place();
}

void OrientationCube::sceneChanged(Ks::Event&) {
    const auto revision = camera() ? camera()->revision() : 0;
    // Stores the new revision and compares it with the old one in one step. No camera counts as
    // revision 0.
    if (std::exchange(shown_, revision) == revision)
        return;
    update();
}

Ks::Scene::Camera* OrientationCube::camera() const {
    return canvas_->view() ? canvas_->view()->camera() : nullptr;
}

// A parallel projection, even if the design is shown in perspective. The origin is at (52, 52); a
// point one unit right and one up is at (78, 26), since the widget's y points down.
QPointF OrientationCube::project(const DrGeVector3d& point) const {
    const auto& seen = camera()->shown();
    return {side / 2.0 + point.dotProduct(seen.right()) * halfCube,
            side / 2.0 - point.dotProduct(seen.upright()) * halfCube};
}

std::vector<OrientationCube::Side> OrientationCube::sides() const {
    const auto* const settings = Ks::CommonData::CommonDataAssetSettings::of(designOf(*canvas_));
    if (!camera() || !settings)
        return {};
    // With up along Y and front along Z, right is X.
    const DrGeVector3d up = settings->sceneUp(), front = settings->sceneFront(),
                       right = up.crossProduct(front);
    // The second vector is the direction in which the name stands upright. On the top it points
    // away from the front, as in the view that `lookFrom` makes for that side.
    std::vector<Side> sides{{"TOP", up, -front, {}, {}},  {"BOTTOM", -up, front, {}, {}},
                            {"FRONT", front, up, {}, {}}, {"BACK", -front, up, {}, {}},
                            {"RIGHT", right, up, {}, {}}, {"LEFT", -right, up, {}, {}}};
    // Keeps the sides that face the eye, at most three. The small margin also drops sides seen
    // almost edge-on, whose corners nearly lie on a line. The sides that are left don't overlap,
    // so their drawing order is free.
    std::erase_if(sides, [this](const Side& one) {
        return one.outwards.dotProduct(camera()->shown().direction()) > -0.02;
    });
    for (Side& one : sides) {
        one.right = one.up.crossProduct(one.outwards);
        for (const QPointF& corner : square(1, 1))
            one.corners << project(one.outwards + one.right * corner.x() + one.up * corner.y());
    }
    return sides;
}

// Returns the sum of one to three directions of the cube, not normalised: one for the middle of a
// side, two for an edge, three for a corner.
std::optional<DrGeVector3d> OrientationCube::sideAt(QPointF place) const {
    for (const Side& one : sides()) {
        QTransform toSide;
        if (!one.corners.containsPoint(place, Qt::OddEvenFill) ||
            !QTransform::quadToQuad(one.corners, square(1, 1), toSide))
            continue;
        const QPointF at = toSide.map(place);
        // Positions on a side go from -1 to 1. On the front, (0.8, 0.1) gives front + right, and
        // (0.8, 0.9) gives front + right + up.
        const auto beyond = [](double value) { return value > rim ? 1 : value < -rim ? -1 : 0; };
        return one.outwards + one.right * beyond(at.x()) + one.up * beyond(at.y());
    }
    return {};
}

void OrientationCube::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const Theme& theme = *Theme::get();
    if (underMouse())
        Icons::named("home").paint(&painter, house);
    QFont font = this->font();
    font.setPixelSize(26);
    font.setWeight(QFont::DemiBold);
    for (const Side& one : sides()) {
        // On a dark canvas, the cube is lighter than other controls.
        QColor face = mixed(theme.color("raised"), theme.color("text"), theme.isDark() ? 0.24 : 0);
        // The light comes from above, as for the design.
        const double bright = 0.5 + 0.5 * one.outwards.dotProduct(camera()->shown().upright());
        // A side that faces the top of the picture keeps its colour (100), one that faces the
        // viewer gets 109, and one that faces down would get 118.
        face = face.darker(int(118 - 18 * bright));
        face.setAlpha(235);
        painter.setPen(QPen(mixed(face, theme.color("text"), 0.3), 1));
        painter.setBrush(face);
        painter.drawPolygon(one.corners);

        QTransform toScreen;
        // Maps a flat square of 100 units, with y pointing down, onto the side, so the mark and
        // the name below are drawn in plain coordinates and get the slant of the side.
        if (!QTransform::quadToQuad(square(50, -50), one.corners, toScreen))
            continue;
        painter.save();
        painter.setTransform(toScreen, true);
        // The product is 1 for each side that the hovered direction includes, otherwise 0 or -1.
        // An edge is therefore marked on both of its sides, if both are visible.
        if (hovered_ && hovered_->dotProduct(one.outwards) > 0.5) {
            // Marks the part that a click would choose. It may extend round an edge.
            const double x = hovered_->dotProduct(one.right), y = -hovered_->dotProduct(one.up),
                         inner = 50 * rim;
            // `inner` is 31. A value of 0 covers -31 to 31, 1 covers 31 to 50, and -1 covers -50
            // to -31, the same limits as in `sideAt`.
            const auto from = [inner](double value) {
                return value > 0.5 ? inner : value < -0.5 ? -50.0 : -inner;
            };
            const auto length = [inner](double value) {
                return std::abs(value) > 0.5 ? 50 - inner : 2 * inner;
            };
            QColor glow = theme.color("accent");
            glow.setAlpha(110);
            painter.fillRect(QRectF(from(x), from(y), length(x), length(y)), glow);
        }
        painter.setFont(font);
        painter.setPen(theme.color("text"));
        painter.drawText(QRectF(-50, -50, 100, 100), Qt::AlignCenter,
                         QCoreApplication::translate("OrientationCube", one.name));
        // Without this, the transform of one side would be added to that of the next.
        painter.restore();
    }
}

void OrientationCube::mousePressEvent(QMouseEvent* event) {
    MouseScript::activate(*canvas_);
    pressedAt_ = last_ = event->pos();
    dragging_ = false;
}

void OrientationCube::mouseMoveEvent(QMouseEvent* event) {
    if (event->buttons() & Qt::LeftButton) {
        // Once it is a drag, it stays one until the release, even if the mouse returns to where it
        // was pressed.
        dragging_ |= (event->pos() - pressedAt_).manhattanLength() >= QApplication::startDragDistance();
        // Updated before the drag starts too, so the camera doesn't jump by the whole start
        // distance when it begins.
        const QPoint by = event->pos() - std::exchange(last_, event->pos());
        if (dragging_ && camera()) {
            // `orbitAsPreferred` counts y upwards, so it is negated here. Ten pixels to the right
            // turn the camera by 20.
            OrbitUtil::orbitAsPreferred(*camera(), 2 * by.x(), -2 * by.y());
            canvas_->view()->navora().performCamOperations();
        }
        return;
    }
    hovered_ = sideAt(event->position());
    update();
}

void OrientationCube::mouseReleaseEvent(QMouseEvent* event) {
    // A release that ends a drag isn't a click. The flag is cleared whichever button was released.
    if (std::exchange(dragging_, false) || event->button() != Qt::LeftButton || !camera())
        return;
    if (house.contains(event->pos()))
        canvas_->view()->navora().goHome();
    else if (const auto side = sideAt(event->position()))
        lookFrom(*side);
}

void OrientationCube::leaveEvent(QEvent*) {
    hovered_.reset();
    update();
}

// Needs a design with settings. `sideAt` finds a side only if there are some, so a click that gets
// here has them.
void OrientationCube::lookFrom(const DrGeVector3d& side) const {
    const auto* const settings = Ks::CommonData::CommonDataAssetSettings::of(designOf(*canvas_));
    const DrGeVector3d up = settings->sceneUp(), front = settings->sceneFront();
    const double height = side.normal().dotProduct(up);
    changeCamera(*canvas_->view(), [&](Ks::Scene::Camera& camera, Ks::Scene::ViewFragment&) {
        auto next = camera.parameters();
        // Keeps the target and the distance; only the direction changes. With a distance of 10,
        // front + right puts the camera about 7.07 along each of the two.
        next.position = next.target + side.normal() * next.position.distanceTo(next.target);
        // In a view from directly above or below, the front is at the bottom or at the top of the picture.
        next.up = height > 0.999 ? -front : height < -0.999 ? front : up;
        camera.parameters(next);
    });
}

}  // namespace Ku
