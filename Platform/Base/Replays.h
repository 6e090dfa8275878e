#pragma once

#include <functional>

namespace Ks {

/// Adds a function that is called with true before a replay begins, and with false after it has ended.
/// Replays that another one has started belong to that one. The function that was added last is called first,
/// so that a module can finish what the user is doing before the modules below it look at the designs.
void addReplayObserver(std::function<void(bool begins)> observer);
/// Adds a function that is called before a recording begins. One that is still running gets the lines of what
/// the function does.
void addRecordingObserver(std::function<void()> observer);

}  // namespace Ks
