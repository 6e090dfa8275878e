#pragma once

#include "UI/Commands/Support/VersionTexts.h"

namespace Ku::Commands::HomeTabSchemas {

/// A text in a table. It is translated when `text` is called.
struct Wording {
    Ks::HString key;
    const char* english = "";
    const char* rebranded = "";

    Ks::IString text() const { return worded(key, english, rebranded); }
};

}  // namespace Ku::Commands::HomeTabSchemas
