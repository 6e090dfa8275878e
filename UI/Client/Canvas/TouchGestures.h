#pragma once

namespace Ku {

/// What fingers do on a touchpad, beside scrolling.
namespace TouchGestures {
void active(bool value);
/// Fingers that pinch also scroll a little, then and for a moment after: that is no turn of the wheel.
bool takeTheWheel();
}  // namespace TouchGestures

}  // namespace Ku
