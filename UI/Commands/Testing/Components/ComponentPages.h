#pragma once

#include "Platform/Base/Text.h"

namespace Ku::ComponentPages {

/// The number that "assignItemNumber" or "quickRelease" in the properties has last given out; empty if none.
Ks::HString lastItemNumber(const Ks::HString& action);

}  // namespace Ku::ComponentPages
