/*
 * Drives cameras through their moves and checks what comes out, mostly by sending known world
 * points through a `Projection` and comparing pixels. A `Projection` is made from the parameters
 * at one moment, so the tests build a new one after a move instead of keeping the old one. The
 * first test feeds extreme numbers and asks only for a usable camera. The others set up a known
 * view and expect a certain direction, distance or size.
 */
#include "Platform/Scene/Picking.h"
#include "Tests/Support/TestSupport.h"

#include <numbers>
#include <random>

using namespace Ks;
using namespace Ks::Scene;

namespace {

const BBox cube({-10, -10, -10}, {10, 10, 10});
// A quarter turn in radians, which is the angle between the `front` and `above` cameras further
// down.
constexpr double quarter = std::numbers::pi / 2;

void expectNear(const DrGePoint3d& a, const DrGePoint3d& b, double tolerance = 1e-6) {
    EXPECT_LT(a.distanceTo(b), tolerance)
        << a.x << ' ' << a.y << ' ' << a.z << " / " << b.x << ' ' << b.y << ' ' << b.z;
}

// With the default target, the camera looks down the z axis from a distance of 100. The extents of
// 40 give 10 pixels per unit in a view of 400 pixels.
CameraParameters fromFront(const DrGePoint3d& target = {}) {
    CameraParameters camera;
    camera.position = {0, 0, 100};
    camera.target = target;
    camera.extentsWidth = camera.extentsHeight = 40;
    return camera;
}

// NaN needs no test of its own: a comparison with NaN is false, so an axis or extent that became
// NaN fails here.
bool isSound(const Camera& camera) {
    const auto x = camera.right(), y = camera.parameters().upright(), z = camera.direction();
    const auto unit = [](const DrGeVector3d& v) { return std::abs(v.length() - 1) < 1e-6; };
    // A corner at depth 1 passes through the whole inverse projection. It shows an overflow or a
    // matrix without an inverse even if the three axes still look right.
    const auto corner = Projection(camera.parameters(), {640, 480}).screenToWorld({640, 480, 1});
    return unit(x) && unit(y) && unit(z) && std::abs(x.dotProduct(y)) < 1e-6 && corner.isFinite() &&
           camera.extentsWidth() > 0 && camera.extentsHeight() > 0;
}

}  // namespace

// Random changes of a camera never make it invalid.
TEST(Camera, NeverBreaks) {
    // The fixed seed makes the same build repeat the same moves, so the run and step in a failure
    // message can be reached again.
    std::mt19937 random(7);
    // The squares of 1e300 and 1e-300 overflow to infinity and underflow to zero, so computing a
    // length from them fails although the numbers themselves are finite.
    const double odd[] = {0, -0.0, 1,    -1,   1e-300, 1e300,    1e-9,      -1e9, 0.5,
                          3, -120, 4000, 1e20, 1e-20,  INFINITY, -INFINITY, NAN};
    const auto number = [&] { return odd[random() % std::size(odd)]; };
    const auto vector = [&] { return DrGeVector3d{number(), number(), number()}; };
    const auto point = [&] { return DrGePoint3d{number(), number(), number()}; };
    const std::function<void(Camera&)> moves[] = {
        [&](Camera& c) { c.zoom(number(), number()); },
        [&](Camera& c) { c.orbit(number(), number()); },
        [&](Camera& c) { c.orbitAroundPivot(number(), number()); },
        [&](Camera& c) { c.constrainedOrbit(number(), random() % 2, vector(), point()); },
        [&](Camera& c) { c.roll(number(), point()); },
        [&](Camera& c) { c.dolly(vector()); },
        [&](Camera& c) { c.fit(BBox(point(), point()), number()); },
        [&](Camera& c) { c.fit(BBox(), number()); },
        [&](Camera& c) { c.toggleProjection(EProjection(random() % 4)); },
        [&](Camera& c) { c.perspectiveAngle(number(), random() % 2); },
        [&](Camera& c) { c.position(point()); },
        [&](Camera& c) { c.target(c.position()); },
        [&](Camera& c) { c.up(vector()); },
        [&](Camera& c) { c.up(c.direction()); },
        [&](Camera& c) { c.extentsWidth(number()); },
        [&](Camera& c) { c.pivot(point()); },
    };
    // A run keeps its camera for 60 moves, so that small errors can add up and one odd state can
    // meet the next odd move.
    for (int run = 0; run < 400; ++run) {
        const auto camera = Camera::make();
        for (int step = 0; step < 60; ++step) {
            const auto which = random() % std::size(moves);
            moves[which](*camera);
            // Checking after each move, and stopping at the first failure, names the move that did
            // the harm and not a later one that suffered from it.
            ASSERT_TRUE(isSound(*camera)) << "run " << run << ", step " << step << ", move " << which;
        }
        // The reset makes the expected width independent of the random moves before it: 20 for the
        // cube and 6 percent of margin, thus 21.2.
        camera->parameters(CameraParameters());
        camera->fit(cube);
        EXPECT_NEAR(camera->extentsWidth(), 20 * 1.06, 1e-6);
    }
}

