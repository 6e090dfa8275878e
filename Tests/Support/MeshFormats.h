#pragma once

#include "Platform/Data/Documents/Translator.h"

namespace Tests {

/// The extensions of all formats that the program can write, such as ".stl".
inline std::vector<std::string> meshFormats() {
    std::vector<std::string> extensions;
    for (const Ks::Translator* translator : Ks::Translator::translators()) {
        const Ks::HString patterns = Ks::ToHString(translator->fileFilterExtensions());
        if (translator->canSave())
            extensions.push_back(patterns.substr(1, patterns.find(';') - 1));
    }
    return extensions;
}

}  // namespace Tests
