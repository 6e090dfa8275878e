/*
 * Starts camera commands by text, feeds them mouse events on a canvas and then compares the
 * camera's parameters and the id of the running command with what they were or must be.
 * `SelectCommand` is what runs again once a camera command has ended, so many checks look for it.
 * The later tests reach the same camera through text commands, a Python script and a recorded
 * transcript, and compare printed results, messages and codes. Steps within a test build on each
 * other, because they all change the one camera that `camera()` returns.
 */
#include "Platform/Base/Python.h"
#include "Platform/Base/Transcript.h"
#include "Tests/UI/Commands/Support/DesignOnCanvas.h"
#include "UI/Commands/Canvas/Camera/CameraCommand.h"
#include "UI/Commands/Canvas/Camera/OrbitCommand.h"

using namespace Ku::Commands;

class CameraCommands : public Tests::DesignOnCanvas {
protected:
    // The text is appended to the line as it is, so arguments may follow the id, as in
    // "ViewsCommand int32 int::3".
    void start(const Ks::IString& id) { Tests::run(L"Commands.Start " + id); }
};

TEST_F(CameraCommands, RunUntilAClickAndGiveBackToTheCommandBefore) {
    for (const wchar_t* id : {L"PanCommand", L"ZoomCommand"}) {
        start(id);
        ASSERT_EQ(runningId(), id);
        const auto before = camera().parameters();
        drag(at(0, 0), at(2, 2), Qt::LeftButton);
        EXPECT_NE(camera().parameters(), before);
        EXPECT_EQ(runningId(), id) << "a drag must not end the command";
        click(at(1, 1));
        EXPECT_EQ(runningId(), L"SelectCommand");
        EXPECT_TRUE(selected().empty()) << "the click ends the command and must not select anything";
    }
}

TEST_F(CameraCommands, APassiveMovementPausesTheRunningCommand) {
    start(L"PanCommand");
    // The pointer is kept because the id alone could not tell the paused command from a new
    // PanCommand. The last check needs the same object back.
    const Ku::CommandBase* const pan = running();
    mouse(Ku::MouseScript::down, at(0, 0), Qt::MiddleButton, Qt::ShiftModifier);
    mouse(Ku::MouseScript::move, at(3, 3), Qt::MiddleButton, Qt::ShiftModifier);
    EXPECT_EQ(runningId(), L"ConstrainedOrbitCommand");
    mouse(Ku::MouseScript::down, at(3, 3), Qt::RightButton);
    mouse(Ku::MouseScript::up, at(3, 3), Qt::RightButton);
    EXPECT_EQ(runningId(), L"ConstrainedOrbitCommand") << "another mouse button must not end the command";
    const auto before = camera().parameters();
    mouse(Ku::MouseScript::move, at(5, 5), Qt::MiddleButton, Qt::ShiftModifier);
    EXPECT_NE(camera().parameters(), before) << "the view must still follow the mouse";
    // Shift is not passed with this release, so the orbit has to end with its button, whatever the
    // modifiers are by then.
    mouse(Ku::MouseScript::up, at(3, 3), Qt::MiddleButton);
    EXPECT_EQ(running(), pan);
}

