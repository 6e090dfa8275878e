/*
 * Carries an attempt to go online from the request to its outcome. `goOnlineImpl` runs the check,
 * on the calling thread or on another one, and hands the result to its `finish` step, which
 * switches to online work or reports the failure. A failure of the service schedules a retry,
 * which enters again through `goOnlineAsync` and is cancelled once the program is online. A check
 * may also be started early; the next attempt then takes over its result, with `checkMutex_`
 * guarding the handover.
 */
#include "Platform/Base/Application.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/ThreadName.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "UI/Client/Cloud/OnlineStatusUIEvents.h"
#include "UI/Client/Support/UIApplication.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/Cloud/Session/OnlineStatusControllerImpl.h"
#include "UI/Commands/Dashboard/DataPanel.h"

namespace Ku {

using Ks::appLog;
using Ks::LogType;
using Ks::OnlineState;
using Reason = Ks::OnlineStateChangeReason;

namespace {

// Counted from the end of the early check: a result that is 59 seconds old is used, one that is 60
// seconds old is discarded and the check runs again.
constexpr auto checkIsFresh = std::chrono::seconds(60);

/// Returns why the program stays offline. This may differ from the reason for the attempt to go online.
Reason causeOf(const Ks::OnlineStatusController::ResultInfo& result, Reason otherwise) {
    using Result = Ks::OnlineStatusController::ResultInfo;
    // The order is the priority if several flags are set: `notConnected` together with
    // `serversDown` gives `eConnectivity`. Flags that aren't listed, such as `updatePending` or
    // `refusedByCache`, lead to `otherwise`.
    static constexpr std::pair<int, Reason> causes[] = {
        {Result::notConnected, Reason::eConnectivity},
        {Result::manuallyOffline, Reason::eManual},
        {Result::outage, Reason::eHdsOutage},
        {Result::maintenance, Reason::eHdsMaintenance},
        {Result::circuitBreakerOpen, Reason::eCircuitBreaker},
        {Result::serversDown, Reason::eVeltraServiceDown},
        {Result::noCloudInformation, Reason::eVeltraServiceDown}};
    for (const auto& [flag, reason] : causes) {
        if (result[flag])
            return reason;
    }
    return otherwise;
}

// Waiting for zero seconds only polls. The test with `valid()` must come first, because a future
// without a shared state, as before the first attempt, must not be waited for.
bool isUnfinished(const std::future<void>& attempt) {
    return attempt.valid() && attempt.wait_for(std::chrono::seconds(0)) != std::future_status::ready;
}

}  // namespace

OnlineStatusControllerImpl::ResultInfo OnlineStatusControllerImpl::goOnline(const ReasonInfo& reason) {
    ResultInfo result;
    // The lambda may refer to the local variable, because a synchronous attempt calls it before
    // `goOnlineImpl` returns. During application exit it isn't called, and the result stays as
    // constructed.
    goOnlineImpl(false, reason, [&result](const ResultInfo& outcome) { result = outcome; });
    return result;
}

void OnlineStatusControllerImpl::goOnlineAsync(const ReasonInfo& reason, const Callback& done) {
    goOnlineImpl(Ks::OS::platformGetEnvironmentVariable("RUNCLOUDBROWSERTESTS") != L"YES", reason, done);
}

void OnlineStatusControllerImpl::goOnlineImpl(bool async, const ReasonInfo& reason,
                                              const Callback& callback) {
    // Replaces an empty callback, so that the paths below can call `done` without testing it.
    const Callback done = callback ? callback : [](const ResultInfo&) {};
    if (Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationExit))
        return;
    if (onlineState() == OnlineState::eOnline) {
        announceOnline(reason);
        return done({});
    }
    // Comes before the test for a running attempt, because that attempt would otherwise find that the user
    // wants to stay offline.
    if (reason.reason() == Reason::eManual)
        Ks::NetworkOptionGroup::get()->workInManualOfflineMode(false);
    // The running attempt isn't disturbed. This request gets its answer at once and becomes a
    // retry, unless one is scheduled already and the reason isn't that the service is down.
    if (isUnfinished(attempt_)) {
        appLog(LogType::information,
               "[Online] goOnline thread is ongoing, request queued and merged to one transition");
        done({});
        return scheduleRetry(reason);
    }
    StatusIconChangeEvent switching(StatusIconChangeEvent::switching);
    OnlineStatusUIEventSource::get()->fireSwitcherStatusChanged(switching);

