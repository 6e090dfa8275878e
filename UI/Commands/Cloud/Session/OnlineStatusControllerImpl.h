#pragma once

#include "Platform/Data/Session/CircuitBreakers.h"
#include "Platform/Data/Session/CloudNotifications.h"
#include "Platform/Data/Session/NetworkMonitor.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "Platform/Data/Session/ServicesHealthStatus.h"
#include "UI/Client/Framework/ApplicationEvents.h"

#include <future>

namespace Ku {

/// Calculates how long to wait before the next attempt to go online.
class GoOnlineDelayController {
public:
    // In seconds.
    static constexpr unsigned VELTRASERVICEDOWN_DEFAULT_DELAY = 60;
    static constexpr unsigned DELAY_CHANGE = 30;
    static constexpr unsigned MAX_DELAY = 180;

    unsigned maxWithReset() {
        delay_ = VELTRASERVICEDOWN_DEFAULT_DELAY;
        return MAX_DELAY;
    }
    /// Returns the delay after a failure. It grows with each call, up to `MAX_DELAY`.
    unsigned veltraServiceDownWithUpdate() {
        return std::exchange(delay_, std::min(delay_ + DELAY_CHANGE, MAX_DELAY));
    }

private:
    unsigned delay_ = VELTRASERVICEDOWN_DEFAULT_DELAY;
};

/// Switches between online and offline work: when the user wants it, and when the connection or the service
/// is lost or available again. Also updates the status icon, and repeats failed attempts to go online.
class OnlineStatusControllerImpl : public Ks::OnlineStatusController,
                                   public Ks::CloudStatusEventSite,
                                   public Ks::ServicesHealthStatus,
                                   public Ks::CircuitBreakerEventSite,
                                   public Ks::PIM::ServiceStatusChangeEventSite,
                                   public Ks::PIM::PIMJobStatusNotificationEventSite,
                                   public Ks::OSSServiceEventSite,
                                   private ApplicationEventSite {
public:
    OnlineStatusControllerImpl();
    ~OnlineStatusControllerImpl() override;

    /// Checks on another thread whether the program can go online, and then does so. `done` is called on the
    /// user-interface thread, with the reasons if this has failed. If another attempt is still running, it is
    /// called at once, without reasons, although the program isn't online yet.
    void goOnlineAsync(const ReasonInfo& reason, const Callback& done) override;
    ResultInfo goOnline(const ReasonInfo& reason) override;
    ResultInfo goOffline(const ReasonInfo& reason, const ResultInfo& cause = {}) override;
    bool queryHealthService() override { return queryHDS(); }
    int currentIconStatus() const override { return icon_; }
    void startCanGoOnlineCheck() override;
    const Ks::HString* scheduledMaintenanceTime() const override { return getScheduledMaintenanceTime(); }

private:
    // ---- going online
    void goOnlineImpl(bool async, const ReasonInfo& reason, const Callback& done);
    ResultInfo canGoOnline();
    ResultInfo checkConditions();
    /// Return the reasons that keep the program offline. `localObstacles` checks only this computer, and
    /// `knownObstacles` also the last known state of the service.
    static ResultInfo localObstacles();
    ResultInfo knownObstacles() const;
    ResultInfo switchOnline(const ReasonInfo& reason);
    void onlineSwitchFailed(const ResultInfo& result, const ReasonInfo& reason);

    // ---- repeated attempts
    void scheduleRetry(const ReasonInfo& reason);
    void cancelRetry();

    // ---- going offline
    ResultInfo whenOfflineAlready(const ReasonInfo& reason);
    ResultInfo canGoOffline(const ResultInfo& cause) const;
    /// Whether this computer knows no projects of the current team, so that the user can't work offline. If
    /// so, warns the user.
    static bool warnWithoutProjects(const ResultInfo& cause);

    // ---- status icon and usage reports
    void announceOffline(const ReasonInfo& reason);
    void announceOnline(const ReasonInfo& reason);
    void setIcon(int icon);
    void trackTransition(Ks::OnlineStateChangeReason reason);

    // ---- events of the platform, which don't switch at once, but queue the switch
    void queueSwitch(bool online, Ks::OnlineStateChangeReason reason,
                     const Ks::UniqueString* store = nullptr);
    void connectivityChanged(Ks::ConnectivityChangeEvent& event) override;
    void onStartupDelay() override;
    void onHealthStatusChanged(int status) override;
    void circuitBreakerClosed(Ks::CircuitBreakerEvent& event) override;
    void circuitBreakerOpened(Ks::CircuitBreakerEvent& event) override;
    void serviceImpaired(Ks::PIM::ServiceStatusChangeEvent* event) override;
    void serviceRestored(Ks::PIM::ServiceStatusChangeEvent* event) override;
    void jobStatusNotification(Ks::PIM::PIMJobStatusNotificationEvent& event) override;
    void jobStatusNotificationCleared() override;
    void serviceStatusChanged() override;

    /// Waits for the checks on other threads. While this module is unloaded, they could wait forever for the
    /// system, which loads and unloads only one at a time.
    void applicationClosing(ApplicationEvent& event) override;

    std::atomic<int> icon_{0}, previousIcon_{0};
    std::future<void> attempt_;
    GoOnlineDelayController delay_;
    int retry_ = 0;

    std::mutex checkMutex_;
    std::future<ResultInfo> earlyCheck_;
    std::atomic<std::chrono::steady_clock::time_point> earlyCheckEnd_{};

    struct Transition {
        Ks::OnlineState state = Ks::OnlineState::eUnknown;
        Ks::OnlineStateChangeReason reason = Ks::OnlineStateChangeReason::eStartup;
        std::chrono::steady_clock::time_point time;
    };
    Transition last_;
};

}  // namespace Ku
