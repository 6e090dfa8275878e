#pragma once

#include "UI/Commands/HomeTab/HomeTabBaseController.h"
#include "UI/Commands/HomeTab/Panels.h"

namespace Ku::Commands {

/// The home tab as a side panel and a content panel, each in its own browser.
class HomeTabController final : public HomeTabBaseController {
public:
    static HomeTabController& get();

    LeftPanel& leftPanel() { return leftPanel_; }
    RightPanel& rightPanel() { return rightPanel_; }

    WebControl* createWebControl(WebControlFactory* factory, QWidget* parent,
                                 const Ks::UniqueString* area) override;

private:
    HomeTabController()
        : HomeTabBaseController("HomeTabController", "HomeTab_DualBrowser", HomeTabMode::HomeTab) {}
    std::vector<HomeTabPage*> pages() override { return {&leftPanel_, &rightPanel_}; }

    RightPanel rightPanel_{leftPanel_};
    LeftPanel leftPanel_{rightPanel_};
};

}  // namespace Ku::Commands
