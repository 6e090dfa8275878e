#pragma once

#include "Platform/Base/Flags.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

/// Returns a localized text. In the newer vocabulary, saves are called changes and milestones are called
/// versions.
inline Ks::IString worded(const Ks::HString& key, const char* english, const char* rebranded) {
    return rebranded && Ks::Utility::isVersionRebrandingEnabled() ? localizedString(key + "_ccy", rebranded)
                                                                  : localizedString(key, english);
}

}  // namespace Ku::Commands
