#pragma once

#include "Platform/Base/Text.h"

namespace Ku::ComponentPages {

/// Returns the last item number that "assignItemNumber" or "quickRelease" has assigned in the properties;
/// empty if there is none.
Ks::HString lastItemNumber(const Ks::HString& action);

}  // namespace Ku::ComponentPages
