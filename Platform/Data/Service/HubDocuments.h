#pragma once

#include "Platform/Data/Service/LocalService.h"

/// The JSON documents about hubs that clients of the service read.
namespace Ks::Store {

/// {"success": {"body": {"count", "objects": [hub]}}}. With `gateway`, links are lists of {"rel", "href"}.
/// Clients expect this form when they call the service through its gateway, below "/login/v2".
HString hubsDocument(const LocalService& service, bool gateway = false);
/// "ADMIN", "EDITOR", "VIEWER", "READER", or empty.
HString roleName(Role role);
/// The hubs to which the user is invited, in a list like that of `hubsDocument`. Each has "id", "name",
/// "owner" and "invitationId".
HString invitationsDocument(const LocalService& service, bool gateway = false);
/// Creates a hub from {"name", "edition"}, with a first project.
Status createHub(const JSONRef& wanted, Hub& created);
/// The answer to a request that has created this hub.
HString createdHubDocument(const Hub& hub);

}  // namespace Ks::Store
