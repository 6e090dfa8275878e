/*
 * Checks commands that aim the view at picked objects, turn it about a chosen centre or take it
 * from a 3D mouse, and how they get along with the selection, with other commands and with several
 * views. A test typically brings the camera to a known view, picks something with `click` or
 * `select`, starts a command by text and compares sight, target and up vector. Picking may come
 * before or after the start, because a command that lacks an object waits for one. Options belong
 * to the whole program, not to a test's design.
 */
#include "Platform/Base/OperationInterrupter.h"
#include "Tests/UI/Commands/Canvas/Views/ViewsOnCanvas.h"
#include "UI/Client/Canvas/OrbitUtil.h"
#include "UI/Client/Canvas/SplitViewMgr.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/SessionMgr.h"

using Ks::ObjectPath;
using Tests::run;

using LookingAround = Tests::ViewsOnCanvas;

TEST_F(LookingAround, LookAtTurnsToTheFaceThatIsPickedBeforeOrAfter) {
    const auto above = camera().parameters();
    for (const bool before : {false, true}) {
        camera().parameters(above);
        // Tilts the view first, so that the checks below cannot pass unless the command really
        // turns it.
        camera().orbit(10, -15);
        Ks::Application::get()->runPending();
        if (before)
            click(at(0, -3.6));
        run(L"Commands.Start LookAtCommand");
        if (!before) {
            click(at(0, -9));
            EXPECT_EQ(runningId(), L"LookAtCommand") << "a click beside the design must not end the command";
            click(at(0, -3.6));
        }
        EXPECT_NE(runningId(), L"LookAtCommand");
        expectSight({0, 0, -1});
        EXPECT_LT(camera().up().angleTo({0, 1, 0}), 1e-6);
        EXPECT_NEAR(camera().target().z, 1, 1e-3);
        // The distance of 50 is kept: the command turns and moves the camera, but does not bring
        // it closer.
        EXPECT_NEAR(camera().position().distanceTo(camera().target()), 50, 1e-9);
        EXPECT_TRUE(camera().pivotEnabled());
    }
    auto& usesPivots = Ku::UIBaseOptionGroup::get()->cameraPivotEnabled;
    const auto centre = [this] {
        return Ku::OrbitUtil::getRotationCenter(Ku::SessionMgr::get()->activeAssetSession(),
                                                canvas->mapToGlobal(at(5, 0)));
    };
    // While the option is on, the camera's pivot wins over the place under the mouse.
    // LookAtCommand has set that pivot in the loop above.
    EXPECT_EQ(centre(), camera().pivot());
    usesPivots(false);
    EXPECT_NE(centre(), camera().pivot());
    // The option is shared, so it must not stay off for the tests that follow.
    usesPivots.reset();
}

TEST_F(LookingAround, LookAtTakesPlanesAndSketchesFromTheUsersSide) {
    for (const double side : {1, -1}) {
        // The plane lies at y = 7. For side 1 the camera is at y = 37 and must look along -y; for
        // side -1 it is at y = -23 and must look along +y.
        camera().position({5, 7 + 30 * side, 20});
        select(ObjectPath(design->plane));
        run(L"Commands.Start LookAtCommand");
        expectSight({0, -side, 0});
        EXPECT_LT(camera().target().distanceTo({0, 7, 3}), 1e-9);
    }
    run(L"Camera.Set 3,0,50 0,0,0 -1,0.2,0 0.1 1000 20 20 1");
    select(ObjectPath(design->plate));
    run(L"Commands.Start LookAtCommand");
    EXPECT_TRUE(selected().empty()) << "a body has no direction to look at, so it must not remain selected";
    // The command is not started again: it still waits for something that has a direction, and
    // this selection completes it. The up vector was (-1, 0.2, 0), about 11 degrees from -x and 79
    // from y, so -x is chosen.
    select(ObjectPath(design->sketch));
    EXPECT_LT(camera().up().angleTo({-1, 0, 0}), 1e-6)
        << "the up vector must be the sketch's axis that was nearest to it before";
}

TEST_F(LookingAround, AChosenCameraCommandReplacesTheOneBeforeButTheMouseOnlyInterruptsIt) {
    run(L"Commands.Start PanCommand");
    drag(at(0, 0), at(2, 0), Qt::MiddleButton, Qt::ShiftModifier);
    EXPECT_EQ(runningId(), L"PanCommand");
    run(L"KuCommands.ViewMSAACmd ViewMSAAOffCommand");
    run(L"Commands.Start ZoomCommand");
    // ZoomCommand was started while PanCommand was running. If it had only paused that one, this
    // click would lead back to PanCommand.
    click(at(0, 0));
    EXPECT_EQ(runningId(), L"SelectCommand");
}

