#pragma once

#include "Platform/Base/Text.h"
#include "Platform/Base/UniqueString.h"

namespace Ku::Commands {

/// The ids of two commands for designs in projects, and the name of an argument.
class CyclonStringsUtils {
public:
    static Ks::IString saveCmdKey() { return L"CyclonSaveCommand"; }
    static Ks::IString openDetailsCmdKey() { return L"CyclonOpenDetailsCommand"; }
    /// The argument of the save command that has the user's description of the new version.
    static const Ks::UniqueString* newItemCmdlabelArgument() {
        static const auto* name = Ks::UniqueString::find("CyclonSaveLabel", true);
        return name;
    }
};

}  // namespace Ku::Commands
