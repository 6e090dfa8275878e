#pragma once

#include <string_view>

/// The controller shows on the tabs who else uses a design. These functions are about designs whose last
/// version is uploaded, but whose reservation isn't released yet. They can be called on any thread.
namespace Ku::CollabUIController {

bool hasPendingUnreserve(std::string_view lineage);
void removePendingUnreserve(std::string_view lineage);

}  // namespace Ku::CollabUIController
