#pragma once

namespace Ku {

/// Gestures on a touchpad other than scrolling. The canvas calls `active` when one begins or ends.
namespace TouchGestures {
void active(bool value);
/// Returns whether a wheel event belongs to a pinch gesture: fingers that pinch also scroll a little, even
/// shortly after the gesture.
bool takeTheWheel();
}  // namespace TouchGestures

}  // namespace Ku
