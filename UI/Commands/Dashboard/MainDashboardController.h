#pragma once

#include "Platform/Base/Flags.h"
#include "Platform/Base/Option.h"
#include "Platform/Data/Cloud/AggregatorEvent.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/DownloadManager.h"
#include "Platform/Data/Cloud/LocalCacheMonitor.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "UI/Client/Dialogs/NotificationMsgBoard.h"
#include "UI/Client/Framework/ApplicationEvents.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Web/IJavaScriptHandler.h"
#include "UI/Client/Web/WebControl.h"

namespace Ku {
class QTCoachMarkContainer;
class QTCustomToolTip;
}  // namespace Ku

namespace Ku::Commands {

/// The data panel beside a design: it makes the panel's page, answers what the page says, and tells it what
/// happens in the application. Other features reach it through DataPanel.h.
class MainDashboardController : public WebControlFactory,
                                public IJavaScriptHandler,
                                private IWebBrowserObserver,
                                private ApplicationEventSite,
                                private CommandEventSite,
                                private NotificationMsgBoardEventSite,
                                private Ks::CloudFileStoreEventSite,
                                private Ks::DocumentEventSite,
                                private Ks::OnlineStatusEventSite,
                                private Ks::OptionEventSite,
                                private Ks::FlagsManagerEventSite,
                                private Ks::DownloadEventSite,
                                private Ks::CloudBrowser::AggregatorEventSite,
                                private Ks::CloudBrowser::BrowserEventSite,
                                private Ks::CloudBrowser::LocalCacheMonitorEventSite {
public:
    static MainDashboardController* get();
    static const Ks::UniqueString* jsObjectIdentifier();

    /// Null until the panel is shown, and while nobody is signed in.
    SingleTabBrowser* browser() const { return getWebBrowser(); }
    JavaScriptObject* jsObject() const { return browser() ? browser()->jsObject() : nullptr; }
    bool isDashboardReady() const { return ready_; }
    bool areSidePanelTestsRunning() const { return testsRunning_; }

    /// The address of the page.
    static Ks::IString mainDashboardOfflineUrl();
    /// Has developers' installations load another page in its place; an empty address ends that.
    void mainDashboardOfflineUrl(const Ks::IString& url);
    static Ks::IString getDashboardOfflineUrlOptionValue();
    static Ks::IString pageAddress(const Ks::HString& file, const Ks::HString& developmentFile);
    void reload();

    /// Dropped without a page.
    void send(const Ks::HString& event, const Ks::HString& json = {}) const;
    void send(const Ks::HString& event, const Ks::JSONNode& json) const { send(event, json.stringify()); }
    /// Waits for a page, as long as user and hub stay the same.
    void sendWhenReady(const Ks::HString& event, const Ks::HString& json);
    void showWaitCursor(bool show, const Ks::IString& mark);
    void navigateToActiveProject() const;
    void updateProjects(const Ks::IString& json) const;

    bool canCreateWebControl(Area* area, const Ks::UniqueString* name) const override;
    WebControl* createWebControl(Area* area, QWidget* parent) override;
    void destroyWebControl(WebControl* control) override;

private:
    MainDashboardController();
    ~MainDashboardController() override;

    // The page's life.
    void load();
    void closePage(const char* farewell);
    void loadStarted() override;
    void loadFinished(bool success) override;
    void urlChanged(const Ks::IString& url) override;
    bool linkClicked(const Ks::IString& url) override;
    void commandResetToDefaultLayout(CommandManagerEvent&) override;
    void applicationClosing(ApplicationEvent&) override;
    void sessionReady(Ks::CloudFileStoreEvent&) override;
    void hubSwitched(Ks::CloudFileStoreEvent&) override;
    void onSignOut(Ks::CloudFileStoreEvent&) override;
    void doStartupWork();

    // What the page says.
    void addSessionMessages();
    void addDocumentMessages();
    void addHintMessages();
    void dashboardReady(const Ks::JSONNode& arguments);
    void displayCustomToolTip(const Ks::JSONNode& arguments);
    std::optional<bool> displayTeamHubPromoCoachMark(const Ks::JSONNode& arguments);

    // What it is told.
    void sendOnlineStatus(bool online) const;
    void documentFullyOpened(Ks::DocumentEvent& event) override;
    void documentPreClose(Ks::DocumentEvent& event) override;
    void topLevelDocumentClosed(Ks::DocumentEvent& event) override;
    void documentSaved(Ks::DocumentEvent&) override;
    void downloadEvent(Ks::DownloadEvent& event) override;
    void downloadPreprocessorComplete(Ks::DownloadPreprocessorCompleteEvent& event) override;
    void cacheFileAdded(Ks::CloudBrowser::LocalCacheMonitorEvent& event) override;
    void cacheFileRemoved(Ks::CloudBrowser::LocalCacheMonitorEvent& event) override;
    void cacheScanned(Ks::CloudBrowser::LocalCacheMonitorEvent&) override;
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override;
    void optionValueChanged(Ks::OptionEvent& event) override;
    void featureFlagsDownloaded(Ks::FeatureFlagsDownloadEvent&) override;
    void onNeedBrowserRefresh(Ks::CloudBrowser::BrowserNotificationEvent& event) override;
    void onAggregatorEvent(Ks::CloudBrowser::AggregatorEvent& event) override;
    void onEvent(Ks::CloudBrowser::AggregatorBaseEvent& event) override;
    void onNotificationMsgBoardAction(NotificationMsgBoardEvent& event) override;

    bool ready_ = false;
    bool startupWorkDone_ = false;
    bool testsRunning_ = false;
    bool waiting_ = false;
    std::vector<std::pair<Ks::HString, Ks::HString>> pendingEvents_;
    QPointer<QTCustomToolTip> toolTip_;
    QPointer<QTCoachMarkContainer> coachMarks_;
};

}  // namespace Ku::Commands
