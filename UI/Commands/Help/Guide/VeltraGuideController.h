#pragma once

#include "Platform/Base/Flags.h"
#include "Platform/Base/Option.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Layout/PanelEvents.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Sessions/Session.h"
#include "UI/Client/Web/IJavaScriptHandler.h"
#include "UI/Client/Web/WebControl.h"
#include "UI/Commands/Help/Guide/GuideAccess.h"
#include "UI/Commands/Help/Guide/Insights.h"
#include "UI/Commands/Help/Walkthrough.h"

namespace Ku::Commands {

inline constexpr char guidePalette[] = "VeltraGuidePanelPalette";

/// The name of the script object that the guide's page and the feedback survey use.
const Ks::UniqueString* guideJsObjectId();
WebBrowserSettings guideBrowserSettings();

/// Controls the panel with tips beside the canvas: its visibility, its page, and the events for the page. The
/// browser is created, and the page's web server is called, only when the panel is shown for the first time.
class VeltraGuideController : public QObject,
                              public WebControlFactory,
                              public IJavaScriptHandler,
                              Ks::CloudFileStoreEventSite,
                              ApplicationEventSite,
                              IWebBrowserObserver,
                              InsightsEventSite,
                              Ks::PulsaroEventSite,
                              PanelEventSite,
                              Ks::FlagsManagerEventSite,
                              EnvironmentEventSite,
                              SessionEventSite,
                              Ks::OnlineStatusEventSite,
                              Ks::OptionEventSite,
                              public IKorvaneWebWalkthroughJSIntegration,
                              public IKorvaneWebWalkthroughViewIntegration {
public:
    enum class Availability { undetermined = 0, available = 1, unavailable = 2 };

    static VeltraGuideController* get();

    // ---- the panel
    bool visible() const;
    void visible(bool show);
    void setVeltraGuideVisibility(bool show);
    void close();
    void checkFeatureFlagStatus();
    void adjustPanelsToUserIntent();
    static Ks::IString currentWorkspace();
    static bool isDesignWorkspace() { return currentWorkspace() == L"Design"; }
    /// Returns the guide's panel in the active layout; null if the layout has none.
    static Area* palette();
    void showFirstCloseNotification();
    void hideFirstCloseNotification();
    bool firstCloseNotificationVisible() const;

    // ---- addresses of the page
    Ks::IString guideUrl() const;
    Ks::IString onlineUrlParams() const;
    static Ks::IString configuredGuideUrl();
    static Ks::IString offlinePageUrl() { return offlinePageBaseUrl() + L"?content=offline"; }
    static Ks::IString errorPageUrl() { return offlinePageBaseUrl() + L"?content=error"; }
    static Ks::IString loadingPageUrl() { return offlinePageBaseUrl() + L"?content=loading"; }
    static Ks::IString sanitizeUrlToAnalytics(const Ks::IString& address);
    void load(const Ks::IString& address);
    void setDevMode(bool value);
    void showDevTools();
    Availability m_availability = Availability::undetermined;

    // ---- the page
    WebBrowser* webBrowser() const override { return getWebBrowser(); }
    bool isAvailable() const override { return visible(); }
    bool isReady() const override { return m_pageReady; }
    bool handle(const Ks::HString& message, const Ks::HString& arguments, Ks::HString& answer,
                JavaScriptObject* page) override;
    /// Stores an event until the guide's page is ready to receive it.
    void saveJsEvent(const Ks::HString& name, const Ks::HString& payload);

    // ---- insights
    /// Receives tips for the user from the service. Returns 0 if the text contains tips, 1 if it contains
    /// only ids of tips, and -1 if it contains nothing for this session.
    static int insightCallbackFuntion(const char* text);
    void updateInsights(const Ks::HString& payload, const Ks::JSONRef& ids, bool areNew);
    void resetInsights();
    bool m_newInsightNotificationShown = false;

    void analyticsEvent(const Ks::HString& name,
                        const std::map<Ks::HString, Ks::HString>& attributes = {}) const;

private:
    VeltraGuideController();
    ~VeltraGuideController() override;

    bool canCreateWebControl(Area* area, const Ks::UniqueString* name) const override;
    WebControl* createWebControl(Area* area, QWidget* parent) override;
    void visibilityChanged(bool shown) override;
    void createWebBrowser();
    void dropWebControl();
    static Ks::IString offlinePageBaseUrl();
    bool shows(const Ks::IString& address) const;
    void loadFinished(bool ok) override;
    void reportLoadFailure();
    bool linkClicked(const Ks::IString& address) override;
    void javascriptConsoleMessage(QWebEnginePage::JavaScriptConsoleMessageLevel level,
                                  const Ks::IString& message, int line, const Ks::IString& source) override;
    void watchAvailability();

    bool toggleAccordingToFeatureFlag(bool adjust);
    void showGuide(bool show);
    void showIconifiedNotification(bool badge);
    void checkPlacement();
    bool eventFilter(QObject* watched, QEvent* event) override;

    void addMessages();
    void pageInitialized();
    void updateInsightStatus(const Ks::JSONNode& arguments);
    void showFeedbackSurvey(const Ks::JSONNode& arguments);
    void send(const Ks::HString& event, const Ks::HString& payload) override { saveJsEvent(event, payload); }
    void processJsEvents();
    void showNewInsightsNotification(int count);
    /// Returns whether the guide is visible for the user, and whether the main window has the keyboard focus.
    std::pair<bool, bool> isGuideVisibleForUser() const;

    void onSignOut(Ks::CloudFileStoreEvent&) override;
    void applicationClosing(ApplicationEvent&) override;
    void showInsight(InsightEvent& event) override;
    void userLoggedOut(Ks::Event&) override;
    void onPulsaroNotificationEvent(Ks::PulsaroEvent& event) override;
    void panelClosed(PanelEvent& event) override;
    void featureFlagsContextDownloaded(Ks::FeatureFlagsDownloadEvent&) override;
    void featureFlagsChanged(Ks::FeatureFlagsDownloadEvent&) override { checkFeatureFlagStatus(); }
    void environmentActivated(EnvironmentEvent& event) override;
    void sessionPostActivateForAsset(SessionEvent&) override { followWorkspace(); }
    void followWorkspace();
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override;
    void optionValueChanged(Ks::OptionEvent& event) override;

    KorvaneWebWalkthroughClient m_walkthroughClient{"VeltraGuide", *this, *this};
    std::vector<std::pair<Ks::HString, Ks::HString>> m_pendingJsEvents;
    std::map<Ks::HString, Ks::HString> m_surveyDataById;
    QPointer<QWidget> m_firstCloseNotification;
    Ks::OnlineState m_onlineState = Ks::OnlineStatusController::get()->onlineState();
    GuideAccess m_access{[this](bool answers) {
        m_availability = answers ? Availability::available : Availability::unavailable;
        load(guideUrl());
    }};
    /// The address that was requested while another page was loading.
    Ks::IString m_pendingUrl;
    bool m_loadIdle = true;
    bool m_pageReady = false;
    bool m_devMode = false;
    bool m_iconified = false;
    bool m_closing = false;
    struct SinceSignIn {
        bool flagsDownloaded = false;
        /// Whether the guide has been shown since the sign-in, or the program has decided whether to show it
        /// to a new user. Once this is true, the program doesn't make this decision again.
        bool guideOffered = false;
        bool guideShowReported = false;
    } m_sinceSignIn;
};

}  // namespace Ku::Commands