TEST_F(CameraCommands, AWindowIsShownWhole) {
    for (const bool byClicks : {false, true}) {
        start(L"ZoomWindowViewCommand");
        // The rectangle is 2 wide and 1 high, and its middle is (4, 2.5), which is where the
        // target must end up.
        const QPoint from = at(5, 3), to = at(3, 2);
        if (byClicks) {
            click(from);
            mouse(Ku::MouseScript::move, to);
            click(to);
        } else {
            drag(from, to, Qt::LeftButton);
        }
        EXPECT_EQ(runningId(), L"SelectCommand");
        EXPECT_LT(camera().target().distanceTo({4, 2.5, 1}), 0.05)
            << "the camera's target must be on the plate";
        // On a canvas of 900 by 300 the quotient is 1.5 and the expected width 20 / 1.5 / 10 =
        // 1.33. Up to twice as wide as high, the maximum stays 1 and the result is 2. With a
        // tolerance of 1, this tells a zoomed view from the former width of 20, but does not pin
        // the exact size.
        EXPECT_NEAR(camera().extentsWidth(),
                    20.0 / std::max(canvas->width() / 2.0 / canvas->height(), 1.0) / 10, 1);
        // The second pass must start from the same view, since the expected width is worked out
        // from 20.
        camera().position({0, 0, 50});
        camera().target({0, 0, 0});
        camera().extentsWidth(20);
        camera().extentsHeight(20);
    }

    // In perspective, the dragged rectangle must also be shown whole, although the plate is much nearer than
    // the target.
    camera().toggleProjection(Ks::Scene::EProjection::perspective);
    camera().target({0, 0, -100});
    const Ks::Scene::Projection before(camera().parameters(), {canvas->width(), canvas->height()});
    // Screen positions of a projection count y from the bottom, Qt counts it from the top. On a
    // canvas 300 high, a y of 100 becomes 200.
    const auto onPlate = [&](double x, double y) {
        const auto place = before.worldToScreen({x, y, 1});
        return QPoint(int(place.x), int(canvas->height() - place.y));
    };
    start(L"ZoomWindowViewCommand");
    // `onPlate` cuts fractions of a pixel off. The added pixel makes the rectangle contain the whole corner.
    drag(onPlate(-3, 2), onPlate(3, -2) + QPoint(1, 1), Qt::LeftButton);
    const Ks::Scene::Projection after(camera().parameters(), {canvas->width(), canvas->height()});
    for (const DrGePoint3d& corner : {DrGePoint3d{-3, 2, 1}, DrGePoint3d{3, -2, 1}}) {
        const auto place = after.worldToScreen(corner);
        // Two pixels on each side allow for rounding. The y needs no flipping here, because the
        // allowed range is the same counted from either edge.
        EXPECT_TRUE(QRectF(canvas->rect()).adjusted(-2, -2, 2, 2).contains(place.x, place.y));
    }
}

TEST_F(CameraCommands, StandardViewsLookFromTheirSide) {
    // Each entry holds the number given to the command, the direction of sight and the up vector.
    // Views 3 and 7 look along z, so only they need y or -y as up.
    const std::tuple<int, DrGeVector3d, DrGeVector3d> views[] = {
        {3, {0, 0, -1}, {0, 1, 0}}, {4, {1, 0, 0}, {0, 0, 1}},  {5, {-1, 0, 0}, {0, 0, 1}},
        {6, {0, 1, 0}, {0, 0, 1}},  {7, {0, 0, 1}, {0, -1, 0}}, {8, {0, -1, 0}, {0, 0, 1}}};
    for (const auto& [number, direction, up] : views) {
        start(L"ViewsCommand int32 int::" + std::to_wstring(number));
        EXPECT_LT(camera().direction().angleTo(direction), 1e-6) << number;
        EXPECT_LT(camera().parameters().upright().angleTo(up), 1e-6) << number;
    }
    // 9 is a number without a view, and it must leave the camera as view 8 set it. The quarter
    // turn below is measured from there.
    const auto before = camera().parameters();
    start(L"ViewsCommand int32 int::9");
    EXPECT_EQ(camera().parameters(), before);
    start(L"RotateCommand");
    EXPECT_NEAR(camera().parameters().upright().angleTo(before.upright()), 1.5707963, 1e-6);
}

