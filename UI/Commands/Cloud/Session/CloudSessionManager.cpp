#include "UI/Commands/Cloud/Session/CloudSessionManager.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/ApplicationBarWidget.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Documents/New/NewDocumentCommand.h"
#include "UI/Commands/FirstLaunch/FirstLaunch.h"
#include "UI/Commands/Help/Guide/Guide.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku {

using Ks::appLog;
using Ks::BaseAuth;
using Ks::LogType;
using Ks::OperationContext;

namespace Cloud {

PulsaroEventHandler::~PulsaroEventHandler() {
    Ks::PulsaroEventSource::get()->unsubscribe(this);
}

void PulsaroEventHandler::onPulsaroNotificationEvent(Ks::PulsaroEvent& event) {
    if (!sessionStarting || event.messageType() == Ks::PulsaroEvent::signedIn)
        CloudSessionManager::get()->pulsaroEventHandler(event);
}

void PulsaroEventHandler::onAuthenticated(Ks::AuthenticationEvent&) {
    CloudSessionManager::get()->onAuthenticated();
}

namespace {

/// After failed attempts to sign in, removes outdated events of the sign-in service that still wait for their
/// delivery. Keeps only the newest event of each kind, and none about signing out.
class PulsaroDelayedEventsCleaner {
public:
    ~PulsaroDelayedEventsCleaner() {
        std::set<int> seen;
        Ks::DelayedEventMgr::get()->removeEventsInReverseOrder([&seen](const Ks::Event& event) {
            const auto* news = dynamic_cast<const Ks::PulsaroEvent*>(&event);
            return news && (news->messageType() == Ks::PulsaroEvent::signingOut ||
                            news->messageType() == Ks::PulsaroEvent::signedOut ||
                            !seen.insert(news->messageType()).second);
        });
    }
};

}  // namespace
}  // namespace Cloud

namespace {

constexpr int secondsWithoutSignIn = 7 * 24 * 60 * 60;
constexpr int stampInterval = 30000;

/// Returns the time since the machine was started. It includes the time in which the machine was asleep, and
/// doesn't change when the clock is set.
std::int64_t secondsSinceBoot() {
    timespec time{};
    ::clock_gettime(CLOCK_BOOTTIME, &time);
    return time.tv_sec;
}

bool isLeaving() {
    return OperationContext::isOperationActive(OperationContext::eApplicationExit);
}

/// While this object exists, `Browser::sessionStartupInProgress` returns true. Nothing in this program reads
/// that, but other add-ins may.
class SessionStartUpScope {
public:
    SessionStartUpScope() { tell(true); }
    ~SessionStartUpScope() { tell(false); }
    SessionStartUpScope(const SessionStartUpScope&) = delete;
    SessionStartUpScope& operator=(const SessionStartUpScope&) = delete;

private:
    static void tell(bool starting) { Ks::CloudBrowser::Browser::get()->sessionStartupInProgress(starting); }
};

bool wantsCloudDialogs() {
    const Ks::IString wish = Ks::OS::platformGetEnvironmentVariable("KORVANE_SHOW_CLOUD_DIALOGS");
    return (!wish.empty() && !Ks::Strings::equalIgnoringCase(wish, L"NO")) ||
           Ks::BootstrapOptionGroup::get()->enableDebugAnalytics();
}

bool runsScripts() {
    const auto* commandLine = Ks::CommandLineMgr::get();
    return ScriptedAnswers::get()->automated() || commandLine->actionInCommandLine("fullTest") ||
           commandLine->actionInCommandLine("perfTest") || Ks::Test::TestMgr::testContext();
}

/// Tries to go online for the first time. Afterwards, events switch between online and offline work.
void goOnlineAtStart() {
    if (BaseAuth::isGlobalInstanceAuthenticated() && !Commands::DataPanel::isSwitchToOnlineQueued())
        Commands::DataPanel::startSwitchToOnlineIfAvailable();
}

}  // namespace

