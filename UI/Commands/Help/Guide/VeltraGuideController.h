#pragma once

#include "Platform/Base/Flags.h"
#include "Platform/Base/Option.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "UI/Client/Layout/PanelEvents.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Sessions/Session.h"
#include "UI/Client/Web/IJavaScriptHandler.h"
#include "UI/Client/Web/WebControl.h"
#include "UI/Commands/Help/Guide/GuideLoader.h"
#include "UI/Commands/Help/Guide/GuideTips.h"
#include "UI/Commands/Help/Walkthrough.h"

namespace Ku::Commands {

inline constexpr char guidePalette[] = "VeltraGuidePanelPalette";

/// The name of the script object that the guide's page and the feedback survey use.
const Ks::UniqueString* guideJsObjectId();
WebBrowserSettings guideBrowserSettings();

/// Controls the panel with tips beside the canvas: its visibility, and the messages and events of its page.
/// The browser is created, and the page's web server is called, only when the panel is shown for the first
/// time.
class VeltraGuideController : public QObject,
                              public WebControlFactory,
                              public IJavaScriptHandler,
                              Ks::CloudFileStoreEventSite,
                              ApplicationEventSite,
                              InsightsEventSite,
                              Ks::PulsaroEventSite,
                              PanelEventSite,
                              Ks::FlagsManagerEventSite,
                              EnvironmentEventSite,
                              SessionEventSite,
                              Ks::OptionEventSite,
                              public IKorvaneWebWalkthroughJSIntegration,
                              public IKorvaneWebWalkthroughViewIntegration {
public:
    static VeltraGuideController* get();
    GuideLoader& loader() { return m_loader; }
    GuideTips& tips() { return m_tips; }

    // ---- the panel
    // The panel is shown while the guide is available, the user wants it (`showGuidePanel`) and the Design
    // workspace is active. What changes this:
    //
    // | | the user's wish | the panel |
    // |---|---|---|
    // | `GuideOpenCommand` | yes | shown |
    // | `close`, also after a click on the panel's cross | no | hidden |
    // | `adjustPanelsToUserIntent`, for a new user | yes, unless he has come for electronics | |
    // | `checkFeatureFlagStatus`, for another workspace or new feature flags | | as the wish says |
    bool visible() const;
    /// Shows the panel if the user wants it here, or hides it for now.
    void visible(bool show);
    /// Only reports to the analytics that the user opens the guide. Call this before `visible(true)`.
    void setVeltraGuideVisibility(bool show);
    /// Hides the panel until the user opens it again with the command.
    void close();
    /// Sets whether the guide is wanted, for a new user. It isn't if he has come for electronics.
    void adjustPanelsToUserIntent();
    static Ks::IString currentWorkspace();
    static bool isDesignWorkspace() { return currentWorkspace() == L"Design"; }
    /// Returns the guide's panel in the active layout; null if the layout has none.
    static Area* palette();
    void showFirstCloseNotification();
    void hideFirstCloseNotification();
    bool firstCloseNotificationVisible() const;

    // ---- the page
    void createWebBrowser();
    void showDevTools();
    WebBrowser* webBrowser() const override { return getWebBrowser(); }
    /// Whether the panel is visible, like `visible()`. The page may still be loading.
    bool isAvailable() const override { return visible(); }
    bool isReady() const override { return m_loader.isPageReady(); }
    bool handle(const Ks::HString& message, const Ks::HString& arguments, Ks::HString& answer,
                JavaScriptObject* page) override;
    /// Sends an event to the guide's page, or stores it until the page is ready.
    void saveJsEvent(const Ks::HString& name, const Ks::HString& payload);
    /// Sends the stored events if the page can receive them.
    void processJsEvents();
    /// Tells the page that the user has opened or unfolded the panel, so that the tips there are no longer
    /// new.
    void resetInsights();

    void analyticsEvent(const Ks::HString& name,
                        const std::map<Ks::HString, Ks::HString>& attributes = {}) const;

private:
    VeltraGuideController();

    bool canCreateWebControl(Area* area, const Ks::UniqueString* name) const override;
    WebControl* createWebControl(Area* area, QWidget* parent) override;
    /// Loads the page when the panel is shown. Only called by `visible(bool)`.
    void visibilityChanged(bool shown) override;
    void dropWebControl();

    /// Shows the panel if it is wanted here, and hides it otherwise. This is called after each change of the
    /// workspace and of the feature flags.
    void checkFeatureFlagStatus();
    /// Shows or hides the panel. With `adjust`, the user's wish is first set to the usual one for a new user.
    void toggleAccordingToFeatureFlag(bool adjust);
    /// Returns true once after the sign-in of a new user, if the guide is offered to him.
    bool isOfferedToNewUser();
    void showGuide(bool show);
    /// Marks the button of the folded panel, or removes the mark.
    void showIconifiedNotification(bool badge);
    /// Checks whether the panel was folded or unfolded.
    void checkPlacement();
    bool eventFilter(QObject* watched, QEvent* event) override;

    void addMessages();
    void pageInitialized();
    void updateInsightStatus(const Ks::JSONNode& arguments);
    void showFeedbackSurvey(const Ks::JSONNode& arguments);
    void send(const Ks::HString& event, const Ks::HString& payload) override { saveJsEvent(event, payload); }
    /// Returns whether the guide is visible for the user, and whether the main window has the keyboard focus.
    std::pair<bool, bool> isGuideVisibleForUser() const;

    void onSignOut(Ks::CloudFileStoreEvent&) override;
    void applicationClosing(ApplicationEvent&) override;
    void userLoggedOut(Ks::Event&) override;
    void onPulsaroNotificationEvent(Ks::PulsaroEvent& event) override;
    void panelClosed(PanelEvent& event) override;
    void featureFlagsContextDownloaded(Ks::FeatureFlagsDownloadEvent&) override;
    void featureFlagsChanged(Ks::FeatureFlagsDownloadEvent&) override { checkFeatureFlagStatus(); }
    void environmentActivated(EnvironmentEvent& event) override;
    void sessionPostActivateForAsset(SessionEvent&) override { followWorkspace(); }
    void followWorkspace();
    void optionValueChanged(Ks::OptionEvent& event) override;

    GuideLoader m_loader{*this};
    GuideTips m_tips{*this};
    KorvaneWebWalkthroughClient m_walkthroughClient{"VeltraGuide", *this, *this};
    std::vector<std::pair<Ks::HString, Ks::HString>> m_pendingJsEvents;
    std::map<Ks::HString, Ks::HString> m_surveyDataById;
    QPointer<QWidget> m_firstCloseNotification;
    /// Whether the panel was folded at the last check.
    bool m_iconified = false;
    /// Whether the program closes.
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
