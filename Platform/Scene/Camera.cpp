/*
 * Derives a camera's frame from eye, target and up, and carries out moves such as zooming, fitting
 * and orbiting. A move works on a copy of the current parameters and hands it to `set`, which
 * either refuses the whole copy or stores it, raises the revision and fires the events. Pivot,
 * mirrors and the parameters shown during a transition bypass `set`, but raise the revision as
 * well. The frame has fallbacks for an eye on the target and for an up vector along the view, so
 * the moves can use it without checks of their own.
 */
#include "Platform/Scene/Camera.h"

#include "Platform/Scene/Node.h"

#include <numbers>

namespace Ks::Scene {

namespace {

constexpr double defaultAngle = 0.4;
constexpr double smallestAngle = 0.01;
// Stays below pi, where the tangent of half the angle grows without limit. An angle of 2.8 gives a
// width of about 11.6 at distance 1.
constexpr double widestAngle = 2.8;
constexpr double smallestExtent = 1e-9;
constexpr double largestExtent = 1e12;
/// A quarter turn takes about 220 pixels.
constexpr double radiansPerPixel = std::numbers::pi / 440;

// Both comparisons fail for a value that is not a number, so this refuses it along with zero,
// negative and infinite values.
bool isExtent(double value) {
    return value >= smallestExtent && value <= largestExtent;
}

/// The part of a vector at a right angle to a unit vector.
DrGeVector3d across(const DrGeVector3d& v, const DrGeVector3d& axis) {
    return v - axis * v.dotProduct(axis);
}

}  // namespace

DrGeVector3d CameraParameters::direction() const {
    const auto sight = target - position;
    // Looks along -z if eye and target are too close together, or too far apart, to compute a direction.
    const double length = sight.length();
    return length > 1e-300 && std::isfinite(length) ? sight / length : -DrGeVector3d::kZAxis;
}

DrGeVector3d CameraParameters::upright() const {
    const auto forward = direction();
    const auto straight = across(up.normal(), forward);
    // If `up` lies almost along the view, the remainder is mostly rounding error, so any vector at
    // a right angle to the view serves instead.
    return straight.length() > 1e-7 ? straight.normal() : forward.perpVector();
}

DrGeVector3d CameraParameters::right() const {
    return direction().crossProduct(upright());
}

CameraParameters CameraParameters::between(const CameraParameters& from, const CameraParameters& to,
                                           double part) {
    // The ends return their input unchanged, so no rounding keeps the last step from being equal
    // to `to`.
    if (part <= 0)
        return from;
    if (part >= 1)
        return to;
    const auto mix = [part](double a, double b) { return a + (b - a) * part; };
    // Sizes grow by equal factors, which makes a zoom look even: halfway from 1 to 100 is 10, not
    // 50.5.
    const auto grow = [part](double a, double b) { return a > 0 && b > 0 ? a * std::pow(b / a, part) : b; };

    // The eye moves round the target on an arc. On a straight line it could pass through the model.
    const auto frame = [](const CameraParameters& c) {
        return DrGeMatrix3d::coordSystem(DrGePoint3d::kOrigin, c.right(), c.upright(), -c.direction());
    };
    const auto start = frame(from), turn = frame(to) * start.inverse();
    // The diagonal of a rotation adds up to 1 + 2 cos(angle). A quarter turn has the sum 1 and so
    // the cosine 0. Rounding can push the value past 1, hence the clamp before `acos`.
    const double cosine = (turn.entry[0][0] + turn.entry[1][1] + turn.entry[2][2] - 1) / 2;
    const double angle = std::acos(std::clamp(cosine, -1.0, 1.0));
    // These differences give the axis with length 2 sin(angle). That vanishes at no turn and at
    // half a turn, and the test for an angle above 1 tells the two apart.
    DrGeVector3d axis{turn.entry[2][1] - turn.entry[1][2], turn.entry[0][2] - turn.entry[2][0],
                      turn.entry[1][0] - turn.entry[0][1]};
    if (axis.length() < 1e-6 && angle > 1) {
        // At half a turn, the axis is the direction that doesn't change.
        for (int i = 0; i < 3; ++i) {
            // At half a turn, the matrix plus the identity has only multiples of the axis as
            // columns, and the longest is the most exact. About z the diagonal is -1, -1, 1, so
            // the sums are zero, zero and (0, 0, 2).
            auto sum = turn.column(i);
            (i == 0 ? sum.x : i == 1 ? sum.y : sum.z) += 1;
            if (sum.length() > axis.length())
                axis = sum;
        }
    }
    const auto now = DrGeMatrix3d::rotation(angle * part, axis) * start;

    CameraParameters result = to;
    result.target = from.target + (to.target - from.target) * part;
    const double distance = grow(from.position.distanceTo(from.target), to.position.distanceTo(to.target));
    // Column 2 of the frame points from the target back to the eye.
    result.position = result.target + now.column(2) * distance;
    result.up = now.column(1);
    // Extents mean different things in different projections, so they are blended only within one.
    // Otherwise those of `to` apply from the start.
    if (from.projection == to.projection) {
        result.extentsWidth = grow(from.extentsWidth, to.extentsWidth);
        result.extentsHeight = grow(from.extentsHeight, to.extentsHeight);
    }
    result.clipNear = mix(from.clipNear, to.clipNear);
    result.clipFar = mix(from.clipFar, to.clipFar);
    return result;
}

int Camera::nextId() {
    // The counter is atomic, so cameras made on different threads get different numbers too. The
    // first is 1.
    static std::atomic<int> last{0};
    return ++last;
}

StrongRef<Camera> Camera::make() {
    auto camera = makeRef<Camera>();
    // The eye starts at distance 1 from the target, where this extent shows the same size in
    // either projection.
    camera->now_.extentsWidth = camera->now_.extentsHeight = defaultExtentsWidthAtUnitDistance();
    return camera;
}

double Camera::extentsWidthAtUnitDistance(double angle) {
    return 2 *
           std::tan(std::clamp(std::isfinite(angle) ? angle : defaultAngle, smallestAngle, widestAngle) / 2);
}

double Camera::defaultExtentsWidthAtUnitDistance() {
    return extentsWidthAtUnitDistance(defaultAngle);
}

void Camera::changed(Change change) {
    // The revision rises before the events, so a listener that compares it already sees the new
    // number.
    ++revision_;
    // The number is passed on as a `CameraEvent::EChange`, so both enumerations must keep the same
    // values.
    CameraEvent event(this, int(change));
    CameraEventSource::get()->fireCameraChanged(event);
    SceneEventSource::get()->fireSceneChanged();
}

void Camera::set(const CameraParameters& next, Change change) {
    const bool sound = next.position.isFinite() && next.target.isFinite() && next.up.isFinite() &&
                       !next.up.isZeroLength() && isExtent(next.extentsWidth) &&
                       isExtent(next.extentsHeight) && std::isfinite(next.clipNear) &&
                       std::isfinite(next.clipFar) && next.position.asVector().length() < largestExtent * 10;
    // One bad value refuses the whole set and `now_` stays as it was. Equal values cause no event,
    // so a listener that sets the same view again starts no endless round.
    if (!sound || next == now_)
        return;
    now_ = next;
    changed(change);
}

template <class Value>
void Camera::set(Value CameraParameters::*parameter, const Value& value, Change change) {
    auto next = now_;
    next.*parameter = value;
    set(next, change);
}

void Camera::parameters(const CameraParameters& parameters) {
    set(parameters, parameters.projection == now_.projection ? Change::attitude : Change::projection);
}

void Camera::position(const DrGePoint3d& value) {
    set(&CameraParameters::position, value, Change::attitude);
}

void Camera::target(const DrGePoint3d& value) {
    set(&CameraParameters::target, value, Change::attitude);
}

void Camera::up(const DrGeVector3d& value) {
    set(&CameraParameters::up, value, Change::attitude);
}

void Camera::clipNear(double value) {
    set(&CameraParameters::clipNear, value, Change::attitude);
}

void Camera::clipFar(double value) {
    set(&CameraParameters::clipFar, value, Change::attitude);
}

void Camera::extentsWidth(double value) {
    set(&CameraParameters::extentsWidth, value, Change::zoom);
}

void Camera::extentsHeight(double value) {
    set(&CameraParameters::extentsHeight, value, Change::zoom);
}

void Camera::projection(EProjection value) {
    // A number cast to the enumeration can lie outside it. The extents are not converted here, as
    // they are in `toggleProjection`.
    if (value < EProjection::orthographic || value > EProjection::screenSpace)
        return;
    set(&CameraParameters::projection, value, Change::projection);
}

double Camera::perspectiveAngle() const {
    // Reverses `extentsWidthAtUnitDistance`: a width of about 0.405 gives the angle 0.4.
    return now_.projection == EProjection::perspective ? 2 * std::atan(now_.extentsWidth / 2) : defaultAngle;
}

void Camera::perspectiveAngle(double angle, bool dollyZoom) {
    if (now_.projection != EProjection::perspective || !std::isfinite(angle))
        return;
    const double width = extentsWidthAtUnitDistance(angle);
    auto next = now_;
    // The size of the target in the picture depends on distance times width. If the width doubles
    // from 0.4 to 0.8, the distance is halved.
    if (dollyZoom)
        next.position = next.target + (next.position - next.target) * (now_.extentsWidth / width);
    next.extentsWidth = next.extentsHeight = width;
    set(next, Change::zoom);
}

void Camera::pivot(const DrGePoint3d& value) {
    if (!value.isFinite())
        return;
    // The pivot is not part of the parameters, so only the revision tells of a new one; no event
    // is fired.
    pivot_ = value;
    ++revision_;
}

void Camera::pivotEnabled(bool value) {
    pivotEnabled_ = value;
    ++revision_;
}

void Camera::focalDistance(float value) {
    if (std::isfinite(value))
        focalDistance_ = value;
}

void Camera::lensRadius(float value) {
    if (std::isfinite(value))
        lensRadius_ = value;
}

void Camera::mirrorX(bool value) {
    if (std::exchange(mirrorX_, value) != value)
        changed(Change::attitude);
}

void Camera::mirrorY(bool value) {
    if (std::exchange(mirrorY_, value) != value)
        changed(Change::attitude);
}

// The inverse turns the camera's placement in the world into the way from world to camera. With
// the eye at (0, 0, 1) looking along -z, the origin becomes (0, 0, -1), so points in front have a
// negative z.
DrGeMatrix3d Camera::getViewMatrix() const {
    return DrGeMatrix3d::coordSystem(now_.position, now_.right(), now_.upright(), -now_.direction())
        .inverse();
}

void Camera::dolly(const DrGeVector3d& by) {
    auto next = now_;
    next.position += by;
    next.target += by;
    set(next, Change::attitude);
}

void Camera::zoom(double factor, double sceneDiameter) {
    if (!std::isfinite(factor) || factor <= 0)
        return;
    factor = std::clamp(factor, 0.01, 100.0);
    const bool perspective = now_.projection == EProjection::perspective;
    const double distance = now_.position.distanceTo(now_.target);
    // The width at the target makes both projections comparable with the diameter.
    const double width = perspective ? now_.extentsWidth * distance : now_.extentsWidth;
    // Zooming ends when the view is a million times narrower than the design, or ten thousand times wider.
    const double wanted = width * factor;
    // Only the limit in the direction of the zoom counts, so a view already beyond one can still
    // return. For a diameter of 100, the limits are 0.0001 and 1000000.
    if (sceneDiameter > 0 && (factor < 1 ? wanted < sceneDiameter * 1e-6 : wanted > sceneDiameter * 1e4))
        return;
    auto next = now_;
    if (perspective) {
        next.position = now_.target + (now_.position - now_.target) * factor;
        // An eye on the target would leave no view direction to zoom back along.
        if (next.position.distanceTo(next.target) < smallestExtent)
            return;
    } else {
        next.extentsWidth *= factor;
        next.extentsHeight *= factor;
    }
    set(next, Change::zoom);
}

void Camera::fit(const BBox& box, double aspect) {
    if (box.isEmpty())
        return;
    std::vector<DrGePoint3d> corners;
    // Each bit of `i` picks the low or the high side of one axis: 5 is binary 101 and gives high
    // x, low y, high z.
    for (int i = 0; i < 8; ++i)
        corners.push_back({(i & 1 ? box.maxPt() : box.minPt()).x, (i & 2 ? box.maxPt() : box.minPt()).y,
                           (i & 4 ? box.maxPt() : box.minPt()).z});
    fit(corners, aspect, 1.06);
}

void Camera::fit(const std::vector<DrGePoint3d>& points, double aspect, double margin) {
    if (points.empty())
        return;
    // Written as a negation so that an aspect that is not a number also becomes 1.
    if (!(aspect > 1e-3 && aspect < 1e3))
        aspect = 1;
    const auto right = now_.right(), up = now_.upright(), back = -now_.direction();
    double low[3], high[3];
    std::fill_n(low, 3, std::numeric_limits<double>::infinity());
    std::fill_n(high, 3, -std::numeric_limits<double>::infinity());
    for (const auto& point : points) {
        const auto v = point.asVector();
        const double along[3] = {v.dotProduct(right), v.dotProduct(up), v.dotProduct(back)};
        for (int i = 0; i < 3; ++i) {
            low[i] = std::min(low[i], along[i]);
            high[i] = std::max(high[i], along[i]);
        }
    }
    // The middle is taken along the camera's own axes, which centres the points in the picture.
    // The sum below turns it back into a point in the world.
    const double middle[3] = {(low[0] + high[0]) / 2, (low[1] + high[1]) / 2, (low[2] + high[2]) / 2};
    auto next = now_;
    next.target = DrGePoint3d::kOrigin + right * middle[0] + up * middle[1] + back * middle[2];

    // The extents apply to the viewport's shorter side; along the longer side more is visible.
    const double wide = std::max(1.0, aspect), high_ = std::max(1.0, 1 / aspect);
    const double distance = now_.position.distanceTo(now_.target);
    if (now_.projection == EProjection::perspective) {
        double needed = 0;
        for (const auto& point : points) {
            const auto v = point - next.target;
            // With aspect 2, `wide` is 2 and `high_` is 1, so a point 2 to the side needs as much
            // room as one 1 above.
            const double half =
                std::max(std::abs(v.dotProduct(right)) / wide, std::abs(v.dotProduct(up)) / high_);
            // A point nearer to the eye needs more distance. With 1 towards the eye, half a size
            // of 0.2, margin 1 and width 0.4, the eye must be 1 + 0.4 / 0.4 = 2 from the target.
            // The largest need wins.
            needed = std::max(needed, v.dotProduct(back) + 2 * half * margin / now_.extentsWidth);
        }
        // A single point needs no distance at all, so the present one is kept.
        next.position = next.target + back * (needed > smallestExtent * 10 ? needed : distance);
    } else {
        const double needed = std::max((high[0] - low[0]) / wide, (high[1] - low[1]) / high_) * margin;
        if (needed > smallestExtent)
            next.extentsWidth = next.extentsHeight = needed;
        // Distance doesn't change the size in this projection, but the eye must stay in front of
        // the nearest point.
        next.position = next.target + back * std::max({distance, high[2] - low[2], smallestExtent * 10});
    }
    set(next, Change::attitude);
}

// The centre of the turn is part of the matrix. If it isn't the target, the target moves as well.
void Camera::turn(const DrGeMatrix3d& rotation) {
    auto next = now_;
    next.position = rotation * now_.position;
    next.target = rotation * now_.target;
    next.up = rotation * now_.up;
    set(next, Change::attitude);
}

void Camera::roll(double angle) {
    roll(angle, now_.target);
}

void Camera::roll(double angle, const DrGePoint3d& about) {
    turn(DrGeMatrix3d::rotation(angle, now_.direction(), about));
}

void Camera::orbit(double dx, double dy) {
    orbit(dx, dy, now_.target);
}

void Camera::orbitAroundPivot(double dx, double dy) {
    orbit(dx, dy, pivot_);
}

void Camera::orbit(double dx, double dy, const DrGePoint3d& centre) {
    // The axis lies in the plane of the screen, at a right angle to the movement.
    const auto axis = now_.right() * dy - now_.upright() * dx;
    // A movement of 220 pixels to the right makes a quarter turn about the downward axis. The eye
    // goes left, so the model seems to follow the pointer.
    turn(DrGeMatrix3d::rotation(std::hypot(dx, dy) * radiansPerPixel, axis, centre));
}

void Camera::constrainedOrbit(double pixels, bool vertical, const DrGeVector3d& up,
                              const DrGePoint3d& centre) {
    if (!std::isfinite(pixels) || up.isZeroLength() || !up.isFinite())
        return;
    const auto axis = up.normal();
    double angle = pixels * radiansPerPixel;
    if (!vertical) {
        turn(DrGeMatrix3d::rotation(angle, axis, centre));
        return;
    }
    // First makes the camera level, whether it stands upright or upside down. Looking straight along the
    // axis, it is always level.
    const double sign = now_.upright().dotProduct(axis) < -1e-9 ? -1 : 1;
    const auto back = -now_.direction();
    const auto level = across(axis * sign, back);
    auto next = now_;
    if (level.length() > 1e-6)
        next.up = level.normal();
    // The angle between the backward direction and the pole must stay between 0 and pi, or the
    // camera would tip over. At 30 degrees from the pole, a tilt of -50 degrees is cut to -30.
    const double fromPole = back.angleTo(axis * sign);
    angle = std::clamp(angle, -fromPole, std::numbers::pi - fromPole);
    const auto turn = DrGeMatrix3d::rotation(angle, next.right(), centre);
    // `up` must be turned first, because `upright` is computed from position and target, which the
    // next lines move.
    next.up = turn * next.upright();
    next.position = turn * next.position;
    next.target = turn * next.target;
    set(next, Change::attitude);
}

CameraParameters CameraParameters::in(EProjection wanted) const {
    auto next = *this;
    // There is no conversion to or from screen space; the parameters come back with their old
    // projection.
    if (wanted == projection || wanted == EProjection::screenSpace || projection == EProjection::screenSpace)
        return next;
    next.projection = wanted;
    const double unit = Camera::defaultExtentsWidthAtUnitDistance();
    if (wanted == EProjection::perspective) {
        // The eye moves to where the perspective width at the target equals the old extent: a
        // width of 4.05 at about 0.405 for each unit of distance gives 10.
        next.position = target - direction() * (extentsWidth / unit);
        next.extentsWidth = next.extentsHeight = unit;
    } else {
        // The width at the target becomes the extent and the eye stays. The lower bound keeps the
        // extent large enough for `set` to accept.
        next.extentsWidth = next.extentsHeight =
            std::max(smallestExtent, extentsWidth * position.distanceTo(target));
    }
    return next;
}

void Camera::toggleProjection(EProjection projection) {
    set(now_.in(projection), Change::projection);
}

void Camera::show(const std::optional<CameraParameters>& parameters) {
    if (shown_ == parameters)
        return;
    // `now_` stays untouched and no camera event is fired; the scene event alone asks for a new
    // picture.
    shown_ = parameters;
    ++revision_;
    SceneEventSource::get()->fireSceneChanged();
}

CameraEventSource* CameraEventSource::get() {
    // The instance is never deleted, so it can still be used while static objects are destroyed at
    // exit.
    static auto* instance = new CameraEventSource;
    return instance;
}

}  // namespace Ks::Scene
