/*
 * Turns text commands into mouse events on a canvas, and writes such commands for recordings.
 * `Canvas.Mouse` finds the action by its name and hands it to `play`, which sends a Qt event;
 * `line` writes the text that this command reads. `activate` switches the canvas and records
 * `Canvas.Activate`, which selects the canvas by its number on replay.
 */
#include "UI/Client/Canvas/MouseScript.h"

#include "Platform/Base/TextCommand.h"
#include "UI/Client/Canvas/SplitViewMgr.h"
#include "UI/Client/Framework/CommandTranscript.h"

#include <QtGui/QMouseEvent>
#include <QtWidgets/QApplication>

namespace Ku {

// In the order of `Action`, since `line` uses the action as an index and `Canvas.Mouse` turns the
// index back into an action.
static constexpr const wchar_t* names[] = {L"down", L"move", L"up", L"doubleClick", L"wheel"};

void MouseScript::play(GraphicsCanvas& canvas, Action action, QPoint at, int button, int modifiers) {
    // Static, since a button stays pressed from one line of the script to the next.
    static Qt::MouseButtons pressed;
    const auto keys = Qt::KeyboardModifiers(modifiers);
    const QPointF global = canvas.mapToGlobal(at);
    if (action == wheel) {
        QWheelEvent event(at, global, {}, {0, button}, pressed, keys, Qt::NoScrollPhase, false);
        // `sendEvent` returns after the event was handled, so the event may live on the stack.
        QApplication::sendEvent(&canvas, &event);
        return;
    }
    // Also in the order of `Action`. The wheel has no entry and has returned above.
    static constexpr QEvent::Type types[] = {QEvent::MouseButtonPress, QEvent::MouseMove,
                                             QEvent::MouseButtonRelease, QEvent::MouseButtonDblClick};
    const auto which = Qt::MouseButton(action == move ? 0 : button);
    // A press includes its own button and a release leaves it out, as in Qt's own events. After
    // `down` with button 1, a `move` adds nothing and still reports button 1, so the canvas sees a
    // drag until `up`.
    pressed = action == up ? pressed & ~Qt::MouseButtons(which) : pressed | which;
    QMouseEvent event(types[action], at, global, which, pressed, keys);
    QApplication::sendEvent(&canvas, &event);
}

Ks::IString MouseScript::line(Action action, QPoint at, int button, int modifiers) {
    return L"Canvas.Mouse " + Ks::IString(names[action]) + L' ' + std::to_wstring(at.x()) + L' ' +
           std::to_wstring(at.y()) + L' ' + std::to_wstring(button) + L' ' + std::to_wstring(modifiers);
}

void MouseScript::activate(GraphicsCanvas& canvas) {
    SplitViewMgr* const views = SplitViewMgr::get();
    // Without this return, each click on the active canvas would add a line to the recording.
    if (views->activeCanvas() == &canvas)
        return;
    views->activeCanvas(&canvas);
    const auto canvases = GraphicsCanvas::allCanvases();
    const auto own = std::ranges::find(canvases, &canvas);
    // Recorded, since a replay applies the cameras and styles of the next lines to the active canvas.
    if (canvases.size() > 1 && own != canvases.end())
        CommandTranscript::write(L"Canvas.Activate " + std::to_wstring(own - canvases.begin() + 1));
}

static const Ks::TextCommandFunction activateText{
    "Canvas", "Activate", "<number> Turns to one of several canvases; the first is 1", "%s",
    [](const Ks::TextCommandParameters& parameters) -> Ks::TextCommandResult {
        const auto canvases = GraphicsCanvas::allCanvases();
        // A negative number becomes a huge unsigned one, so the upper limit rejects it too.
        const auto number = std::size_t(parameters.parameterAsInt(0));
        if (number < 1 || number > canvases.size())
            return {1, L"There is no such canvas."};
        // Doesn't go through `MouseScript::activate`, which would write the command to the
        // transcript again.
        SplitViewMgr::get()->activeCanvas(canvases[number - 1]);
        return {};
    }};

static const Ks::TextCommandFunction mouseText{
    "Canvas", "Mouse",
    "<down|move|up|doubleClick|wheel> <x> <y> [button] [modifiers] Uses the mouse on the canvas", "",
    [](const Ks::TextCommandParameters& parameters) -> Ks::TextCommandResult {
        GraphicsCanvas* canvas = SceneUtilities::getActiveGraphicsCanvas();
        const auto* action = std::find(std::begin(names), std::end(names), parameters[0]);
        if (!canvas || action == std::end(names) || parameters.parameters() < 3)
            return {1, canvas ? L"Say what the mouse does, and where." : L"There is no canvas."};
        // Button and modifiers may be left out and then count as 0, which is enough for a plain
        // `move 120 80`.
        const auto number = [&](int i) {
            return i < parameters.parameters() ? parameters.parameterAsInt(i) : 0;
        };
        MouseScript::play(*canvas, MouseScript::Action(action - names), {number(1), number(2)}, number(3),
                          number(4));
        return {};
    }};

}  // namespace Ku
