#pragma once

#include "Platform/Base/Status.h"

namespace Ks {
class DesignState;
class Document;
}  // namespace Ks

namespace Ku::Commands::Utils {

/// Tells the user why a design can't be saved. The keys name the notices, so that each feature replaces its
/// own.
struct SaveRefusals {
    const wchar_t* reserved;
    const wchar_t* readOnlyForMe;
    const wchar_t* readOnlyChild;

    /// False after a notice.
    bool check(const Ks::Document* document) const;
    void tellReserved(const Ks::Document* document) const;
    void tellReadOnlyForMe(const Ks::Document* saved, const Ks::Document* readOnly) const;
    void tellReadOnlyChild(const Ks::Document* child) const;
};

/// Who has reserved the design, as rich text.
Ks::IString reservationHolder(const Ks::Document* document);
Ks::IString lockedText(const Ks::Document* document);
/// Why nobody can grant the right to save at a place, like "The project was deleted"; empty for others.
Ks::IString whyPlaceIsClosed(const Ks::DesignState& state);
/// Tells the user why the design can't be saved where it is, and what to do. Returns false, and tells
/// nothing, when it has no read-only kind.
bool tellWhyUnsavable(const Ks::Document* document);
/// False after that notice; the status says so too.
bool checkSavable(const Ks::Document* document, Ks::Status& status);
/// False when the design can't be saved where it is, or the user doesn't want to pass over a colleague's
/// newer version; the status says so. `asLatest` is set when the user does.
bool checkMaySaveInPlace(const Ks::Document* document, bool& asLatest, Ks::Status& status);
/// The second half of that: asks about each design that would be saved, changed references included, of which
/// a colleague has saved a newer version.
bool checkNewerVersions(const Ks::Document* document, bool& asLatest, Ks::Status& status);

/// Somebody may have deleted the design or a changed component from its project meanwhile: the user decides
/// whether a new version brings it back. False: it stays deleted, and the status says so.
bool checkStillInProject(Ks::Document* document, Ks::Status& status);

}  // namespace Ku::Commands::Utils
