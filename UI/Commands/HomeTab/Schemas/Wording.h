#pragma once

#include "Platform/Base/Flags.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands::HomeTabSchemas {

/// A text in a table, looked up when a document is made.
struct Wording {
    Ks::HString key;
    const char* english = "";
    /// The text where versions are called changes and milestones versions, if it differs.
    const char* rebranded = nullptr;

    Ks::IString text() const {
        return rebranded && Ks::Utility::isVersionRebrandingEnabled()
                   ? localizedString(key + "_ccy", rebranded)
                   : localizedString(key, english);
    }
};

}  // namespace Ku::Commands::HomeTabSchemas
