#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/UniqueString.h"

#include <atomic>
#include <map>
#include <mutex>

namespace Ks {

/// The circuit breaker of a cloud service. It counts the failed calls to the service. After several in a row
/// it is open until the service answers again. Meanwhile the program works offline, or the features that use
/// the service do without it.
class CircuitBreakerStateStore {
public:
    enum EState { closed = 0, open = 1 };
    static constexpr int failuresToOpen = 3;

    explicit CircuitBreakerStateStore(const UniqueString* id) : id_(id) {}
    const UniqueString* id() const { return id_; }
    int state() const { return failures_ >= failuresToOpen ? open : closed; }
    /// Records the result of a call.
    void record(bool succeeded);
    /// Closes it without firing an event.
    void reset() { failures_ = 0; }

private:
    const UniqueString* const id_;
    std::atomic<int> failures_{0};
};

class CircuitBreakerStateStoreMgr {
public:
    static CircuitBreakerStateStoreMgr* get();
    /// The breaker of a service. If there is none, it is created or, without `create`, null is returned.
    CircuitBreakerStateStore* getStateStore(const UniqueString* id, bool create = true);
    std::vector<CircuitBreakerStateStore*> stores() const;

private:
    CircuitBreakerStateStoreMgr() = default;
    mutable std::mutex mutex_;
    std::map<const UniqueString*, std::unique_ptr<CircuitBreakerStateStore>> stores_;
};

class CircuitBreakerEvent : public Event {
public:
    explicit CircuitBreakerEvent(const UniqueString* stateStoreId) : stateStoreId_(stateStoreId) {}
    const UniqueString* stateStoreId() const { return stateStoreId_; }

private:
    const UniqueString* stateStoreId_;
};

class CircuitBreakerEventSite : public EventSite {
public:
    virtual void circuitBreakerClosed(CircuitBreakerEvent&) {}
    virtual void circuitBreakerOpened(CircuitBreakerEvent&) {}
};

/// Watches all breakers.
class CircuitBreakerMonitor : public EventSource<CircuitBreakerEventSite> {
public:
    static CircuitBreakerMonitor* get();

    /// Whether the breaker of this service is open. Without an id: whether any is open, except those of
    /// services that the program can do without.
    bool isCircuitBreakerOpen(const UniqueString* stateStoreId = nullptr) const;
    /// Whether the program stays online when this service fails.
    bool hasCustomizedFallBackAction(const UniqueString* stateStoreId) const;

    /// Tries this service after each interval, until it answers and its breaker closes. The service of the
    /// previous call is no longer tried.
    void startPollingService(const UniqueString* stateStoreId, int milliseconds);
    /// Closes all breakers without firing events. No service is tried any longer.
    void resetCircuitBreaker();

private:
    friend class CircuitBreakerStateStore;
    CircuitBreakerMonitor() = default;
    void stopPollingService();
    void changed(const UniqueString* stateStoreId, bool open);
    std::atomic<int> polling_{0};
};

}  // namespace Ks
