#pragma once

#include "Platform/Base/Json.h"

#include <map>
#include <variant>

namespace Ku {

enum class CDEMode { normal = 0, unitTest = 1, e2eTest = 2 };

/// A page that the application shows: where it comes from, how its browser is treated, and the configuration
/// that the page gets. Whoever shows a page derives from it and keeps one instance, usually a static one.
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
    /// With `force` also a page from the registry is loaded from there.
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
    /// Changes a value that is there already, or one of the settings by the names that `toJson` writes.
    /// False: there is no such thing, or the value does not fit.
    bool setConfig(const Ks::HString& key, const Value& value);

    /// Reads everything for the first time; further calls do nothing.
    void initConfig();
    /// Brings the values up to date, as before each use.
    void updateConfig();
    void resetConfig();
    /// Fills in the addresses of services and the page's own address.
    void readConfig();

    /// What the page asks for at its start.
    void getConfigs(const Ks::JSONNode& json, bool withOptions);
    void toJson(const Ks::JSONNode& json, bool withOptions);
    void fromJson(const Ks::JSONRef& json);

    /// The address to load, with the user's language; empty when there is no page.
    Ks::IString pageUrl() const;

protected:
    virtual void onInitConfig() {}
    virtual void onUpdateConfig() {}
    /// Whether the page comes from the registry of components, and not from the folder of installed pages.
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
