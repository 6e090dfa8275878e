#pragma once

#include "Platform/Base/Text.h"

namespace Ks {

/// Texts for people in the application's language: one JSON file {"key": "text"} a table and language, found
/// at
/// `<core add-ins>/Korvane/Texts/<language>/<table>.json`. A missing key or file gives the default text.
class StringTable {
public:
    static IString getLocalizedString(const HString& table, const HString& key, const HString& otherwise);
    /// "en", "de" …; read from the environment until someone sets it.
    static void language(const HString& language);
    static HString language();
};

}  // namespace Ks
