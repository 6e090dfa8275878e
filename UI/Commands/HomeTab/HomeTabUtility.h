#pragma once

#include "Platform/Base/Option.h"

#include <array>

namespace Ku {

/// The choices that the user made in the home tab's pages.
class UIHomeTabOptionGroup : public Ks::OptionGroup {
public:
    static UIHomeTabOptionGroup* get();

    Ks::Option<Ks::IString> recentViewType{"AppHome_RecentPivot_ViewType", L"grid", this};
    Ks::Option<Ks::IString> projectsViewType{"AppHome_ProjectsPivot_ViewType", L"grid", this};
    Ks::Option<Ks::IString> samplesViewType{"AppHome_SamplesPivot_ViewType", L"grid", this};
    /// A JSON object with the place last shown under Projects, for each hub.
    Ks::Option<Ks::IString> projectsLocation{"AppHome_ProjectsPivot_Location", L"", this};
    Ks::Option<Ks::IString> globalSearchHistory{"AppHome_GlobalSearch_History", L"{}", this};

    /// The view types, by the page's names for its pivots.
    std::array<std::pair<const char*, Ks::Option<Ks::IString>*>, 3> viewTypes() {
        return {{{"NavItemRecentData", &recentViewType},
                 {"NavItemWorkspaces", &projectsViewType},
                 {"SamplesData", &samplesViewType}}};
    }

private:
    UIHomeTabOptionGroup() : OptionGroup("UIHomeTabOptionGroup") {}
};

/// What the home tab's controllers, pages and message handlers share.
namespace Commands::HomeTabUtility {

/// A JSON object with one member.
Ks::JSONNode objectWith(const char* key, const auto& value) {
    const Ks::JSONNode json;
    json[key] = value;
    return json;
}

/// {"id", "sourceId", "name"}; empty without a hub.
Ks::JSONNode describeCurrentHub();
/// The ids of product, user and session, as JSON text.
Ks::HString buildAnalyticsMetaData();
void createOrJoinTeam();
/// Whether the user is new, and has yet to say what he works on.
bool shouldLaunchPersonalization();
/// Adds "intent" and "localizedIntentName".
void describeUserIntent(const Ks::JSONRef& json);

/// Empty when the user has not been anywhere in this hub.
Ks::HString getProjectsLocationForHub(const Ks::HString& hubId);
void saveProjectsLocationForHub(const Ks::HString& hubId, const Ks::HString& location);

/// Empty for an unknown hub. Unless `cached`, it asks the service, and waits for it a short time only.
Ks::HString getHubMigrationStatus(const Ks::HString& hubId, bool cached);
/// The same, but it asks the service only while the hub is not known to be migrated.
Ks::HString getHubMigrationStatus(const Ks::HString& hubId);

/// Whether the data panel shows the home tab's page; while it is unset, the flag decides.
enum class EnableHomeTabCmdState { Unset, On, Off };
Ks::Option<int>& dataPanelChoice();
constexpr const char* dataPanelFlag = "data-hometab-inside-datapanel";

/// The source of timings about lists and their items.
constexpr const char* contentPanel = "Content Panel :: Selworth";
bool isApphomePerformanceLogsEnabled();
/// Logs a page's {"workflowName", "timeStarted"}, when performance logging is on.
void logPerformanceTimings(const Ks::JSONRef& timing, const Ks::HString& source);
/// The same for something that happens now.
void logTiming(const Ks::HString& workflow, const Ks::HString& source);
/// Logs a page's {"message"}.
void logInformationMessage(const Ks::JSONRef& json);

}  // namespace Commands::HomeTabUtility
}  // namespace Ku
