#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ks {
class Document;
}

namespace Ku::Commands::Utils {

/// Checks a design before a feature saves or exports it.
class DocumentUtility {
public:
    /// For add-ins that are developed elsewhere. Does the same as the function of this name in
    /// `DocumentUtils`, but its notices have other ids, so that they don't replace a notice about a refused
    /// save.
    static bool checkSaveDocumentAndNotify(const Ks::Document* document);

    /// Finds the names of the appearances in use that MaterialX files can't contain. Returns false when there
    /// are none.
    static bool hasUnsupportedAppearanceForMaterialX(Ks::Document* document, std::vector<Ks::IString>& names,
                                                     bool withInsertedDocuments);

    DocumentUtility() = delete;
};

}  // namespace Ku::Commands::Utils
