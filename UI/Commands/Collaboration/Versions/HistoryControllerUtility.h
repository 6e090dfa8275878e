#pragma once

#include "Platform/Base/Text.h"

namespace Ks {
class Document;
}

namespace Ku::Commands::HistoryControllerUtility {

/// Why no version can be created now: "CV_UNSUPPORTED", "CV_NEEDSAVE", "CV_UPLOADING" or "CV_HISTORICAL".
/// Empty when one can. `document` is null for a design that is not open.
Ks::HString getCurrentVersionState(const Ks::Document* document, bool isGrandXrefDocument, bool isDirty,
                                   const Ks::HString& subType);

}  // namespace Ku::Commands::HistoryControllerUtility
