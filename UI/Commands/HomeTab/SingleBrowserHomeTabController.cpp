#include "UI/Commands/HomeTab/SingleBrowserHomeTabController.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/CDE/CDEDataCollector.h"
#include "UI/Commands/CDE/CDEMgr.h"
#include "UI/Commands/HomeTab/HomeCommand.h"
#include "UI/Commands/HomeTab/HomeTabUtility.h"
#include "UI/Commands/FirstLaunch/FirstLaunchMgr.h"
#include "UI/Commands/FirstLaunch/PersonalizationWebController.h"
#include "UI/Commands/Window/Shells/WebShell.h"

namespace Ku::Commands {

namespace {

void log(const Ks::HString& text, Ks::LogType type = Ks::LogType::information) {
    Ks::appLog(type, "[SingleBrowserHomeTabController] " + text);
}

void logTiming(const Ks::HString& workflow) {
    HomeTabUtility::logTiming(workflow, "Selworth");
}

// TODO(home tab in two panels): the side and content panels register themselves in the same way.
const Ks::Initializer registerForTests("HomeTabForTests", [] {
    CDEDataCollector::get()->registerPage(L"veltra-home-tab", [] {
        HomeTab* const page = SingleBrowserHomeTabController::get()->homeTab();
        page->setActive(true);
        return page;
    });
});

}  // namespace

SingleBrowserHomeTabController* SingleBrowserHomeTabController::get(HomeTabMode mode) {
    static SingleBrowserHomeTabController inTab(HomeTabMode::HomeTab);
    if (mode == HomeTabMode::HomeTab || !HomeTabUtility::isHomeTabDataPanelEnabled())
        return &inTab;
    static SingleBrowserHomeTabController inPanel(HomeTabMode::DataPanel);
    return &inPanel;
}

// ---- launching and closing

void SingleBrowserHomeTabController::launch() {
    if (std::exchange(launched_, true))
        return;
    log("Begin Launch.");
    const bool isTab = mode_ == HomeTabMode::HomeTab;
    log(isTab ? "Mode: HomeTab" : "Mode: DataPanel");
    if (isTab)
        launchAsTab();
    scheduleNurtureNotifications();
    listen(true);
    news_.emplace(homeTab_);
    fileNews_.emplace(homeTab_);
    homeTab_.setWorkingOnline(Ks::CloudBrowser::Browser::get()->isOnline());

    log("Check for First Document.");
    const bool startsWithDocument = !isTab || FirstLaunchMgr::ensureStartupDocument(forcingManager_.isHomeTabForced());
    static bool isFirstLaunch = true;
    if (std::exchange(isFirstLaunch, false) && startsWithDocument)
        homeTab_.sendAnalyticsEvent("AppHomePanel_StartUp");
    homeTab_.sendAnalyticsEvent("HomeTab_SingleBrowser");
    updateCommands();
    Ks::appLog(Ks::LogType::information, "Hometab Workflows :: Selworth :: Hometab setup started.");
    logTiming("Hometab setup started");
    log("End of Launch.");
}

void SingleBrowserHomeTabController::launchAsTab() {
    CDEMgr::get().loadFromLocalCache();
    auto* const options = Ks::GeneralOptionGroup::get();
    options->enableHomeTabAsStartupExperience();
    const bool personalize = HomeTabUtility::shouldLaunchPersonalization();
    forcingManager_.launch(personalize);
    WebShell::ensureWebShell(this);
    if (personalize) {
        options->notifyFirstTimeZeroDoc(false);
        PersonalizationWebController::get()->launchPersonalization();
    }
}

void SingleBrowserHomeTabController::listen(bool subscribed) {
    const auto follow = [&]<class Site>(Ks::EventSource<Site>* source, std::type_identity_t<Site>* site) {
        subscribed ? source->subscribe(site) : source->unsubscribe(site);
    };
    follow(Ks::NimboEventSource::get(), this);
    follow(Ks::OnlineStatusEventSource::get(), this);
    follow(Ks::CloudFileStoreEventSource::get(), this);
    follow(Ks::OptionEventSource::get(), this);
    follow(ApplicationEventSource::get(), this);
    follow(Ks::DocumentEventSource::get(), this);
    follow(Ks::FlagsManagerEventSource::get(), this);
}

void SingleBrowserHomeTabController::stopListening() {
    listen(false);
    news_.reset();
    fileNews_.reset();
}

void SingleBrowserHomeTabController::forceClose() {
    if (!std::exchange(launched_, false))
        return;
    log("Force closing.", Ks::LogType::detail);
    stopListening();
    PersonalizationWebController::get()->closeDialog();
    homeTab_.setActive(false);
    homeTab_.close();
    if (WebShell* const shell = WebShell::activeWebShell())
        shell->destroy();
}

WebControl* SingleBrowserHomeTabController::createWebControl(WebControlFactory* factory, QWidget* parent,
                                                             const Ks::UniqueString* area) {
    if (area->name() != "HomeTab" && area->name() != "MainDashboard")
        return nullptr;
    logTiming("Home Tab Widget Create - START");
    WebControl* const control = homeTab_.createWebControl(factory, parent);
    logTiming("Home Tab Widget Create - End");
    return control;
}

// ---- the user comes and goes

void SingleBrowserHomeTabController::onActivate() {
    currentActivatedMode = mode_;
    homeTab_.setActive(true);
    homeTab_.focusWebBrowser();
    updateCommands();
    if (auto* const bar = ApplicationBar::get(-1))
        bar->currentIndex(-1);
    WorkspaceWindow::updateTitleOfAllWindows({});
    ShowVeltraHomeCmdDef::selected(true);
    HomeTabSelectionUtility::hideTextCommandsOnHomeIfNeeded();
}

void SingleBrowserHomeTabController::onDeactivate() {
    currentActivatedMode = mode_ == HomeTabMode::HomeTab ? HomeTabMode::DataPanel : HomeTabMode::HomeTab;
    homeTab_.setActive(false);
    ShowVeltraHomeCmdDef::selected(false);
}

void SingleBrowserHomeTabController::documentPostActivate(Ks::DocumentEvent&) {
    ShowVeltraHomeCmdDef::selected(HomeTabSelectionUtility::isHomeTabShown());
}

// ---- the session

void SingleBrowserHomeTabController::hubSwitchCancelled() {
    if (launched_)
        homeTab_.reload(true);
}

void SingleBrowserHomeTabController::hubSwitched(Ks::CloudFileStoreEvent&) {
    homeTab_.scopeSwitched();
    updateCommands();
}

void SingleBrowserHomeTabController::onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) {
    homeTab_.setWorkingOnline(event.to() == Ks::OnlineState::eOnline);
    updateCommands();
}

void SingleBrowserHomeTabController::onLoggedInEvent(Ks::LoggedInEvent& event) {
    event.loggedIn() ? updateCommands() : forceClose();
}

void SingleBrowserHomeTabController::optionValueChanged(Ks::OptionEvent& event) {
    if (mode_ == HomeTabMode::HomeTab && event.timing() != Ks::Event::before &&
        event.option() == &Ks::GeneralOptionGroup::get()->homeTabAsStartup)
        forcingManager_.handleStartupPreferenceChanged();
}

void SingleBrowserHomeTabController::featureFlagsDownloaded(Ks::FeatureFlagsDownloadEvent&) {
    if (mode_ == HomeTabMode::HomeTab)
        forcingManager_.handleFeatureFlagsDownloaded();
    homeTab_.sendEventToCDEApp("FeatureConfigUpdated", "{}");
}

}  // namespace Ku::Commands
