/*
 * Runs the life of the home tab: launch sets it up, session events keep its pages current, and
 * forceClose takes it down so that it can be launched again. Derived classes supply the pages, and
 * some calls go only to the first or the last of them, which are the same object if there is just
 * one. The flag launched_ guards both ends of this cycle. Subscribed events arrive between
 * listen(true) and listen(false), and their handlers rely on the forcingManager_ that launch
 * creates beforehand.
 */
#include "UI/Commands/HomeTab/HomeTabBaseController.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/CDE/CDEMgr.h"
#include "UI/Commands/FirstLaunch/FirstLaunchMgr.h"
#include "UI/Commands/FirstLaunch/PersonalizationWebController.h"
#include "UI/Commands/HomeTab/HomeCommand.h"
#include "UI/Commands/HomeTab/HomeTabPage.h"
#include "UI/Commands/HomeTab/HomeTabUtility.h"
#include "UI/Commands/Window/Shells/WebShell.h"

namespace Ku::Commands {

void HomeTabBaseController::log(const Ks::HString& text, Ks::LogType type) const {
    Ks::appLog(type, "[" + name_ + "] " + text);
}

// ---- launching and closing

void HomeTabBaseController::launch() {
    // The flag is set before any work, so a call that arrives while this launch is still running
    // returns at once.
    if (std::exchange(launched_, true))
        return;
    log("Begin Launch.");
    HomeTabPage& side = *pages().front();
    // The manager survives forceClose and is reused by the next launch. Its
    // homeForcedAnalyticsPending_ therefore stays false once that report is sent, and a new launch
    // doesn't repeat it.
    if (!forcingManager_)
        forcingManager_.emplace(side);
    const bool isTab = mode_ == HomeTabMode::HomeTab;
    log(isTab ? "Mode: HomeTab" : "Mode: DataPanel");
    if (isTab)
        launchAsTab();
    scheduleNurtureNotifications();
    // Comes after launchAsTab has changed the start-up options, and after forcingManager_ exists,
    // which the handlers use without a check.
    listen(true);
    fileNews_.emplace(*pages().back());
    // Later events only tell of changes in the online state, so each page needs the present state
    // here.
    for (HomeTabPage* page : pages()) {
        news_.emplace_back(*page);
        page->setWorkingOnline(Ks::CloudBrowser::Browser::get()->isOnline());
    }

    log("Check for First Document.");
    // In the data panel the left side is already true, so ensureStartupDocument isn't called. For
    // a tab, launchAsTab must have run before, because isHomeTabForced returns what
    // forcingManager_->launch has set.
    const bool startsWithDocument =
        !isTab || FirstLaunchMgr::ensureStartupDocument(forcingManager_->isHomeTabForced());
    // Shared by all controllers and used up by the first launch, even if that launch reports
    // nothing. For example, if a single page in its own tab starts without a design,
    // AppHomePanel_StartUp is sent neither then nor at a later launch in this run.
    static bool isFirstLaunch = true;
    // Tells analytics about the first launch in this run of the program. A home tab that is a single page in
    // its own tab only reports it if a design is shown in front.
    if (std::exchange(isFirstLaunch, false) && (startsWithDocument || pages().size() > 1))
        side.sendAnalyticsEvent("AppHomePanel_StartUp");
    side.sendAnalyticsEvent(form_);
    updateCommands();
    Ks::appLog(Ks::LogType::information, "Hometab Workflows :: Selworth :: Hometab setup started.");
    HomeTabUtility::logTiming("Hometab setup started", "Selworth");
    log("End of Launch.");
}

void HomeTabBaseController::launchAsTab() {
    CDEMgr::get().loadFromLocalCache();
    auto* const options = Ks::GeneralOptionGroup::get();
    options->enableHomeTabAsStartupExperience();
    // Asked once, because the answer is used twice: it tells the forcing manager to treat the user
    // as new, and it opens the personalization after the web shell has been ensured.
    const bool personalize = HomeTabUtility::shouldLaunchPersonalization();
    forcingManager_->launch(personalize);
    WebShell::ensureWebShell(this);
    if (personalize) {
        options->notifyFirstTimeZeroDoc(false);
        PersonalizationWebController::get()->launchPersonalization();
    }
}

void HomeTabBaseController::listen(bool subscribed) {
    // Site is deduced from the source alone, since type_identity_t blocks deduction from the
    // second argument. That lets `this` convert to the matching base class. One list serves both
    // directions, so a source added below is also unsubscribed.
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

void HomeTabBaseController::stopListening() {
    listen(false);
    news_.clear();
    fileNews_.reset();
}

void HomeTabBaseController::forceClose() {
    // Clearing the flag first makes a repeated or nested call do nothing. Listening then stops
    // before the pages close, so that session events no longer reach them.
    if (!std::exchange(launched_, false))
        return;
    log("Force closing.", Ks::LogType::detail);
    stopListening();
    PersonalizationWebController::get()->closeDialog();
    for (HomeTabPage* page : pages()) {
        page->setActive(false);
        page->close();
    }
    if (WebShell* const shell = WebShell::activeWebShell())
        shell->destroy();
}

WebControl* HomeTabBaseController::createWebControl(HomeTabPage& page, const Ks::HString& title,
                                                    WebControlFactory* factory, QWidget* parent) {
    HomeTabUtility::logTiming(title + " Widget Create - START", "Selworth");
    WebControl* const control = page.createWebControl(factory, parent);
    HomeTabUtility::logTiming(title + " Widget Create - End", "Selworth");
    return control;
}

// ---- showing and hiding

void HomeTabBaseController::onActivate() {
    currentActivatedMode = mode_;
    for (HomeTabPage* page : pages())
        page->setActive(true);
    pages().back()->focusWebBrowser();
    updateCommands();
    if (auto* const bar = ApplicationBar::get(-1))
        bar->currentIndex(-1);
    WorkspaceWindow::updateTitleOfAllWindows({});
    ShowVeltraHomeCmdDef::selected(true);
    HomeTabSelectionUtility::hideTextCommandsOnHomeIfNeeded();
}

void HomeTabBaseController::onDeactivate() {
    // The mode is shared by all controllers and has two values, so leaving one means the other: a
    // controller with mode HomeTab sets DataPanel, and the reverse.
    currentActivatedMode = mode_ == HomeTabMode::HomeTab ? HomeTabMode::DataPanel : HomeTabMode::HomeTab;
    for (HomeTabPage* page : pages())
        page->setActive(false);
    ShowVeltraHomeCmdDef::selected(false);
}

void HomeTabBaseController::documentPostActivate(Ks::DocumentEvent&) {
    // Asks for the actual state instead of clearing the mark, so the button is right whether or
    // not the home tab is still shown.
    ShowVeltraHomeCmdDef::selected(HomeTabSelectionUtility::isHomeTabShown());
}

// ---- the session

void HomeTabBaseController::hubSwitchCancelled() {
    if (launched_)
        pages().front()->hubSwitchCancelled();
}

void HomeTabBaseController::openProject(const Ks::CloudBrowser::Group& project) {
    const Ks::JSONNode event;
    event["hubId"] = project.hubId();
    event["folderId"] = project.rootFolder()->id();
    event["name"] = project.name();
    pages().back()->send("OpenProject", event);
}

Ks::HString HomeTabBaseController::openFolderId() {
    return pages().back()->pageState["currentOpenFolderUrn"].asHString();
}

void HomeTabBaseController::hubReady(Ks::CloudFileStoreEvent&) {
    pages().front()->reload(false);
}

void HomeTabBaseController::hubSwitched(Ks::CloudFileStoreEvent&) {
    // Records the hub, since the page gets recent files only for the recorded one.
    pages().front()->recordCurrentHub();
    for (HomeTabPage* page : pages())
        page->scopeSwitched();
    updateCommands();
}

void HomeTabBaseController::onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) {
    // Every state other than eOnline counts as offline for the pages.
    for (HomeTabPage* page : pages())
        page->setWorkingOnline(event.to() == Ks::OnlineState::eOnline);
    updateCommands();
}

void HomeTabBaseController::onLoggedInEvent(Ks::LoggedInEvent& event) {
    if (event.loggedIn())
        return updateCommands();
    forceClose();
    // Shows the default shell instead, which can be used without a signed-in user.
    Workspace* const workspace = WorkspaceMgr::get()->activeWorkspace();
    // Closing destroys the active web shell, which can leave the workspace with none. A shell that
    // is still active is kept.
    if (workspace && !workspace->shellManager()->activeShell())
        workspace->shellManager()->activateDefaultShell();
}

void HomeTabBaseController::optionValueChanged(Ks::OptionEvent& event) {
    // Skips the notice sent before the change, because the forcing manager reads the new value
    // from the option. Other options are told apart by address. The data panel is left out, since
    // only launchAsTab starts the forcing rules.
    if (mode_ == HomeTabMode::HomeTab && event.timing() != Ks::Event::before &&
        event.option() == &Ks::GeneralOptionGroup::get()->homeTabAsStartup)
        forcingManager_->handleStartupPreferenceChanged();
}

void HomeTabBaseController::featureFlagsDownloaded(Ks::FeatureFlagsDownloadEvent&) {
    // The start-up rules are applied before the pages hear of the new flags. The pages get an
    // empty object, so the event itself carries no flag values.
    if (mode_ == HomeTabMode::HomeTab)
        forcingManager_->handleFeatureFlagsDownloaded();
    sendToPages("FeatureConfigUpdated", "{}");
}

void HomeTabBaseController::sendToPages(const char* event, const char* data) {
    for (HomeTabPage* page : pages())
        page->sendEventToCDEApp(event, data);
}

void HomeTabBaseController::updateCommands() {
    // Gathers the commands of all toolbars that exist, so that they are updated in one call. A
    // command on two toolbars is listed twice.
    std::vector<Ks::IString> ids;
    for (const char* name : {"QATRight", "QAT", "MenuBar"}) {
        if (const Toolbar* toolbar = ToolbarManager::get()->toolbarById(name))
            std::ranges::copy(toolbar->commands(), std::back_inserter(ids));
    }
    if (!ids.empty())
        CommandDefinitionMgr::get()->updateInputControlsByIds(ids);
}

}  // namespace Ku::Commands
