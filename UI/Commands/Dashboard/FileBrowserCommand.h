#pragma once

#include "Platform/Base/Json.h"

namespace Ku::Commands {

/// Asks for a "single" file, "multiple" ones or an "assembly", and describes them for a page: an object for
/// the first, else a list; empty when nothing was chosen. The texts in it are Base64.
Ks::JSONNode chooseLocalFiles(const Ks::IString& operation, const Ks::IString& filter);

}  // namespace Ku::Commands
