#pragma once

#include "UI/Client/Dialogs/QTFrameWindow.h"

namespace Ku {

/// Explains the kinds of design, before the user chooses one for the first time.
class QTPartAssemblyGuideDlg : public QTFrameWindow {
public:
    explicit QTPartAssemblyGuideDlg(QWidget* parent);
};

}  // namespace Ku
