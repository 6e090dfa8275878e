#pragma once

#include "Platform/Base/Task.h"

namespace Ks {

/// Delivers events that wait for the user-interface thread, at least one of them. Stops at the time `until`,
/// and returns false if some remain for the next call. `DelayedEventMgr::fireEvents` has no time limit.
bool fireEventsUntil(Tasks::Clock::time_point until);

}  // namespace Ks
