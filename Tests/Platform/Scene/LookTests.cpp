/*
 * Draws small scenes of boxes and other solids and judges the pictures by their pixels, so the
 * places read depend on the camera and the sizes chosen in each test. The fixture keeps one
 * `Renderer` for several pictures, which lets the tests see what it carries over from one to the
 * next. `draw` gives the first picture and `refine` improves it step by step until it returns
 * false. Where nothing may be carried over, a new `Renderer` or the static `picture` is used.
 */
#include "Platform/Data/Documents/Shapes.h"
#include "Platform/Scene/Picking.h"
#include "Platform/Scene/Renderer.h"
#include "Tests/Support/TestSupport.h"

using namespace Ks;
using namespace Ks::Scene;

namespace {

constexpr QSize size(200, 200);

struct Look : testing::Test {
    // The grid is turned off because its lines would disturb the comparison of pixels. The test of
    // the grid turns it on again.
    Look() {
        fragment->scene(root.get());
        view->addFragment(fragment.get());
        fragment->renderParams()->layoutGrid(false);
    }
    // The scene's root keeps the node, so the returned pointer is valid as long as the node stays
    // in it.
    MeshNode* add(const std::shared_ptr<const Mesh>& mesh, Color color = {0.7f, 0.7f, 0.7f}) {
        const auto node = makeRef<MeshNode>(mesh, color);
        root->addChild(node.get());
        return node.get();
    }
    /// 200 pixels are 20 centimetres.
    void lookFrom(const DrGePoint3d& position, const DrGeVector3d& up = DrGeVector3d::kYAxis) {
        // The extents of 20 give 10 pixels per unit, with the origin in the middle at (100, 100).
        CameraParameters camera;
        camera.position = position;
        camera.up = up;
        camera.extentsWidth = camera.extentsHeight = 20;
        fragment->camera()->parameters(camera);
    }

    StrongRef<GroupNode> root = makeRef<GroupNode>();
    StrongRef<ViewFragment> fragment = ViewFragment::make();
    StrongRef<ViewNode> view = makeViewNode();
    Renderer renderer;
};

/// The largest difference between a pixel and the mean of the two beside it.
int grainOf(const QImage& picture, const QRect& area) {
    // Even shading gives 0, however steep: grays of 100, 110, 120 differ by |220 - 220| / 2. A
    // speck stands out: 100, 140, 100 gives |280 - 200| / 2 = 40. The pixels to the left and right
    // of the area are read too, so it must not touch the border of the picture.
    int grain = 0;
    for (int y = area.top(); y <= area.bottom(); ++y)
        for (int x = area.left(); x <= area.right(); ++x)
            grain = std::max(grain, std::abs(2 * qGray(picture.pixel(x, y)) - qGray(picture.pixel(x - 1, y)) -
                                             qGray(picture.pixel(x + 1, y))) /
                                        2);
    return grain;
}

}  // namespace

TEST_F(Look, EveryPictureIsCalmAndHasItsShadows) {
    // A wall on a plate, seen from above.
    add(Shapes::box({-8, 0, 0}, {8, 0.5, 9}));
    MeshNode* const wall = add(Shapes::box({-1, 0, -9}, {0, 8, 9}));
    lookFrom({0, 50, 0}, -DrGeVector3d::kZAxis);
    // Both areas begin just to the right of the wall, which covers the columns 90 to 100. The
    // plate starts at row 100, so the upper area shows bare ground and the lower one the plate.
    const QRect ground(104, 30, 70, 50), plate(104, 120, 70, 50);
    QImage picture = renderer.draw(*view, size);
    // Positive if it gets brighter away from the wall, as it must where the wall casts a shadow.
    const auto contrastIn = [&](const QRect& area) {
        return qGray(picture.pixel(area.topRight())) - qGray(picture.pixel(area.topLeft()));
    };
    EXPECT_GT(contrastIn(ground), 15) << "the shadow must also be visible while the view moves";
    // Checks the first picture and those between the steps, since the user sees them all and not
    // just the finished one.
    for (bool more = true; more; more = renderer.refine(picture)) {
        ASSERT_LE(grainOf(picture, ground), 1);
        ASSERT_LE(grainOf(picture, plate), 2);
    }
    // Asked only after refining, whereas the shadow on the ground had to be there from the start.
    EXPECT_GT(contrastIn(plate), 15);

    const QImage finished = picture.copy(plate);
    // A highlight changes neither shapes nor places, so this first picture must already have the
    // finished shadows and not start again with coarse ones.
    wall->emphasize(Emphasis::highlighted);
    EXPECT_EQ(renderer.draw(*view, size).copy(plate), finished)
        << "the shadows must not change when an object is highlighted";
}

