#pragma once

namespace Ku {

/// Quick Setup, the palette of first steps beside a design.
class QTProductTutorial {
public:
    static void ShowLearningPanel();
    static void HideLearningPanel();
    static bool LearningPanelVisible();
    /// True while the window shows no layout that has the palette.
    static bool IsLearningPaletteCommandUnavailable();
};

}  // namespace Ku
