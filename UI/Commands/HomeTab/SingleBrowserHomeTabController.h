#pragma once

#include "Platform/Base/Flags.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Commands/HomeTab/HomeTab.h"
#include "UI/Commands/HomeTab/HomeTabBaseController.h"
#include "UI/Commands/HomeTab/HomeTabForcingManager.h"
#include "UI/Commands/HomeTab/HomeTabNews.h"

namespace Ku::Commands {

enum class HomeTabMode { HomeTab = 0, DataPanel = 1 };

/// The home tab as one page in one browser: as a tab of its own, or inside the data panel.
class SingleBrowserHomeTabController : public HomeTabBaseController,
                                       private Ks::CloudFileStoreEventSite,
                                       private Ks::OnlineStatusEventSite,
                                       private Ks::NimboEventSite,
                                       private Ks::OptionEventSite,
                                       private Ks::FlagsManagerEventSite,
                                       private Ks::DocumentEventSite,
                                       private ApplicationEventSite {
public:
    /// The instance for a mode; without one, the one that the user sees.
    static SingleBrowserHomeTabController* get(HomeTabMode mode);
    static SingleBrowserHomeTabController* get() { return get(currentActivatedMode); }

    HomeTab* homeTab() { return &homeTab_; }

    void launch() override;
    bool isLaunched() const override { return launched_; }
    void onDeactivate() override;
    void onActivate() override;
    WebControl* createWebControl(WebControlFactory* factory, QWidget* parent,
                                 const Ks::UniqueString* area) override;
    HomeTabType homeTabType() const override { return HomeTabType::UDAHomeTab; }
    void forceClose() override;
    void hubSwitchCancelled() override;

private:
    explicit SingleBrowserHomeTabController(HomeTabMode mode) : mode_(mode) {}
    void launchAsTab();
    void listen(bool subscribed);

    void hubReady(Ks::CloudFileStoreEvent&) override { homeTab_.reload(false); }
    void hubSwitched(Ks::CloudFileStoreEvent&) override;
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override;
    void onLoggedInEvent(Ks::LoggedInEvent& event) override;
    void optionValueChanged(Ks::OptionEvent& event) override;
    void featureFlagsDownloaded(Ks::FeatureFlagsDownloadEvent&) override;
    void documentPostActivate(Ks::DocumentEvent&) override;
    void applicationUserIdle(ApplicationEvent&) override { homeTab_.sendUserActive(false); }
    void applicationUserActive(ApplicationEvent&) override { homeTab_.sendUserActive(true); }
    void applicationClosing(ApplicationEvent&) override { stopListening(); }
    void stopListening();

    static inline HomeTabMode currentActivatedMode = HomeTabMode::HomeTab;

    const HomeTabMode mode_;
    HomeTab homeTab_;
    HomeTabForcingManager forcingManager_{homeTab_};
    std::optional<HomeTabNews> news_;
    std::optional<HomeTabFileNews> fileNews_;
    bool launched_ = false;
};

}  // namespace Ku::Commands
