#pragma once

#include "Platform/Base/Flags.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands::HomeTabSchemas {

/// A text in a table. It is translated when `text` is called.
struct Wording {
    Ks::HString key;
    const char* english = "";
    /// The text that is used if versions are called changes and milestones are called versions. Null if it is
    /// the same.
    const char* rebranded = nullptr;

    Ks::IString text() const {
        return rebranded && Ks::Utility::isVersionRebrandingEnabled()
                   ? localizedString(key + "_ccy", rebranded)
                   : localizedString(key, english);
    }
};

}  // namespace Ku::Commands::HomeTabSchemas
