#pragma once

#include "Platform/Data/Documents/StepOrder.h"
#include "Platform/Data/Documents/Transaction.h"

namespace Ku {

/// An additional base class for commands that change the design while they run. Each change is a step. Until
/// the command ends, only its own steps can be undone. If another command replaces it, its steps stay.
/// Derived classes call `beginSteps` in `onBegin`, since the command that they replace makes its last step
/// before that.
class StepwiseChanges {
public:
    bool isWithinReach(const Ks::Transaction& step) const { return step.id() > before_; }

protected:
    ~StepwiseChanges() = default;
    void beginSteps() { before_ = Ks::StepOrder::last(); }

private:
    int before_ = Ks::StepOrder::last();
};

}  // namespace Ku
