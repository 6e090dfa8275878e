#pragma once

#include <string_view>

/// The controller shows on the tabs who else uses a design. It also lists the designs that were uploaded, but
/// whose reservation isn't released yet. These functions only read and change this list; they release no
/// reservation. They can be called on any thread.
namespace Ku::CollabUIController {

bool hasPendingUnreserve(std::string_view lineage);
void removePendingUnreserve(std::string_view lineage);

}  // namespace Ku::CollabUIController