TEST_F(CameraCommands, TheReticleSaysWhatADragTurns) {
    // The positions are in pixels from the middle of a canvas whose shorter side is 300.
    EXPECT_EQ(OrbitReticle::hitTest(0, 0, 300), OrbitMode::free);
    EXPECT_EQ(OrbitReticle::hitTest(0, -110, 300), OrbitMode::axisX);
    EXPECT_EQ(OrbitReticle::hitTest(110, 0, 300), OrbitMode::axisY);
    // This point is about 100.4 from the middle, while 300 / 3 gives a circle of radius 100. The
    // two points before it lie 110 out on the axes, and the next one, 156 out, is beyond the
    // circle but still turns freely.
    EXPECT_EQ(OrbitReticle::hitTest(71, 71, 300), OrbitMode::axisZ);
    EXPECT_EQ(OrbitReticle::hitTest(120, 100, 300), OrbitMode::free);
    EXPECT_EQ(OrbitReticle::hitTest(190, 0, 300), OrbitMode::none);

    start(L"ConstrainedOrbitCommand");
    const int radius = std::min(canvas->width(), canvas->height()) / 3;
    // The tick is 4 pixels outside the top of the circle, as y grows downwards. A canvas of 900 by
    // 600 has a radius of 200, and the tick is at (450, 96).
    const QPoint middle(canvas->width() / 2, canvas->height() / 2), tick = middle + QPoint(0, -radius - 4);
    mouse(Ku::MouseScript::move, tick);
    const auto before = camera().parameters();
    // The drag also goes 40 pixels sideways, which a free orbit would turn into a change of the
    // right vector.
    drag(tick, tick + QPoint(40, -30), Qt::LeftButton);
    EXPECT_LT(camera().right().angleTo(before.right()), 1e-6)
        << "the view must only turn around its horizontal axis";
    EXPECT_GT(camera().direction().angleTo(before.direction()), 0.1);
    click(middle + QPoint(0, 1));
    EXPECT_EQ(runningId(), L"ConstrainedOrbitCommand")
        << "a click inside the circle must centre the view there, and not end the command";
    // Only on such a wide canvas is the left edge surely off the reticle: the middle is then more
    // than the height away from it, which is over three times the radius.
    if (canvas->width() > 2 * canvas->height()) {
        mouse(Ku::MouseScript::move, {3, canvas->height() / 2});
        click({3, canvas->height() / 2});
        EXPECT_EQ(runningId(), L"SelectCommand");
    }
}

TEST_F(CameraCommands, TextCommandsReadAndChangeTheCamera) {
    using Tests::run;
    // Gives back the message of a line that is expected to fail, so it asks the manager directly.
    const auto refused = [](const std::wstring& line) {
        return Ks::ToHString(Ks::TextCommandMgr::get()->executeCommand(line).message);
    };
    run(L"Camera.Set 0,0,30 0,0,0 0,1,0 0.5 900 12 12 1");
    EXPECT_EQ(run(L"Camera.Dump"), "Camera: E0,0,30 P0,0,0 U0,1,0 Near0.5 Far900 Width12 Height12 1");
    EXPECT_THAT(refused(L"Camera.Set 1 2 3"),
                testing::StartsWith("Not enough parameters specified on command line. Usage: Camera.Set <"));
    // The wrong values are a word, a far distance that is too large, and a NaN inside the up
    // vector.
    for (const wchar_t* wrong : {L"0,1,0 0.5 far", L"0,1,0 0.5 2e15", L"0,nan,0 0.5 900"})
        EXPECT_EQ(refused(L"Camera.Set 0,0,40 0,0,0 " + std::wstring(wrong) + L" 12 12 1"),
                  "Parameter value is not qualified.");
    // The position comes from the lines that were just refused: what stands before the wrong value
    // has been applied and is not taken back.
    EXPECT_EQ(camera().position().z, 40);
    // The factor multiplies the width, 12 * 0.5 = 6, so a ZoomOut by less than 1 brings the view
    // closer.
    EXPECT_EQ(run(L"Camera.ZoomOut 0.5"), "Zoom Out.");
    EXPECT_EQ(camera().extentsWidth(), 6);
    for (const wchar_t* line : {L"Camera.ZoomIn 0", L"Camera.ZoomIn nan", L"Camera.ZoomIn close"})
        EXPECT_EQ(Ks::TextCommandMgr::get()->executeCommand(line).code, 1);
    EXPECT_EQ(refused(L"Camera.PerspectiveAngle 45"), "The view has no perspective.");
    camera().toggleProjection(Ks::Scene::EProjection::perspective);
    // The command takes degrees, while the camera answers in radians: 45 degrees are pi / 4.
    run(L"Camera.PerspectiveAngle 45");
    EXPECT_NEAR(camera().perspectiveAngle(), 0.785398, 1e-5);
    EXPECT_EQ(refused(L"Camera.SceneBounds 0"), "Invalid assetID specified");
    const Ks::JSONNode bounds(run(L"Camera.SceneBounds"));
    EXPECT_EQ(bounds["size"]["x"].asDouble(), 16);
    const auto number = std::to_wstring(Ks::DocumentMgr::get()->currentDocument()->sessionWideID());
    // Without an id the command measures the current document, so that document's own id must give
    // the same text.
    EXPECT_EQ(run(L"Camera.SceneBounds " + number), bounds.stringify());
    EXPECT_EQ(refused(L"Camera.SceneBounds 99999"), "No asset found for the specified assetID");
}

