#pragma once

#include "Platform/Base/StringTable.h"

namespace Ku::Commands {

/// The string table of this module.
inline Ks::HString stringTableName() {
    return "KuCommands";
}

/// The text for `key` in the user's language. `english` stands in while there is no translation.
inline Ks::IString localizedString(const Ks::HString& key, const Ks::HString& english) {
    return Ks::StringTable::getLocalizedString(stringTableName(), key, english, false);
}

}  // namespace Ku::Commands
