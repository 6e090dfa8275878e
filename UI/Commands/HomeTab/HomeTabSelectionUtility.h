#pragma once

#include "Platform/Base/Text.h"

namespace Ku::Commands {

enum class HomeTabType { NoHomeTab = -1, UDAHomeTab = 1 };

/// The reason why the home tab isn't available. It only supports hubs with the edition "business" and the
/// product "veltra".
enum class UDAHomeTabLaunchError {
    NoError,
    FlagDisabled,
    MigrationPending,  // never returned
    BimHub,
    OtherProductHub,
    PersonalHub,
    NonBrandedHub,  // neither "business" nor "personal"
    UnknownError
};

/// Tells whether the home tab is available, and shows it.
class HomeTabSelectionUtility {
public:
    /// Whether the home tab is available: its feature flag is on, and it supports all hubs of the user.
    /// Online, this is false until the hubs are loaded. It is always false if the environment variable
    /// KORVANE_OFFSCREEN_MODE is "OSMESA". In tests, and when the program runs as part of a service, it is
    /// also false, unless the text command `Test.Switch isZeroDocTestingEnabled on` has been run.
    static bool isHomeTabEnabled();
    /// Stores whether this user can have the home tab as the start-up screen. If not, the user's preference
    /// for it has no effect.
    static void updateStartupExperience();
    static UDAHomeTabLaunchError getCurrentUDAHomeTabLaunchError();
    /// The unsupported hub, as "Name (id)".
    static Ks::IString getNotSupportedHubName();
    /// Makes the next call of `isHomeTabEnabled` check the hubs again.
    static void resetParsingCheck();

    /// Whether the home tab is a single page, and not a side panel and a content panel.
    static bool isOnSingleBrowser();
    /// Whether the window currently shows the home tab.
    static bool isHomeTabShown();
    /// Shows the home tab if it is available; with `force`, even if it isn't.
    static void showHomeTab(bool force);
    static void launchUDAHomeTab();
    /// Closes the home tab and launches it again.
    static void reloadUDAHomeTab();
    /// Shows the project's files in the home tab. Returns false if the home tab isn't shown or the
    /// project is unknown.
    static bool openProject(const Ks::HString& projectId);
    /// The id of the folder that was last open in the home tab, also while the user works on a design. Empty
    /// if another list, such as the recent designs, was opened after it.
    static Ks::HString openFolderId();
    /// Makes the home tab show the current hub again, after the user has selected another one there and has
    /// then cancelled the switch.
    static void hubSwitchCancelled();

    /// The type of the launched home tab.
    static HomeTabType getCurrentActiveHomeTab();
    static bool isHomeTabDefaultStartupPreviewOptionOpted();
    static void hideTextCommandsOnHomeIfNeeded();

    static constexpr const char* startupPreviewFeature = "general.home-tab-default-startup-preview";
};

namespace HomeTabUtility {
/// Whether the data panel shows the page of the home tab.
bool isHomeTabDataPanelEnabled();
}  // namespace HomeTabUtility

}  // namespace Ku::Commands
