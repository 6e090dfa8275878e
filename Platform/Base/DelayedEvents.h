#pragma once

#include "Platform/Base/Task.h"

namespace Ks {

/// Delivers the events that wait for the user-interface thread until the time is over, at least one of them.
/// False when some are left for the next call. `DelayedEventMgr::fireEvents` delivers them all.
bool fireEventsUntil(Tasks::Clock::time_point until);

}  // namespace Ks
