/*
 * Tells whether a wheel event falls within a touchpad gesture or the 250 milliseconds after it;
 * before the first gesture has ended, the timer is invalid and does not count.
 */
#include "UI/Client/Canvas/TouchGestures.h"

#include <QtCore/QElapsedTimer>

namespace Ku {

namespace {

constexpr int afterglow = 250;

struct State {
    bool active = false;
    QElapsedTimer sinceEnd;
} state;

}  // namespace

void TouchGestures::active(bool value) {
    state.active = value;
    if (!value)
        state.sinceEnd.start();
}

bool TouchGestures::takeTheWheel() {
    return state.active || (state.sinceEnd.isValid() && !state.sinceEnd.hasExpired(afterglow));
}

}  // namespace Ku
