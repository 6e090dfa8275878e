#pragma once

#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Web/WebControl.h"
#include "UI/Commands/HomeTab/HomeTabForcingManager.h"
#include "UI/Commands/HomeTab/HomeTabNews.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"

#include <list>

namespace Ks::CloudBrowser {
class Group;
}

namespace Ku::Commands {

enum class HomeTabMode { HomeTab = 0, DataPanel = 1 };

/// Launches and closes the home tab, and tells its pages what happens to the session. Its two forms differ
/// only in their pages.
class HomeTabBaseController : private Ks::CloudFileStoreEventSite,
                              private Ks::OnlineStatusEventSite,
                              private Ks::NimboEventSite,
                              private Ks::OptionEventSite,
                              private Ks::FlagsManagerEventSite,
                              private Ks::DocumentEventSite,
                              private ApplicationEventSite {
public:
    /// Loads the pages, once.
    void launch();
    bool isLaunched() const { return launched_; }
    void onActivate();
    void onDeactivate();
    /// Null for an area that it does not fill.
    virtual WebControl* createWebControl(WebControlFactory* factory, QWidget* parent,
                                         const Ks::UniqueString* area) = 0;
    HomeTabType homeTabType() const { return HomeTabType::UDAHomeTab; }
    /// Ends everything, as at a sign-out. It can be launched again.
    void forceClose();
    void hubSwitchCancelled();
    void openProject(const Ks::CloudBrowser::Group& project);

protected:
    /// `name` stands in the log; `form` is reported to analytics at each launch.
    HomeTabBaseController(const char* name, const char* form, HomeTabMode mode)
        : name_(name), form_(form), mode_(mode) {}

    /// From left to right: the first one shows the hubs and pivots, the last one the files.
    virtual std::vector<HomeTabPage*> pages() = 0;
    static WebControl* createWebControl(HomeTabPage& page, const Ks::HString& title,
                                        WebControlFactory* factory, QWidget* parent);

    /// Where the user sees the home tab, or would see it.
    static inline HomeTabMode currentActivatedMode = HomeTabMode::HomeTab;

private:
    void launchAsTab();
    void listen(bool subscribed);
    void stopListening();
    void log(const Ks::HString& text, Ks::LogType type = Ks::LogType::information) const;
    /// Has the toolbars and the menu bar ask their commands for their state again.
    static void updateCommands();

    void hubReady(Ks::CloudFileStoreEvent&) override;
    void hubSwitched(Ks::CloudFileStoreEvent&) override;
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override;
    void onLoggedInEvent(Ks::LoggedInEvent& event) override;
    void optionValueChanged(Ks::OptionEvent& event) override;
    void featureFlagsDownloaded(Ks::FeatureFlagsDownloadEvent&) override;
    void documentPostActivate(Ks::DocumentEvent&) override;
    void applicationUserIdle(ApplicationEvent&) override { sendToPages("UserActive", "false"); }
    void applicationUserActive(ApplicationEvent&) override { sendToPages("UserActive", "true"); }
    void applicationClosing(ApplicationEvent&) override { stopListening(); }
    void sendToPages(const char* event, const char* data);

    const Ks::HString name_, form_;
    const HomeTabMode mode_;
    std::optional<HomeTabForcingManager> forcingManager_;
    std::list<HomeTabNews> news_;
    std::optional<HomeTabFileNews> fileNews_;
    bool launched_ = false;
};

/// Keeps the one active controller. Controllers are singletons: to destroy one is to close it.
class HomeTabSimpleFactory {
public:
    /// Closes the active controller, if that is another one. Null for `NoHomeTab`.
    static HomeTabBaseController* createHomeTab(HomeTabType type);
    static void destroyHomeTab();
    static HomeTabBaseController* getActiveHomeTab() { return currentHomeTab; }

private:
    static inline HomeTabBaseController* currentHomeTab = nullptr;
};

}  // namespace Ku::Commands
