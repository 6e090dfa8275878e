#pragma once

#include "Platform/Base/Text.h"

#include <map>

namespace Ks::PIM {

/// The state of the services that copying designs depends on: "veltradm", "wip-dm" and "smeltarag". Only
/// `Service.Dependent` changes it. Must be used on the user-interface thread.
class ServiceHealthStatusMgr {
public:
    enum Health { good = 1, degraded = 2, down = 3 };
    static ServiceHealthStatusMgr* get();

    Health getServiceHealthStatus(const HString& service) const;
    void setServiceHealthStatus(const HString& service, Health health);

private:
    std::map<HString, Health> health_;
};

}  // namespace Ks::PIM
