#pragma once

#include "Platform/Base/Status.h"

#include <atomic>

namespace Ks {

/// Asks the service at intervals for its state, and tells derived classes about changes.
class ServicesHealthStatus {
public:
    enum EHealth {
        notAsked = 0,
        noAnswer = 1,
        good = 2,
        degraded = 3,
        slow = 4,
        outage = 5,
        maintenance = 6
    };

    ServicesHealthStatus() = default;
    virtual ~ServicesHealthStatus();
    ServicesHealthStatus(const ServicesHealthStatus&) = delete;
    ServicesHealthStatus& operator=(const ServicesHealthStatus&) = delete;

    /// Asks now and after each interval.
    void initialize(int milliseconds);
    /// Asks immediately, and returns false if the service doesn't answer. With `atStart`, the service may ask
    /// the program to wait before it connects.
    bool queryHDS(bool atStart = false);

    int getHealthStatus() const { return health_; }
    /// The time of planned maintenance, as text for users; null when there is none.
    const HString* getScheduledMaintenanceTime() const { return maintenanceTime_; }
    bool waitingToGoOnline() const { return waiting_; }

    /// A simulated state of the service, for scripts and tests. Each `ServicesHealthStatus` gets it at once.
    struct Condition {
        int health = good;
        HString maintenanceTime;
        bool asksToWait = false;
    };
    static void condition(const Condition& condition);
    /// Simulates the state during the next run of the program, and not in this one.
    static Status conditionAtStart(const Condition& condition);

protected:
    virtual void onStartupDelay() {}
    virtual void onHealthStatusChanged(int) {}

private:
    std::atomic<int> health_{notAsked};
    std::atomic<bool> waiting_{false};
    std::atomic<const HString*> maintenanceTime_{nullptr};
    int schedule_ = 0;
};

}  // namespace Ks
