#pragma once

#include "Platform/Data/Service/LocalService.h"

/// The JSON documents about hubs that clients of the service read.
namespace Ks::Store {

/// {"success": {"body": {"count", "objects": [hub]}}}. Behind the gateway, links are lists of {"rel",
/// "href"}.
HString hubsDocument(const LocalService& service, bool gateway = false);
/// "ADMIN", "EDITOR", "VIEWER", "READER", or empty.
HString roleName(Role role);
/// Hubs to which the user is invited, in the same frame.
HString invitationsDocument(const LocalService& service, bool gateway = false);
/// Creates the hub that {"name", "edition"} ask for, with a project to begin in.
Status createHub(const JSONRef& wanted, Hub& created);
/// The answer to that.
HString createdHubDocument(const Hub& hub);

}  // namespace Ks::Store
