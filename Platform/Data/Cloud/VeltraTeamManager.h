#pragma once

#include "Platform/Base/Text.h"

#include <atomic>

namespace Ks {

/// What the current team allows its members.
class VeltraTeamManager {
public:
    static VeltraTeamManager* get();

    /// Where the gateway before the service answers, with a slash at the end. Without one, the service itself
    /// does.
    static HString gatewayAddress();

    /// Whether designs may be shared by public links. Asks the service, which takes its time; without an
    /// answer the last one counts.
    bool getPublicShareStatus();
    bool getPublicShareStatusCached() const { return publicShare_; }

private:
    VeltraTeamManager() = default;
    std::atomic<bool> publicShare_{false};
};

}  // namespace Ks
