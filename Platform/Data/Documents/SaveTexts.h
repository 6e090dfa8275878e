#pragma once

#include "Platform/Base/StringTable.h"

namespace Ks::DocumentUtils {

/// Why a design can't be saved yet.
inline IString infoSynchronizingWithCloud() {
    return StringTable::getLocalizedString("KsData", "SynchronizingWithCloud",
                                           "Your projects are still being loaded. Try again in a moment.");
}

}  // namespace Ks::DocumentUtils
