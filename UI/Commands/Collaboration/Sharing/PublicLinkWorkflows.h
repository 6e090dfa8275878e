#pragma once

#include "Platform/Base/Text.h"

namespace Ku {

/// Registers the workflows with which pages read, create, change and end public links: "getPublicLinkStatus",
/// "createPublicLink", "updatePublicLink" and "expirePublicLink". The arguments are "url", the address
/// of the request to the share service, and "payload", its body, which only creating and updating need.
void RegisterWorkFlows();

/// Returns the address of the service that manages the links to a hub's files.
Ks::HString createShareAPIURL(const Ks::HString& hubId);

}  // namespace Ku
