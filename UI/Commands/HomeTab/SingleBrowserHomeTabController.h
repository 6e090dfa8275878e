#pragma once

#include "UI/Commands/HomeTab/HomeTab.h"
#include "UI/Commands/HomeTab/HomeTabBaseController.h"

namespace Ku::Commands {

/// The home tab as a single page in one browser, either in its own tab or in the data panel.
class SingleBrowserHomeTabController final : public HomeTabBaseController {
public:
    /// The instance for a mode; without one, the instance that the user currently sees. If the data panel
    /// doesn't show the home tab, always the one in the tab.
    static SingleBrowserHomeTabController* get(HomeTabMode mode);
    static SingleBrowserHomeTabController* get() { return get(currentActivatedMode); }

    HomeTab* homeTab() { return &homeTab_; }

    WebControl* createWebControl(WebControlFactory* factory, QWidget* parent,
                                 const Ks::UniqueString* area) override;

private:
    explicit SingleBrowserHomeTabController(HomeTabMode mode)
        : HomeTabBaseController("SingleBrowserHomeTabController", "HomeTab_SingleBrowser", mode) {}
    std::vector<HomeTabPage*> pages() override { return {&homeTab_}; }

    HomeTab homeTab_;
};

}  // namespace Ku::Commands
