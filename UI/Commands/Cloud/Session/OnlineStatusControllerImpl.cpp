/*
 * Sets up and shuts down the controller, switches to offline work, and shows and reports the
 * state. `goOffline` first asks whether the switch is possible, then switches the cache, announces
 * the reason and tracks the transition. Announcements store the reason in `lastReason_` and choose
 * the icon. Tracking compares the current state with `last_` and sends `lastReason_` along, so the
 * order of announcing and tracking decides which reason a report describes.
 */
#include "UI/Commands/Cloud/Session/OnlineStatusControllerImpl.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Updates/LiveUpdate.h"
#include "UI/Client/Cloud/OnlineStatusUIEvents.h"

namespace Ku {

using Ks::appLog;
using Ks::LogType;
using Ks::OnlineState;
using Reason = Ks::OnlineStateChangeReason;
using Icon = StatusIconChangeEvent::IconStatus;

namespace {

constexpr int healthInterval = 60000;

// The static object is constructed once, when the lambda first runs, and not when it is
// registered.
const Ks::Initializer makeController("Ku::OnlineStatusControllerImpl",
                                     [] { static OnlineStatusControllerImpl controller; });

}  // namespace

OnlineStatusControllerImpl::OnlineStatusControllerImpl() {
    Ks::OS::NetworkMonitor::get()->subscribe(this);
    Ks::CircuitBreakerMonitor::get()->subscribe(this);
    Ks::PIM::ServiceStatusChangeEventSource::get()->subscribe(this);
    Ks::PIM::PIMJobStatusNotificationEventSource::get()->subscribe(this);
    Ks::OSSServiceEventSource::get()->subscribe(this);
    ApplicationEventSource::get()->subscribe(this);
    initialize(healthInterval);
    // Comes last, so that whoever gets the instance finds it subscribed and initialized. The
    // destructor withdraws it first for the same reason.
    instance(this);
}

OnlineStatusControllerImpl::~OnlineStatusControllerImpl() {
    instance(nullptr);
    Ks::OS::NetworkMonitor::get()->unsubscribe(this);
    Ks::CircuitBreakerMonitor::get()->unsubscribe(this);
    Ks::PIM::ServiceStatusChangeEventSource::get()->unsubscribe(this);
    Ks::PIM::PIMJobStatusNotificationEventSource::get()->unsubscribe(this);
    Ks::OSSServiceEventSource::get()->unsubscribe(this);
    ApplicationEventSource::get()->unsubscribe(this);
    // Comes before the wait, because a retry that fires later would use this object and could
    // start another attempt. The wait itself is needed because the attempt's thread uses this
    // object, too.
    cancelRetry();
    if (attempt_.valid())
        attempt_.wait();
}

void OnlineStatusControllerImpl::applicationClosing(ApplicationEvent&) {
    // Must happen before the lock is taken: the attempt's thread locks `checkMutex_` in
    // `canGoOnline`, so waiting for it with the lock held could deadlock. The early check doesn't
    // take this lock, so it can be awaited below while the lock is held.
    if (attempt_.valid())
        attempt_.wait();
    const std::lock_guard lock(checkMutex_);
    if (earlyCheck_.valid())
        earlyCheck_.wait();
}

OnlineStatusControllerImpl::ResultInfo OnlineStatusControllerImpl::goOffline(const ReasonInfo& reason,
                                                                             const ResultInfo& cause) {
    if (Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationExit))
        return {};
    // While the state is still unknown, a scheduled retry stays. Afterwards, a request to go
    // offline ends the retries, even if the switch is refused below.
    if (onlineState() != OnlineState::eUnknown)
        cancelRetry();
    if (onlineState() == OnlineState::eOffline)
        return whenOfflineAlready(reason);

    ResultInfo result = canGoOffline(cause);
    if (!result.success()) {
        appLog(LogType::information, L"[Online] OnlineStatus cannot go offline: " + result.message());
        return result;
    }
    const Ks::AutoSaveDisabler noAutoSave;
    result.set(ResultInfo::refusedByCache, !Ks::OfflineFileCache::get()->goOffline(reason));
    if (!result.success())
        return result;
    // Left out if the circuit breaker is itself the reason, since `localObstacles` reads its state
    // to decide whether the program must stay offline.
    if (reason.reason() != Reason::eCircuitBreaker)
        Ks::CircuitBreakerMonitor::get()->resetCircuitBreaker();
    // Stored only after the cache has agreed, so that a refused switch leaves the user's option
    // unchanged.
    if (reason.reason() == Reason::eManual)
        Ks::NetworkOptionGroup::get()->workInManualOfflineMode(true);
    Ks::LiveUpdateBase::get()->abort();
    // Comes before the tracking, so that the report carries the message of the new reason.
    // `switchOnline` uses the opposite order.
    announceOffline(reason);
    trackTransition(reason.reason());
    return result;
}

/// Updates the reason for being offline. If the user has chosen to work offline, other reasons don't replace
/// this one. An open circuit breaker never replaces a reason.
OnlineStatusControllerImpl::ResultInfo OnlineStatusControllerImpl::whenOfflineAlready(
    const ReasonInfo& reason) {
    Ks::CircuitBreakerMonitor::get()->resetCircuitBreaker();
    auto* options = Ks::NetworkOptionGroup::get();
    if (reason.reason() == Reason::eManual) {
        options->workInManualOfflineMode(true);
    } else if (reason.reason() == Reason::eCircuitBreaker || options->workInManualOfflineMode()) {
        // Announces the reason that stays in force, so listeners get an event although nothing is
        // replaced. For this reason, the transition isn't tracked either.
        announceOffline(reason.reason() == Reason::eCircuitBreaker ? ReasonInfo(lastReason_)
                                                                   : ReasonInfo(Reason::eManual));
        return {};
    }
    announceOffline(reason);
    trackTransition(reason.reason());
    return {};
}

