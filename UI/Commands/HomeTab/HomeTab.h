#pragma once

#include "UI/Commands/HomeTab/Handlers/HomeTabEventHandlers.h"

namespace Ku::Commands {

/// The page that is the whole home tab: hubs, recent designs, projects and samples.
class HomeTab : public HomeTabPage {
public:
    HomeTab();

    /// Tells the page of the hub that has become the current one.
    void scopeSwitched();

protected:
    void onGetInputData(const Ks::JSONNode& json) override;

private:
    Ks::JSONNode buildSidePanelData();
    Ks::JSONNode buildAppStateInfo(const Ks::JSONRef& scope) const;
    void setInitialHub(const Ks::JSONRef& json);

    HomeTabEventHandlersMgr handlers_{*this};
    Ks::HString lastRegion_;
};

}  // namespace Ku::Commands
