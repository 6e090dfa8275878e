#pragma once

#include "UI/Commands/HomeTab/HomeTab.h"
#include "UI/Commands/HomeTab/HomeTabBaseController.h"

namespace Ku::Commands {

enum class HomeTabMode { HomeTab = 0, DataPanel = 1 };

/// The home tab as one page in one browser: as a tab of its own, or inside the data panel.
class SingleBrowserHomeTabController : public HomeTabBaseController {
public:
    /// The instance for a mode; without one, the one that the user last activated.
    static SingleBrowserHomeTabController* get(HomeTabMode mode);
    static SingleBrowserHomeTabController* get() { return get(currentActivatedMode); }

    HomeTab* homeTab() { return &homeTab_; }
    HomeTabMode mode() const { return mode_; }
    bool isActivated() const { return activated_; }

    void launch() override;
    bool isLaunched() const override { return launched_; }
    void onDeactivate() override;
    void onActivate() override;
    void onExecuteAction(const Ks::IString&, const Ks::IString&) override {}
    WebControl* createWebControl(WebControlFactory* factory, QWidget* parent,
                                 const Ks::UniqueString* area) override;
    int homeTabType() const override { return 1; }
    void forceClose() override;
    void hubSwitchCancelled() override;

private:
    explicit SingleBrowserHomeTabController(HomeTabMode mode) : mode_(mode) {}
    static inline HomeTabMode currentActivatedMode = HomeTabMode::HomeTab;

    const HomeTabMode mode_;
    HomeTab homeTab_;
    bool launched_ = false;
    /// A browser that is made later loads the page at once.
    bool loaded_ = false;
    bool activated_ = false;
};

}  // namespace Ku::Commands
