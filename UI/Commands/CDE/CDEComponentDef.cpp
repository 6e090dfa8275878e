/*
 * Holds what a page gets from the program: common values, feature values and browser settings.
 * They are filled by the first initConfig or updateConfig, not by the constructor; later updates
 * call onUpdateConfig and refresh the log level and the opt-in status. getConfigs and toJson
 * update first and then write. fromJson and setConfig change values afterwards, so they need an
 * initialised configuration, or the first update replaces the settings they made. pageUrl chooses
 * between the stored address and the registry, and adds the query.
 */
#include "UI/Commands/CDE/CDEComponentDef.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Uri.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/LoquoUtilities.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Client/Web/VCDRMgr.h"
#include "UI/Commands/CDE/CDELogger.h"
#include "UI/Commands/CDE/CDEMgr.h"

#include <charconv>

namespace Ku {

namespace {

Ks::HString getApplicationOption(const Ks::IString& name) {
    Ks::IString value;
    if (!Ks::ApplicationOptions::tryGet(name, value))
        KS_BUG("The settings lack the option " + Ks::ToHString(name));
    return Ks::ToHString(value);
}

// Only the exact texts "true" and "1" count as true, so "True" or "yes" gives false.
bool asFlag(const CDEComponentDef::Value& value) {
    if (const bool* flag = std::get_if<bool>(&value))
        return *flag;
    const auto& text = std::get<Ks::HString>(value);
    return text == "true" || text == "1";
}

/// Reads a number at the beginning of the text. Without one, sets 1 and returns false.
bool readNumber(const CDEComponentDef::Value& value, unsigned& number) {
    // A flag counts as a text without a number, so it ends in the fallback of 1.
    const Ks::HString text = std::holds_alternative<bool>(value) ? "" : std::get<Ks::HString>(value);
    // from_chars doesn't skip blanks itself. If there is nothing but blanks, the search returns
    // npos, and min turns that into the end of the text. Characters after the number are ignored:
    // " 3x" gives 3, while "x3", "-3" and a number too large for unsigned give 1.
    const auto start = std::min(text.find_first_not_of(" \t"), text.size());
    const bool done =
        std::from_chars(text.data() + start, text.data() + text.size(), number).ec == std::errc();
    if (!done)
        number = 1;
    return done;
}

/// Reads a number from a file. People write it as a number, and the program writes it as text.
unsigned readNumber(const Ks::JSONRef& json) {
    unsigned number = 1;
    readNumber(CDEComponentDef::Value(json.isString() ? json.asHString() : json.stringify()), number);
    return number;
}

// Clearing first drops keys from an earlier write, and turns an empty configuration into an empty
// object. Each value is assigned with its own type, so a bool doesn't become a text.
void write(const CDEComponentDef::Config& config, const Ks::JSONRef& json) {
    json.makeEmptyObject();
    for (const auto& [key, value] : config)
        std::visit([&, place = json[key]](const auto& known) { place = known; }, value);
}

}  // namespace

// The manager keeps this pointer until the destructor removes it. Filling the configuration here
// would skip the onInitConfig of a derived class, since virtual calls in a constructor don't reach
// it.
CDEComponentDef::CDEComponentDef(Ks::IString cdeId) : cdeId_(std::move(cdeId)) {
    CDEMgr::get().registerCDEComp(this);
}

CDEComponentDef::~CDEComponentDef() {
    CDEMgr::get().unregisterCDEComp(this);
}

// A missing key gives an empty text, the first alternative of Value, so callers can't tell it from
// a stored empty text.
CDEComponentDef::Value CDEComponentDef::find(const Config& config, const Ks::HString& key) {
    const auto found = config.find(key);
    return found != config.end() ? found->second : Value();
}

void CDEComponentDef::initConfig() {
    if (!configInitialised_)
        resetConfig();
}

// The flag is set first, so that an initConfig call from onInitConfig returns at once instead of
// recursing. onInitConfig comes last, so that a derived class can override the defaults. The two
// maps aren't cleared: a key that isn't written again keeps its value.
void CDEComponentDef::resetConfig() {
    configInitialised_ = true;
    readConfig();
    cacheBrowser_ = reuseBrowser_ = forcePageBaseUrl_ = false;
    webLogConsole_ = cdeLoggerTarget_ = 1;
    enableRemoteURLFromLocalHtml_ = true;
    onInitConfig();
}

// The first call fills everything and doesn't call onUpdateConfig. The two values below are set
// last in both cases, so they replace whatever a derived class or setConfig stored under their
// keys.
void CDEComponentDef::updateConfig() {
    configInitialised_ ? onUpdateConfig() : initConfig();
    setLogLevel();
    setBwOptInStatus();
}

void CDEComponentDef::setLogLevel() {
    setCommonConfig("logLevel", CDELogger::get().logLevel());
}

void CDEComponentDef::setBwOptInStatus() {
    setCommonConfig("bw-opt-in-status", Ks::Utility::isBrightwaterOptInEnabledHub() ? "true" : "false");
}

// For a page outside the registry, this replaces an address set earlier and clears the force flag.
// A registry page keeps both.
void CDEComponentDef::readConfig() {
    if (!shouldBeLoadedFromVcdr())
        pageBaseUrl(CDEMgr::get().getPageUrlFromThirdParty(cdeId_), false);

    // The first name is the key that the page sees, the second the application's option. Renaming
    // a key therefore also needs a change in the pages that read it.
    static constexpr std::pair<const char*, const wchar_t*> options[] = {
        {"harmolinedm-endpoint", L"harmolineServiceUrl"},
        {"ds-url", L"derivativeServiceUrl"},
        {"wip-context", L"wipContext"},
        {"smeltar-env", L"smeltarEnv"},
        {"ds-channel", L"dsChannel"},
        {"cdn-endpoint", L"cdnServerUrl"},
        {"collection-url", L"pimVdCollectionUrl"},
        {"pimvd-endpoint", L"pimVdServerUrl"},
        {"pimcmd-endpoint", L"pimUrl"},
        {"vhq-endpoint", L"vhqUrl"},
        {"cyl-domain", L"cylDomain"},
        {"vme-endpoint", L"vmeEndpoint"},
        {"nss-endpoint", L"nssEndpoint"},
        {"nss-alias-me", L"nssAliasMe"},
        {"ps-endpoint", L"psUrl"},
        {"fss-endpoint", L"fssUrlWithoutVersion"},
        {"oss-ext-endpoint", L"ossExtEndpoint"},
        {"l3-endpoint", L"l3EventsUrl"},
        {"gateway-endpoint", L"gatewayEndpointUrlForPassThroughCollab"},
        {"export-bom-job-definition", L"exportBomJobDefinition"},
        {"qcp-endpoint", L"QCPJMAPI"},
        {"prodmodel-gql-endpoint", L"prodmodelGqlEndpoint"},
        {"prodmodel-gql-endpoint-v3", L"prodmodelGqlEndpointV3"},
        {"vt-gateway-endpoint", L"veltraTeamGatewayUrl"},
        {"environment", L"applicationType"},
    };
    for (const auto& [key, option] : options)
        setCommonConfig(key, getApplicationOption(option));

    setCommonConfig("vt-endpoint", Ks::ApplicationOptions::getVeltraTeamEndpoint());
    setCommonConfig("veltradm-endpoint", Ks::Utility::VeltraDM::getVeltraDMUrl() + "/v2");
    setCommonConfig("wipdm-endpoint", Ks::ToHString(Ks::LoquoUtilities::baseWipServiceUri(L"")));
    // This option may be missing without a report, and then the key isn't written. Its value has
    // to end with a slash, because the path is appended directly.
    if (Ks::IString api; Ks::ApplicationOptions::tryGet(L"combrelAPI", api))
        setCommonConfig("combrel-endpoint", Ks::ToHString(api) + "community/articles/");
    const auto language = Ks::BootstrapOptionGroup::get()->userLanguage();
    setCommonConfig("combrel-locale",
                    Ks::ToHString(Ks::Utility::korvaneLocaleToServiceLocale(language, "CLC")));
}

void CDEComponentDef::getConfigs(const Ks::JSONNode& json, bool withOptions) {
    updateConfig();
    write(commonConfig_, json["commonConfig"]);
    write(featureConfig_, json["featureConfig"]);
    if (withOptions)
        addUserOptions(json["options"]);
}

// Each option group becomes an object under its own id. The unit system is added as a number, for
// example 3 for "InchImperial". Without an active system, or with an id that isn't in the table,
// that key is left out.
void CDEComponentDef::addUserOptions(const Ks::JSONRef& json) const {
    json.makeEmptyObject();
    for (const Ks::OptionGroup* group : Ks::OptionMgr::get()->groups())
        json[group->id()] = group->makeOptionsValueJSON();

    static const std::map<Ks::HString, int> systems{
        {"MmMKS", 0}, {"CmMKS", 1}, {"MMKS", 2}, {"InchImperial", 3}, {"Imperial", 4}};
    const auto* system = ActiveAssetUtils::activeUnitSystem();
    if (const auto found = system ? systems.find(system->id()) : systems.end(); found != systems.end())
        json["activeUnitSystemPreferences"] = found->second;
}

void CDEComponentDef::toJson(const Ks::JSONNode& json, bool withOptions) {
    // The settings below are written before getConfigs runs its own update, so they have to be
    // initialised here. onUpdateConfig can therefore run twice in one toJson call, and has to
    // tolerate that.
    updateConfig();
    json["cdeId"] = cdeId_;
    json["pageBaseUrl"] = pageBaseUrl_;
    json["cacheBrowser"] = cacheBrowser_;
    json["reuseBrowser"] = reuseBrowser_;
    json["logConsole"] = std::to_string(webLogConsole_);
    json["loggerTarget"] = std::to_string(cdeLoggerTarget_);
    json["enableRemoteURLFromLocalHtml"] = enableRemoteURLFromLocalHtml_;
    json["force-page-base-url"] = forcePageBaseUrl_;
    getConfigs(json, withOptions);
}

// An empty address leaves the current one in place. The force flag has to be read after the
// address, because pageBaseUrl clears it.
void CDEComponentDef::fromJson(const Ks::JSONRef& json) {
    if (const auto url = json["pageBaseUrl"].asIString(); !url.empty())
        pageBaseUrl(url, false);
    cacheBrowser_ = json["cacheBrowser"].asBool();
    reuseBrowser_ = json["reuseBrowser"].asBool();
    webLogConsole_ = readNumber(json["logConsole"]);
    cdeLoggerTarget_ = readNumber(json["loggerTarget"]);
    enableRemoteURLFromLocalHtml_ = json["enableRemoteURLFromLocalHtml"].asBool(true);
    forcePageBaseUrl_ = json["force-page-base-url"].asBool();
}

// The maps are searched before the settings, and the common one first, so a key in both changes
// only there. A flag accepts any text and returns true. For "logConsole" with "abc", readNumber
// stores 1 and returns false, no other name matches, and the result is false.
bool CDEComponentDef::setConfig(const Ks::HString& key, const Value& value) {
    for (Config* config : {&commonConfig_, &featureConfig_}) {
        if (const auto found = config->find(key); found != config->end()) {
            found->second = value;
            return true;
        }
    }
    const std::pair<const char*, bool*> flags[] = {
        {"cacheBrowser", &cacheBrowser_},
        {"reuseBrowser", &reuseBrowser_},
        {"enableRemoteURLFromLocalHtml", &enableRemoteURLFromLocalHtml_},
        {"force-page-base-url", &forcePageBaseUrl_}};
    for (const auto& [name, flag] : flags) {
        if (key == name) {
            *flag = asFlag(value);
            return true;
        }
    }
    return (key == "logConsole" && readNumber(value, webLogConsole_)) ||
           (key == "loggerTarget" && readNumber(value, cdeLoggerTarget_));
}

// The other functions of this class set the address through this one, so that it also gets onto
// the allow list.
void CDEComponentDef::pageBaseUrl(const Ks::IString& url, bool force) {
    pageBaseUrl_ = url;
    forcePageBaseUrl_ = force;
    FrameworkJavaScriptHandler::get()->addAllowListedPageUrl(url);
}

// Leaves the address untouched on failure. A local copy is preferred, but counts only if the
// component also has a page address.
bool CDEComponentDef::getVcdrUrl(Ks::IString& url) const {
    const auto component = Ks::VCDRMgr::get()->getComponent(cdeId_);
    if (!component || component->pageUrl().empty())
        return false;
    url = component->localPath().empty() ? component->pageUrl() : component->localPath();
    return true;
}

Ks::IString CDEComponentDef::pageUrl() const {
    Ks::IString url;
    if (forcePageBaseUrl_ || !shouldBeLoadedFromVcdr()) {
        url = pageBaseUrl_;
    } else if (!getVcdrUrl(url)) {
        // The registry may not be loaded yet. This blocks the caller for at most this time and
        // then tries once more; if that fails too, the address stays empty.
        constexpr std::chrono::seconds registryLoadTimeout{10};
        if (const auto loaded = Ks::VCDRMgr::get()->loadAllComponentsAsync(); loaded.valid())
            loaded.wait_for(registryLoadTimeout);
        getVcdrUrl(url);
    }
    // Adding the query to an empty address would give a text that callers couldn't recognise as
    // "no page".
    if (url.empty())
        return url;

    Ks::Uri address(Ks::ToHString(url));
    address.SetEncode(true);
    address.SetQueryVariable("locale", Ks::ToHString(Ks::BootstrapOptionGroup::get()->userLanguage()));
    if (mode_ != CDEMode::normal)
        address.SetQueryVariable("mode", mode_ == CDEMode::unitTest ? "unitTest" : "e2eTest");
    return Ks::ToIString(address.ToString());
}

}  // namespace Ku
