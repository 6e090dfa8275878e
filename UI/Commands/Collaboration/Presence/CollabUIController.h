#pragma once

#include <string_view>

/// The controller itself shows on the tabs who else uses a design. Others need only this of it: the designs
/// that the user still holds although their last version has arrived. From any thread.
namespace Ku::CollabUIController {

bool hasPendingUnreserve(std::string_view lineage);
void removePendingUnreserve(std::string_view lineage);

}  // namespace Ku::CollabUIController