TEST_F(CameraCommands, ScriptsFollowACameraAndTakePictures) {
    Tests::run(L"KuCommands.ViewEnvironmentCmd ViewEnvNightCommand");
    const auto folder = Tests::newFolder();
    Ks::Status status;
    Ks::IString printed;
    // `seen.append` makes a new Python object each time it is written, so unsubscribing has to
    // find the callback by equality, not by identity. The second zoom comes after that and must
    // leave no entry in `seen`.
    Ks::PythonManager::get()->runScript(R"(
import kvn, kvn_grx, kvn_ui
camera = kvn_grx.get_camera()
seen = []
kvn_grx.subscribe_to_camera_post_change(camera, seen.append)
kvn.Camera.ZoomIn(0.5)
print(kvn_grx.unsubscribe_to_camera_post_change(camera, seen.append))
kvn.Camera.ZoomIn(0.5)
print([(change['event'], change['projection'], len(change['viewMatrix']['rows'])) for change in seen])
print(kvn_ui.snapshot((20, -30, 20), (0, 0, 0), (0, 0, 1), 1.0, 160, 100, 'view', ')" +
                                            folder.string() + R"(/'))
print(kvn_ui.snapshot((20, -30, 20), (0, 0, 0), (0, 0, 1), 1.0, 16, 10, 'view', '-', flags='EncodedString')[:22])
)",
                                        status, "<script>",
                                        [&](const Ks::IString& news) { printed += news; });
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    // Each of the four prints gives one line. The last is cut to 22 characters, exactly the length
    // of the prefix before the encoded picture.
    EXPECT_EQ(Ks::ToHString(printed),
              "1\n[('zoomChange', 'orthographic', 4)]\nCamera Snapshot\ndata:image/png;base64,\n");
    const QImage picture(QString::fromStdString(folder / "view.png"));
    // A picture that could not be loaded has the size 0 by 0, so the test stops here before it
    // reads a pixel.
    ASSERT_EQ(picture.size(), QSize(160, 100));
    EXPECT_LT(qGray(picture.pixel(0, 0)), 100) << "the background must be the dark sky that was selected";
    Tests::run(L"Camera.Snapshot 0,0,9 0,0,0 0,1,0 1 10 10 Cap-front.png " + Ks::ToIString(folder.string()));
    EXPECT_TRUE(exists(folder / "Cap-front.png"));
    const auto code = [](const wchar_t* line) {
        return Ks::TextCommandMgr::get()->executeCommand(line).code;
    };
    EXPECT_EQ(code(L"Camera.Snapshot 0,0,9 0,0,0 0,1,0 1 10 10 view /proc/"), 1);
    EXPECT_EQ(code(L"Camera.Snapshot 0,0,9 0,0,0 0,1,0 1 0 10 view /tmp/"), 1);
    EXPECT_EQ(code(L"Camera.Snapshot 0,0,9 0,0,0 0,0,0 1 10 10 view - /EncodedString"), 1)
        << "a camera without an up vector must be refused";
    EXPECT_EQ(code(L"Camera.Snapshot 1,1,1 1,1,1 0,1,0 1 10 10 view - /EncodedString"), 1)
        << "a camera at its own target must be refused";
    EXPECT_EQ(code(L"Graphics.AddCameraPostChange 12 140737488355328"), 1)
        << "a number must not be used as a memory address";
}

TEST_F(CameraCommands, ARecordedCameraComesBack) {
    camera().orbit(17, 4);
    const auto file = Tests::newFolder() / "script.txt";
    Ks::TranscriptMgr::get()->startRecording(file);
    drag(at(0, 0), at(1, 3), Qt::MiddleButton);
    Ks::TranscriptMgr::get()->endRecording();
    const auto there = camera().parameters();
    // Moves the camera away after the recording has ended. Replaying the drag as a mere shift from
    // here would not lead back, so the transcript has to bring back the view itself.
    camera().orbit(50, 50);
    Ks::Status status;
    Ks::TranscriptMgr::get()->replay(file, status);
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    EXPECT_EQ(camera().parameters(), there);
}
