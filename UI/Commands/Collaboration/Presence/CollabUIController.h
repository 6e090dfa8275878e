#pragma once

#include <string_view>

/// The controller shows on the tabs who else uses a design. It also keeps a list of uploaded designs whose
/// reservation isn't released yet, for `CollaborationUtil::isUnreservePending`. Both functions can be called
/// on any thread.
namespace Ku::CollabUIController {

/// Whether the design is in this list.
bool hasPendingUnreserve(std::string_view lineage);
/// Removes a design from the list, because its reservation was released or is still needed. Releases nothing.
void removePendingUnreserve(std::string_view lineage);

}  // namespace Ku::CollabUIController
