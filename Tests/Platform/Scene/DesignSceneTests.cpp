/*
 * Checks that the drawn scene follows its design through edits, undo, visibility, marks, saving
 * and closing. The fixture shows a small sample design in a view from above, and `at` turns a
 * place in the design into the objects picked there. The scene is brought up to date when it is
 * asked for, so several tests compare its revision before and after a change. The last tests cover
 * the thumbnail stored on saving and the requests that change named views.
 */
#include "Platform/Base/Paths.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Documents/DesignFile.h"
#include "Platform/Scene/NamedViews.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "Tests/Support/Designs.h"
#include "Tests/Support/TestSupport.h"

#include <QtCore/QTimer>
#include <QtGui/QImage>

using namespace Ks;
using namespace Ks::Scene;

namespace {

/// Shows the design from above; 100 pixels are 20 centimetres.
struct DesignScene : testing::Test, Tests::Design {
    // The adapter, fragment and view below already exist when this body runs. The fragment needs
    // both calls: one gives it the design, the other puts it into the view that is picked.
    DesignScene() {
        adapter->show(fragment.get());
        view->addFragment(fragment.get());
        CameraParameters above;
        above.position = {0, 0, 50};
        above.extentsWidth = above.extentsHeight = 20;
        fragment->camera()->parameters(above);
    }
    std::vector<Entity*> at(double x, double y) {
        // The view is 100 pixels wide for 20 units, thus 5 pixels per unit with the origin at (50,
        // 50). Pixel rows count downwards, hence the minus: at(4, 0) is pixel (70, 50) and at(0,
        // 9) is (50, 5).
        const auto hit = pick(*view, {100, 100}, {int(50 + x * 5), int(50 - y * 5)}, 1);
        std::vector<Entity*> found;
        // Runs from the outermost object to the innermost, such as an instance and then the body
        // in it. It is empty where nothing was hit.
        const auto path = SceneAssetAdapter::objectPath(hit->scenePath);
        for (const auto& entity : path.entities())
            found.push_back(entity.get());
        return found;
    }

    SceneAssetAdapter* adapter = SceneAssetAdapter::of(asset);
    StrongRef<ViewFragment> fragment = ViewFragment::make();
    StrongRef<ViewNode> view = makeViewNode();
};

}  // namespace

TEST_F(DesignScene, FollowsEditsAndUndo) {
    using Found = std::vector<Entity*>;
    Entity* const knobBody = knob->bodies()[0];
    EXPECT_EQ(at(-4, 0), (Found{left, knobBody}));
    EXPECT_EQ(at(4, 0), (Found{right, knobBody}));
    EXPECT_EQ(at(7, 3), Found{plate});
    EXPECT_EQ(at(0, 3), Found{sketch});
    EXPECT_EQ(at(0, 9), Found{});

    auto* history = document->transactionMgr();
    history->start(L"Move");
    // The matrix replaces the old placement and isn't added to it: the knob leaves x = 4 and is
    // then found at x = 0.
    right->transform(DrGeMatrix3d::translation({0, 8, 1}));
    asset->remove(left);
    history->commit();
    EXPECT_EQ(at(0, 9), (Found{right, knobBody}));
    EXPECT_EQ(at(4, 0), Found{plate});
    EXPECT_EQ(at(-4, 0), Found{plate});
    // The move and the removal were committed together, so a single undo takes back both.
    history->undo();
    EXPECT_EQ(at(-4, 0), (Found{left, knobBody}));
    plate->isVisible(false);
    EXPECT_EQ(at(7, 3), Found{});
    auto* const whole = query<Comp::ComponentAssetAdapter>(asset->adapter())->rootComponentInstance();
    // Hiding the whole must not overwrite what is set for the objects in it, so that they come
    // back when it is shown again.
    whole->isVisible(false);
    EXPECT_EQ(at(-4, 0), Found{});
    whole->isVisible(true);
    EXPECT_EQ(at(-4, 0), (Found{left, knobBody}));

    // Hides a kind of object throughout the design, although the bodies themselves are still set
    // to visible.
    CommonData::CommonDataAssetSettings::of(asset)->globalVisibilityOverride({L"Bodies"});
    EXPECT_EQ(at(-4, 0), Found{});
}