TEST_F(Look, DeletingAPartLeavesTheShadowsOfTheOthers) {
    MeshNode* const plate = add(Shapes::box({-8, 0, -9}, {8, 0.5, 9}));
    add(Shapes::box({-1, 0, -9}, {0, 8, 9}));
    MeshNode* const knob = add(Shapes::box({-6, 0, 0}, {-4, 3, 2}));
    lookFrom({0, 50, 0}, -DrGeVector3d::kZAxis);
    // To the right of the wall, while the knob stands to the left of it. Removing the knob has no
    // effect on the shadows here.
    const QRect besideWall(104, 30, 70, 50);
    QImage before = renderer.draw(*view, size);
    while (renderer.refine(before)) {
    }
    root->removeChild(knob);
    QImage picture = renderer.draw(*view, size);
    // Compares a first picture with a finished one, so the refined shadows must have been kept.
    EXPECT_EQ(picture.copy(besideWall), before.copy(besideWall));

    while (renderer.refine(picture)) {
    }
    root->removeChild(plate);
    // The new renderer has never seen the plate. An equal picture shows that the old one has
    // nothing left of it.
    EXPECT_EQ(renderer.draw(*view, size).copy(besideWall), Renderer().draw(*view, size).copy(besideWall))
        << "the shadows on a deleted part must disappear with it";
}

TEST_F(Look, TheSelectionIsTheSameOnEveryColourAndHasAnOutline) {
    MeshNode* const red = add(Shapes::box({-8, -3, 0}, {-2, 3, 1}), {0.76f, 0.24f, 0.2f});
    MeshNode* const brass = add(Shapes::box({2, -3, 0}, {8, 3, 1}), {0.8f, 0.62f, 0.3f});
    lookFrom({0, 0, 50});
    red->emphasize(Emphasis::selected);
    brass->emphasize(Emphasis::selected);
    const Color mark = view->colors().selection;
    for (const int style : {Lumo::Scene::shaded, Lumo::Scene::wireframeWithVisibleEdges}) {
        // The same must hold for a style that fills the surfaces and one that draws lines.
        fragment->renderParams()->visualStyle(style);
        const QImage picture = renderer.draw(*view, size);
        // The middle of each box: red covers the columns 20 to 80 and brass 120 to 180. Column 20,
        // read below, is the border of the red box, where the outline runs.
        EXPECT_EQ(picture.pixel(50, 100), picture.pixel(150, 100));
        EXPECT_NEAR(qBlue(picture.pixel(20, 100)), mark.blue * 255, 1);
        EXPECT_NEAR(qRed(picture.pixel(20, 100)), mark.red * 255, 1);
    }
}

TEST_F(Look, EdgesAndOutlinesAreAsThickOnScreensWithSmallPixels) {
    MeshNode* const box = add(Shapes::box({-5, -5, 0}, {5, 5, 1}));
    lookFrom({0, 0, 50});
    fragment->renderParams()->visualStyle(Lumo::Scene::shadedWithVisibleEdges);
    const auto linePixels = [&](int scale) {
        const QImage picture = renderer.draw(*view, size * scale, scale);
        const int row = picture.height() / 2;
        // The ground and the middle of the box serve as references. A pixel in this row that
        // equals neither belongs to a line at the border of the box.
        const QRgb outside = picture.pixel(0, row), inside = picture.pixel(picture.width() / 2, row);
        int count = 0;
        for (int x = 0; x < picture.width(); ++x)
            count += picture.pixel(x, row) != outside && picture.pixel(x, row) != inside;
        return count;
    };
    for (const Emphasis emphasis : {Emphasis::none, Emphasis::selected}) {
        box->emphasize(emphasis);
        // The row crosses the left and the right border, so there is at least one pixel for each.
        // This also keeps the next check from passing with 0 = 2 * 0.
        EXPECT_GE(linePixels(1), 2);
        EXPECT_EQ(linePixels(2), 2 * linePixels(1));
    }
}

