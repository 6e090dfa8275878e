#pragma once

#include "Platform/Base/Text.h"

namespace Ku::Commands {

enum class HomeTabType { NoHomeTab = -1, UDAHomeTab = 1 };

/// Why there is no home tab.
enum class UDAHomeTabLaunchError {
    NoError,
    FlagDisabled,
    MigrationPending,
    BimHub,
    OtherProductHub,
    PersonalHub,
    NonBrandedHub,
    UnknownError
};

/// Whether there is a home tab, and the way to it.
class HomeTabSelectionUtility {
public:
    /// There is none for a user with a hub that it can't show, such as a personal one.
    static bool isHomeTabEnabled();
    /// Lets the program begin in the home tab, if there is one for the user who has signed in.
    static void updateStartupExperience();
    static UDAHomeTabLaunchError getCurrentUDAHomeTabLaunchError();
    /// "Name (id)" of the hub that stands in the way.
    static Ks::IString getNotSupportedHubName();
    /// Has the next `isHomeTabEnabled` look at the hubs again.
    static void resetParsingCheck();

    /// Whether it is one page, or a side panel and a content panel.
    static bool isOnSingleBrowser();
    /// Whether the window shows it now.
    static bool isHomeTabShown();
    /// Unless forced, only where there is a home tab.
    static void showHomeTab(bool force);
    static void launchUDAHomeTab();
    /// Closes it and launches it again.
    static void reloadUDAHomeTab();
    /// Shows the project's files in the home tab. False when the user is elsewhere.
    static bool openProject(const Ks::HString& projectId);
    /// The user chose another hub in the home tab, but stays where he is.
    static void hubSwitchCancelled();

    /// The type of the launched home tab.
    static HomeTabType getCurrentActiveHomeTab();
    static bool isHomeTabDefaultStartupPreviewOptionOpted();
    static void hideTextCommandsOnHomeIfNeeded();

    static constexpr const char* startupPreviewFeature = "general.home-tab-default-startup-preview";
};

namespace HomeTabUtility {
/// Whether the data panel shows the home tab's page.
bool isHomeTabDataPanelEnabled();
}  // namespace HomeTabUtility

}  // namespace Ku::Commands
