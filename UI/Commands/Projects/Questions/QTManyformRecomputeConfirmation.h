#pragma once

#include "UI/Client/Dialogs/QTFrameWindow.h"

#include <set>

namespace Ku {

/// Warns that files of other CAD systems should be updated in the system that created them. The dialog is
/// accepted by "Update anyway".
class QTManyformRecomputeConfirmation : public QTFrameWindow {
public:
    explicit QTManyformRecomputeConfirmation(const std::set<std::wstring>& assemblyNames);
    bool learnMoreClicked() const { return learnMoreClicked_; }

private:
    bool learnMoreClicked_ = false;
};

}  // namespace Ku
