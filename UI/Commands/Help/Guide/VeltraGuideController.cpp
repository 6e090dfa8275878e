/*
 * Keeps the guide's panel in step with the user's wish, the feature flags and the active
 * workspace, and manages the web control in it. Changes of workspace or flags lead to
 * `checkFeatureFlagStatus`, which for a new user may first set the wish and then calls `visible`.
 * That sets the options and the panel through `showGuide`, and tells the loader when the panel is
 * shown. What happened since the sign-in is kept in `m_sinceSignIn` until `userLoggedOut`. Several
 * steps are delayed with a zero timer, so that the layout can finish its own change first.
 */
#include "UI/Commands/Help/Guide/VeltraGuideController.h"

#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/Layout.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Help/Guide/Guide.h"
#include "UI/Commands/Help/Guide/GuideWindows.h"

namespace Ku::Commands {

namespace {

bool isEnabled() {
    return InsightsManager::get()->featureEnabled();
}

UIBaseOptionGroup& options() {
    return *UIBaseOptionGroup::get();
}

// `showGuidePanel` is the lasting wish, while `guidePanelVisible` is the state that was last set.
// Leaving the Design workspace changes only the second, so the panel can come back with the
// workspace.
bool isWantedHere() {
    return isEnabled() && options().showGuidePanel() && VeltraGuideController::isDesignWorkspace();
}

}  // namespace

const Ks::UniqueString* guideJsObjectId() {
    return Ks::UniqueString::find("VeltraGuideAPIEntrypoint", true);
}

WebBrowserSettings guideBrowserSettings() {
    WebBrowserSettings settings(guideJsObjectId());
    settings.setCacheHash("VeltraGuide");
    return settings;
}

void Guide::sessionStarted() {
    // These calls only create the objects, whose constructors subscribe to the events. Without
    // them no command would be counted until something else asked for the engine.
    VeltraGuideController::get();
    LocalRulesEngine::get();
}

VeltraGuideController* VeltraGuideController::get() {
    static VeltraGuideController instance;
    return &instance;
}

VeltraGuideController::VeltraGuideController() : IJavaScriptHandler(guideJsObjectId()) {
    addMessages();
    Ks::PulsaroEventSource::get()->subscribe(this);
    ApplicationEventSource::get()->subscribe(this);
    Ks::CloudFileStoreEventSource::get()->subscribe(this);
    InsightsEventSource::get()->subscribe(this);
    PanelEventSource::get()->subscribe(this);
    EnvironmentEventSource::get()->subscribe(this);
    SessionEventSource::get()->subscribe(this);
    Ks::OptionEventSource::get()->subscribe(this);
    Ks::FlagsManagerEventSource::get()->subscribe(this);
    // For a new user, `featureFlagsContextDownloaded` sends this report instead, when the flags
    // have arrived.
    if (!InsightsManager::get()->firstLaunch())
        InsightsManager::get()->analyticsFFStateEvent(false);
}

// ---- the web control

bool VeltraGuideController::canCreateWebControl(Area*, const Ks::UniqueString* name) const {
    return name->name() == "VeltraGuide";
}

WebControl* VeltraGuideController::createWebControl(Area*, QWidget* parent) {
    if (m_closing || !isEnabled() || !Ks::BaseAuth::isGlobalInstanceAuthenticated())
        return nullptr;
    // Drops a control whose widget was deleted, which happens when the layout is reset.
    if (webControl && !webControl->getQWidget())
        dropWebControl();
    if (!webControl) {
        const WebBrowserSettings settings = guideBrowserSettings();
        webControl = WebControl::make(this, &settings, parent, false);
        webControl->getQWidget()->installEventFilter(this);
        // Enough for one tip, even if there is another panel above.
        webControl->getQWidget()->setMinimumHeight(180);
    }
    // Delayed, since the panel gets the control only after this function has returned.
    QTimer::singleShot(0, this, &VeltraGuideController::checkFeatureFlagStatus);
    return webControl;
}

void VeltraGuideController::createWebBrowser() {
    if (!webControl || getWebBrowser() || !isEnabled() ||
        Ks::OS::platformGetEnvironmentVariable("KORVANE_OFFSCREEN_MODE") == L"OSMESA")
        return;
    FrameworkJavaScriptHandler::get()->addAllowListedPageUrl(GuideLoader::configuredGuideUrl());
    if (SingleTabBrowser* browser = webControl->makeBrowser())
        browser->subscribe(&m_loader);
}

void VeltraGuideController::dropWebControl() {
    // The loader has to let go of the browser before `destroyWebControl` takes it away.
    // `createWebControl` relies on `webControl` being null afterwards, or it would return the old
    // control.
    m_loader.reset();
    if (SingleTabBrowser* browser = getWebBrowser())
        browser->unsubscribe(&m_loader);
    destroyWebControl(webControl);
}

void VeltraGuideController::onSignOut(Ks::CloudFileStoreEvent&) {
    hideFirstCloseNotification();
    FeedbackSurvey::get()->destroyDialog();
    dropWebControl();
}

void VeltraGuideController::applicationClosing(ApplicationEvent&) {
    // Set before the control is dropped, so that neither `createWebControl` nor a check that is
    // still waiting in the event queue brings the panel back.
    m_closing = true;
    hideFirstCloseNotification();
    FeedbackSurvey::get()->destroyDialog();
    dropWebControl();
}

void VeltraGuideController::showDevTools() {
    createWebBrowser();
    if (SingleTabBrowser* browser = getWebBrowser())
        browser->showDebugWindow();
}

// ---- when the panel is shown

Area* VeltraGuideController::palette() {
    // Searched anew each time, since the active workspace, and with it the layout, can change.
    // Callers have to expect null.
    std::vector<Area*> areas;
    LayoutUtil::findAreas(WorkspaceMgr::get()->activeWorkspace(), Ks::UniqueString::find(guidePalette, true),
                          areas);
    return areas.empty() ? nullptr : areas.front();
}

Ks::IString VeltraGuideController::currentWorkspace() {
    // Recognises Design by its id, since names are translated. Other names are only used in usage reports.
    const AssetSession* const session = SessionMgr::get()->activeAssetSession();
    const EnvironmentDefinition* const environment = session ? session->activeEnvironment() : nullptr;
    const bool isDesign = environment && (environment->id() == L"VeltraSolidEnvironment" ||
                                          environment->id() == L"FreeformEnvironment");
    // Both environments count as Design. An empty name makes `checkFeatureFlagStatus` do nothing.
    return isDesign ? L"Design" : SessionMgr::get()->activeWorkspaceName();
}

bool VeltraGuideController::visible() const {
    return webControl && palette() && palette()->visible();
}

void VeltraGuideController::visible(bool show) {
    // A refused request to show leaves a visible panel as it is; hiding is never refused.
    if (show && !isWantedHere())
        return;
    showGuide(show);
    visibilityChanged(show);
}

void VeltraGuideController::showGuide(bool show) {
    Area* const panel = palette();
    if (!panel)
        return;
    const bool changes = show != options().guidePanelVisible();
    // The first call after the sign-in always reports, later ones only a change: showing twice and
    // then hiding gives two reports. `std::exchange` stands first, since `||` would skip it after
    // a change and the flag would stay false.
    if (!std::exchange(m_sinceSignIn.guideShowReported, true) || changes)
        analyticsEvent("GuideShow", {{"visible", show ? "true" : "false"}});
    options().guidePanelVisible(show);
    panel->setVisible(show);
    panel->update();
}

void VeltraGuideController::visibilityChanged(bool shown) {
    if (shown)
        m_loader.panelShown();
}

void VeltraGuideController::setVeltraGuideVisibility(bool show) {
    // After `visible(true)` the panel would already be visible, and nothing would be reported.
    if (show && !visible())
        analyticsEvent("GuideOpenCommand");
}

void VeltraGuideController::close() {
    // Clears the wish, or the next workspace change would show the panel again.
    options().showGuidePanel(false);
    visible(false);
}

void VeltraGuideController::panelClosed(PanelEvent& event) {
    if (event.name() != guidePalette)
        return;
    // The layout has already hidden the panel, so `showGuide` may find no change and report nothing. This
    // makes it report that the user has closed the panel.
    m_sinceSignIn.guideShowReported = false;
    close();
    // Counted like the command for closing, which each of its runs reports under this name.
    analyticsEvent("GuideCloseCommand");
    if (options().showGuideFirstCloseNotification())
        showFirstCloseNotification();
}

void VeltraGuideController::adjustPanelsToUserIntent() {
    const bool wanted =
        !(Ks::GeneralOptionGroup::get()->userIntent() & Ks::GeneralOptionGroup::eElectronics) && isEnabled();
    options().showGuidePanel(wanted);
    options().guidePanelVisible(wanted);
}

void VeltraGuideController::toggleAccordingToFeatureFlag(bool adjust) {
    // `palette()` isn't tested here, as `checkFeatureFlagStatus` has done so. `isWantedHere` is
    // asked again below, since the adjustment may have changed the answer.
    if (adjust && !isWantedHere()) {
        adjustPanelsToUserIntent();
        palette()->collapsed(false);
    }
    // Hides the panel if it is still shown from the Design workspace or from the session of another user.
    if (const bool show = isWantedHere(); show || palette()->visible())
        visible(show);
}

void VeltraGuideController::checkFeatureFlagStatus() {
    // Has to come before `isOfferedToNewUser`, which returns true only once per sign-in: without a
    // panel the offer would be lost.
    if (m_closing || !palette() || currentWorkspace().empty())
        return;
    toggleAccordingToFeatureFlag(isOfferedToNewUser());
    if (!isEnabled() || !isDesignWorkspace())
        hideFirstCloseNotification();
}

bool VeltraGuideController::isOfferedToNewUser() {
    auto* const insights = InsightsManager::get();
    if (!insights->firstLaunch() || m_sinceSignIn.guideOffered || insights->guideDisabled())
        return false;
    if (Ks::FlagsManager::get()->isOn(guideFeatureFlag)) {
        m_sinceSignIn.guideOffered = true;
        return true;
    }
    // Before the download, a flag that is off says nothing yet, so the question stays open.
    // Afterwards, in Design, the guide is turned off in the user's profile. `featureEnabled` is
    // then false in later sessions too, even if the flag is turned on.
    if (m_sinceSignIn.flagsDownloaded && isDesignWorkspace()) {
        insights->guideDisabled(true);
        analyticsEvent("GuideDisabled");
    }
    return false;
}

void VeltraGuideController::featureFlagsContextDownloaded(Ks::FeatureFlagsDownloadEvent&) {
    m_sinceSignIn.flagsDownloaded = true;
    checkFeatureFlagStatus();
    if (InsightsManager::get()->firstLaunch())
        InsightsManager::get()->analyticsFFStateEvent(true);
}

void VeltraGuideController::environmentActivated(EnvironmentEvent& event) {
    if (event.timing() != Ks::Event::before)
        followWorkspace();
}

void VeltraGuideController::followWorkspace() {
    // Delayed, since the layout of the design is shown only after its workspace was activated.
    QTimer::singleShot(0, this, &VeltraGuideController::checkFeatureFlagStatus);
}

void VeltraGuideController::userLoggedOut(Ks::Event&) {
    m_loader.availability(GuideLoader::Availability::undetermined);
    // Lets the next user get his own offer and first `GuideShow` report. `InsightsManager` has
    // loaded the new profile before it fires this event.
    m_sinceSignIn = {};
    // These events contain the tips of the former user.
    m_pendingJsEvents.clear();
}

// ---- folding, and the hint after closing

bool VeltraGuideController::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::Show || event->type() == QEvent::Hide)
        QTimer::singleShot(0, this, &VeltraGuideController::checkPlacement);
    return false;
}

