#pragma once

#include "Platform/Data/Documents/Transaction.h"

namespace Ku {

/// An additional base class for commands that change the design while they run. Each change is a step. Until
/// the command ends, only its own steps can be undone. If another command replaces it, its steps stay.
class StepwiseChanges {
public:
    bool isWithinReach(const Ks::Transaction& step) const { return step.id() > before_; }

protected:
    explicit StepwiseChanges(const Ks::TransactionMgr& history) {
        const Ks::Transaction& all = *history.sessionTransaction();
        for (const Ks::Changes* steps : {&all.doneChanges(), &all.undoneChanges()})
            if (!steps->empty())
                before_ = std::max(before_, steps->back()->transaction()->id());
    }
    ~StepwiseChanges() = default;

private:
    int before_ = 0;
};

}  // namespace Ku
