#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// Texts for users in the application's language. A table can have a JSON file {"key": "text"} for each
/// language: `<core add-ins>/Korvane/Texts/<language>/<table>.json`. If the key or the file is missing, the
/// default text is used.
class StringTable {
public:
    static IString getLocalizedString(const HString& table, const HString& key, const HString& otherwise);
    /// A language such as "en" or "de". It is the system's language, unless a test has set another one.
    static void language(const HString& language);
    static HString language();
};

}  // namespace Ks