void VeltraGuideController::checkPlacement() {
    // Checks the page's web server again, since it may have become available while the home tab was active.
    m_loader.ask();
    const Area* const panel = palette();
    // `std::exchange` stores the new state and returns the old one, so this goes on only after a
    // real change. The widget can also be shown and hidden for other reasons, such as a change of
    // workspace.
    if (!panel || std::exchange(m_iconified, panel->collapsed()) == panel->collapsed())
        return;
    showIconifiedNotification(false);
    if (m_iconified)
        analyticsEvent("GuideMinimizeCommand");
    else
        resetInsights();
}

void VeltraGuideController::showIconifiedNotification(bool badge) {
    if (Area* const panel = palette()) {
        panel->setParameter(L"Badge", badge ? L"true" : L"false");
        panel->update();
    }
}

void VeltraGuideController::showFirstCloseNotification() {
    hideFirstCloseNotification();
    m_firstCloseNotification = new GuideFirstCloseNotification(Utility::UI::topLevelWidget());
}

void VeltraGuideController::hideFirstCloseNotification() {
    if (QWidget* const shown = std::exchange(m_firstCloseNotification, nullptr)) {
        shown->hide();
        // Not deleted at once, since the call may come from a handler of this very widget.
        shown->deleteLater();
    }
}

bool VeltraGuideController::firstCloseNotificationVisible() const {
    return m_firstCloseNotification && m_firstCloseNotification->isVisible();
}

}  // namespace Ku::Commands