    // Captures `reason` and `done` by value, because in the asynchronous case this runs after
    // `goOnlineImpl` has returned, when references to its parameters could dangle.
    const auto finish = [this, reason, done](const ResultInfo& check) {
        ResultInfo result = check;
        // Checks again whether the connection was lost or the user has chosen to work offline, since that may
        // have happened during the request to the service.
        const ResultInfo now = knownObstacles();
        // Flags are only added here. An obstacle found by the check still counts, even if it has
        // gone in the meantime.
        for (int flag = 0; flag < ResultInfo::flagCount; ++flag)
            result.set(flag, result[flag] || now[flag]);
        // This replaces the result, so a refusal by the cache turns a passed check into a failure,
        // which the next test then handles.
        if (result.success())
            result = switchOnline(reason);
        if (!result.success())
            onlineSwitchFailed(result, reason);
        done(result);
    };
    if (!async)
        return finish(canGoOnline());
    // The future must be kept, since the destructor of a future from `std::async` waits for the
    // thread and would make this call synchronous. `attempt_` becomes ready when the task has been
    // queued, which may be before `finish` has run, so waiting for it doesn't wait for the switch.
    attempt_ = std::async(std::launch::async, [this, finish] {
        const Ks::ThreadName name("OSCImpl::goOnlineImpl");
        const ResultInfo result = canGoOnline();
        Ks::Application::get()->tasks()->add([finish, result] { finish(result); }, "SwitchTask");
    });
}

OnlineStatusControllerImpl::ResultInfo OnlineStatusControllerImpl::switchOnline(const ReasonInfo& reason) {
    const Ks::AutoSaveDisabler noAutoSave;
    ResultInfo result;
    // If the cache refuses, nothing has been announced or tracked yet, and the caller reports the
    // failure.
    result.set(ResultInfo::refusedByCache, !Ks::OfflineFileCache::get()->goOnline(reason));
    if (!result.success())
        return result;
    // Comes before `announceOnline`, which overwrites `lastReason_`. The report thus carries the
    // message of the reason that applied before the switch.
    trackTransition(reason.reason());
    Ks::CircuitBreakerMonitor::get()->resetCircuitBreaker();
    announceOnline(reason);
    Ks::PIM::PIMNotificationMgr::get()->restoreJobStatusNotification();
    if (reason.reason() != Reason::eHdsOutage && reason.reason() != Reason::eHdsMaintenance)
        queryHDS();
    return result;
}

void OnlineStatusControllerImpl::onlineSwitchFailed(const ResultInfo& result, const ReasonInfo& reason) {
    appLog(LogType::information, L"[Online] Status onlineSwitchFailed: " + result.message());
    if (result[ResultInfo::updatePending] && !result[ResultInfo::notConnected] &&
        !result[ResultInfo::manuallyOffline])
        Commands::DataPanel::displayUpdatePendingMsg();
    // If the first attempt fails, the program works offline. Without this decision, it would ignore the event
    // that the service is available again.
    if (onlineState() == OnlineState::eUnknown) {
        // Comes before the cache goes offline, because the function asks the cache whether it is
        // online. Its return value is ignored: unlike `goOffline`, this path continues even if
        // there is nothing to work with.
        warnWithoutProjects(result);
        Ks::OfflineFileCache::get()->goOffline(reason);
    }
    announceOffline(ReasonInfo(result, causeOf(result, reason.reason())));
    // Passes the service as the reason, whatever the attempt's own reason was, so that
    // `scheduleRetry` replaces an existing schedule and uses the growing delay.
    if (result[ResultInfo::serversDown] || result[ResultInfo::noCloudInformation])
        scheduleRetry(Reason::eVeltraServiceDown);
}

// ---- the check, which takes some time, because it asks the service

void OnlineStatusControllerImpl::startCanGoOnlineCheck() {
    const std::lock_guard lock(checkMutex_);
    // The future stays valid, even when the check has finished, until `canGoOnline` takes it.
    // Until then, further calls do nothing.
    if (earlyCheck_.valid())
        return;
    earlyCheck_ = std::async(std::launch::async, [this] {
        const Ks::ThreadName name("CanGoOnlineChecker");
        const ResultInfo result = checkConditions();
        // Set before the future becomes ready, so that `canGoOnline`, which reads it after
        // `get()`, finds it filled in.
        earlyCheckEnd_ = std::chrono::steady_clock::now();
        return result;
    });
}

OnlineStatusControllerImpl::ResultInfo OnlineStatusControllerImpl::canGoOnline() {
    // The future is moved out under the lock, but awaited without it; otherwise
    // `startCanGoOnlineCheck` would block for as long as the check runs. Moving also empties
    // `earlyCheck_`, so a result is used at most once.
    std::future<ResultInfo> early;
    {
        const std::lock_guard lock(checkMutex_);
        early = std::move(earlyCheck_);
    }
    if (early.valid()) {
        const ResultInfo result = early.get();
        if (std::chrono::steady_clock::now() - earlyCheckEnd_.load() < checkIsFresh)
            return result;
        appLog(LogType::information, "[Online] Can-go-online result stale, discarding");
    }
    return checkConditions();
}

