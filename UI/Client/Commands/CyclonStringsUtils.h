#pragma once

#include "Platform/Base/Text.h"
#include "Platform/Base/UniqueString.h"

namespace Ku::Commands {

/// Names of the cloud commands that modules without these commands use as well.
class CyclonStringsUtils {
public:
    static Ks::IString saveCmdKey() { return L"CyclonSaveCommand"; }
    static Ks::IString openDetailsCmdKey() { return L"CyclonOpenDetailsCommand"; }
    /// What the user says about the version that a save makes.
    static const Ks::UniqueString* newItemCmdlabelArgument() {
        static const auto* name = Ks::UniqueString::find("CyclonSaveLabel", true);
        return name;
    }
};

}  // namespace Ku::Commands
