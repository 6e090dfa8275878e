#pragma once

#include "Platform/Base/Status.h"
#include "UI/Client/Framework/ApplicationEvents.h"

#include <map>

namespace Ku {

class CDEComponentDef;

/// The pages that have a `CDEComponentDef`. Developers and tests can change their addresses and settings in
/// the file `cde.config.json` in `PathInfo::userDataDirectoryLocal`. Debug builds use `dev.cde.config.json`.
/// The file is ignored if the application's option "configuration" is "production".
class CDEMgr : public ApplicationEventSite {
public:
    static CDEMgr& get();

    void registerCDEComp(CDEComponentDef* definition);
    void unregisterCDEComp(CDEComponentDef* definition);
    /// Null for an unknown id.
    CDEComponentDef* getCDEComp(const Ks::IString& cdeId) const;

    /// In this mode pages stay open when the user clicks elsewhere, and are made anew each time.
    bool debuggingMode() const { return debuggingMode_; }
    void debuggingMode(bool value) { debuggingMode_ = value; }
    bool concurrentPropertiesPanelOverride() const { return concurrentPropertiesPanelOverride_; }
    void concurrentPropertiesPanelOverride(bool value) { concurrentPropertiesPanelOverride_ = value; }

    Ks::IString getLocalCacheFile() const;
    void loadFromLocalCache();
    Ks::Status saveToLocalCache() const;
    /// The settings of all components whose id contains the filter. Case doesn't matter.
    Ks::IString toJsonString(const Ks::IString& filter) const;
    void resetConfig();

    /// The address of a page in the folder `VeltraCDEHostApps`, which is beside the folder of the program. If
    /// the page isn't there, reports that in the log and returns an empty text.
    Ks::IString getPageUrlFromThirdParty(const Ks::IString& cdeId) const;

protected:
    void applicationReady(ApplicationEvent&) override { loadFromLocalCache(); }

private:
    CDEMgr();
    bool fromJsonString(const Ks::IString& text);

    std::map<Ks::IString, CDEComponentDef*> cdeDefs_;
    bool debuggingMode_ = false;
    bool concurrentPropertiesPanelOverride_ = false;
};

}  // namespace Ku
