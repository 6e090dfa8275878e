#pragma once

#include "Platform/Base/Flags.h"
#include "Platform/Base/Option.h"
#include "Platform/Data/Cloud/AddInFileEvents.h"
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

/// The data panel beside a design. Creates the panel's page, answers the page's messages and sends it the
/// application's events. Other features use DataPanel.h.
class MainDashboardController : public WebControlFactory,
                                public IJavaScriptHandler,
                                private IWebBrowserObserver,
                                private ApplicationEventSite,
                                private CommandEventSite,
                                private NotificationMsgBoardEventSite,
                                private Ks::AddInFileEventSite,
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
    /// Whether other designs can be inserted into the current one.
    static bool takesDesigns();

    /// The address of the installed page, which the panel uses unless a developer has set another one.
    static Ks::IString mainDashboardOfflineUrl();
    /// Replaces the panel's page in development installations. An empty address restores the installed page.
    void mainDashboardOfflineUrl(const Ks::IString& url);
    static Ks::IString getDashboardOfflineUrlOptionValue();
    static Ks::IString pageAddress(const Ks::HString& file, const Ks::HString& developmentFile);
    void reload();

    /// Sends an event to the page. Without a page, the event is dropped.
    void send(const Ks::HString& event, const Ks::HString& json = {}) const;
    void send(const Ks::HString& event, const Ks::JSONNode& json) const { send(event, json.stringify()); }
    /// Sends an event as soon as the page is ready. The event is dropped if the user signs out or the hub
    /// changes before that.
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

    // ---- loading and closing the page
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

    // ---- messages from the page
    void addSessionMessages();
    void addDocumentMessages();
    void addHintMessages();
    void dashboardReady(const Ks::JSONNode& arguments);
    void displayCustomToolTip(const Ks::JSONNode& arguments);
    std::optional<bool> displayTeamHubPromoCoachMark(const Ks::JSONNode& arguments);

    // ---- events for the page
    void commandEnd(CommandEvent&) override;
    void sendOnlineStatus(bool online) const;
    void documentFullyOpened(Ks::DocumentEvent& event) override;
    void documentPostActivate(Ks::DocumentEvent&) override;
    void documentPreClose(Ks::DocumentEvent& event) override;
    void topLevelDocumentClosed(Ks::DocumentEvent& event) override;
    void documentSaved(Ks::DocumentEvent&) override;
    void downloadEvent(Ks::DownloadEvent& event) override;
    void downloadPreprocessorComplete(Ks::DownloadPreprocessorCompleteEvent& event) override;
    void cacheFileAdded(Ks::CloudBrowser::LocalCacheMonitorEvent& event) override;
    void cacheFileRemoved(Ks::CloudBrowser::LocalCacheMonitorEvent& event) override;
    void cacheScanned(Ks::CloudBrowser::LocalCacheMonitorEvent&) override;
    void postCopy(Ks::AddInFileEvent& event) override;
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
    bool showsWaitCursor_ = false;
    std::vector<std::pair<Ks::HString, Ks::HString>> pendingEvents_;
    QPointer<QTCustomToolTip> toolTip_;
    QPointer<QTCoachMarkContainer> coachMarks_;
};

}  // namespace Ku::Commands
