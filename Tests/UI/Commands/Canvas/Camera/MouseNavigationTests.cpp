/*
 * Checks how the mouse, its wheel and a touchpad move the view when no camera command was chosen,
 * by sending events to the canvas and comparing the camera before and after. The navigation mode
 * decides which button, modifiers and held key pan, zoom or orbit, and `whatChanged` reduces the
 * outcome to one of these words. Such a drag runs a command of its own, so `SelectCommand` must be
 * back once it is over, even if the release is lost or another design becomes active. Options are
 * shared by all tests, so a test that changes one also sets it back.
 */
#include "Tests/UI/Commands/Support/DesignOnCanvas.h"
#include "UI/Client/Canvas/TouchGestures.h"
#include "UI/Client/Framework/InputEvents.h"
#include "UI/Client/Framework/UIOptionGroups.h"

#include <QtCore/QTimer>
#include <QtGui/QContextMenuEvent>
#include <QtGui/QPointingDevice>
#include <QtWidgets/QApplication>

using Ks::Scene::CameraParameters;
using Ku::UIBaseOptionGroup;

namespace {

// Plain integers, so that modifiers can be joined with | and stored in a `Gesture`.
constexpr int left = Qt::LeftButton, middle = Qt::MiddleButton, right = Qt::RightButton;
constexpr int none = 0, shift = Qt::ShiftModifier, ctrl = Qt::ControlModifier, alt = Qt::AltModifier;

/// Returns what a drag has changed in the view.
const char* whatChanged(const CameraParameters& before, const CameraParameters& after) {
    if (before == after)
        return "nothing";
    // The angles are compared first, because an orbit may change other parameters too. The
    // tolerance keeps rounding during a pan or zoom from counting as a turn.
    if (before.direction().angleTo(after.direction()) > 1e-6 ||
        before.upright().angleTo(after.upright()) > 1e-6)
        return "orbit";
    // The width is compared exactly: a pan must not touch it at all. Whatever else has changed
    // without the width counts as a pan.
    return before.extentsWidth == after.extentsWidth ? "pan" : "zoom";
}

// One row of the table below: with `key` held down, or 0 for none, a drag with this button and
// these modifiers must do what `does` says, in the words of `whatChanged`.
struct Gesture {
    UIBaseOptionGroup::eMouseNavigationMode mode;
    int button, modifiers, key;
    const char* does;
};

class MouseNavigation : public Tests::DesignOnCanvas {};

/// Counts the events that redraw a canvas.
class Work : public QObject {
public:
    // The canvas does not own its filter. Qt drops a filter that is destroyed, so this object may
    // live on the stack of a test.
    explicit Work(QObject* canvas) { canvas->installEventFilter(this); }
    int done = 0;

private:
    // Sees each event before the canvas does. Returning false passes it on, so counting does not
    // change how the canvas draws.
    bool eventFilter(QObject*, QEvent* event) override {
        done += event->type() == QEvent::Timer || event->type() == QEvent::Paint ||
                event->type() == QEvent::UpdateRequest;
        return false;
    }
};

}  // namespace

