#include "UI/Commands/HomeTab/HomeTab.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Commands/CDE/PageCommandList.h"
#include "UI/Commands/HomeTab/HomeTabUtility.h"
#include "UI/Commands/HomeTab/PanelDefinitions.h"
#include "UI/Commands/HomeTab/Schemas/Schemas.h"

namespace Ku::Commands {

using Ks::CloudBrowser::Browser;
using Ks::CloudBrowser::Tenant;
namespace Schemas = HomeTabSchemas;

namespace {

void log(const Ks::HString& text) {
    Ks::appLog(Ks::LogType::information, text);
}

/// The commands behind the page's buttons and menus.
const PageCommandList& offered() {
    static const PageCommandList list{L"NewDocumentCommand", L"OpenDocumentCommand", L"UploadCommand",
                                      L"CyclonOpenAttachmentCommand", L"HistoryCommand"};
    return list;
}

Ks::JSONNode buildLocalisedStringsData() {
    const Ks::JSONNode json;
    json["homeTabLocalizedStrings"] = Schemas::getHomeTabLocalizedStrings();
    json["milestoneLocalizedStrings"] = Schemas::getMilestoneLocalizedStrings();
    json["multiSeatDialogLocalizedStrings"] = Schemas::getMultiSeatDialogLocalizedStrings();
    return json;
}

Ks::JSONNode buildSchemaData() {
    const Ks::JSONNode json;
    json["getSamplesProjectSchema"] = Schemas::getSamplesProjectSchema();
    json["filesFolderOfflineSchema"] = Schemas::getFilesFolderOfflineSchema();
    json["filesSampleFolderOfflineSchema"] = Schemas::getFilesSampleFolderOfflineSchema();
    return json;
}

Ks::JSONNode buildUserSupportedActions() {
    const Ks::JSONNode json;
    json["contextMenus"] = Schemas::getContextMenuSchema();
    json["toolbarButtons"] = Schemas::getToolbarButtonsSchema();
    json["contextMenuOptions"] = Schemas::getSidePanelContextMenuOptions();
    json["primaryActionsData"] = Schemas::getNewDocumentTypes();
    auto* const options = UIHomeTabOptionGroup::get();
    const Ks::JSONRef persisted = json["persistedUIOptions"];
    for (const auto& [pivot, viewType] : options->viewTypes())
        persisted["viewTypes"][pivot] = viewType->value();
    persisted["globalSearchHistory"] = options->globalSearchHistory();
    return json;
}

Ks::JSONNode buildAppOperationalData(const Tenant* hub, const Ks::HString& appHomeId) {
    const Ks::JSONNode json;
    if (hub)
        json["hubRole"] = hub->role();
    json["appHomeId"] = appHomeId;
    json["analyticsMetaData"] = HomeTabUtility::buildAnalyticsMetaData();
    return json;
}

/// Empty for a combination of several intents.
const char* userIntentName() {
    static constexpr const char* names[] = {"eOther",       "eDesign",     "eCAM",       "eGenerative",
                                            "eElectronics", "eSimulation", "eSurfacing", "eDrawing"};
    const std::uint32_t intent = Ks::GeneralOptionGroup::get()->userIntent();
    if (intent == Ks::GeneralOptionGroup::eNotSelectedYet)
        return "eNotSelectedYet";
    const auto bit = std::size_t(std::countr_zero(intent));
    return std::has_single_bit(intent) && bit < std::size(names) ? names[bit] : "";
}

Ks::JSONNode buildMiscellaneousData(const Tenant* hub, const Ks::JSONRef& scope) {
    const Ks::JSONNode json;
    if (hub)
        json["defaultSelectedScopeName"] = hub->name();
    json["currentFirstIntent"] = userIntentName();
    json["enablePerformanceLogs"] = HomeTabUtility::isApphomePerformanceLogsEnabled();
    json["cdeLogLevel"] = Ks::GeneralOptionGroup::get()->cdeLogLevel();
    json["lookUp"] = scope["lookUp"];
    return json;
}

}  // namespace

HomeTab::HomeTab() : HomeTabPage(HomeTabDef::get(), "HomeTabJsObjectIdentifier") {
    on("run", &offered(), &PageCommandList::run);
}

void HomeTab::onGetInputData(const Ks::JSONNode& json) {
    log("Hometab Workflows :: Selworth :: Right panel initialization started.");
    const auto hub = Browser::get()->currentTenant();
    const Ks::JSONNode scope = describeScope(false);
    json["localisedStringsData"] = buildLocalisedStringsData();
    json["userAccessData"]["isUserAdmin"] = scope["isUserAdmin"].asBool();
    json["schemaData"] = buildSchemaData();
    json["sidePanelData"] = buildSidePanelData();
    json["userSupportedActions"] = buildUserSupportedActions();
    json["appStateInfo"] = buildAppStateInfo(scope);
    json["rootNavigationDatum"] = HomeTabUtility::describeCurrentHub();
    json["appOperationalData"] = buildAppOperationalData(hub.get(), getAppHomeId());
    json["miscellaneusData"] = buildMiscellaneousData(hub.get(), scope);
    json["commands"] = offered().toJson();
    handlers_.recents.getInputData(json["recentDocuments"]);
    setInitialHub(json);
}

Ks::JSONNode HomeTab::buildSidePanelData() {
    const Ks::JSONNode json;
    json["sidePanelPivots"] = Schemas::getSidePanelPivots();
    json["sidePanelLinks"] = Schemas::getSidePanelLinks();
    json["defaultSelectedScope"] = Browser::get()->currentHubId();
    if (const auto saved = pageState["selectedPivot"].asHString(); restoresPageState() && !saved.empty()) {
        json["selectedPivot"] = saved;
        return json;
    }
    const bool isNewUser = HomeTabUtility::shouldLaunchPersonalization();
    for (const Ks::JSONNode& place : {pageState, json}) {
        place["selectedPivot"] =
            contentTypeToHString(isNewUser ? ContentType::MyVeltra : ContentType::Recents);
        place["defaultPivot"] = isNewUser ? "myveltra" : "recent";
    }
    static bool reported = false;
    if (isNewUser && !std::exchange(reported, true))
        sendAnalyticsEvent("MyVeltraShownAsDefault");
    return json;
}

Ks::JSONNode HomeTab::buildAppStateInfo(const Ks::JSONRef& scope) const {
    const Ks::JSONNode json;
    json["dapEnabled"] = Ks::ProductUsageDataGroup::get()->dapEnabled() ? "true" : "false";
    json["workingOnline"] = workingOnline();
    json["overlayEnabled"] = true;
    for (const char* right : {"canCreateControlledProject", "canCreateLibraryProject"}) {
        if (scope.exists(right))
            json[right] = scope[right];
    }
    json["intentSelectorLaunched"] = HomeTabUtility::shouldLaunchPersonalization();
    json["keepOldSubscriptions"] = true;
    json["themeDensity"] = "high";
    json["isBrightwaterEnabled"] = Ks::Utility::isBrightwaterOptInEnabledHub();
    return json;
}

void HomeTab::setInitialHub(const Ks::JSONRef& json) {
    recordCurrentHub();
    const auto hub = Browser::get()->currentTenant();
    if (!hub)
        return log("Hometab Workflows :: Selworth :: We dont have Initial Hub to set.");
    const Ks::HString status = HomeTabUtility::getHubMigrationStatus(hub->id());
    json["hubMigrationStatus"] = status;
    log("Hometab Workflows :: Selworth :: Initial Hub - " + hub->name() + ", HubMigrationStatus - " + status +
        " (" + Schemas::getMigrationStatusMessage(status) + ")");
}

void HomeTab::scopeSwitched() {
    log("ClientDelivery side :: Hub Switch : HomeTab::scopeSwitched");
    // The switch may have come from elsewhere. Recents are only sent for the hub on record.
    recordCurrentHub();
    const Ks::JSONNode event = describeScope(true);
    event["updateConfig"] = false;
    if (const auto hub = Browser::get()->currentTenant()) {
        event["hubRole"] = hub->role();
        event["hubMigrationStatus"] = HomeTabUtility::getHubMigrationStatus(hub->id(), true);
        if (Ks::Utility::isRegionalizationEnabled() &&
            std::exchange(lastRegion_, hub->region()) != hub->region()) {
            cdeDef()->readConfig();
            event["updateConfig"] = true;
        }
    }
    log("ClientDelivery side :: Hub Switch : Returning ScopeChanged evnt to hostapps");
    send("ScopeChanged", event);
}

}  // namespace Ku::Commands
