#pragma once

#include "Platform/Base/Status.h"
#include "UI/Client/Framework/ApplicationEvents.h"

#include <map>

namespace Ku {

class CDEComponentDef;

/// All pages that the application can show. Developers and tests change their addresses and settings in a
/// file, which an ordinary installation never reads.
class CDEMgr : public ApplicationEventSite {
public:
    static CDEMgr& get();

    void registerCDEComp(CDEComponentDef* definition);
    void unregisterCDEComp(CDEComponentDef* definition);
    /// Null for an unknown id.
    CDEComponentDef* getCDEComp(const Ks::IString& cdeId) const;

    /// Pages then stay open when the user clicks elsewhere, and each showing makes a new one.
    bool debuggingMode() const { return debuggingMode_; }
    void debuggingMode(bool value) { debuggingMode_ = value; }
    bool concurrentPropertiesPanelOverride() const { return concurrentPropertiesPanelOverride_; }
    void concurrentPropertiesPanelOverride(bool value) { concurrentPropertiesPanelOverride_ = value; }

    Ks::IString getLocalCacheFile() const;
    void loadFromLocalCache();
    Ks::Status saveToLocalCache() const;
    /// The file's content, for the components whose id contains the filter in whatever case.
    Ks::IString toJsonString(const Ks::IString& filter) const;
    void resetConfig();

    /// The page that was installed with the application; empty without one.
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