TEST_F(MouseNavigation, FollowsTheHabitsThatTheUserPrefers) {
    const Gesture gestures[] = {
        {UIBaseOptionGroup::veltra, middle, none, 0, "pan"},
        {UIBaseOptionGroup::veltra, middle, shift, 0, "orbit"},
        {UIBaseOptionGroup::veltra, middle, shift | ctrl, 0, "zoom"},
        {UIBaseOptionGroup::veltra, left, none, 0, "nothing"},
        {UIBaseOptionGroup::veltra, right, none, 0, "nothing"},
        {UIBaseOptionGroup::contoura, left, shift | alt, 0, "orbit"},
        {UIBaseOptionGroup::contoura, middle, shift | alt, 0, "pan"},
        {UIBaseOptionGroup::contoura, right, shift | alt, 0, "zoom"},
        {UIBaseOptionGroup::contoura, middle, shift, 0, "orbit"},
        {UIBaseOptionGroup::contoura, left, shift, 0, "nothing"},
        {UIBaseOptionGroup::artifex, left, none, Qt::Key_F2, "pan"},
        {UIBaseOptionGroup::artifex, left, none, Qt::Key_F3, "zoom"},
        {UIBaseOptionGroup::artifex, left, none, Qt::Key_F4, "orbit"},
        {UIBaseOptionGroup::artifex, left, none, 0, "nothing"},
        {UIBaseOptionGroup::artifex, middle, none, 0, "pan"},
        {UIBaseOptionGroup::solid, middle, none, 0, "orbit"},
        {UIBaseOptionGroup::solid, middle, ctrl, 0, "pan"},
        {UIBaseOptionGroup::solid, middle, shift, 0, "zoom"},
        {UIBaseOptionGroup::solid, right, none, 0, "nothing"},
        {UIBaseOptionGroup::buildlet, right, none, 0, "orbit"},
        {UIBaseOptionGroup::buildlet, middle, none, 0, "pan"},
        {UIBaseOptionGroup::grindel, middle, none, 0, "orbit"},
        {UIBaseOptionGroup::grindel, right, shift | ctrl, 0, "orbit"},
        {UIBaseOptionGroup::grindel, left, shift | alt, 0, "orbit"},
        {UIBaseOptionGroup::grindel, right, shift, 0, "pan"},
        {UIBaseOptionGroup::grindel, right, ctrl, 0, "zoom"},
        {UIBaseOptionGroup::grindel, left, none, 0, "nothing"},
    };
    auto& mode = UIBaseOptionGroup::get()->mouseNavigationMode;
    const auto start = camera().parameters();
    for (const Gesture& gesture : gestures) {
        mode(gesture.mode);
        // Every gesture starts from the same view, because its result is compared with `start`.
        camera().parameters(start);
        Ku::KeyEvent key(gesture.key, 0);
        Ku::KeyEventSource::get()->fireKeyPress(key);
        EXPECT_FALSE(key.handled) << "the key is held for a mouse gesture, so it must not run a command";
        drag(at(1, 1), at(3, 4), gesture.button, gesture.modifiers);
        Ku::KeyEventSource::get()->fireKeyRelease(key);
        // Both sides are pointers to characters, so this has to compare the text and not the
        // addresses.
        EXPECT_STREQ(whatChanged(start, camera().parameters()), gesture.does)
            << "mode " << gesture.mode << ", button " << gesture.button << ", modifiers " << std::hex
            << gesture.modifiers;
        EXPECT_EQ(runningId(), L"SelectCommand") << "the camera command must end when the button is released";
    }
    mode.reset();
}

TEST_F(MouseNavigation, ADragEndsAlsoWhenADialogTookItsRelease) {
    mouse(Ku::MouseScript::down, at(1, 1), middle);
    mouse(Ku::MouseScript::move, at(3, 4));
    const auto dragged = camera().parameters();
    // The event says that no button is down, although no release was sent. This is all the canvas
    // gets to know when a dialog has taken the release, and it must end the drag without following
    // the mouse to (5, 5).
    QMouseEvent free(QEvent::MouseMove, at(5, 5), canvas->mapToGlobal(at(5, 5)), Qt::NoButton, Qt::NoButton,
                     Qt::NoModifier);
    QApplication::sendEvent(canvas, &free);
    Ks::Application::get()->runPending();
    EXPECT_EQ(camera().parameters(), dragged);
    EXPECT_EQ(runningId(), L"SelectCommand");
    mouse(Ku::MouseScript::up, at(5, 5), middle);
}

TEST_F(MouseNavigation, ADesignThatIsLeftDuringADragStopsMoving) {
    const Tests::Design other;
    mouse(Ku::MouseScript::down, at(1, 1), middle, shift);
    mouse(Ku::MouseScript::move, at(3, 4), middle, shift);
    // Another design becomes active while the button is still down, so the release below no longer
    // reaches the design in which the orbit began. Back in that design, the orbit must not be
    // running any more.
    Ku::SessionMgr::open(other.document.get())->documentSession()->activateDocument();
    mouse(Ku::MouseScript::up, at(3, 4), middle, shift);
    Ku::SessionMgr::documentSession(design->document.get())->activateDocument();
    Ks::Application::get()->runPending();
    EXPECT_EQ(runningId(), L"SelectCommand");
}

TEST_F(MouseNavigation, ThePreferencesSayWhoseHabitsTheMouseHas) {
    // These steps are given before the dialog exists. The command started after them opens it and
    // finds them waiting.
    Tests::run(L"Test.Dialog pages Navigation");
    Tests::run(L"Test.Dialog mouse SOLIDWORKS");
    Tests::run(L"Test.Dialog reverseZoom click");
    Tests::run(L"Test.Dialog okButton click");
    Tests::run(L"Commands.Start PreferencesCommand");
    auto* const options = UIBaseOptionGroup::get();
    EXPECT_EQ(options->mouseNavigationMode(), UIBaseOptionGroup::solid);
    EXPECT_TRUE(options->reverseZoomDirection());
    options->mouseNavigationMode.reset();
    options->reverseZoomDirection.reset();
}

