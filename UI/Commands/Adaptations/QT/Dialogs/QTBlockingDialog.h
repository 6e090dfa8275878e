#pragma once

#include "Platform/Base/Text.h"

class QWidget;

namespace Ku {

/// Says that something can't go on, and offers at most one way out.
class QTBlockingDialog {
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
    int exec();

private:
    const Ks::IString title_, message_;
    const int variant_;
};

}  // namespace Ku