TEST_F(DesignScene, MarksStayThroughEdits) {
    const auto emphases = [this] {
        std::vector<Emphasis> found;
        // A `std::function`, because the lambda calls itself for the children of a group.
        const std::function<void(ARenderNode&)> collect = [&](ARenderNode& node) {
            if (auto* group = dynamic_cast<GroupNode*>(&node))
                for (const auto& child : group->children())
                    collect(*child);
            else if (auto* solid = dynamic_cast<MeshNode*>(&node))
                found.push_back(solid->emphasis(0));
        };
        collect(*adapter->scene());
        return found;  // the emphases of the plate, the left knob and the right knob
    };
    using enum Emphasis;
    adapter->emphasize(selected, {ObjectPath(left)});
    adapter->emphasize(highlighted, {ObjectPath(plate)});
    // Any edit will do here. It makes the scene update its nodes, and the marks must survive that.
    plate->name(L"Base");
    EXPECT_EQ(emphases(), (std::vector{highlighted, selected, none}));
    // The new list replaces the earlier one for the same emphasis, so the left knob loses its
    // mark. A path that ends at the body marks the same mesh as one that ends at its instance.
    adapter->emphasize(selected, {ObjectPath({right, knob->bodies()[0]})});
    adapter->emphasize(highlighted, {});
    EXPECT_EQ(emphases(), (std::vector{none, none, selected}));
}

TEST_F(DesignScene, ManyChangesInARowCostAsMuchAsOne) {
    const auto cost = [this](int changes) {
        // Asking for the scene applies pending changes first, so they aren't counted as part of
        // the cost.
        const auto before = adapter->scene()->revision();
        // The object lives for one turn of the loop, so each turn announces a complete change of
        // the root.
        for (int i = 0; i < changes; ++i)
            const EntityChange change(root);
        return adapter->scene()->revision() - before;
    };
    // Without this, the next check would also pass if changes were ignored, as 0 equals 0.
    EXPECT_GT(cost(1), 0);
    EXPECT_EQ(cost(50), cost(1));
}

TEST_F(DesignScene, ACanvasIsToldOfAChangeThoughNothingElseUsesTheScene) {
    struct Canvas : SceneEventSite {
        Canvas() { SceneEventSource::get()->subscribe(this); }
        void sceneChanged(Event&) override { isTold = true; }
        bool isTold = false;
    } canvas;
    // Reached through a child node, because `adapter->scene()` would itself build the scene and
    // spoil the comparison.
    const GroupNode* const scene = adapter->transientNode()->parent();
    const auto before = scene->revision();
    plate->isVisible(false);
    // The news arrives later and not within the call that hides the plate, so the test has to wait
    // for it.
    waitFor([&] { return canvas.isTold; }, 5000);
    EXPECT_TRUE(canvas.isTold);
    EXPECT_EQ(scene->revision(), before)
        << "no view shows the design, so building its scene is of no use yet";
    // The postponed work is done now that somebody asks for the scene.
    EXPECT_NE(adapter->scene()->revision(), before);
}

TEST_F(DesignScene, AHitCanBeKeptLongerThanTheDesignAndItsView) {
    // Declared outside the block, so that it outlives both the design and the fragment. Its link
    // to the adapter must then be empty, since a leftover pointer would lead to a destroyed
    // object.
    StrongRef<ViewFragmentNode> node;
    {
        const Tests::Design closed;
        const auto shown = ViewFragment::make();
        SceneAssetAdapter::of(closed.asset)->show(shown.get());
        node = shown->viewFragmentNode();
    }
    EXPECT_FALSE(node->sceneAssetAdapter);
}

TEST_F(DesignScene, ViewsAreFittedOnlyToTheKindsThatTheyShow) {
    // Makes the plane much larger than everything else, so that it alone decides the distance
    // while it is shown.
    plane->size(200);
    const auto distance = [this] {
        adapter->goHome(*fragment);
        return fragment->camera()->position().distanceTo(fragment->camera()->target());
    };
    const double before = distance();
    CommonData::CommonDataAssetSettings::of(asset)->globalVisibilityOverride({L"WorkPlanes"});
    // `distance` goes home again before it measures, so this is the distance after hiding the
    // planes.
    EXPECT_LT(distance(), before / 5);
}

TEST_F(DesignScene, ComponentsThatHoldEachOtherEndSomewhere) {
    // The knob is used in the root, and now the root in the knob. Following the instances without
    // a stop would never end.
    query<Comp::ComponentAssetAdapter>(asset->adapter())->insert(root, knob, {});
    EXPECT_EQ(at(7, 3), std::vector<Entity*>{plate});
}

