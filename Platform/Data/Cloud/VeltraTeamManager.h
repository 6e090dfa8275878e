#pragma once

#include "Platform/Base/Text.h"

#include <atomic>

namespace Ks {

/// The permissions that the current team gives its members.
class VeltraTeamManager {
public:
    static VeltraTeamManager* get();

    /// Returns the address of the gateway in front of the service, with a slash at the end. If no gateway is
    /// set, this is the address of the service itself.
    static HString gatewayAddress();

    /// Whether designs may be shared by public links. Asks the service, which may take long. If it doesn't
    /// answer, the last known value is returned.
    bool getPublicShareStatus();
    bool getPublicShareStatusCached() const { return publicShare_; }

private:
    VeltraTeamManager() = default;
    std::atomic<bool> publicShare_{false};
};

}  // namespace Ks
