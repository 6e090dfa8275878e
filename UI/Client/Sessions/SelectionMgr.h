#pragma once

#include "Platform/Data/Documents/Selection.h"

namespace Ku {

/// What is selected in a design, and what lies under the mouse.
class SelectionMgr {
public:
    Ks::SelectionSet* selectionSet() { return &selection_; }
    Ks::SelectionSet* highlightSet() { return &highlight_; }
    /// While suspended, as often as resumed, clicks into the canvas select nothing.
    void suspendSelection() { ++suspended_; }
    void resumeSelection() { suspended_ = std::max(0, suspended_ - 1); }
    bool isSuspended() const { return suspended_ > 0; }

    /// The selection of the active design, or null.
    static Ks::SelectionSet* activeSessionSelectionSet();

private:
    Ks::SelectionSet selection_, highlight_;
    int suspended_ = 0;
};

}  // namespace Ku
