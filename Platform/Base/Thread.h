#pragma once

#include <functional>
#include <thread>

namespace Ks {

/// Whether the caller is on the user-interface thread: the one that loaded this library.
bool isUIThread();

/// Keeps the window alive while the user-interface thread waits: handles events, tasks and delayed events
/// until `done` answers true or the time is over. Answers whether it is done. Without `takesInput`, what the
/// user presses meanwhile comes afterwards.
bool waitFor(const std::function<bool()>& done, int milliseconds, bool takesInput = true);

}  // namespace Ks