TEST_F(Look, TheGridIsTheSameOnScreensWithSmallPixels) {
    fragment->renderParams()->layoutGrid(true);
    lookFrom({3, 50, 3}, -DrGeVector3d::kZAxis);
    const QImage usual = renderer.draw(*view, size);
    // Drawn with twice the pixels and then reduced to the usual size, so that the two pictures can
    // be compared column by column.
    const QImage fine = renderer.draw(*view, size * 2, 2).scaled(size, {}, Qt::SmoothTransformation);
    const auto row = [](const QImage& picture) {
        std::vector<int> grays;
        for (int x = 0; x < picture.width(); ++x)
            grays.push_back(qGray(picture.pixel(x, 50)));
        return grays;
    };
    // Two pictures without any grid would match as well, so there must first be a visible line in
    // the row.
    const auto [dark, light] = std::ranges::minmax(row(usual));
    EXPECT_GT(light - dark, 3) << "there must be a line";
    // Averaging while reducing may round differently, hence the tolerance of one gray level.
    EXPECT_THAT(row(fine), testing::Pointwise(testing::Truly([](const auto& pair) {
                                                  return std::abs(std::get<0>(pair) - std::get<1>(pair)) <= 1;
                                              }),
                                              row(usual)));
}

TEST_F(Look, DrawnByHandSidesDifferAndTheSelectionKeepsItsColour) {
    MeshNode* const cube = add(Shapes::box({-4, -4, -4}, {4, 4, 4}));
    lookFrom({50, 50, 50});
    // The first pixel is on the top of the cube and the second on its right side, which must be
    // clearly darker in both effects.
    for (const int effect : {1, 3}) {
        fragment->renderParams()->nprEffect(effect);
        cube->emphasize(Emphasis::none);
        const QImage picture = renderer.draw(*view, size);
        EXPECT_GT(qGray(picture.pixel(100, 70)) - qGray(picture.pixel(130, 115)), 30) << effect;
        cube->emphasize(Emphasis::selected);
        const QRgb selected = renderer.draw(*view, size).pixel(100, 70);
        // The cube itself is gray, with equal red and blue. Only the colour of the selection can
        // make blue stand out this far.
        EXPECT_GT(qBlue(selected) - qRed(selected), 100) << effect;
    }
}

TEST_F(Look, WireframesShowAHiddenBall) {
    std::vector<std::array<double, 2>> half;
    // Half a circle of radius 4 in 12 steps of about 15 degrees, from pole to pole. The radius is
    // set to exactly 0 at both ends, because 12 * 0.2618 is slightly more than pi and the sine
    // would make it a little negative.
    for (int i = 0; i <= 12; ++i)
        half.push_back({i % 12 ? 4 * std::sin(i * 0.2618) : 0, -4 * std::cos(i * 0.2618)});
    add(Shapes::revolved(half));
    add(Shapes::box({-8, -8, -8}, {8, 8, 8}));
    lookFrom({50, 0, 0});
    fragment->renderParams()->visualStyle(Lumo::Scene::wireframe);
    const QImage picture = renderer.draw(*view, size);
    // The ball's outline is 4 units from the middle, at column 140, and must be seen through the
    // box around it. The second area is inside the outline and must be empty, so the edges of the
    // ball's triangles aren't drawn.
    EXPECT_GT(grainOf(picture, {137, 100, 6, 1}), 30);
    EXPECT_EQ(grainOf(picture, {70, 100, 60, 1}), 0);
}

TEST_F(Look, AbsurdSolidsAreLeftOutAndTheRestIsShown) {
    fragment->renderParams()->groundReflectionEnabled(true);
    add(Shapes::box({0, 0, 0}, {1, 1, 1}));
    add(Shapes::box({0, 0, 0}, {1e25, 1, 1}));
    // A scale of 0 gives a matrix without an inverse, and the other two leave the range of float
    // once they are multiplied a few times.
    for (const double scale : {0.0, 1e-30, 1e30}) {
        const auto group = makeRef<GroupNode>();
        group->transform(DrGeMatrix3d::scaling(scale));
        group->addChild(makeRef<MeshNode>(Shapes::box({0, 0, 0}, {1, 1, 1})).get());
        root->addChild(group.get());
    }
    lookFrom({50, 50, 50});
    EXPECT_FALSE(Renderer::picture(*view, {40, 40}).isNull());
    // The ordinary box must still be found in the middle, so one absurd neighbour doesn't spoil
    // the picking of the rest.
    EXPECT_FALSE(pick(*view, {200, 200}, {100, 100})->isBackground());
}