TEST_F(DesignScene, ThumbnailsShowTheDesignOnClearGround) {
    const auto file = Tests::newFolder() / "small.png";
    ASSERT_TRUE(asset->adapter()->saveThumbnail(ToIString(file), false));
    const QImage picture(QString::fromStdString(file.string()));
    EXPECT_EQ(picture.size(), QSize(256, 256));
    // A pixel near the corner must be clear and the one in the middle covered, so neither an empty
    // nor a filled picture passes.
    EXPECT_EQ(picture.pixelColor(2, 2).alpha(), 0);
    EXPECT_EQ(picture.pixelColor(128, 128).alpha(), 255);
    // The picture is drawn while the design is saved, and stored in its file.
    const IString saved = ToIString(Tests::newFolder() / "saved.v3d");
    Status status;
    ASSERT_TRUE(DesignFile::write(*asset->document(), saved, status));
    // The preview must match the separately drawn thumbnail pixel for pixel.
    EXPECT_EQ(QImage::fromData(QByteArray::fromStdString(DesignFile::readPreview(saved))), picture);
    adapter->emphasize(Emphasis::selected, {ObjectPath(plate)});
    // Overwrites the first file, which does no harm because `picture` was already loaded into
    // memory.
    adapter->saveThumbnail(ToIString(file), 256, 256);
    EXPECT_EQ(QImage(QString::fromStdString(file.string())), picture)
        << "the selection must not be visible in the picture";
}

TEST_F(DesignScene, AChangeWhileTheThumbnailIsDrawnIsInTheSavedFile) {
    // The timer only fires when events are processed. The test itself doesn't do that, so the
    // change can only happen inside `DesignFile::write`.
    QTimer::singleShot(0, [&] { plate->name(L"Changed"); });
    const IString saved = ToIString(Tests::newFolder() / "saved.v3d");
    Status status;
    ASSERT_TRUE(DesignFile::write(*asset->document(), saved, status));
    // Proves that the change came during the saving. Without it, the last check would not test
    // what it is meant to.
    ASSERT_EQ(plate->name(), L"Changed") << "the window must be painted while the thumbnail is drawn";
    const auto stored = DesignFile::read(saved, status);
    ASSERT_TRUE(stored) << ToHString(status.toString());
    EXPECT_EQ(stored->activeAsset()->entity(plate->id())->name(), L"Changed");
}

TEST_F(DesignScene, NamedViewsAreChangedByRequestsAndUndone) {
    auto* views = CommonData::CommonDataAssetSettings::of(asset)->namedViews();
    ASSERT_TRUE(views);
    ASSERT_TRUE(views->find(NameView::NamedViews::homeNamedViewName()));
    const auto names = [&] {
        std::vector<std::wstring> names;
        for (const auto* view : views->views())
            names.push_back(view->name());
        return names;
    };
    // Executes a request and destroys it, so a request can be used only once.
    const auto run = [](Request* request) {
        Status status;
        request->execute(status);
        request->destroy();
        return status.isOk();
    };
    using namespace CommonData;
    auto& camera = *fragment->camera();
    // A copy, which later moves of the camera don't touch.
    const auto saved = camera.parameters();
    // An empty name asks for a generated one: first "NamedView", then "NamedView1" since the first
    // is taken. A name that is given but already taken is refused.
    EXPECT_TRUE(run(NewNamedViewRequest::make(asset, &camera, views, L"")));
    EXPECT_TRUE(run(NewNamedViewRequest::make(asset, &camera, views, L"")));
    EXPECT_FALSE(run(NewNamedViewRequest::make(asset, &camera, views, L"NamedView")));
    EXPECT_EQ(names(), (std::vector<std::wstring>{L"HOME", L"NamedView", L"NamedView1"}));
    camera.orbit(40, 0);
    EXPECT_EQ(views->find(L"NamedView")->camera()->parameters(), saved)
        << "a named view must not follow the camera";

    EXPECT_TRUE(run(UpdateNamedViewCameraRequest::make(asset, L"NamedView", &camera)));
    EXPECT_EQ(views->find(L"NamedView")->camera()->parameters(), camera.parameters());
    EXPECT_TRUE(run(UpdateNamedViewNameRequest::make(asset, L"NamedView", L"Front")));
    // A view can't take the name of another one, and the home view can't be deleted.
    EXPECT_FALSE(run(UpdateNamedViewNameRequest::make(asset, L"Front", L"NamedView1")));
    EXPECT_FALSE(run(DeleteNamedViewRequest::make(asset, L"HOME")));
    EXPECT_TRUE(run(DeleteNamedViewRequest::make(asset, L"Front")));
    EXPECT_EQ(names(), (std::vector<std::wstring>{L"HOME", L"NamedView1"}));
    // Takes back the deletion, the new name and the new camera, in that order. The refused
    // requests between them must not count as steps, or the undo would not reach the old camera.
    document->transactionMgr()->undo(3);
    EXPECT_EQ(views->find(L"NamedView")->camera()->parameters(), saved);
}