void CloudSessionManager::showStage(const Ks::HString& key, const Ks::HString& text) {
    auto* window = WorkspaceWindow::activeWorkspaceWindow();
    if (!window)
        return;
    const Ks::IString stage = Commands::localizedString(key, text);
    window->mainWindow1()->showWallpaper(true, Ks::toQString(stage));
    window->updateTitle(L"", stage + L" - ");
}

CloudSessionManager* CloudSessionManager::get() {
    static CloudSessionManager instance;
    return &instance;
}

CloudSessionManager::CloudSessionManager()
    : eventHandler(std::make_unique<Cloud::PulsaroEventHandler>()),
      lastTimeStamp(secondsSinceBoot()),
      showCloudDialogs(wantsCloudDialogs()),
      automatedRun(runsScripts()),
      autoRegister(Ks::CommandLineMgr::get()->actionInCommandLine("autoregister")),
      buildMachine(Ks::Utility::isBuildMachine()) {
    Ks::PulsaroEventSource::get()->subscribe(eventHandler.get());
    Ks::OS::NetworkMonitor::get()->subscribe(this);
}

CloudSessionManager::~CloudSessionManager() {
    eventHandler.reset();
    Ks::OS::NetworkMonitor::get()->unsubscribe(this);
}

bool CloudSessionManager::showDialogs() const {
    return showCloudDialogs || (!automatedRun && !buildMachine);
}

bool CloudSessionManager::startSession() {
    const WorkspaceWindow::WorkspaceWallpaperEnabler wallpaper(WorkspaceWindow::activeWorkspaceWindow());
    eventHandler->sessionStarting = true;
    const bool started = __startSession();
    eventHandler->sessionStarting = false;
    if (isLeaving())
        return false;
    if (BaseAuth::isGlobalInstanceAuthenticated())
        return started;
    // Nobody is signed in. If the user was signed out again during the start, that event was ignored, so his
    // data are removed here.
    forgetUser();
    return false;
}

bool CloudSessionManager::startSessionUntilHubReady() {
    const auto left = [] {
        if (isLeaving())
            appLog(LogType::detail, "startSessionWithHubReady terminated: eApplicationExit");
        return isLeaving();
    };
    // The running start may be waiting for an answer, for example about which team to join. It continues
    // after the answer.
    if (left() || eventHandler->sessionStarting)
        return false;
    std::optional<Cloud::PulsaroDelayedEventsCleaner> cleaner;
    while (!startSession() && !buildMachine && !automatedRun &&
           BaseAuth::globalInstance()->canShowLoginPage()) {
        if (left())
            return false;
        if (!cleaner)
            cleaner.emplace();
    }
    return !left();
}

bool CloudSessionManager::__startSession() {
    const StartupClock clock(L"startSession", "***startSession");
    appLog(LogType::information, "***startSession: BEGIN");
    showStage("SplashSigningIn", "Signing in");
    auto startingUp = std::make_shared<SessionStartUpScope>();

    bool signedIn = false;
    {
        const StartupClock signingIn(L"authenticateStartup", "***authenticateStartup");
        appLog(LogType::information, "authenticate:begin");
        bool retry = false;
        signedIn = authenticate(retry);
        if (isLeaving())
            return false;
        if (retry) {
            signedIn = authenticate(retry);
            appLog(LogType::information, signedIn ? "authenticate:retry: 1" : "authenticate:retry: 0");
        }
        appLog(LogType::information, "authenticate:end");
    }

    showStage("SplashPreparing", "Preparing your projects");
    if (signedIn) {
        const std::optional<HubStatus> status = checkHubStatus();
        if (!status)
            return false;
        // Already asks the service whether the program can go online, since the first attempt follows soon
        // and uses the answer.
        if (auto* controller = Ks::OnlineStatusController::get();
            controller->onlineState() == Ks::OnlineState::eUnknown)
            controller->startCanGoOnlineCheck();
        if (!whenAuthenticated_postCheck(*status))
            return false;
        userIdUpdated();
    } else {
        appLog(LogType::warning, "Not authenticated");
    }
    if (auto* window = WorkspaceWindow::activeWorkspaceWindow())
        window->updateTitle(L"");
    Commands::Guide::sessionStarted();
    if (signedIn) {
        Ks::FeatureFlagsDownloadEvent flags;
        Ks::FlagsManagerEventSource::get()->fireFeatureFlagsContextDownloaded(flags);
    }
    appLog(LogType::information, "***startSession: END");

    Ks::Application::get()->tasks()->add([startingUp]() mutable {
        startingUp.reset();
        Ks::CloudFileStoreEvent event(Ks::CloudBrowser::Browser::get()->currentRegionId());
        Ks::CloudFileStoreEventSource::get()->fireSessionReady(event);
        goOnlineAtStart();
    });
    return signedIn;
}

