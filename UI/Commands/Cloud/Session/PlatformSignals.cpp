#include "Platform/Base/Application.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Utility.h"
#include "UI/Client/Cloud/OnlineStatusUIEvents.h"
#include "UI/Commands/Cloud/Session/OnlineStatusControllerImpl.h"

namespace Ku {

using Ks::appLog;
using Ks::LogType;
using Ks::OnlineState;
using Reason = Ks::OnlineStateChangeReason;
using Icon = StatusIconChangeEvent::IconStatus;

namespace {

bool isProjectData(const Ks::UniqueString* store) {
    return store && store->name() == "VeltraDM";
}

void notify(int icon) {
    Ks::Application::get()->tasks()->add([icon] {
        StatusIconChangeEvent event(icon);
        OnlineStatusUIEventSource::get()->fireNotificationStatusChanged(event);
    });
}

}  // namespace

void OnlineStatusControllerImpl::queueSwitch(bool online, Reason reason, const Ks::UniqueString* store) {
    const auto execute = [this, online, reason, store] {
        ReasonInfo info(reason);
        if (reason == Reason::eCircuitBreaker && store)
            info.message(store->name());
        ResultInfo result;
        if (online)
            goOnlineAsync(info, {});
        else
            result = goOffline(info);
        if (reason != Reason::eCircuitBreaker || !store)
            return;
        auto* monitor = Ks::CircuitBreakerMonitor::get();
        constexpr int pollInterval = 10000;
        if (result.success())
            monitor->startPollingService(store, pollInterval);
        else
            monitor->resetCircuitBreaker();
    };
    Ks::Application::get()->tasks()->add(execute, "GoOnlineOfflineTask");
}

void OnlineStatusControllerImpl::connectivityChanged(Ks::ConnectivityChangeEvent& event) {
    if (onlineState() == OnlineState::eUnknown)
        return;
    const bool connected = event.status() == Ks::OS::NetworkMonitor::connected;
    appLog(LogType::information,
           connected ? "[Online] Connectivity Changed: Online. Trying to switch to online mode..."
                     : "[Online] Connectivity Changed: Offline. Trying to switch to offline mode...");
    queueSwitch(connected, Reason::eConnectivity);
}

void OnlineStatusControllerImpl::onStartupDelay() {
    notify(Icon::offlineAtStart);
    Ks::Application::get()->tasks()->add([this] {
        Ks::OnlineStatusChangeEvent event(onlineState(), OnlineState::eOutageRecovery,
                                          Reason::eHdsStartupDelay);
        Ks::OnlineStatusEventSource::get()->fireOnlineStatusChanged(event);
    });
}

void OnlineStatusControllerImpl::onHealthStatusChanged(int status) {
    if (onlineState() == OnlineState::eUnknown)
        return;
    switch (status) {
        case degraded:
            if (onlineState() == OnlineState::eOnline)
                queueSwitch(true, Reason::eHdsOutage);
            return;
        case outage:
            return queueSwitch(false, Reason::eHdsOutage);
        case maintenance:
            return queueSwitch(false, Reason::eHdsMaintenance);
        default:
            return queueSwitch(true, Reason::eHdsMaintenance);
    }
}

void OnlineStatusControllerImpl::circuitBreakerClosed(Ks::CircuitBreakerEvent& event) {
    const auto* monitor = Ks::CircuitBreakerMonitor::get();
    if (monitor->hasCustomizedFallBackAction(event.stateStoreId())) {
        if (onlineState() == OnlineState::eOnline && isProjectData(event.stateStoreId()))
            setIcon(Icon::storeRestored);
    } else if (!monitor->isCircuitBreakerOpen() && onlineState() != OnlineState::eOnline) {
        queueSwitch(true, Reason::eCircuitBreaker);
    }
}

void OnlineStatusControllerImpl::circuitBreakerOpened(Ks::CircuitBreakerEvent& event) {
    if (Ks::CircuitBreakerMonitor::get()->hasCustomizedFallBackAction(event.stateStoreId())) {
        if (onlineState() == OnlineState::eOnline && isProjectData(event.stateStoreId()))
            setIcon(Icon::storeImpaired);
    } else {
        // Also while offline: a breaker that nobody reacts to would stay open and keep the program offline.
        queueSwitch(false, Reason::eCircuitBreaker, event.stateStoreId());
    }
}

void OnlineStatusControllerImpl::serviceImpaired(Ks::PIM::ServiceStatusChangeEvent* event) {
    if (event)
        notify(Icon::serviceImpaired);
}

void OnlineStatusControllerImpl::serviceRestored(Ks::PIM::ServiceStatusChangeEvent* event) {
    if (event)
        notify(Icon::serviceRestored);
}

void OnlineStatusControllerImpl::jobStatusNotification(Ks::PIM::PIMJobStatusNotificationEvent& event) {
    if (onlineState() != OnlineState::eOnline)
        return;
    StatusIconChangeEvent change(Icon::jobStatus, nullptr, Ks::Event::plain, event.getTitle(),
                                 event.getMessage());
    OnlineStatusUIEventSource::get()->fireNotificationStatusChanged(change);
    if (const int before = icon_.exchange(Icon::jobStatus); before != Icon::jobStatus)
        previousIcon_ = before;
}

void OnlineStatusControllerImpl::jobStatusNotificationCleared() {
    if (onlineState() == OnlineState::eOnline && icon_ == Icon::jobStatus)
        setIcon(previousIcon_);
}

void OnlineStatusControllerImpl::serviceStatusChanged() {
    // Tells the listeners to show the current icon again, now with the time of the next maintenance. `icon_`
    // becomes 0, so that `setIcon` will report the next icon to them even if it is the same one.
    StatusIconChangeEvent event(icon_.exchange(0), getScheduledMaintenanceTime());
    OnlineStatusUIEventSource::get()->fireIconStatusChanged(event);
}

}  // namespace Ku
