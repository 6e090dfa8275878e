#pragma once

#include "Platform/Base/Text.h"

#include <QtCore/QPoint>

namespace Ku {

class GraphicsCanvas;

/// Lets scripts use the mouse on a canvas as a person does: `Canvas.Mouse move 120 80`.
namespace MouseScript {
enum Action { down, move, up, doubleClick, wheel };

/// Sends real events. Buttons and modifiers are Qt's numbers. For `wheel`, `button` is the turn of the wheel,
/// with 120 for each notch.
void play(GraphicsCanvas& canvas, Action action, QPoint at, int button = 0, int modifiers = 0);
/// The text command for such an event, for recordings.
Ks::IString line(Action action, QPoint at, int button, int modifiers);
/// Makes a canvas the active one, as a click by the user does.
void activate(GraphicsCanvas& canvas);
}  // namespace MouseScript

}  // namespace Ku
