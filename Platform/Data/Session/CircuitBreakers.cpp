#include "Platform/Data/Session/CircuitBreakers.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks {

void CircuitBreakerStateStore::record(bool succeeded) {
    const int before = succeeded ? failures_.exchange(0) : failures_++;
    if (succeeded ? before >= failuresToOpen : before + 1 == failuresToOpen)
        CircuitBreakerMonitor::get()->changed(id_, !succeeded);
}

CircuitBreakerStateStoreMgr* CircuitBreakerStateStoreMgr::get() {
    static auto* instance = new CircuitBreakerStateStoreMgr;
    return instance;
}

CircuitBreakerStateStore* CircuitBreakerStateStoreMgr::getStateStore(const UniqueString* id, bool create) {
    const std::lock_guard lock(mutex_);
    if (const auto found = stores_.find(id); found != stores_.end())
        return found->second.get();
    if (!create || !id)
        return nullptr;
    return stores_.emplace(id, std::make_unique<CircuitBreakerStateStore>(id)).first->second.get();
}

std::vector<CircuitBreakerStateStore*> CircuitBreakerStateStoreMgr::stores() const {
    const std::lock_guard lock(mutex_);
    std::vector<CircuitBreakerStateStore*> result;
    for (const auto& [id, store] : stores_)
        result.push_back(store.get());
    return result;
}

CircuitBreakerMonitor* CircuitBreakerMonitor::get() {
    static auto* instance = new CircuitBreakerMonitor;
    return instance;
}

bool CircuitBreakerMonitor::isCircuitBreakerOpen(const UniqueString* stateStoreId) const {
    const auto stores = CircuitBreakerStateStoreMgr::get()->stores();
    return std::any_of(stores.begin(), stores.end(), [&](const CircuitBreakerStateStore* store) {
        return store->state() == CircuitBreakerStateStore::open &&
               (stateStoreId ? store->id() == stateStoreId : !hasCustomizedFallBackAction(store->id()));
    });
}

bool CircuitBreakerMonitor::hasCustomizedFallBackAction(const UniqueString* stateStoreId) const {
    return stateStoreId == UniqueString::find("VeltraDM", true) ||
           (stateStoreId == UniqueString::find("PIM", true) &&
            !FlagsManager::get()->isOn("veltra-pim-circuit-breaker-offline-enable"));
}

void CircuitBreakerMonitor::startPollingService(const UniqueString* stateStoreId, int milliseconds) {
    if (!stateStoreId)
        return;
    stopPollingService();
    const auto attempt = [this, stateStoreId] {
        if (!LocalService::get()->answersAtOnce(stateStoreId->name()))
            return;
        stopPollingService();
        auto* const store = CircuitBreakerStateStoreMgr::get()->getStateStore(stateStoreId);
        // If the program was offline already when `OnlineStatusControllerImpl` reacted to this breaker, that
        // class has closed it at once, without an event. But it waits for this event before it goes online,
        // so the event is fired here.
        store->state() == CircuitBreakerStateStore::open ? store->record(true) : changed(stateStoreId, false);
    };
    polling_ = Utility::Scheduler::get()->addIntervalSchedule(attempt, "CircuitBreaker", milliseconds);
}

void CircuitBreakerMonitor::stopPollingService() {
    if (const int schedule = polling_.exchange(0))
        Utility::Scheduler::get()->removeIntervalSchedule(schedule);
}

void CircuitBreakerMonitor::resetCircuitBreaker() {
    stopPollingService();
    for (auto* store : CircuitBreakerStateStoreMgr::get()->stores())
        store->reset();
}

void CircuitBreakerMonitor::changed(const UniqueString* stateStoreId, bool open) {
    CircuitBreakerEvent event(stateStoreId);
    fire(open ? &CircuitBreakerEventSite::circuitBreakerOpened
              : &CircuitBreakerEventSite::circuitBreakerClosed,
         event);
}

}  // namespace Ks
