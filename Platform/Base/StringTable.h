#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// Texts for people in the application's language. There is a JSON file {"key": "text"} for each table and
/// language: `<core add-ins>/Korvane/Texts/<language>/<table>.json`. A missing key or file gives the default
/// text.
class StringTable {
public:
    static IString getLocalizedString(const HString& table, const HString& key, const HString& otherwise);
    /// Such as "en" or "de"; taken from the environment until it is set.
    static void language(const HString& language);
    static HString language();
};

}  // namespace Ks
