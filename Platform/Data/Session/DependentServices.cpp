/*
 * Remembers the health of each service by name and fires an event only when the whole changes
 * between all good and at least one impaired. The text command at the end passes its words on to
 * setServiceHealthStatus.
 */
#include "Platform/Data/Session/DependentServices.h"

#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Session/CloudNotifications.h"

namespace Ks::PIM {

ServiceHealthStatusMgr* ServiceHealthStatusMgr::get() {
    static auto* const instance = new ServiceHealthStatusMgr;
    return instance;
}

// A service that was never set counts as good, and asking for it adds no entry.
ServiceHealthStatusMgr::Health ServiceHealthStatusMgr::getServiceHealthStatus(const HString& service) const {
    const auto found = health_.find(service);
    return found == health_.end() ? good : found->second;
}

void ServiceHealthStatusMgr::setServiceHealthStatus(const HString& service, Health health) {
    const auto isImpaired = [this] {
        return std::ranges::any_of(health_, [](const auto& entry) { return entry.second != good; });
    };
    // Compared before and after the assignment. If one service is down and a second becomes
    // degraded, both results are true and nothing is fired; the restored event waits until the
    // last one is good.
    const bool before = isImpaired();
    health_[service] = health;
    if (isImpaired() != before)
        ServiceStatusChangeEventSource::get()->fireStatusChanged(!before);
}

static const TextCommandFunction dependent(
    "Service", "Dependent",
    "How one of the services is that copies depend on: veltradm, wip-dm or smeltarag.",
    "Service.Dependent <name> good|degraded|down",
    [](const TextCommandParameters& parameters) -> TextCommandResult {
        using Mgr = ServiceHealthStatusMgr;
        static const std::map<IString, Mgr::Health> states{
            {L"good", Mgr::good}, {L"degraded", Mgr::degraded}, {L"down", Mgr::down}};
        // Checked first, because at() throws for an unknown word.
        if (!states.contains(parameters[1]))
            return {1, L"good, degraded or down"};
        Mgr::get()->setServiceHealthStatus(ToHString(parameters[0]), states.at(parameters[1]));
        return {};
    });

}  // namespace Ks::PIM