bool CloudSessionManager::ensureSessionAndActivateUI() {
    const auto log = [](const Ks::HString& text) {
        appLog(LogType::detail, "CloudSessionManager::ensureSessionAndActivateUI" + text);
    };
    const bool hasToken = Ks::ApplicationOptions::hasKey(L"bearer");
    log(": BEGIN");
    // The sign-in page may be open. A second start would wait for that page, and would also keep it from
    // closing.
    if (eventHandler->sessionStarting)
        return false;
    if (!showLoginDialog() && !hasToken) {
        log(": Login dialog not required");
        return false;
    }
    while (!BaseAuth::isGlobalInstanceAuthenticated()) {
        {
            auto* bar = ApplicationBar::get();
            const QPointer<QWidget> widget = bar ? bar->widget() : nullptr;
            if (widget)
                widget->hide();
            startSession();
            if (widget)
                widget->show();
        }
        if (isLeaving()) {
            log(" terminated: eApplicationExit");
            return false;
        }
        if (OperationContext::isOperationActive(OperationContext::eUserLoggingOut)) {
            log(" not ready: eUserLoggingOut");
            return false;
        }
        if (hasToken) {
            log(": Bearer token mode, breaking login loop");
            break;
        }
        // If the user has closed the sign-in page, it isn't shown again.
        if (!showLoginDialog())
            break;
    }
    if (!BaseAuth::isGlobalInstanceAuthenticated() && !hasToken) {
        log(": END - Not authenticated");
        return false;
    }
    log(": Authenticated, activating home tab if needed");
    FirstLaunchUtils::zeroDocLaunch();
    log(": END - Success");
    return true;
}

void CloudSessionManager::connectivityChanged(Ks::ConnectivityChangeEvent& event) {
    if (BaseAuth::isGlobalInstanceAuthenticated() || event.status() != Ks::OS::NetworkMonitor::connected)
        return;
    if (ensureSessionAndActivateUI() && !Ks::GeneralOptionGroup::get()->homeTabAsStartupExperience())
        Commands::NewDocumentCmd::executeCreateNewDocumentTask({});
}

bool CloudSessionManager::initializeCloudFileStore() const {
    auto* store = Ks::CloudService::CloudFileStore::get();
    if (!BaseAuth::isGlobalInstanceAuthenticated())
        return false;
    const Ks::ClockPerfLog clock("initializeCloudFileStore");
    const bool loggedOut = store->logOut();
    return store->authenticate() && loggedOut;
}

void CloudSessionManager::timerEvent(QTimerEvent*) {
    // The check may sign the user out, which would close a design that is being read or written. In that case
    // the next timer event does the check.
    if (!Ks::LongWork::isRunning())
        checkTimeStamp();
}

void CloudSessionManager::stampTime() {
    lastTimeStamp = secondsSinceBoot();
    start(stampInterval);
}

void CloudSessionManager::checkTimeStamp() {
    // The timer updates the time stamp regularly, so it can only be this old if the machine was asleep.
    if (secondsSinceBoot() - std::exchange(lastTimeStamp, secondsSinceBoot()) <= secondsWithoutSignIn)
        return;
    appLog(LogType::warning, "Logging out, User has been signed in for more than the allowed time.");
    logOut(false);
}

}  // namespace Ku
