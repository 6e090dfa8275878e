#pragma once

#include "Platform/Base/Text.h"

namespace Ku::ComponentPages {

/// Returns the last item number that the properties page has assigned with the action "assignItemNumber" or
/// "quickRelease"; empty if there is none.
Ks::HString lastItemNumber(const Ks::HString& action);

}  // namespace Ku::ComponentPages
