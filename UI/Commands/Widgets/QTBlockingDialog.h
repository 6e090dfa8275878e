#pragma once

#include "Platform/Base/Text.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

namespace Ku {

/// Says that something can't go on, and offers at most one way out.
class QTBlockingDialog : public QTFrameWindow {
    Q_OBJECT
public:
    enum Variant {
        ok = 0,
        details = 1,
        requestAccess = 2,
        referenceDetails = 3,
        joinProject = 4,
        openDesign = 5
    };

    /// The message is rich text: names go through Strings::sanitizeName first.
    QTBlockingDialog(QWidget* parent, const Ks::IString& title, const Ks::IString& message, int variant);
    /// 1 when the user takes the way out, else 0.
    int ask();

private:
    const int variant_;
};

}  // namespace Ku
