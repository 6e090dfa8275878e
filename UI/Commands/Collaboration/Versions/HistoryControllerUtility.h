#pragma once

#include "Platform/Base/Text.h"

namespace Ks {
class Document;
namespace Comp {
class ComponentInstance;
}
}  // namespace Ks

namespace Ku::Commands::HistoryControllerUtility {

/// Why no version can be created now: "CV_UNSUPPORTED", "CV_NEEDSAVE", "CV_UPLOADING" or "CV_HISTORICAL".
/// Empty when one can. `document` is null for a design that is not open.
Ks::HString getCurrentVersionState(const Ks::Document* document, bool isGrandXrefDocument, bool isDirty,
                                   const Ks::HString& subType);

/// When a version was made, as pages write it; empty for an unknown one.
Ks::HString getMaterializedTime(const Ks::HString& versionUrn);

bool isWorkingOffline();
/// The first selected object, if it is a component.
Ks::Comp::ComponentInstance* selectedInstance();

void showCouldNotOpenAlert(const Ks::HString& utcTime, const Ks::HString& changeType);

}  // namespace Ku::Commands::HistoryControllerUtility