bool OnlineStatusControllerImpl::warnWithoutProjects(const ResultInfo& cause) {
    const auto hub = Ks::CloudBrowser::Browser::get()->currentTenant();
    // No warning after online work: the list of projects is complete then, so an empty hub really has none.
    if (hub && (Ks::OfflineFileCache::get()->isOnline() || !hub->groups().empty()))
        return false;
    Ks::OfflineEvent event(0, Ks::Event::plain, false, true,
                           cause[ResultInfo::outage] || cause[ResultInfo::maintenance]);
    Ks::OfflineEventSource::get()->fireOfflineTimeExpired(event);
    return true;
}

OnlineStatusControllerImpl::ResultInfo OnlineStatusControllerImpl::canGoOffline(
    const ResultInfo& cause) const {
    // This is more than a question: it may fire the warning event, and does so even if the cache
    // then says that going offline isn't possible.
    const bool nothingThere = warnWithoutProjects(cause);
    ResultInfo result;
    result.set(ResultInfo::offlineNotPossible, !Ks::OfflineFileCache::get()->canGoOffline());
    result.set(ResultInfo::nothingForOfflineWork, nothingThere);
    return result;
}

void OnlineStatusControllerImpl::announceOffline(const ReasonInfo& reason) {
    // Must be read before `lastReason_` is overwritten. Two announcements in a row that the
    // service is down show `offlineServiceDown` first and `offlineServiceDownAgain` second.
    const bool again = lastReason_.reason() == Reason::eVeltraServiceDown;
    lastReason_ = reason;
    appLog(LogType::information,
           "[Online] OnlineStatus changed. Reason: " + stateChangeReasonToString(reason.reason()));
    switch (reason.reason()) {
        case Reason::eHdsOutage:
            return setIcon(Icon::offlineOutage);
        case Reason::eHdsMaintenance:
            return setIcon(Icon::offlineMaintenance);
        case Reason::eCircuitBreaker:
            return setIcon(Icon::offlineCircuitBreaker);
        case Reason::eManual:
            return setIcon(Icon::offlineManual);
        case Reason::eConnectivity:
            return setIcon(Icon::offlineConnectivity);
        case Reason::eVeltraServiceDown:
            return setIcon(again ? Icon::offlineServiceDownAgain : Icon::offlineServiceDown);
        default:
            setIcon(Icon::offlineAtStart);
    }
}

void OnlineStatusControllerImpl::announceOnline(const ReasonInfo& reason) {
    lastReason_ = reason;
    const bool isDegraded = getHealthStatus() == degraded || getHealthStatus() == slow;
    appLog(LogType::information, isDegraded ? "[Online] OnlineStatus OnlineUI HDSdegraded"
                                            : "[Online] OnlineStatus OnlineUI online");
    setIcon(isDegraded ? Icon::onlineDegraded : Icon::online);
}

void OnlineStatusControllerImpl::setIcon(int icon) {
    // Reads and replaces the icon in one atomic step, so that two threads can't both take the same
    // old value for their own.
    const int before = icon_.exchange(icon);
    // Repeating the same icon doesn't overwrite this, so it keeps the last icon that was
    // different.
    if (before != icon)
        previousIcon_ = before;
    StatusIconChangeEvent event(icon, getScheduledMaintenanceTime());
    // A repeated icon only updates the switcher, except `offlineManual`, which is announced in
    // full each time.
    if (before != icon || icon == Icon::offlineManual)
        OnlineStatusUIEventSource::get()->fireIconStatusChanged(event);
    else
        OnlineStatusUIEventSource::get()->fireSwitcherStatusChanged(event);
}

/// Reports changes of the state and, while offline, changes of the reason. The initial state isn't reported.
void OnlineStatusControllerImpl::trackTransition(Reason reason) {
    const Transition now{onlineState(), reason, std::chrono::steady_clock::now()};
    if (now.state == OnlineState::eUnknown)
        return;
    // A copy, because `last_` is updated before the report is built from the old values.
    const Transition before = last_;
    if (now.state == before.state) {
        if (now.state == OnlineState::eOnline || now.reason == before.reason)
            return;
        // The time stays, so durations count from the last change of the state. If the program
        // goes offline at 0 seconds, the reason changes at 40 and it goes online at 100, the
        // reports say 40 and 100, not 40 and 60.
        last_.reason = reason;
    } else {
        last_ = now;
    }
    // The first known state has been stored above as the starting point for the next report.
    if (before.state == OnlineState::eUnknown)
        return;

    Ks::Analytics::Report report(L"OnlineOfflineStatus", {}, L"Cloud", L"ServiceStatus");
    report.misc = Ks::ToIString(lastReason_.message());
    const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(now.time - before.time).count();
    report.setCount(0, int(before.state), L"oldState");
    report.setCount(1, int(now.state), L"newState");
    // Reasons are sent as their value plus one, but states unchanged: a reason with the value 3
    // arrives as 4. Evaluations must allow for this shift.
    report.setCount(2, int(before.reason) + 1, L"oldReason");
    report.setCount(3, int(now.reason) + 1, L"newReason");
    report.setCount(4, seconds, L"duration");
    report.setOption(0, Ks::ToIString(stateToString(before.state)), L"oldStateStr");
    report.setOption(1, Ks::ToIString(stateToString(now.state)), L"newStateStr");
    report.setOption(2, Ks::ToIString(stateChangeReasonToString(before.reason)), L"oldReasonStr");
    report.setOption(3, Ks::ToIString(stateChangeReasonToString(now.reason)), L"newReasonStr");
    Ks::Analytics::trackEvent(report);
}

}  // namespace Ku
