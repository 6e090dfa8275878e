#pragma once

#include "Platform/Base/VersionTexts.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

/// Returns a text of this module about versions, see `Ks::worded`.
inline Ks::IString worded(const Ks::HString& key, const Ks::HString& english, const Ks::HString& rebranded) {
    return Ks::worded(stringTableName(), key, english, rebranded);
}

}  // namespace Ku::Commands
