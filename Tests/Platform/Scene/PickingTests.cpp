/*
 * Picks at chosen pixels of a small scene and checks which node is found, where it is hit, and
 * what is passed over. The fixture builds the scene anew for each test: a block inside a moved
 * group, shown by one fragment of a view. Each test runs with both projections, so the expected
 * pixels must hold for a parallel view and for one with perspective.
 */
#include "Platform/Scene/Picking.h"
#include "Tests/Support/Solids.h"
#include "Tests/Support/TestSupport.h"

using namespace Ks;
using namespace Ks::Scene;

namespace {

/// A block with sides of 20 and its centre at (5, 0, 0), seen from the front. 100 pixels are 40 units.
struct Picking : testing::TestWithParam<EProjection> {
    // The origin is at the middle of the picture, at (100, 50), and a unit is 2.5 pixels. The
    // block's x from -5 to 15 therefore covers about columns 87 to 137, and its y from -10 to 10
    // about rows 25 to 75. With perspective, the front face appears slightly larger.
    Picking() {
        block = makeRef<MeshNode>(Tests::SolidMaker().box({-10, -10, -10}, {10, 10, 10}).mesh());
        moved->transform(DrGeMatrix3d::translation({5, 0, 0}));
        moved->addChild(block.get());
        root->addChild(moved.get());
        fragment->scene(root.get());
        view->addFragment(fragment.get());
        CameraParameters front;
        front.position = {0, 0, 200};
        front.extentsWidth = front.extentsHeight = 40;
        fragment->camera()->parameters(front);
        fragment->camera()->toggleProjection(GetParam());
    }
    // Turns a pick without a result into an empty selection. A test that must tell the two apart
    // calls pick itself.
    SceneSelection at(int x, int y) { return pick(*view, size, {x, y}).value_or(SceneSelection()); }

    const Size2 size{200, 100};
    StrongRef<GroupNode> root = makeRef<GroupNode>(), moved = makeRef<GroupNode>();
    StrongRef<MeshNode> block;
    StrongRef<ViewFragment> fragment = ViewFragment::make();
    StrongRef<ViewNode> view = makeViewNode();
};

}  // namespace

TEST_P(Picking, FindsSolidsWithTheirFaceAndPlace) {
    const auto hit = at(112, 50);
    ASSERT_EQ(hit.scenePath.size(), 3u);
    EXPECT_EQ(hit.scenePath[0], root.get());
    EXPECT_EQ(hit.scenePath.leaf(), block.get());
    EXPECT_NEAR(hit.hitInfo.localHitPoint.z, 10, 1e-3);
    EXPECT_NEAR(hit.hitInfo.worldPoint().x, hit.hitInfo.localHitPoint.x + 5, 1e-9);
    EXPECT_NEAR(std::abs(hit.hitInfo.localNormal.z), 1, 1e-6);
    EXPECT_EQ(at(115, 60).face, hit.face);
    // The hit point is drawn at the pixel that was picked.
    const auto screen = hit.hitInfo.viewFragmentTransformer.modelToScreen(hit.hitInfo.localRayPoint);
    // The middle of pixel (112, 50) is (112.5, 50.5). Screen coordinates count y from the bottom,
    // so it becomes 100 - 50.5 = 49.5.
    EXPECT_NEAR(screen.x, 112.5, 1e-3);
    EXPECT_NEAR(screen.y, 49.5, 1e-3);

    block->selectable(false);
    EXPECT_TRUE(at(112, 50).isBackground());
    block->selectable(true);
    moved->selectable(false);
    EXPECT_TRUE(at(112, 50).isBackground()) << "nothing in an unselectable group must be found";
}

