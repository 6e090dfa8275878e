#pragma once

#include <algorithm>

namespace Ku {

/// What is selected in a design, and what lies under the mouse.
class SelectionMgr {
public:
    /// While suspended, as often as resumed, clicks into the canvas select nothing.
    void suspendSelection() { ++suspended_; }
    void resumeSelection() { suspended_ = std::max(0, suspended_ - 1); }
    bool isSuspended() const { return suspended_ > 0; }

private:
    int suspended_ = 0;
};

}  // namespace Ku
