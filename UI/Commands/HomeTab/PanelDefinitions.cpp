/*
 * Fills the configuration of the home tab's pages from feature flags, hub settings, application
 * options and the system's locale. A common update sets what all three pages need; the single page
 * and the content panel then add the switches for showing file properties, while the side panel
 * keeps the common set. Each definition is one static object, which an initializer creates early.
 * A separate JSON object repeats the property switches, built from the same list of flags.
 */
#include "UI/Commands/HomeTab/PanelDefinitions.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Utility.h"
#include "UI/Commands/CDE/CDEMgr.h"

#include <QtCore/QLocale>

namespace Ku {

namespace {

// Read by both configureProperties and scopeFeatureConfig, so a flag added here reaches a page
// with its configuration and also with a change of the hub.
constexpr const char* scopeFlags[] = {
    "veltra-extensibility-properties-collectionname", "veltra-vt-march-extensibility-features",
    "veltra-vt-may-extensibility-features", "veltra-me-sellworth-support", "veltra-pim-pp-extraction"};
constexpr const char* graphQLKey = "data-graphql-property-reads-writes-eventing";
constexpr const char* concurrencyKey = "veltra-concurrency-properties";

// Pairs the key that a page gets with the name of the application option that supplies its value.
constexpr std::pair<const char*, const wchar_t*> environment[] = {
    {"uda-cw-endpoint", L"cwUrl"},
    {"uda-l2fs-endpoint", L"l2fsUrl"},
    {"uda-l3events-endpoint", L"l3EventsUrl"},
    {"uda-l3enitityurn-prefix", L"l3EnitityurnPrefix"},
    {"uda-fss-endpoint", L"fssUrlWithoutVersion"},
    {"uda-ps-endpoint", L"psUrl"},
    {"environment", L"applicationType"},
    {"cyl-domain", L"cylDomain"},
    {"prodmodelGqlEndpoint", L"prodmodelGqlEndpoint"},
    {"prodmodel-gql-endpoint-internal", L"prodmodelGqlEndpointInternal"},
};

bool isOn(const char* flag) {
    return Ks::FlagsManager::get()->isOn(flag);
}

// Created at the start, so that the configuration file can change the definitions, and text commands can list
// them, before a page is shown.
const Ks::Initializer definitions("HomeTabDefinitions", [] {
    // Calling get is enough, since the first call constructs the static object.
    HomeTabDef::get();
    ContentPanelDef::get();
    SidePanelDef::get();
});

}  // namespace

Ks::JSONNode PanelDef::scopeFeatureConfig() {
    const Ks::JSONNode config;
    for (const char* flag : scopeFlags)
        config[flag] = isOn(flag);
    // Stored as text, unlike the flags above, which are assigned as bool.
    config[graphQLKey] = Ks::Utility::useGraphQLForPropertyReadWritesAndEventing() ? "true" : "false";
    config[concurrencyKey] = Ks::Utility::concurrentPropertyValueInt();
    return config;
}

// Only for flags whose name is also the page's key. A switch with another key, or one that depends
// on more than its flag, needs its own setFeature call.
void PanelDef::copyFlags(std::initializer_list<const char*> names) {
    for (const char* name : names)
        setFeature(name, isOn(name));
}

void PanelDef::onInitConfig() {
    // These pages can open files, archive projects and invite users, so they must not load anything from the
    // web.
    setConfig("enableRemoteURLFromLocalHtml", false);
    // The call is virtual, so the first configuration already has the additions of the derived
    // page.
    onUpdateConfig();
}

void PanelDef::onUpdateConfig() {
    copyFlags({"data-hometabonsinglebrowser", "veltra-regionalization", "data-veltra-home-tab-search-pivot",
               "data-veltra-enable-global-search-score", "data-veltra-global-search-apollo-batch",
               "data-veltra-global-search-enable-thumbnail", "data-veltra-global-search-enable-bulkapi-call",
               "data-veltra-global-search-enable-context-menu",
               "data-veltra-properties-header-with-versioning-ewo", "data-bw-hide-version-icons-for-cd",
               "data-show-non-cad-components", "data-recents-veltra-dm-collaborations-call-circuit-breaker",
               "data-home-show-extended-commands-multi-open",
               "data-home-show-extended-commands-copy-samples"});
    setFeature("get-data-from-veltra", true);
    setFeature("uda-hometab-exp", isOn("veltra-hometab-uda"));
    setFeature("rtk-query-cache", isOn("data-home-tab-enable-uda-cache"));
    setFeature("data-veltra-business-samples", Ks::Utility::shouldUseLiveDataFromBusinessHub());
    setFeature("veltra-concurrency-versions-to-milestones", Ks::Utility::isVersionRebrandingEnabled());
    // Needs the hub's opt-in as well as the flag, so copyFlags can't set it. addContentSwitches in
    // Panels.cpp tests the same pair, and the two must stay in step.
    setFeature("data-home-detailspage",
               Ks::Utility::isBrightwaterOptInEnabledHub() && isOn("data-home-detailspage"));
    const char* const pageSize = "data-veltra-global-search-page-size";
    setFeatureConfig(pageSize, std::to_string(Ks::FlagsManager::get()->number(pageSize, 10)));

    for (const auto& [key, option] : environment)
        setCommonConfig(key, Ks::ToHString(Ks::ApplicationOptions::tryGet(option)));
    // These are format patterns, such as "M/d/yy" for US English, and not formatted dates.
    const QLocale locale = QLocale::system();
    setCommonConfig("short-date-format", locale.dateFormat(QLocale::ShortFormat).toStdString());
    setCommonConfig("short-time-format", locale.timeFormat(QLocale::ShortFormat).toStdString());
}

void PanelDef::configureProperties() {
    for (const char* flag : scopeFlags)
        setFeature(flag, isOn(flag));
    copyFlags({"data-veltra-show-new-spn-property-panel-ui", "data-veltra-link-permission-spn-dialog-box",
               "data-veltra-edit-unlink-spn-behaviour"});
    setFeature(graphQLKey, Ks::Utility::useGraphQLForPropertyReadWritesAndEventing());
    setFeatureConfig(concurrencyKey, Ks::Utility::concurrentPropertyValueString());
    setFeature("concurrentPanelOverride", CDEMgr::get().concurrentPropertiesPanelOverride());
}

HomeTabDef* HomeTabDef::get() {
    // Lives until the program ends, so callers can keep the pointer but must not delete it.
    static HomeTabDef definition;
    return &definition;
}

void HomeTabDef::onUpdateConfig() {
    // The override replaces the common update, so without this call the page would miss every key
    // that is set there.
    PanelDef::onUpdateConfig();
    configureProperties();
    copyFlags({"data-home-show-multiselect-commands-in-search",
               "data-home-show-multiselect-commands-in-global-search", "process-bom-quantity-override"});
    // Fixed to on; no flag or hub setting is asked.
    setFeature("mfg-vwc-vtbe-gateway-consumption-CDE", true);
}

ContentPanelDef* ContentPanelDef::get() {
    static ContentPanelDef definition;
    return &definition;
}

// Adds the property switches but not the multi-select and BOM flags of HomeTabDef. A switch that
// both layouts need has to be set in both overrides or in a shared method.
void ContentPanelDef::onUpdateConfig() {
    PanelDef::onUpdateConfig();
    configureProperties();
}

SidePanelDef* SidePanelDef::get() {
    static SidePanelDef definition;
    return &definition;
}

}  // namespace Ku
