#pragma once

#include "UI/Commands/HomeTab/Handlers/HomeTabEventHandlers.h"

namespace Ku::Commands {

/// The home tab as a single page with hubs, recent designs, projects and samples.
class HomeTab : public HomeTabPage {
public:
    HomeTab();

protected:
    void onGetInputData(const Ks::JSONNode& json) override;

private:
    Ks::JSONNode buildSidePanelData();

    LeftPanelEventHandler side_{*this, *this};
    ContentHandlers content_{*this};
};

}  // namespace Ku::Commands
