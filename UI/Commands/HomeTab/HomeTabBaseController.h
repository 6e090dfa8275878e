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

/// Where the home tab's page is shown. Only development installations can also show it in the data panel, see
/// `HomeTabUtility::isHomeTabDataPanelEnabled`.
enum class HomeTabMode { HomeTab = 0, DataPanel = 1 };

/// Launches and closes the home tab, and sends the events of the session to its pages. The derived classes
/// provide these pages.
class HomeTabBaseController : private Ks::CloudFileStoreEventSite,
                              private Ks::OnlineStatusEventSite,
                              private Ks::NimboEventSite,
                              private Ks::OptionEventSite,
                              private Ks::FlagsManagerEventSite,
                              private Ks::DocumentEventSite,
                              private ApplicationEventSite {
public:
    /// Shows the home tab, and queues a new design if the user wants to start with one. The home tab in the
    /// data panel does neither. From now on, the pages get the events of the session. Does nothing if it is
    /// already launched.
    void launch();
    bool isLaunched() const { return launched_; }
    void onActivate();
    void onDeactivate();
    /// Null for an area that this home tab doesn't fill.
    virtual WebControl* createWebControl(WebControlFactory* factory, QWidget* parent,
                                         const Ks::UniqueString* area) = 0;
    HomeTabType homeTabType() const { return HomeTabType::UDAHomeTab; }
    /// Closes all pages, for example after a sign-out. The home tab can be launched again.
    void forceClose();
    void hubSwitchCancelled();
    void openProject(const Ks::CloudBrowser::Group& project);
    Ks::HString openFolderId();

protected:
    /// `name` is used in the log. `form`, the kind of home tab, is reported to analytics at each launch.
    HomeTabBaseController(const char* name, const char* form, HomeTabMode mode)
        : name_(name), form_(form), mode_(mode) {}

    /// The pages from left to right. The first one has entries such as Projects, the last one shows files.
    virtual std::vector<HomeTabPage*> pages() = 0;
    static WebControl* createWebControl(HomeTabPage& page, const Ks::HString& title,
                                        WebControlFactory* factory, QWidget* parent);

    /// Whether the user currently uses the home tab itself or the one in the data panel.
    static inline HomeTabMode currentActivatedMode = HomeTabMode::HomeTab;

private:
    void launchAsTab();
    void listen(bool subscribed);
    void stopListening();
    void log(const Ks::HString& text, Ks::LogType type = Ks::LogType::information) const;
    /// Updates the state of the commands in the title bar and the menu bar.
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

/// Keeps the active controller. All controllers are static objects, so `destroyHomeTab` only closes it.
class HomeTabSimpleFactory {
public:
    /// Closes the active controller if another one is needed. Returns null for `NoHomeTab`.
    static HomeTabBaseController* createHomeTab(HomeTabType type);
    static void destroyHomeTab();
    static HomeTabBaseController* getActiveHomeTab() { return currentHomeTab; }

private:
    static inline HomeTabBaseController* currentHomeTab = nullptr;
};

}  // namespace Ku::Commands
