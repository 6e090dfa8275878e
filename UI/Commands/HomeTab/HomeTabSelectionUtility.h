#pragma once

namespace Ku::Commands {

/// Whether there is a home tab, and the way to it.
class HomeTabSelectionUtility {
public:
    static bool isHomeTabEnabled();
    /// Whether the window shows it now.
    static bool isHomeTabShown();
    /// Unless forced, only where there is a home tab.
    static void showHomeTab(bool force);
    /// Loads its page anew, if it is there.
    static void reloadUDAHomeTab();
    /// Tells its page that the user stays in the hub.
    static void hubSwitchCancelled();
};

namespace HomeTabUtility {
/// Whether the data panel shows the home tab's page.
bool isHomeTabDataPanelEnabled();
}  // namespace HomeTabUtility

}  // namespace Ku::Commands