OnlineStatusControllerImpl::ResultInfo OnlineStatusControllerImpl::localObstacles() {
    const auto* options = Ks::NetworkOptionGroup::get();
    ResultInfo result;
    result.set(ResultInfo::notConnected,
               Ks::OS::NetworkMonitor::get()->getStatus() != Ks::OS::NetworkMonitor::connected);
    result.set(ResultInfo::manuallyOffline, options->workInManualOfflineMode());
    result.set(ResultInfo::circuitBreakerOpen, Ks::CircuitBreakerMonitor::get()->isCircuitBreakerOpen());
    result.set(ResultInfo::updatePending,
               UIApplication::isMajorUpdateAvailable() || options->workInOfflineModeOnUpdatePending());
    return result;
}

OnlineStatusControllerImpl::ResultInfo OnlineStatusControllerImpl::knownObstacles() const {
    ResultInfo result = localObstacles();
    result.set(ResultInfo::outage, getHealthStatus() == outage);
    result.set(ResultInfo::maintenance, getHealthStatus() == maintenance);
    return result;
}

OnlineStatusControllerImpl::ResultInfo OnlineStatusControllerImpl::checkConditions() {
    const Ks::ClockPerfLog clock("OnlineStatusControllerImpl::canGoOnline");
    const bool atStart = onlineState() == OnlineState::eUnknown;
    ResultInfo result = localObstacles();
    // An obstacle on this computer ends the check before the service is asked.
    if (!result.success())
        return result;

    // The comparison relies on the order of the status values. The obstacles are collected again
    // afterwards, so that the answer to this query counts.
    if (getHealthStatus() <= noAnswer || atStart)
        queryHDS(atStart);
    result = knownObstacles();
    result.set(ResultInfo::startupDelayed, atStart && waitingToGoOnline());
    if (!result.success())
        return result;

    appLog(LogType::information, "[Online] Checking Veltra hub status before going online.");
    using Session = CloudSessionManager;
    // An unknown status gets one more try. If it is still unknown then, it sets neither of the two
    // flags below by itself.
    auto hub = Session::get()->hubStatus(atStart);
    if (hub == Session::eUnknownHubStatus)
        hub = Session::get()->hubStatus(false);
    result.set(ResultInfo::serversDown, hub == Session::eServersDown);
    // A missing current tenant counts as missing information even if the hub status is good.
    result.set(ResultInfo::noCloudInformation, hub == Session::eProgressProblem ||
                                                   hub == Session::eEmptyStringResponse ||
                                                   !Ks::CloudBrowser::Browser::get()->currentTenant());
    return result;
}

// ---- repeated attempts

namespace {

class ScheduledOnlineSwitchTask : public Ks::Utility::SchedulerTask {
public:
    explicit ScheduledOnlineSwitchTask(std::function<void()> attempt) : attempt_(std::move(attempt)) {}
    void doExecute() override { attempt_(); }

private:
    const std::function<void()> attempt_;
};

}  // namespace

void OnlineStatusControllerImpl::scheduleRetry(const ReasonInfo& reason) {
    const bool serviceDown = reason.reason() == Reason::eVeltraServiceDown;
    // An existing schedule is kept, except when the service is down: then it is replaced by one
    // with the next delay. Repeated failures of the service thus wait 60, 90, 120, 150 and then
    // 180 seconds each time. Other reasons wait 180 seconds and set the sequence back to 60.
    if ((retry_ && !serviceDown) || Ks::Utility::isBuildMachine())
        return;
    if (retry_)
        Ks::Utility::Scheduler::get()->removeIntervalSchedule(retry_);
    const unsigned seconds = serviceDown ? delay_.veltraServiceDownWithUpdate() : delay_.maxWithReset();
    appLog(LogType::information, "[Online] Going online unsuccessful reason " +
                                     std::to_string(int(reason.reason())) + ", retry in " +
                                     std::to_string(seconds) + "sec.");
    const auto tryAgain = [this, reason] {
        goOnlineAsync(reason, [this](const ResultInfo& result) {
            // Success alone isn't enough, because a request that meets a running attempt also gets
            // a result without reasons while the program isn't online yet.
            if (result.success() && onlineState() == OnlineState::eOnline)
                cancelRetry();
        });
    };
    retry_ = Ks::Utility::Scheduler::get()->addIntervalSchedule(
        std::make_shared<ScheduledOnlineSwitchTask>(tryAgain), "ScheduledOnlineSwitchTask",
        int(seconds) * 1000);
}

void OnlineStatusControllerImpl::cancelRetry() {
    if (!retry_)
        return;
    // Called only for the reset; the returned delay isn't needed. The next failure of the service
    // starts at 60 seconds again.
    delay_.maxWithReset();
    // `retry_` is already 0, which means no schedule, when the scheduler is called.
    Ks::Utility::Scheduler::get()->removeIntervalSchedule(std::exchange(retry_, 0));
}

}  // namespace Ku
