#pragma once

namespace Ku {

/// Quick Setup, the palette of first steps beside a design.
class QTProductTutorial {
public:
    static void ShowLearningPanel();
    static void HideLearningPanel();
    static bool LearningPanelVisible();
    /// True while the window shows a layout without the palette.
    static bool IsLearningPaletteCommandUnavailable();
};

}  // namespace Ku
