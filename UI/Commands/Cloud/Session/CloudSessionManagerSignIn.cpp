#include "Platform/Base/Analytics.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/ThreadName.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Session/AutologinData.h"
#include "Platform/Data/Session/CircuitBreakers.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Updates/LiveUpdate.h"
#include "UI/Client/Cloud/OptionFiles.h"
#include "UI/Client/Cloud/SignIn.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"

namespace Ku {

using Ks::appLog;
using Ks::BaseAuth;
using Ks::LogType;
using Ks::OperationContext;

namespace {

void trackCancelledLogin() {
    Ks::Analytics::trackEvent(Ks::Analytics::Report(L"NimboLogin Cancelled", L"Spawned"));
}

/// Returns the hub or, if it needs a newer version of the program, the first compatible one. If no hub is
/// compatible, tells the user, and the program ends.
std::shared_ptr<Ks::CloudBrowser::Tenant> compatibleHub(
    const std::shared_ptr<Ks::CloudBrowser::Tenant>& wanted) {
    const auto* const compatibility = Ks::HubCompatibilityMgr::get();
    if (compatibility->isCompatible(wanted->hubId()))
        return wanted;
    for (const auto& hub : Ks::CloudBrowser::Browser::get()->getTenants()) {
        if (!compatibility->isCompatible(hub->hubId()))
            continue;
        appLog(
            LogType::warning,
            "HubCompatibility: Selworth starts, selected hub isn't compatible, pick first hub in the list.");
        return hub;
    }
    appLog(LogType::warning, "HubCompatibility: Selworth starts, no hub is compatible, trigger update build");
    compatibility->triggerUpdateBuildIfNeed(wanted->hubId(), true);
    return wanted;
}

}  // namespace

void CloudSessionManager::setUpSignIn() const {
    const Ks::NimboConfiguration configuration;
    const bool mock = Ks::Test::TestMgr::get()->mockLogin() != 0;
    if (BaseAuth::isGlobalInstanceInitialized() && !mock &&
        BaseAuth::globalInstance()->targetType() == configuration.serverTarget)
        return;
    if (Ks::ApplicationOptions::hasKey(L"bearer")) {
        BearerAuth::initializeGlobalInstance(configuration);
        appLog(LogType::information, "Initialized bearer token based authentication.");
    } else if (mock || automatedRun) {
        // An automated run signs in `LocalService::localUserId`, so that it never waits for a page.
        MockAuth::initializeGlobalInstance(configuration);
        appLog(LogType::information, "Initialized mocking authentication.");
    } else {
        StandardAuth::initializeGlobalInstance(configuration);
        appLog(LogType::information, "Initialized standard authentication.");
    }
}

bool CloudSessionManager::authenticate(bool& retry) {
    const Ks::ClockPerfLog clock("authenticate");
    retry = false;
    setUpSignIn();
    if (OperationContext::isOperationActive(OperationContext::eApplicationExit)) {
        appLog(LogType::warning, "login terminated");
        return false;
    }
    if (!waitForRunningLogin())
        return false;

    appLog(LogType::information, "login start");
    auto* service = BaseAuth::globalInstance();
    if (!service->hasSession())
        Ks::NetworkOptionGroup::get()->workInManualOfflineMode(false);
    service->login(showLoginDialog());
    appLog(LogType::information, "login end");
    if (!BaseAuth::isGlobalInstanceAuthenticated()) {
        retry = reportFailedLogin();
        return false;
    }
    takeOverUser();
    return BaseAuth::isGlobalInstanceAuthenticated();
}

bool CloudSessionManager::waitForRunningLogin() const {
    const auto* service = BaseAuth::globalInstance();
    while (service->isLoggingIn()) {
        if (service->isLoginCancelled()) {
            showErrorMsg(3);
            trackCancelledLogin();
            Ks::Application::get()->exit();
            return false;
        }
        Ks::waitFor([&] { return !service->isLoggingIn() || service->isLoginCancelled(); }, 1000);
    }
    return true;
}

/// Tells the user that the sign-in has failed. Returns whether he can try again; without a network, the
/// program ends. Does nothing in automated runs, or if he has closed the sign-in page.
bool CloudSessionManager::reportFailedLogin() const {
    if (!BaseAuth::globalInstance()->canShowLoginPage() || buildMachine || automatedRun ||
        OperationContext::isOperationActive(OperationContext::eApplicationExit))
        return false;
    trackCancelledLogin();
    if (Ks::OS::NetworkMonitor::get()->getStatus() != Ks::OS::NetworkMonitor::disconnected) {
        showErrorMsg(2);
        return true;
    }
    showNoConnection();
    Ks::Application::get()->exit();
    return false;
}

void CloudSessionManager::takeOverUser() {
    auto* browser = Ks::CloudBrowser::Browser::get();
    browser->forceLoadCache();
    // Destroying the previous future would wait for its answer, which may take long. So the future is kept.
    lateHubsJson.push_back(std::move(hubsJsonFuture));
    hubsJsonFuture = std::async(std::launch::async, [browser] {
        const Ks::ThreadName name("CSManager::authenticate");
        const auto [json, code] = browser->getLatestTenants();
        return HubsAnswer{code, json};
    });
    auto* service = BaseAuth::globalInstance();
    service->getUserId(userId);
    OptionFileUtility::setUserId(userId);
    OptionFileUtility::loadCloudFiles();
    Ks::HString token;
    if (!service->getAccessToken(token))
        forceOffline();

    auto* network = Ks::NetworkOptionGroup::get();
    network->lastUserId(userId);
    Ks::IString name;
    if (network->lastFullUserName().empty() && service->getUserName(name))
        network->lastFullUserName(name);
    Ks::AppLogMgr::get()->refresh();
    Ks::OfflineFileCache::get()->reinitOfflineCache();
    initializeCloudFileStore();
    stampTime();
}

/// Goes offline although the user is signed in, because the services refuse all requests without a token.
void CloudSessionManager::forceOffline() const {
    appLog(LogType::error, "Failed to acquire access token during startup");
    auto* breaker = Ks::CircuitBreakerStateStoreMgr::get()->getStateStore(Ks::UniqueString::find("Auth"));
    for (int i = 0; i < Ks::CircuitBreakerStateStore::failuresToOpen; ++i)
        breaker->record(false);
    Ks::DelayedEventMgr::get()->fireEvents();
    Ks::OfflineFileCache::get()->offlineStatus(Ks::OfflineFileCache::offline);
}

/// Selects the hub in which the user worked last, or else another one. Returns false if there is none.
bool CloudSessionManager::settleOnHub() {
    UserMachineSpecificOptionGroup::get()->loadForCurrentUser();
    const auto hub = discoverCurrentHub();
    if (hub)
        setHubAndSendEvent(compatibleHub(hub), L"");
    return hub != nullptr;
}

void CloudSessionManager::leaveWithoutHub() const {
    auto* network = Ks::NetworkOptionGroup::get();
    if (network->workInManualOfflineMode()) {
        network->workInManualOfflineMode(false);
        return;
    }
    appLog(LogType::warning, "Logout and load login page : Unable to discover current hub for the user");
    if (showDialogs())
        showErrorMsg(2);
    logOut(automatedRun);
}

bool CloudSessionManager::whenAuthenticated_postCheck(HubStatus status) {
    // If the service isn't available, nobody knows whether there is a hub, and the user can continue to work.
    if (!settleOnHub() && (status == eReady || status == eSkipCheckAndUseChache)) {
        leaveWithoutHub();
        return false;
    }
    updateUserFilterData();
    return true;
}

bool CloudSessionManager::showLoginDialog() const {
    if (Ks::OS::NetworkMonitor::get()->getStatus() == Ks::OS::NetworkMonitor::disconnected)
        return false;
    // The sign-in can start without the page, since a script has given a name and a password.
    if (Ks::AutologinData::get()->canAutologin())
        return true;
    return BaseAuth::globalInstance()->canShowLoginPage() &&
           (showDialogs() || autoRegister || Ks::Test::TestMgr::get()->inTestingLogout());
}

void CloudSessionManager::userIdUpdated() {
    auto* service = BaseAuth::globalInstance();
    if (userId.empty())
        service->getUserId(userId);
    Ks::JobManager::Manager::get()->logIn(userId);
}

/// Hides the names of the user and the data of the proxy in logs.
void CloudSessionManager::updateUserFilterData() const {
    const auto hide = [](const Ks::IString& text) {
        if (!text.empty())
            Ks::AppLogMgr::get()->hide(Ks::ToHString(text));
    };
    const auto* service = BaseAuth::globalInstance();
    Ks::IString text;
    for (const auto read : {&BaseAuth::getUserName, &BaseAuth::getEmail}) {
        (service->*read)(text);
        hide(text);
    }
    hide(Ks::NetworkOptionGroup::get()->proxyUser());
    hide(Ks::NetworkOptionGroup::get()->proxyPassword());
}

void CloudSessionManager::onAuthenticated() const {
    Ks::AutoSaveOptionsGroup::get()->switchUserRecoveryLocation();
}

}  // namespace Ku
