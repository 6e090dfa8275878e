/*
 * Collects what the home tab's pages need to know about hub, product and user, keeps their saved
 * locations, and writes their messages to the log. The functions hold no state of their own: they
 * read the cloud browser, the services, the flags and the option groups at each call. Results for
 * pages are built as JSON. Text from a page's JSON goes through `oneLine` before it is logged.
 */
#include "UI/Commands/HomeTab/HomeTabUtility.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/Utility.h"
#include "Platform/Base/VDPWrapper.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Commands/Cloud/Session/HubsData.h"
#include "UI/Commands/FirstLaunch/FirstLaunchMgr.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"

namespace Ku {

// The constructor is private, so all callers share this one instance, which is created on the
// first call.
UIHomeTabOptionGroup* UIHomeTabOptionGroup::get() {
    static UIHomeTabOptionGroup group;
    return &group;
}

namespace Commands {

using Ks::CloudBrowser::Browser;

namespace {

/// Returns the text as one short line, so that a page can't forge or flood the log.
Ks::HString oneLine(const Ks::JSONRef& text) {
    constexpr int longest = 1000;
    // Cutting comes first, so that only 1000 characters have to be processed even if a page sends
    // a huge text. `simplified` then turns each run of white space, including line breaks, into
    // one space and trims the ends: "a", two line breaks and "b" become "a b".
    return Ks::toQString(text.asHString()).left(longest).simplified().toStdString();
}

// Stored text that isn't a JSON object counts as having no locations, so callers can look up a hub
// without checking. The next save then replaces that text.
Ks::JSONNode projectsLocations() {
    const Ks::JSONNode stored(Ks::ToHString(UIHomeTabOptionGroup::get()->projectsLocation()));
    return stored.isObject() ? stored : Ks::JSONNode();
}

}  // namespace

Ks::JSONNode HomeTabUtility::describeCurrentHub() {
    // `const` only fixes the variable. Members can still be added, here and in the functions
    // below.
    const Ks::JSONNode json;
    if (const auto hub = Browser::get()->currentTenant()) {
        json["id"] = hub->id();
        json["sourceId"] = hub->id();
        json["name"] = hub->name();
    }
    return json;
}

Ks::HString HomeTabUtility::buildAnalyticsMetaData() {
    AnalyticsMgr::get()->updateUserId();
    const auto* usage = Ks::VDPWrapper::get();
    const auto* edition = Ks::Services::ApplicationEditionService::get();
    const Ks::JSONNode json;
    json["product_build_id"] = Ks::SoftwareVersion::currentSoftwareVersion();
    json["product_line_name"] = edition->frontFacingProductName();
    json["product_release_id"] = Ks::SoftwareVersion::productReleaseId();
    json["product_id_provider"] = "local";
    json["product_id"] = edition->productName();
    json["user_id"] = usage->zephyroId();
    json["vdp_session_id"] = usage->sessionId();
    return json.stringify();
}

void HomeTabUtility::createOrJoinTeam() {
    auto context = CommandContext::activeContext(CommandContext::newFile);
    CommandMgr::get()->executeCommand(L"JoinTeamCommand", context);
}

bool HomeTabUtility::shouldLaunchPersonalization() {
    return FirstLaunchMgr::get()->shouldLaunchPersonalization();
}

void HomeTabUtility::describeUserIntent(const Ks::JSONRef& json) {
    using Options = Ks::GeneralOptionGroup;
    const std::uint32_t intent = Options::get()->userIntent();
    json["intent"] = std::to_string(intent);
    // The name is never looked up for a value below `eDesign`. For such a value, "intent" still
    // has the stored number, while the name is that of `eDesign`.
    json["localizedIntentName"] = Options::userIntentName(std::max<std::uint32_t>(intent, Options::eDesign));
}

Ks::HString HomeTabUtility::getProjectsLocationForHub(const Ks::HString& hubId) {
    return projectsLocations()[hubId].asHString();
}

void HomeTabUtility::saveProjectsLocationForHub(const Ks::HString& hubId, const Ks::HString& location) {
    // The option holds the locations of all hubs in one text. It is read first and written back as
    // a whole, so that saving a location for one hub keeps those of the others.
    const Ks::JSONNode locations = projectsLocations();
    locations[hubId] = location;
    UIHomeTabOptionGroup::get()->projectsLocation(locations.toIString());
}

Ks::HString HomeTabUtility::getHubMigrationStatus(const Ks::HString& hubId, bool cached) {
    // Must happen before the hubs are read below, or the result would still be the old status.
    if (!cached)
        refreshHubs();
    const Ks::JSONNode hubs(Browser::get()->hubsDataJson());
    for (const Ks::JSONRef& hub : hubs["success"]["body"]["objects"].children()) {
        // An empty id must not match, since an entry without "hubId" could otherwise be taken for
        // the requested hub.
        if (!hubId.empty() && hub["hubId"].asHString() == hubId)
            return hub["udaHubMigrationStatus"].asHString();
    }
    return {};
}

Ks::HString HomeTabUtility::getHubMigrationStatus(const Ks::HString& hubId) {
    const Ks::HString known = getHubMigrationStatus(hubId, true);
    // Only "PROJECT_MIGRATED" is accepted from the cache. Any other status may have changed since,
    // and an empty one may belong to a hub that isn't in the cache yet, so both cost a request and
    // its wait.
    return known == "PROJECT_MIGRATED" ? known : getHubMigrationStatus(hubId, false);
}

Ks::Option<int>& HomeTabUtility::dataPanelChoice() {
    return UIInternalOptionGroup::get()->option<int>("Dashboard_HomeTabEnabled",
                                                     int(EnableHomeTabCmdState::Unset));
}

// The production setting outweighs the user's choice, and the choice outweighs the flag. For
// example, `On` gives true even if the flag is off, while `Unset` gives false then. A stored
// number that is neither `On` nor `Off` acts like `Unset`.
bool HomeTabUtility::isHomeTabDataPanelEnabled() {
    if (Ks::ApplicationOptions::isProductionConfig())
        return false;
    const auto choice = EnableHomeTabCmdState(dataPanelChoice()());
    return choice == EnableHomeTabCmdState::On ||
           (choice != EnableHomeTabCmdState::Off && Ks::FlagsManager::get()->isOn(dataPanelFlag, false));
}

// Either the environment variable, in upper or lower case, or the option is enough.
bool HomeTabUtility::isApphomePerformanceLogsEnabled() {
    return Ks::Strings::equalIgnoringCase(Ks::OS::platformGetEnvironmentVariable("APPLOG_FOR_PERFORMANCE"),
                                          L"YES") ||
           Ks::GeneralOptionGroup::get()->logApphomePerfomance();
}

void HomeTabUtility::logPerformanceTimings(const Ks::JSONRef& timing, const Ks::HString& source) {
    if (isApphomePerformanceLogsEnabled())
        Ks::appLog(Ks::LogType::information, "Hometab Workflows :: " + source +
                                                 " :: " + oneLine(timing["workflowName"]) +
                                                 " :: " + oneLine(timing["timeStarted"]));
}

void HomeTabUtility::logTiming(const Ks::HString& workflow, const Ks::HString& source) {
    const Ks::JSONNode timing;
    timing["workflowName"] = workflow;
    // The C locale keeps the names of months in English, whatever the language of the system is.
    timing["timeStarted"] =
        QLocale::c().toString(QDateTime::currentDateTime(), "yyyy-MMM-dd hh:mm:ss.zzz").toStdString();
    // Uses the members that a page sends, so entries from the program and from pages have the same
    // format in the log.
    logPerformanceTimings(timing, source);
}

// Doesn't depend on the switch for performance logging, unlike the timings.
void HomeTabUtility::logInformationMessage(const Ks::JSONRef& json) {
    Ks::appLog(Ks::LogType::information, oneLine(json["message"]));
}

}  // namespace Commands
}  // namespace Ku
