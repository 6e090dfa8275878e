#pragma once

#include "Platform/Base/Text.h"

#include <vector>

namespace Ks {
class Document;
}

namespace Ku::Commands::Utils {

/// Checks for features that need a saved design.
class DocumentUtility {
public:
    /// False when the design can't be saved now; the user has been told why.
    static bool checkSaveDocumentAndNotify(const Ks::Document* document);

    /// The appearances in use that MaterialX files can't hold, by name. False when there are none.
    static bool hasUnsupportedAppearanceForMaterialX(Ks::Document* document, std::vector<Ks::IString>& names,
                                                     bool withInsertedDocuments);

    DocumentUtility() = delete;
};

}  // namespace Ku::Commands::Utils
