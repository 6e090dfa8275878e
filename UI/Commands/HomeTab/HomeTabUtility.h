#pragma once

#include "Platform/Base/Option.h"

#include <array>

namespace Ku {

/// The user's choices in the pages of the home tab.
class UIHomeTabOptionGroup : public Ks::OptionGroup {
public:
    static UIHomeTabOptionGroup* get();

    Ks::Option<Ks::IString> recentViewType{"AppHome_RecentPivot_ViewType", L"grid", this};
    Ks::Option<Ks::IString> projectsViewType{"AppHome_ProjectsPivot_ViewType", L"grid", this};
    Ks::Option<Ks::IString> samplesViewType{"AppHome_SamplesPivot_ViewType", L"grid", this};
    /// A JSON object with the last location under Projects, for each hub.
    Ks::Option<Ks::IString> projectsLocation{"AppHome_ProjectsPivot_Location", L"", this};
    Ks::Option<Ks::IString> globalSearchHistory{"AppHome_GlobalSearch_History", L"{}", this};

    /// The options for the view types, by the names that the page uses for its sections, the pivots.
    std::array<std::pair<const char*, Ks::Option<Ks::IString>*>, 3> viewTypes() {
        return {{{"NavItemRecentData", &recentViewType},
                 {"NavItemWorkspaces", &projectsViewType},
                 {"SamplesData", &samplesViewType}}};
    }

private:
    UIHomeTabOptionGroup() : OptionGroup("UIHomeTabOptionGroup") {}
};

/// Functions that the home tab's controllers, pages and message handlers share.
namespace Commands::HomeTabUtility {

/// A JSON object with one member.
Ks::JSONNode objectWith(const char* key, const auto& value) {
    const Ks::JSONNode json;
    json[key] = value;
    return json;
}

/// {"id", "sourceId", "name"}; empty without a hub. Both ids are the same.
Ks::JSONNode describeCurrentHub();
/// The ids of product, user and session, as JSON text.
Ks::HString buildAnalyticsMetaData();
void createOrJoinTeam();
/// Whether to show the form that asks new users for their field of work.
bool shouldLaunchPersonalization();
/// Adds the user's field of work: its number as "intent" and its name as "localizedIntentName".
void describeUserIntent(const Ks::JSONRef& json);

/// Returns the project and folder that the user last opened under Projects, in the JSON that the page has
/// sent. Empty if no location was saved for this hub.
Ks::HString getProjectsLocationForHub(const Ks::HString& hubId);
void saveProjectsLocationForHub(const Ks::HString& hubId, const Ks::HString& location);

/// The migration status tells whether the data of the hub and its projects are ready for the home tab. If
/// they are, it is "PROJECT_MIGRATED". `getMigrationStatusMessage` explains the other values. Empty for an
/// unknown hub. If `cached` is false, requests the status from the service and waits briefly.
Ks::HString getHubMigrationStatus(const Ks::HString& hubId, bool cached);
/// Returns the cached status if the hub is known to be migrated. Otherwise requests it from the service.
Ks::HString getHubMigrationStatus(const Ks::HString& hubId);

/// Whether the data panel shows the page of the home tab. It never does if "configuration" is "production" in
/// the settings file. With `Unset`, the feature flag decides.
enum class EnableHomeTabCmdState { Unset, On, Off };
Ks::Option<int>& dataPanelChoice();
constexpr const char* dataPanelFlag = "data-hometab-inside-datapanel";

/// The name of the content panel in the log of timings.
constexpr const char* contentPanel = "Content Panel :: Selworth";
bool isApphomePerformanceLogsEnabled();
/// Logs a page's {"workflowName", "timeStarted"} if performance logging is on.
void logPerformanceTimings(const Ks::JSONRef& timing, const Ks::HString& source);
/// Logs a workflow with the current time if performance logging is on.
void logTiming(const Ks::HString& workflow, const Ks::HString& source);
/// Logs a page's {"message"}.
void logInformationMessage(const Ks::JSONRef& json);

}  // namespace Commands::HomeTabUtility
}  // namespace Ku