TEST_P(Picking, BesideEverythingThereIsStillAPlace) {
    const auto hit = pick(*view, size, {10, 10});
    ASSERT_TRUE(hit);
    EXPECT_TRUE(hit->isBackground());
    EXPECT_EQ(hit->hitInfo.viewFragmentNode, fragment->viewFragmentNode());
    EXPECT_NEAR(hit->hitInfo.worldPoint().z, 0, 1e-6)
        << "a hit on the background must have the depth of the camera's target";
    // Columns go from 0 to 199, so 200 is just outside the view and gives no result, not even the
    // background.
    EXPECT_FALSE(pick(*view, size, {200, 10}));

    const auto reticle = ViewFragment::make("OrbitReticle");
    reticle->viewFragmentNode()->supportSelectBackground = false;
    view->addFragment(reticle.get());
    EXPECT_EQ(at(112, 50).scenePath.leaf(), block.get())
        << "a layer on top that takes no clicks must be ignored";
}

TEST_P(Picking, TheTransformerStaysWhenTheCameraMoves) {
    const auto hit = at(112, 50);
    const auto before = hit.hitInfo.viewFragmentTransformer.screenToWorld({10, 20, 200});
    fragment->camera()->dolly({30, 0, 0});
    // The selection must hold the view as it was when picked, not refer to the live camera, so the
    // values are compared exactly.
    EXPECT_EQ(hit.hitInfo.viewFragmentTransformer.screenToWorld({10, 20, 200}), before);
}

TEST_P(Picking, LinesAreFoundNearbyUnlessASolidHidesThem) {
    const auto before = ShapeNode::polyline({{-10, 0, 12}, {20, 0, 12}});
    const auto behind = ShapeNode::polyline({{-30, 5, -12}, {20, 5, -12}});
    const auto plane = ShapeNode::area({{-35, -15, 0}, {-20, -15, 0}, {-20, 15, 0}, {-35, 15, 0}});
    for (const auto& shape : {before, behind, plane})
        root->addChild(shape.get());
    // The line is at row 50 and the middle of row 47 is 2.5 pixels above it. It still wins over
    // the block, because it is near enough and lies in front.
    EXPECT_EQ(at(112, 47).scenePath.leaf(), before.get());
    EXPECT_NEAR(at(112, 47).hitInfo.localHitPoint.y, 0, 1e-6);
    EXPECT_EQ(at(112, 38).scenePath.leaf(), block.get());
    const auto lines = [&](const ARenderNode& node) { return &node != block.get(); };
    EXPECT_EQ(pick(*view, size, {112, 38}, 5, lines)->scenePath.leaf(), behind.get())
        << "the filter excludes the block, so the line behind it must be hit";
    // Column 70 is at x = -11.8, left of the block, so nothing hides the line here.
    EXPECT_EQ(at(70, 38).scenePath.leaf(), behind.get());
    EXPECT_EQ(at(30, 60).scenePath.leaf(), plane.get()) << "a filled area must be hit inside its outline";
}

TEST_P(Picking, APlaneBehindTheEyeIsFoundOnlyWhereTheViewShowsIt) {
    const auto plane =
        ShapeNode::area({{-900, -900, 300}, {900, -900, 300}, {900, 900, 300}, {-900, 900, 300}});
    root->addChild(plane.get());
    // The plane is at z = 300 and the eye at 200. A parallel view still shows what is behind the
    // eye, but perspective doesn't, so only there the pick finds the background.
    EXPECT_EQ(at(10, 50).isBackground(), GetParam() == EProjection::perspective);
}

TEST_P(Picking, AShapeOfFixedSizeIsFoundWhereItIsDrawn) {
    const auto mark = ShapeNode::polyline({{-10, 0, 12}, {0, 0, 12}});
    mark->pixelScale(1);
    root->addChild(mark.get());
    // The mark's first point is at pixel 75. From there the mark is drawn ten pixels to the right.
    EXPECT_EQ(at(82, 50).scenePath.leaf(), mark.get());
    // The mark ends at pixel 85. If it were ten units long, it would reach pixel 100 and be hit
    // here instead of the block.
    EXPECT_EQ(at(95, 50).scenePath.leaf(), block.get()) << "the mark is ten pixels long, not ten units";
}

INSTANTIATE_TEST_SUITE_P(Projections, Picking,
                         testing::Values(EProjection::orthographic, EProjection::perspective));
