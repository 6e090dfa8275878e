#pragma once

#include "Platform/Base/Flags.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

/// A text that differs in the newer vocabulary, where saves are changes and milestones are versions.
inline Ks::IString worded(const Ks::HString& key, const char* english, const char* rebranded) {
    return rebranded && Ks::Utility::isVersionRebrandingEnabled() ? localizedString(key + "_ccy", rebranded)
                                                                  : localizedString(key, english);
}

}  // namespace Ku::Commands
