#include "UI/Commands/Dashboard/MainDashboardController.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Client/Web/BrowserStorage.h"
#include "UI/Commands/Cloud/Teams/TeamSwitcher.h"
#include "UI/Commands/Collaboration/Comments/ActivityFeedController.h"
#include "UI/Commands/Dashboard/DashboardLog.h"
#include "UI/Commands/Documents/Recovery/QTFileRecovery.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"
#include "UI/Commands/Widgets/QTCoachMarks.h"
#include "UI/Commands/Widgets/QTCustomToolTip.h"

#include <QtGui/QGuiApplication>

namespace Ku::Commands {

namespace fs = std::filesystem;
using Dashboard::log;
using Dashboard::logTime;
using Ks::CloudBrowser::Browser;

namespace {

constexpr int protocolVersion = 20;
constexpr char panelPage[] = "data-panel/data_view_rel.html";
constexpr char developmentPage[] = "Dashboard/src/data_view.html";

const Ks::Initializer makeController([] { MainDashboardController::get(); }, "MainDashboardController");

Ks::Option<Ks::IString>& offlineUrlOption() {
    auto& option = UIInternalOptionGroup::get()->option<Ks::IString>("DashboardOfflineURL", {});
    // Earlier versions had a separate page for offline work, whose address may still be stored.
    option(Ks::toQString(option()).replace("data_view_offline", "data_view").toStdWString());
    return option;
}

/// Whether a user is signed in and a hub is selected. The page needs both.
bool hasSession() {
    return Ks::CloudService::CloudFileStore::get()->isSignedIn() && Browser::get()->currentTenant();
}

}  // namespace

MainDashboardController::MainDashboardController() : IJavaScriptHandler(jsObjectIdentifier()) {
    addSessionMessages();
    addDocumentMessages();
    addHintMessages();
    ApplicationEventSource::get()->subscribe(this);
    CommandEventSource::get()->subscribe(this);
    NotificationMsgBoard::get()->subscribe(this);
    Ks::AddInFileEventSource::get()->subscribe(this);
    Ks::CloudFileStoreEventSource::get()->subscribe(this);
    Ks::DocumentEventSource::get()->subscribe(this);
    Ks::OnlineStatusEventSource::get()->subscribe(this);
    Ks::OptionEventSource::get()->subscribe(this);
    Ks::FlagsManagerEventSource::get()->subscribe(this);
    Ks::DownloadEventSource::get()->subscribe(this);
    Ks::CloudBrowser::AggregatorEventSource::get()->subscribe(this);
    Ks::CloudBrowser::BrowserEventSource::get()->subscribe(this);
    Ks::CloudBrowser::LocalCacheMonitorEventSource::get()->subscribe(this);
}

MainDashboardController::~MainDashboardController() {
    if (webControl)
        webControl->destroy();
}

MainDashboardController* MainDashboardController::get() {
    static MainDashboardController controller;
    return &controller;
}

const Ks::UniqueString* MainDashboardController::jsObjectIdentifier() {
    return Ks::UniqueString::find("MainDashboardJsObjectIdentifier");
}

// ---- the place in the window

bool MainDashboardController::canCreateWebControl(Area*, const Ks::UniqueString* name) const {
    // If the data panel shows the page of the home tab, `WebShell` creates the control instead.
    return name->name() == "MainDashboard" &&
           !(HomeTabUtility::isHomeTabDataPanelEnabled() && HomeTabSelectionUtility::isHomeTabEnabled());
}

WebControl* MainDashboardController::createWebControl(Area*, QWidget* parent) {
    if (!hasSession())
        return nullptr;
    // Each design's layout has an area for the panel. The same page moves between these areas without being
    // loaded again.
    if (webControl && webControl->getQWidget())
        return webControl;
    if (webControl)
        webControl->destroy();
    logTime("Dashboard createWebControl called at");
    const WebBrowserSettings settings(jsObjectIdentifier());
    webControl = WebControl::make(this, &settings, parent, true);
    // The smallest size in which names are still readable.
    webControl->getQWidget()->setMinimumSize(280, 260);
    browser()->subscribe(this);
    load();
    return webControl;
}

void MainDashboardController::destroyWebControl(WebControl* control) {
    if (!control || control != webControl)
        return;
    control->visible(false);
    control->arrangementArea(nullptr);
}

void MainDashboardController::commandResetToDefaultLayout(CommandManagerEvent&) {
    send("DashboardModeSwitch", R"({"DashboardModeSwitch":"small"})");
}

// ---- the page

static Ks::IString localAddress(const fs::path& page) {
    std::error_code ignored;
    fs::path file = Ks::PathInfo::userDataDirectory() / "Pages" / page;
    if (!fs::exists(file, ignored))
        file = Ks::OS::platformGetExecutableDirectory().parent_path() / "VeltraCDEHostApps" / page;
    log("source file " + file.string() + (fs::exists(file, ignored) ? " is" : " is not") + " generated");
    return QUrl::fromLocalFile(Ks::toQString(file.string())).toString(QUrl::FullyEncoded).toStdWString();
}

Ks::IString MainDashboardController::mainDashboardOfflineUrl() {
    return localAddress(panelPage);
}

void MainDashboardController::mainDashboardOfflineUrl(const Ks::IString& url) {
    offlineUrlOption()(url);
    reload();
}

Ks::IString MainDashboardController::getDashboardOfflineUrlOptionValue() {
    return offlineUrlOption()();
}

Ks::IString MainDashboardController::pageAddress(const Ks::HString& file,
                                                 const Ks::HString& developmentFile) {
    // The page may run any text command, so production installations load only the installed page.
    QString other = Ks::toQString(
        Ks::ApplicationOptions::isProductionConfig() ? L"" : getDashboardOfflineUrlOptionValue());
    other.replace(developmentPage, Ks::toQString(developmentFile));
    return (other.isEmpty() ? localAddress(file) : other.toStdWString()) +
           Ks::ToIString("?dashboard_version=" + std::to_string(protocolVersion) +
                         "&korvane_version=" + Ks::SoftwareVersion::currentSoftwareVersion() + "&" +
                         std::to_string(QDateTime::currentSecsSinceEpoch()));
}

void MainDashboardController::load() {
    ready_ = false;
    const Ks::IString url = pageAddress(panelPage, developmentPage);
    browser()->load(url);
    logTime("Dashboard url assigned to QT inst. at");
    log("loaded dashboard with src url: " + Ks::ToHString(url));
}

void MainDashboardController::reload() {
    if (browser())
        load();
    ActivityFeedController::get()->load(true);
}

void MainDashboardController::closePage(const char* farewell) {
    send(farewell);
    ready_ = false;
    pendingEvents_.clear();
    showWaitCursor(false, {});
    delete toolTip_;
    if (coachMarks_)
        coachMarks_->closeAllCoachMarks();
    if (!webControl)
        return;
    browser()->unsubscribe(this);
    webControl->destroy();
}

void MainDashboardController::loadStarted() {
    log("MainDashboardController URL Loading started ");
    // `sendWhenReady` waits for the new page, also when the page is loaded again after its process has
    // crashed.
    ready_ = false;
    // The former page may have shown the wait cursor and can't hide it any more.
    showWaitCursor(false, {});
}

void MainDashboardController::loadFinished(bool success) {
    log(Ks::HString("MainDashboardController URL Loading ") + (success ? "SUCCESSFUL " : "FAILURE "));
    logTime("Dashboard QT url load complete at:", success ? ", status: success" : ", status: failure");
}

void MainDashboardController::urlChanged(const Ks::IString& url) {
    const QString address = Ks::toQString(url);
    if (address.contains("data_view_rel.html") || address.contains("data_view.html"))
        UIBaseOptionGroup::get()->resolvedSidePanelUrl(url);
}

bool MainDashboardController::linkClicked(const Ks::IString& url) {
    Ks::OS::platformShellOpen(url);
    return true;
}

void MainDashboardController::dashboardReady(const Ks::JSONNode& arguments) {
    if (!std::exchange(ready_, true)) {
        logTime("DashboardReady", ", version: " + Ks::SoftwareVersion::currentSoftwareVersion());
        AnalyticsMgr::get()->reportStartupTime(L"DashboardReady", Ks::AppLog::appPerfElapsed());
        // The new page doesn't know which downloads are running.
        if (startupWorkDone_)
            Ks::DownloadManager::get()->sendResumeEvent();
        doStartupWork();
        for (const auto& [event, json] : std::exchange(pendingEvents_, {}))
            send(event, json);
        // The team switcher is opened from the panel, so its page is only preloaded once the panel is used.
        if (!ScriptedAnswers::get()->automated())
            Ks::Application::get()->tasks()->add(new CDECacheWebViewerTask(CDETeamSwitcherMgr::get()));
    }
    const bool pageIsOnline = arguments["online"].asBool(), online = Browser::get()->isOnline();
    Ks::appLog(Ks::LogType::information, "Dashboard comparing online from js " +
                                             std::to_string(pageIsOnline) + " and cpp " +
                                             std::to_string(online));
    if (pageIsOnline == online)
        return;
    log("sending online status change event from dashboard ready");
    sendOnlineStatus(online);
}

/// Runs once for each session, even if the user never opens the panel.
void MainDashboardController::doStartupWork() {
    if (!hasSession() || std::exchange(startupWorkDone_, true))
        return;
    QTJobManagerDlg::get();
    Ks::DownloadManager::get()->sendResumeEvent();
    QTFileRecovery::offer();
}

// ---- the session

void MainDashboardController::sessionReady(Ks::CloudFileStoreEvent&) {
    doStartupWork();
    updateProjects(L"{}");
    // The panel is still empty if it was shown before the session began.
    if (!webControl && UIBaseOptionGroup::get()->wantToShowDataPanel())
        Ks::CloudBrowser::Aggregator::get()->getUIHelperInterface()->updateBrowserWindow();
}

void MainDashboardController::hubSwitched(Ks::CloudFileStoreEvent&) {
    pendingEvents_.clear();
    BrowserStorage::get()->clearAll();
    if (!browser())
        return;
    log("MainDashboardController reload() called on hubSwitched");
    reload();
}

void MainDashboardController::onSignOut(Ks::CloudFileStoreEvent&) {
    startupWorkDone_ = false;
    closePage("SignOut");
    Browser::get()->joinThread();
}

void MainDashboardController::applicationClosing(ApplicationEvent&) {
    closePage("ApplicationClosing");
    Browser::get()->joinThread();
    // Downloads and conversions must not outlive the service.
    Ks::CloudService::CloudFileStore::get()->stopNonUploadingThreads();
    Ks::ThreadPool::stopSharedThreadPool();
    Ks::CloudFileStoreEventSource::get()->unsubscribe(this);
    Ks::DocumentEventSource::get()->unsubscribe(this);
    // The next start checks again whether an update prevents online work.
    Ks::NetworkOptionGroup::get()->workInOfflineModeOnUpdatePending(false);
}

// ---- events for the page

void MainDashboardController::send(const Ks::HString& event, const Ks::HString& json) const {
    if (JavaScriptObject* page = jsObject())
        page->sendJavascriptEvent(event, json);
}

void MainDashboardController::sendWhenReady(const Ks::HString& event, const Ks::HString& json) {
    if (isDashboardReady() && jsObject())
        send(event, json);
    else
        pendingEvents_.emplace_back(event, json);
}

void MainDashboardController::showWaitCursor(bool show, const Ks::IString& mark) {
    Ks::JSONNode json;
    if (!show && !mark.empty())
        json["mark"] = mark;
    json["show"] = show;
    // Some callers hide the cursor without having shown it. That must not remove the cursor that other code
    // has set.
    if (show != std::exchange(showsWaitCursor_, show))
        show ? QGuiApplication::setOverrideCursor(Qt::WaitCursor) : QGuiApplication::restoreOverrideCursor();
    send("waitCursor", json);
    ActivityFeedController::get()->sendJavascriptEvent("waitCursor", json.stringify());
}

void MainDashboardController::navigateToActiveProject() const {
    send("openProject", R"({"UseCache":true})");
}

void MainDashboardController::updateProjects(const Ks::IString& json) const {
    send("updateProjects", Ks::ToHString(json));
}

}  // namespace Ku::Commands
