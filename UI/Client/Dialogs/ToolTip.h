#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Base/Text.h"

#include <QtCore/QTimer>

#include <map>

namespace Ku {

/// The tooltip of everything that is not a plain widget: tabs, drawn controls, parts of a list.
class ToolTip {
public:
    enum EParameter { position = 0, delay = 2 };
    /// On which side of its place the tooltip stands.
    enum EPosition { above = 0, left = 1, right = 2, below = 3 };
    using Parameters = std::map<EParameter, int>;

    static ToolTip* get();
    static const Parameters& defaultParameters();

    /// `place` is in screen coordinates, the delay in milliseconds. The text may be rich: names of designs
    /// and people go through Strings::sanitizeName first.
    void show(const Ks::IString& text, const Ks::Rect2& place,
              const Parameters& parameters = defaultParameters());
    void hide();

private:
    ToolTip();
    QTimer timer_;
    std::function<void()> pending_;
};

}  // namespace Ku
