#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

#include <optional>

/// The end of personal hubs, and the service's notices about migrations of hubs (see `Hub::migrated`).
namespace Ks::Store {

struct Retirement {
    /// When the hub's owner was told for the first time, and when the hub ends.
    Time announced = 0;
    Time date = 0;
    /// Until this time, the owner isn't asked again at sign-in to choose a team instead.
    Time skipUntil = 0;
};

/// Nothing for a hub that doesn't end.
std::optional<Retirement> retirementOf(const HString& hubId);
/// Lets the owner sign in for one more day without being asked to choose a team.
Status postponeRetirement(const HString& hubId);
/// Makes a hub of this user read-only if it is to end and has no more projects that he can transfer.
Status closeIfRetiredAndEmpty(const HString& hubId);

}  // namespace Ks::Store

namespace Ks::CloudBrowser {

struct CeNotificationResult {
    int minutesToNextPoll = 0;
    bool ended = false;
};

namespace Utilities {
/// Fetches the notices about migrations and shows them. The result says in how many minutes to call it again,
/// or that no further call is needed, since the current hub is migrated or there is none. It waits for the
/// service, so call it on a worker thread.
CeNotificationResult pollForCeNotification();
}  // namespace Utilities

}  // namespace Ks::CloudBrowser
