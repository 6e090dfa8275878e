#pragma once

#include <functional>
#include <thread>

namespace Ks {

/// Whether the caller runs on the user-interface thread, which is the thread that has loaded this library.
bool isUIThread();

/// Waits until `done` returns true or the time is over, and returns the last result of `done`. On the
/// user-interface thread, events and tasks are handled meanwhile, so that the window can be used. If
/// `takesInput` is false or a script runs, the user's input is handled only after the wait. But a script can
/// always be cancelled.
bool waitFor(const std::function<bool()>& done, int milliseconds, bool takesInput = true);

/// Calls `work` with each number below `count`, several at once on threads of their own, and returns when all
/// have ended. For work that mostly waits for the disk.
void severalAtOnce(std::size_t count, const std::function<void(std::size_t)>& work);

}  // namespace Ks
