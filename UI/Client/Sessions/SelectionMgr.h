#pragma once

#include "Platform/Data/Documents/Selection.h"

namespace Ku {

/// The selection of a design, and the object under the mouse.
class SelectionMgr {
public:
    Ks::SelectionSet* selectionSet() { return &selection_; }
    Ks::SelectionSet* highlightSet() { return &highlight_; }
    /// While suspended, clicks into the canvas select nothing. Each call needs its own `resumeSelection`.
    void suspendSelection() { ++suspended_; }
    void resumeSelection() { suspended_ = std::max(0, suspended_ - 1); }
    bool isSuspended() const { return suspended_ > 0; }

    /// The selection of the active design, or null.
    static Ks::SelectionSet* activeSessionSelectionSet();
    /// `SelectionSet::only` for the active design.
    template <class T>
    static T* onlySelection() {
        const Ks::SelectionSet* const selection = activeSessionSelectionSet();
        return selection ? selection->only<T>() : nullptr;
    }

private:
    Ks::SelectionSet selection_, highlight_;
    int suspended_ = 0;
};

}  // namespace Ku
