#pragma once

#include "Platform/Base/Text.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

namespace Ku {

/// Tells the user that something is not possible, and may offer a button for a solution.
class QTBlockingDialog : public QTFrameWindow {
    Q_OBJECT
public:
    enum Variant {
        ok = 0,
        details = 1,
        requestAccess = 2,
        referenceDetails = 3,
        joinProject = 4,
        openDesign = 5,
        restore = 6
    };

    /// The message is rich text, so names have to be escaped with Strings::sanitizeName.
    QTBlockingDialog(QWidget* parent, const Ks::IString& title, const Ks::IString& message, int variant);
    /// Returns 1 if the user has pressed the button for the solution, else 0. If the program runs as part of
    /// a service, the dialog isn't shown, and only the variant `openDesign` returns 1.
    int ask();

private:
    const int variant_;
};

}  // namespace Ku
