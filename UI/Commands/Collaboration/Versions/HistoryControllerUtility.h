#pragma once

#include "Platform/Base/Text.h"

namespace Ks {
class Document;
namespace Comp {
class ComponentInstance;
}
}  // namespace Ks

namespace Ku::Commands::HistoryControllerUtility {

/// Returns why no version can be created now: "CV_UNSUPPORTED", "CV_NEEDSAVE", "CV_UPLOADING" or
/// "CV_HISTORICAL". Empty if a version can be created. `document` is null for a design that isn't open.
Ks::HString getCurrentVersionState(const Ks::Document* document, bool isGrandXrefDocument, bool isDirty,
                                   const Ks::HString& subType);

/// Returns the time when the version was created, such as "2026-03-01T12:00:00.000Z". Empty for an unknown
/// version.
Ks::HString getMaterializedTime(const Ks::HString& versionUrn);

bool isWorkingOffline();
/// Returns the first selected object if it is a component, or else null.
Ks::Comp::ComponentInstance* selectedInstance();

void showCouldNotOpenAlert(const Ks::HString& utcTime, const Ks::HString& changeType);

}  // namespace Ku::Commands::HistoryControllerUtility
