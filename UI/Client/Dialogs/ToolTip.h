#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Base/Text.h"

#include <QtCore/QTimer>

#include <map>

namespace Ku {

/// Tooltips whose place and delay the caller decides, for example for the tabs of designs. Most widgets have
/// Qt's own tooltips.
class ToolTip {
public:
    enum EParameter { position = 0, delay = 2 };
    /// The side of `place` on which the tooltip is shown.
    enum EPosition { above = 0, left = 1, right = 2, below = 3 };
    using Parameters = std::map<EParameter, int>;

    static ToolTip* get();
    static const Parameters& defaultParameters();

    /// `place` is in screen coordinates, the delay in milliseconds. The text may be rich text, so names have
    /// to be escaped with Strings::sanitizeName.
    void show(const Ks::IString& text, const Ks::Rect2& place,
              const Parameters& parameters = defaultParameters());
    void hide();

private:
    ToolTip();
    QTimer timer_;
    std::function<void()> pending_;
};

}  // namespace Ku