TEST_F(Look, ACopyInTheSamePlaceChangesNothingUntilItIsSelected) {
    const auto box = Shapes::box({-5, -5, -5}, {5, 5, 5});
    add(box);
    lookFrom({50, 40, 30});
    const QImage alone = Renderer::picture(*view, size);
    MeshNode* const copy = add(box);
    // Both boxes have exactly the same depth everywhere. Drawing the second over the first must
    // not alter a single pixel, such as by darkening smoothed edges twice.
    EXPECT_EQ(Renderer::picture(*view, size), alone);
    copy->emphasize(Emphasis::selected);
    EXPECT_NE(Renderer::picture(*view, size), alone);
    // At equal depth the selected one is hit, in keeping with what the picture shows.
    EXPECT_EQ(pick(*view, {size.width(), size.height()}, {100, 100})->scenePath.leaf(), copy);
}

TEST_F(Look, OverlappingPartsShareTheirCommonFaceWithoutSpecks) {
    // Both tops are at z = 2 and overlap from -5 to 4 in x and y. The area checked lies within
    // that overlap, where rounding could let the two faces alternate from pixel to pixel.
    add(Shapes::box({-8, -8, -3}, {4, 4, 2}));
    MeshNode* const other = add(Shapes::box({-5, -5, -1}, {8, 8, 2}));
    for (const auto& eye : {DrGePoint3d(30, 20, 50), DrGePoint3d(-7, 13, 40), DrGePoint3d(0, 0, 50)}) {
        lookFrom(eye);
        EXPECT_LE(grainOf(renderer.draw(*view, size), {85, 85, 30, 30}), 2);
    }
    // If the parts only touch, the line between them is still drawn.
    root->removeChild(other);
    // Touches the first box at x = 4, which is column 140. The camera is still the last one of the
    // loop, straight above.
    add(Shapes::box({4, -8, -3}, {8, 4, 2}));
    EXPECT_GT(grainOf(renderer.draw(*view, size), {130, 100, 20, 1}), 30);
}

TEST_F(Look, FineMeshesShowNoSpecksBetweenTheirTriangles) {
    // The points are 0.1 apart, so a square of the mesh is about one pixel wide. Gaps between
    // triangles would show up as single pixels.
    constexpr std::uint32_t side = 300;
    auto mesh = std::make_shared<Mesh>();
    for (std::uint32_t at = 0; at < side * side; ++at) {
        const std::uint32_t column = at % side, row = at / side;
        const auto x = float(column), y = float(row);
        // Reaches about 15 to each side while the view shows 10, so the border of the sheet stays
        // out of the picture. The waves are shallow, so that shading alone makes no sharp steps.
        mesh->points.push_back({x / 10 - 15, y / 10 - 15, std::sin(x / 40) * std::cos(y / 50)});
        // The first row and column have no neighbour before them, and the unsigned indices would
        // wrap around. Point 301, in row 1 and column 1, gives the triangles (301, 300, 0) and
        // (301, 0, 1).
        if (x > 0 && y > 0)
            mesh->triangles.insert(mesh->triangles.end(),
                                   {{at, at - 1, at - side - 1}, {at, at - side - 1, at - side}});
    }
    // One face spans all the triangles, so no edges are to be expected inside the sheet.
    mesh->faces.push_back({L"Sheet", 0, std::uint32_t(mesh->triangles.size())});
    add(mesh);
    int specks = 0;
    for (const double aside : {70, 130, 190}) {
        lookFrom({aside, 110, 1000});
        // A new renderer and no refining give the picture seen while the view moves, in which
        // specks haven't been smoothed away.
        const QImage moving = Renderer().draw(*view, size);
        // Each pixel is compared with the one to its left, which is why x starts at 1. On this
        // sheet, a step of more than 30 gray levels can only be a speck.
        for (int y = 0; y < size.height(); ++y)
            for (int x = 1; x < size.width(); ++x)
                specks += std::abs(qGray(moving.pixel(x, y)) - qGray(moving.pixel(x - 1, y))) > 30;
    }
    EXPECT_EQ(specks, 0);
}