TEST_F(LookingAround, AllViewsTurnAboutTheChosenCentre) {
    for (const int button : {Qt::MiddleButton, Qt::LeftButton}) {
        // Forgets the centre of the pass before, which could otherwise satisfy the checks although
        // the second button did nothing.
        run(L"Commands.Start ResetOrbitCenterCommand");
        run(L"Commands.Start SetOrbitCenterCommand");
        mouse(Ku::MouseScript::down, at(7, 3), button);
        mouse(Ku::MouseScript::up, at(7, 3), button);
        EXPECT_EQ(runningId(), L"SelectCommand");
        EXPECT_TRUE(camera().pivotEnabled());
        EXPECT_LT(camera().pivot().distanceTo({7, 3, 1}), 0.1) << "the centre must be on the plate";
    }
    const DrGePoint3d centre = camera().pivot();
    run(L"Commands.Start MultiViewCmd");
    const auto centres = [] {
        std::vector<DrGePoint3d> points;
        // Views without a pivot are left out, so a single view that missed the change makes the
        // list shorter than four.
        for (const auto* const view : Ku::SplitViewMgr::get()->visibleViews())
            if (view->camera()->pivotEnabled())
                points.push_back(view->camera()->pivot());
        return points;
    };
    EXPECT_EQ(centres(), std::vector(4, centre));
    run(L"Commands.Start ResetOrbitCenterCommand");
    EXPECT_TRUE(centres().empty());
}

TEST_F(LookingAround, TheMouseRestsDuringAnOperationThatCanBeCancelled) {
    const auto before = camera().parameters();
    // Nothing uses this object again. That it exists until the end of the test is what must keep
    // the mouse from moving the view.
    const Ks::OperationInterrupter download;
    drag(at(0, 0), at(2, 0), Qt::MiddleButton);
    mouse(Ku::MouseScript::wheel, at(0, 0), 120);
    EXPECT_EQ(camera().parameters(), before);
}

TEST_F(LookingAround, ANewUsersOrbitKeepsTheHorizonLevel) {
    run(L"NamedView.RestoreCamera HOME");
    drag(at(0, 0), at(3, 1), Qt::MiddleButton, Qt::ShiftModifier);
    // Proves that the view has turned at all, since the level horizon below would also hold for an
    // untouched view.
    EXPECT_GT(camera().direction().angleTo({-1, 1, -1}), 0.1);
    EXPECT_NEAR(camera().right().z, 0, 1e-9);
}

TEST_F(LookingAround, TheOldOrbitKeepsUprightWhatLooksUpright) {
    const auto upFor = [this](const DrGeVector3d& up) {
        auto next = camera().parameters();
        next.up = up;
        // The first vector has length 1 and is perpendicular to every `tilted` vector, as 0.866 *
        // 0.5 * rest - 0.5 * 0.866 * rest = 0. It therefore becomes the camera's right vector, and
        // the camera stands one unit from its target.
        next.position = next.target + DrGeVector3d{std::sqrt(0.75), 0, -0.5}.crossProduct(up);
        camera().parameters(next);
        return Ku::OrbitUtil::computeUpForConstrainedOrbit(camera());
    };
    const auto tilted = [](double y) {
        const double rest = std::sqrt(1 - y * y);
        return DrGeVector3d{0.5 * rest, y, std::sqrt(0.75) * rest};
    };
    EXPECT_EQ(upFor(tilted(0.6)), DrGeVector3d::kZAxis);
    EXPECT_EQ(run(L"Options.EnableNewOrbitBehavior /on /off"),
              "Enable new orbit behavior : new orbit behavior disabled");
    // tilted(0.6) is about (0.4, 0.6, 0.69). Its z is the largest part, and the new behaviour
    // chose z, but the old one already takes y here. With 0.4 for y it takes z as well.
    EXPECT_EQ(upFor(tilted(0.6)), DrGeVector3d::kYAxis);
    EXPECT_EQ(upFor(tilted(0.4)), DrGeVector3d::kZAxis);
}

TEST_F(LookingAround, A3DMouseMovesTheViewAndItsButtonsRunCommands) {
    run(L"SpaceMouse.Move 350 0 350");
    EXPECT_LT(camera().target().x, 0) << "the design must move to the right";
    EXPECT_GT(camera().extentsWidth(), 20) << "the design must move away from the camera";
    const std::pair<const wchar_t*, DrGeVector3d> buttons[] = {
        {L"Front", {0, 1, 0}}, {L"IsoBLT", {1, -1, -1}}, {L"LeftButton", {-1, 1, -1}}, {L"Left", {1, 0, 0}}};
    for (const auto& [button, sight] : buttons) {
        run(L"SpaceMouse.Press " + Ks::IString(button));
        Ks::Application::get()->runPending();
        expectSight(sight);
    }
    // Depends on the loop ending with the view from the left, in which z points up.
    run(L"SpaceMouse.Press RollCW");
    Ks::Application::get()->runPending();
    EXPECT_NEAR(camera().right().z, 1, 1e-9)
        << "after a clockwise roll, the former up vector must point to the right";
}

TEST_F(LookingAround, FindInWindowFramesTheOneSelectedObject) {
    select(ObjectPath(design->right).child(design->knob->bodies().front()));
    run(L"Commands.Start FindInWindow");
    EXPECT_NEAR(camera().target().x, 4, 0.01);
    EXPECT_NEAR(camera().extentsWidth(), 4 * 1.1 * 1.06, 0.05);
    const auto framed = camera().parameters();
    // Now two objects are selected, so the command must refuse and leave the framed view alone.
    Ku::SelectionMgr::activeSessionSelectionSet()->add(Ks::LogicalSelection::make(ObjectPath(design->plate)));
    EXPECT_EQ(Ks::TextCommandMgr::get()->executeCommand(L"Commands.Start FindInWindow").message,
              L"Select one object first.");
    EXPECT_EQ(camera().parameters(), framed);
    EXPECT_FALSE(isOffered(L"FindInBrowser"));
}