TEST_F(MouseNavigation, WhatTheMouseHoldsStaysUnderIt) {
    using Ks::Scene::EProjection;
    for (const auto& [projection, isMirrored] :
         {std::pair(EProjection::orthographic, false), std::pair(EProjection::perspective, false),
          std::pair(EProjection::orthographic, true)}) {
        camera().toggleProjection(projection);
        camera().mirrorX(isMirrored);
        // Finds the point of the design at a pixel, on the plane with the given height. The halves
        // aim at the middle of the pixel and y is flipped: on a canvas 300 high, row 99 becomes
        // 200.5. The depth can be taken from the z axis, because the view looks straight down and
        // all points of one height are equally deep. The projection is made anew in each call, so
        // it follows the camera.
        const auto under = [this](QPoint at, double height = 1) {
            const Ks::Scene::Projection view(camera().parameters(), {canvas->width(), canvas->height()},
                                             camera().mirrorX());
            const double depth = view.worldToScreen({0, 0, height}).z;
            return view.screenToWorld({at.x() + 0.5, canvas->height() - at.y() - 0.5, depth});
        };
        // The point is on top of the plate, one centimetre above the target.
        const auto held = under(at(6, 2));
        drag(at(6, 2), at(-3, 5), middle);
        EXPECT_LT(held.distanceTo(under(at(-3, 5))), 1e-3);
        drag(at(-3, 5), at(6, 2), middle);

        // The wheel keeps the point at the target's height, 0, while a drag holds the plate's
        // surface at height 1. In perspective these are different points under the same pixel.
        const auto pointedAt = under(at(6, 2), 0);
        mouse(Ku::MouseScript::wheel, at(6, 2), -120);
        EXPECT_LT(pointedAt.distanceTo(under(at(6, 2), 0)), 1e-3)
            << "the point under the mouse must keep its place while the wheel zooms";
        mouse(Ku::MouseScript::wheel, at(6, 2), 120);
    }
}

TEST_F(MouseNavigation, TheWheelComesCloserAndNeverPassesTheTarget) {
    const double width = camera().extentsWidth();
    // 120 is what Qt reports for one notch of an ordinary wheel.
    mouse(Ku::MouseScript::wheel, at(0, 0), 120);
    EXPECT_NEAR(camera().extentsWidth(), width * 1.1, 1e-9);
    UIBaseOptionGroup::get()->reverseZoomDirection(true);
    mouse(Ku::MouseScript::wheel, at(0, 0), 120);
    UIBaseOptionGroup::get()->reverseZoomDirection(false);
    // One notch out and one in do not cancel out: 1.1 * 0.9 leaves 0.99 of the width.
    EXPECT_NEAR(camera().extentsWidth(), width * 1.1 * 0.9, 1e-9);
    // These are 100 notches in a single event. Taking off a tenth of the width for each in one sum
    // would give 1 - 100 * 0.1 = -9 times the width, so the steps must not simply be added up.
    mouse(Ku::MouseScript::wheel, at(5, 5), -12000);
    EXPECT_GT(camera().extentsWidth(), 0);
    mouse(Ku::MouseScript::wheel, at(0, 0), 120, shift);
    EXPECT_TRUE(camera().target().isFinite());
}

TEST_F(MouseNavigation, FingersOnATouchpadPinchAndMoveTheView) {
    // Sends a gesture of two fingers at the middle of the view. The value matters for the zoom,
    // where 0.1 makes the width 1 - 0.1 = 0.9 times what it was.
    const auto gesture = [this](Qt::NativeGestureType type, double value = 0) {
        const QPointF place = at(0, 0);
        QNativeGestureEvent event(type, QPointingDevice::primaryPointingDevice(), 2, place, place,
                                  canvas->mapToGlobal(place), value, {});
        QApplication::sendEvent(canvas, &event);
    };
    const double width = camera().extentsWidth();
    gesture(Qt::BeginNativeGesture);
    gesture(Qt::ZoomNativeGesture, 0.1);
    EXPECT_NEAR(camera().extentsWidth(), width * 0.9, 1e-9) << "spreading the fingers must zoom in";
    mouse(Ku::MouseScript::wheel, at(0, 0), 120);
    gesture(Qt::EndNativeGesture);
    // This wheel event comes after the gesture has ended and must still be ignored, like the one
    // during it.
    mouse(Ku::MouseScript::wheel, at(0, 0), 120);
    EXPECT_NEAR(camera().extentsWidth(), width * 0.9, 1e-9)
        << "a gesture on the touchpad must not also zoom like the mouse wheel";

    // The touchpad keeps its claim on the wheel for a while after a gesture. Without waiting, the
    // wheel event below would be swallowed and the view would not move.
    Tests::waitUntil([] { return !Ku::TouchGestures::takeTheWheel(); });
    Ku::UIInputDeviceOptionGroup::get()->useWindowsTouchpadForGestures(true);
    const auto before = camera().parameters();
    // Only the angle is given, with no distance in pixels. Its parts are 60 and -30, which is why
    // the view must move twice as far in x as in y.
    QWheelEvent diagonal(at(0, 0), canvas->mapToGlobal(at(0, 0)), {}, {60, -30}, {}, {}, Qt::NoScrollPhase,
                         false);
    QApplication::sendEvent(canvas, &diagonal);
    Ku::UIInputDeviceOptionGroup::get()->useWindowsTouchpadForGestures.reset();
    EXPECT_STREQ(whatChanged(before, camera().parameters()), "pan");
    const auto moved = camera().target() - before.target;
    EXPECT_NEAR(std::abs(moved.x / moved.y), 2, 0.01);
}

