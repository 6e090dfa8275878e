#pragma once

#include "Platform/Base/Json.h"

#include <map>
#include <variant>

namespace Ku {

enum class CDEMode { normal = 0, unitTest = 1, e2eTest = 2 };

/// The description of a page that a `CDEWebController` shows: its address, its browser settings, and the
/// configuration that it gets. Pages with a configuration of their own have a derived class.
class CDEComponentDef {
public:
    using Value = std::variant<Ks::HString, bool>;
    using Config = std::map<Ks::HString, Value>;

    explicit CDEComponentDef(Ks::IString cdeId);
    virtual ~CDEComponentDef();
    CDEComponentDef(const CDEComponentDef&) = delete;
    CDEComponentDef& operator=(const CDEComponentDef&) = delete;

    const Ks::IString& cdeId() const { return cdeId_; }
    const Ks::IString& pageBaseUrl() const { return pageBaseUrl_; }
    /// With `force`, the page is loaded from this address even if it normally comes from the registry
    /// (`VCDRMgr`).
    void pageBaseUrl(const Ks::IString& url, bool force);
    bool isCacheBrowser() const { return cacheBrowser_; }
    bool isReuseBrowser() const { return reuseBrowser_; }
    bool isEnableRemoteURLFromLocalHtml() const { return enableRemoteURLFromLocalHtml_; }
    unsigned webLogConsole() const { return webLogConsole_; }
    unsigned cdeLoggerTarget() const { return cdeLoggerTarget_; }
    CDEMode getMode() const { return mode_; }
    void setMode(CDEMode mode) { mode_ = mode; }

    const Config& commonConfig() const { return commonConfig_; }
    const Config& featureConfig() const { return featureConfig_; }
    void setCommonConfig(const Ks::HString& key, const Ks::HString& value) { commonConfig_[key] = value; }
    void setFeatureConfig(const Ks::HString& key, const Ks::HString& value) { featureConfig_[key] = value; }
    /// Changes an existing value, or a setting by the name that `toJson` writes. Returns false if the key is
    /// unknown, or if a numeric setting gets a text that isn't a number. Such a setting becomes 1.
    bool setConfig(const Ks::HString& key, const Value& value);

    /// Sets all values to their defaults. Only the first call has an effect.
    void initConfig();
    /// Updates the values that can change while the program runs. Called by `getConfigs`, `toJson` and
    /// `CDEWebController::cdeDef`.
    void updateConfig();
    void resetConfig();
    /// Sets the addresses of services and of the page itself. Controllers call it again when the hub has
    /// changed.
    void readConfig();

    /// Writes the configuration that the page requests at its start. With `withOptions`, adds the values of
    /// all options of the program.
    void getConfigs(const Ks::JSONNode& json, bool withOptions);
    /// Writes this configuration, the page's address and the settings of its browser. `fromJson` reads only
    /// the address and the settings.
    void toJson(const Ks::JSONNode& json, bool withOptions);
    void fromJson(const Ks::JSONRef& json);

    /// The address to load, with the user's language; empty without a page. May wait for the registry.
    Ks::IString pageUrl() const;

protected:
    virtual void onInitConfig() {}
    virtual void onUpdateConfig() {}
    /// Whether the page comes from the registry (`VCDRMgr`), whose pages can be replaced without a new
    /// installation.
    virtual bool shouldBeLoadedFromVcdr() const { return false; }

private:
    friend class CDEWebController;
    static Value find(const Config& config, const Ks::HString& key);
    void setLogLevel();
    void setBwOptInStatus();
    void addUserOptions(const Ks::JSONRef& json) const;
    bool getVcdrUrl(Ks::IString& url) const;

    Config commonConfig_;
    Config featureConfig_;
    const Ks::IString cdeId_;
    Ks::IString pageBaseUrl_;
    bool configInitialised_ = false;
    CDEMode mode_ = CDEMode::normal;
    bool cacheBrowser_ = false;
    bool reuseBrowser_ = false;
    unsigned webLogConsole_ = 1;
    unsigned cdeLoggerTarget_ = 1;
    bool enableRemoteURLFromLocalHtml_ = true;
    bool forcePageBaseUrl_ = false;
};

}  // namespace Ku
