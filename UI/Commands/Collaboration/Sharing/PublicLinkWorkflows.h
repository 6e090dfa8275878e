#pragma once

#include "Platform/Base/Text.h"

namespace Ku {

/// Lets pages read, make, change and end a public link: "getPublicLinkStatus", "createPublicLink",
/// "updatePublicLink" and "expirePublicLink", each with {"url", "payload"}.
void RegisterWorkFlows();

/// Where the links of a hub's files are managed.
Ks::HString createShareAPIURL(const Ks::HString& hubId);

}  // namespace Ku