TEST_F(MouseNavigation, TheRightButtonOpensNoMenuBeforeItIsReleased) {
    UIBaseOptionGroup::get()->mouseNavigationMode(UIBaseOptionGroup::buildlet);
    const auto before = camera().parameters();
    mouse(Ku::MouseScript::down, at(1, 1), right);
    // Depending on the platform, Qt asks for the context menu when the button goes down or when it
    // comes up. Here it asks during the press, when the canvas cannot know yet whether an orbit
    // follows.
    QContextMenuEvent asked(QContextMenuEvent::Mouse, at(1, 1), canvas->mapToGlobal(at(1, 1)));
    QApplication::sendEvent(canvas, &asked);
    EXPECT_FALSE(QApplication::activePopupWidget());
    mouse(Ku::MouseScript::move, at(4, 4), right);
    mouse(Ku::MouseScript::up, at(4, 4), right);
    UIBaseOptionGroup::get()->mouseNavigationMode.reset();
    EXPECT_STREQ(whatChanged(before, camera().parameters()), "orbit");
}

TEST_F(MouseNavigation, TheMenuIsAboutWhatWasClickedAlsoWhileAViewCommandRuns) {
    // In the first mode the right button does not navigate. In the second it orbits, so a click
    // that does not move must still count as a click.
    for (const auto mode : {UIBaseOptionGroup::veltra, UIBaseOptionGroup::buildlet}) {
        UIBaseOptionGroup::get()->mouseNavigationMode(mode);
        for (const wchar_t* id : {L"ConstrainedOrbitCommand", L"PanCommand", L"ZoomCommand",
                                  L"ZoomWindowViewCommand", L"SelectCommand"}) {
            // Selects the plate first, so that the menu's subject must change to the sketch. A
            // selection left over from before would be noticed.
            click(at(7, 3));
            ASSERT_EQ(selected(), std::vector<Ks::Entity*>{design->plate});
            if (id != std::wstring(L"SelectCommand"))
                Tests::run(L"Commands.Start " + std::wstring(id));
            ASSERT_EQ(runningId(), id);
            std::vector<Ks::Entity*> subject;
            // The timer is set before the click, so that it can fire while the menu is open, note
            // what is selected at that moment and close the menu. It writes to `subject` by
            // reference and so has to fire within this pass of the loop.
            QTimer::singleShot(0, [&] {
                subject = selected();
                if (QWidget* const menu = QApplication::activePopupWidget())
                    menu->close();
            });
            mouse(Ku::MouseScript::down, at(0, 3), right);
            mouse(Ku::MouseScript::up, at(0, 3), right);
            EXPECT_EQ(subject, std::vector<Ks::Entity*>{design->sketch}) << mode << " " << Ks::ToHString(id);
            EXPECT_EQ(runningId(), L"SelectCommand");
        }
    }
    UIBaseOptionGroup::get()->mouseNavigationMode.reset();
}

TEST_F(MouseNavigation, ADoubleClickWithTheMiddleButtonShowsTheWholeDesign) {
    camera().zoom(0.1);
    mouse(Ku::MouseScript::doubleClick, at(0, 0), middle);
    mouse(Ku::MouseScript::up, at(0, 0), middle);
    EXPECT_GT(camera().extentsWidth(), 10);
    // `parameters()` already holds the final view, while `shown()` follows it step by step. The
    // wait below ends when both agree.
    EXPECT_NE(camera().shown(), camera().parameters()) << "the change must be animated";
    Tests::waitUntil([this] { return camera().shown() == camera().parameters(); });
}

TEST_F(MouseNavigation, ACanvasRestsWhenItsPictureIsFinished) {
    Work work(canvas);
    camera().orbit(10, 0);
    // The picture is refined while there are no other events. If that never ended, each turn of the event
    // loop would have work.
    int idleTurns = 0;
    Tests::waitUntil([&] {
        // Reads the counter and clears it in one step, so each turn is judged by its own events.
        // Only turns without work in a row count: a repaint after 150 quiet turns starts again
        // from 0.
        idleTurns = std::exchange(work.done, 0) == 0 ? idleTurns + 1 : 0;
        return idleTurns > 200;
    });
}
