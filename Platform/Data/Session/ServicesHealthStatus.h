#pragma once

#include "Platform/Base/Status.h"

#include <atomic>

namespace Ks {

/// Asks the service every now and then how it is, and tells derived classes what has changed.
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

    /// Asks now, and again after each interval.
    void initialize(int milliseconds);
    /// Asks at once. At the start the service may want the program to wait before it connects. False: no
    /// answer.
    bool queryHDS(bool atStart = false);

    int getHealthStatus() const { return health_; }
    /// When maintenance is planned, as a text for people; null when none is.
    const HString* getScheduledMaintenanceTime() const { return maintenanceTime_; }
    bool waitingToGoOnline() const { return waiting_; }

    /// How the service is from now on, for scripts and tests. All clients hear of it.
    struct Condition {
        int health = good;
        HString maintenanceTime;
        bool asksToWait = false;
    };
    static void condition(const Condition& condition);
    /// Only the next start of the program finds the service like this.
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