TEST(Camera, FitShowsTheWholeBoxAndFillsTheView) {
    for (const auto projection : {EProjection::orthographic, EProjection::perspective})
        for (const Size2 size : {Size2{800, 600}, Size2{300, 900}, Size2{500, 500}}) {
            const auto camera = Camera::make();
            camera->position({3, 4, 5});
            camera->toggleProjection(projection);
            // Without the conversion to double, 300 / 900 would be an integer division and give an
            // aspect ratio of 0.
            camera->fit(cube, double(size.width) / size.height);
            const Projection view(camera->parameters(), size);
            // The distance of the outermost corner from the middle of the view, where 0 is the
            // middle and 1 the border. In a view 800 wide, x = 400 gives 0 and x = 800 gives 1.
            double reach = 0;
            // The three lowest bits of `i` choose the signs, so the loop visits the eight corners:
            // 5 is binary 101 and gives (10, -10, 10).
            for (int i = 0; i < 8; ++i) {
                const auto p =
                    view.worldToScreen({i & 1 ? 10.0 : -10, i & 2 ? 10.0 : -10, i & 4 ? 10.0 : -10});
                reach = std::max(
                    {reach, std::abs(p.x / size.width * 2 - 1), std::abs(p.y / size.height * 2 - 1)});
            }
            EXPECT_GT(reach, 0.85);
            EXPECT_LE(reach, 1.0);
        }
}

TEST(Camera, MovesTheWayTheHandGoes) {
    const auto camera = Camera::make();
    camera->parameters(fromFront());
    const Size2 size{400, 400};
    // Lies between the camera and the target and thus starts in the middle, at pixel (200, 200).
    // Points behind the target would move the opposite way.
    const DrGePoint3d front{0, 0, 10};
    const auto onScreen = [&](const DrGePoint3d& p) {
        return Projection(camera->parameters(), size).worldToScreen(p);
    };

    camera->orbit(30, 0);
    EXPECT_GT(onScreen(front).x, 201) << "the front of the design must follow the mouse to the right";
    // The -30 first takes back the sideways turn, so that the upward one starts from the front
    // again. Here y grows upwards on the screen, hence the greater-than.
    camera->orbit(-30, 30);
    EXPECT_GT(onScreen(front).y, 201) << "the front of the design must follow the mouse upwards";

    camera->parameters(fromFront());
    // The sign is opposite to that of `orbit`: here -30 takes the front to the right. The flag
    // chooses between turning sideways (false) and tilting (true).
    camera->constrainedOrbit(-30, false, DrGeVector3d::kYAxis, camera->target());
    EXPECT_GT(onScreen(front).x, 201);
    camera->constrainedOrbit(30, true, DrGeVector3d::kYAxis, camera->target());
    EXPECT_GT(onScreen(front).y, 201);
    // Far more than a full tilt. The camera must stop at the pole, still 100 from the target,
    // instead of going over it and turning upside down.
    camera->constrainedOrbit(1e5, true, DrGeVector3d::kYAxis, camera->target());
    expectNear(camera->position(), {0, -100, 0}, 1e-3);
    camera->constrainedOrbit(-1e5, true, DrGeVector3d::kYAxis, camera->target());
    expectNear(camera->position(), {0, 100, 0}, 1e-3);
}

TEST(Camera, ChangingTheProjectionKeepsTheSizeAtTheTarget) {
    const auto camera = Camera::make();
    camera->parameters(fromFront({1, 2, 3}));
    const Size2 size{900, 300};
    // Lies in the plane through the target that faces the viewer. Only there can both projections
    // agree, since perspective enlarges what is nearer and shrinks what is farther away.
    const DrGePoint3d beside = camera->target() + camera->right() * 7;
    const auto before = Projection(camera->parameters(), size).worldToScreen(beside);
    camera->toggleProjection(EProjection::perspective);
    const auto between = Projection(camera->parameters(), size).worldToScreen(beside);
    EXPECT_NEAR(between.x, before.x, 1e-6);
    camera->perspectiveAngle(1.0, true);
    EXPECT_NEAR(Projection(camera->parameters(), size).worldToScreen(beside).x, before.x, 1e-6);
    camera->toggleProjection(EProjection::orthographic);
    EXPECT_NEAR(Projection(camera->parameters(), size).worldToScreen(beside).x, before.x, 1e-6);
}

TEST(Camera, TheWayBetweenTwoCamerasKeepsItsDistance) {
    const CameraParameters front = fromFront();
    // The hardest case: a straight line from front to behind leads through the target, where the
    // distance would be 0 and the direction undefined.
    auto behind = front;
    behind.position = {0, 0, -100};
    auto above = front;
    above.position = {0, 100, 0};
    // The default upright direction won't do here, because the camera now looks along the y axis.
    above.up = {0, 0, -1};
    // The last end equals the start, so there is no turn from which an axis could be derived. The
    // step of 0.125 is exact in binary, so `part` does reach 1.
    for (const auto& end : {behind, above, front})
        for (double part = 0; part <= 1; part += 0.125) {
            const auto way = CameraParameters::between(front, end, part);
            EXPECT_NEAR(way.position.distanceTo(way.target), 100, 1e-6);
            EXPECT_NEAR(way.upright().length(), 1, 1e-9);
        }
    // Half of a quarter turn is 45 degrees, so the position is (0, 70.7, 70.7). The middle of a
    // straight line would be (0, 50, 50).
    const auto half = CameraParameters::between(front, above, 0.5);
    expectNear(half.position, {0, 100 * std::sin(quarter / 2), 100 * std::cos(quarter / 2)});
}

TEST(Camera, ScreenAndWorldAreEachOthersInverse) {
    for (const auto projection : {EProjection::orthographic, EProjection::perspective}) {
        const auto camera = Camera::make();
        camera->position({30, 40, 50});
        camera->toggleProjection(projection);
        camera->fit(cube);
        const Projection view(camera->parameters(), {640, 400});
        // Three different coordinates, one of them negative, reveal swapped or mirrored axes.
        const DrGePoint3d world{1.5, -2, 3};
        // The screen point keeps its depth as z; without it, a pixel would stand for a whole line
        // in the world.
        expectNear(view.screenToWorld(view.worldToScreen(world)), world);
    }
}
