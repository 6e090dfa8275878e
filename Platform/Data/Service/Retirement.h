#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

#include <optional>

/// What the service has decided about the end of personal hubs, and its news about migrations.
namespace Ks::Store {

struct Retirement {
    /// When the hub's owner was first told, and when the hub ends.
    Time announced = 0;
    Time date = 0;
    /// The owner has put off the question at sign-in until then.
    Time skipUntil = 0;
};

/// Nothing for a hub that stays.
std::optional<Retirement> retirementOf(const HString& hubId);
/// For one day.
Status postponeRetirement(const HString& hubId);
/// A retiring hub whose projects have all left can only be read from then on.
Status closeIfRetiredAndEmpty(const HString& hubId);

}  // namespace Ks::Store

namespace Ks::CloudBrowser {

struct CeNotificationResult {
    int minutesToNextPoll = 0;
    bool ended = false;
};

namespace Utilities {
/// Fetches the notices about migrations and shows them. Polling ends once the current hub is migrated. It
/// waits for the service, so never call it on the user-interface thread.
CeNotificationResult pollForCeNotification();
}  // namespace Utilities

}  // namespace Ks::CloudBrowser
