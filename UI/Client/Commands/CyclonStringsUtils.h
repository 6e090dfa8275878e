#pragma once

#include "Platform/Base/Text.h"
#include "Platform/Base/UniqueString.h"

namespace Ku::Commands {

/// Names from the cloud commands that other modules need too.
class CyclonStringsUtils {
public:
    static Ks::IString saveCmdKey() { return L"CyclonSaveCommand"; }
    static Ks::IString openDetailsCmdKey() { return L"CyclonOpenDetailsCommand"; }
    /// The user's description of the next version.
    static const Ks::UniqueString* newItemCmdlabelArgument() {
        static const auto* name = Ks::UniqueString::find("CyclonSaveLabel", true);
        return name;
    }
};

}  // namespace Ku::Commands
