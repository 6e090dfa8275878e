#pragma once

#include <functional>

namespace Ks {

/// Sets the function that is called with true before a replay begins, and with false after it has ended.
/// Replays that another one has started belong to that one.
void setReplayObserver(std::function<void(bool begins)> observer);

}  // namespace Ks
