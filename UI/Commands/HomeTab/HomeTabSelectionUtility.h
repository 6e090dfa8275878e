#pragma once

namespace Ku::Commands {

/// Whether there is a home tab, and the way to it.
class HomeTabSelectionUtility {
public:
    static bool isHomeTabEnabled();
    static bool isHomeTabShown();
    /// Unless forced, only where there is a home tab.
    static void showHomeTab(bool force);
};

}  // namespace Ku::Commands
