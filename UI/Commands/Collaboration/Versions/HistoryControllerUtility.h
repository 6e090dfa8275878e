#pragma once

#include "Platform/Base/Text.h"

namespace Ks {
class Document;
namespace Comp {
class ComponentInstance;
}
}  // namespace Ks

namespace Ku::Commands::HistoryControllerUtility {

/// Returns why no version can be created now; empty if one can be created. "CV_UNSUPPORTED": the design is
/// configured, read-only, or inserted in a design that is itself inserted. "CV_NEEDSAVE": it has unsaved
/// changes or is in no project. "CV_UPLOADING": its last save is still being uploaded. "CV_HISTORICAL": an
/// earlier version is open. `document` is null for a design that isn't open.
Ks::HString getCurrentVersionState(const Ks::Document* document, bool isGrandXrefDocument, bool isDirty,
                                   const Ks::HString& subType);
/// The same for the newest version of the design with this lineage, whether it is open or not.
Ks::HString getCurrentVersionState(const Ks::HString& lineage);
/// Explains such a result to the user: the reason, and what helps.
Ks::IString whyNoVersion(const Ks::HString& state, const Ks::HString& lineage);

/// Returns the time when the version was created, such as "2026-03-01T12:00:00.000Z". Empty for an unknown
/// version.
Ks::HString getMaterializedTime(const Ks::HString& versionUrn);

bool isWorkingOffline();
/// Returns the first selected object if it is a component, or else null.
Ks::Comp::ComponentInstance* selectedInstance();

void showCouldNotOpenAlert(const Ks::HString& utcTime, const Ks::HString& changeType);

}  // namespace Ku::Commands::HistoryControllerUtility
