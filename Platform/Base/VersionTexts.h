#pragma once

#include "Platform/Base/Flags.h"
#include "Platform/Base/StringTable.h"

namespace Ks {

/// Returns a localized text about versions. With the flag `isVersionRebrandingEnabled`, saves are called
/// changes and milestones are called versions: the text is then `rebranded`, with "_ccy" at the end of its
/// key. Leave `rebranded` empty if the text is the same.
inline IString worded(const HString& table, const HString& key, const HString& english,
                      const HString& rebranded) {
    return rebranded.empty() || !Utility::isVersionRebrandingEnabled()
               ? StringTable::getLocalizedString(table, key, english)
               : StringTable::getLocalizedString(table, key + "_ccy", rebranded);
}

}  // namespace Ks
