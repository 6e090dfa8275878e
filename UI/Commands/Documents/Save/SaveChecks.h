#pragma once

#include "Platform/Data/Documents/DocumentQueries.h"

namespace Ks {
class DesignState;
}

namespace Ku::Commands::Utils {

/// Tells the user why a design can't be saved. The keys identify the notices, so that each feature replaces
/// only its own ones.
struct SaveRefusals {
    const wchar_t* reserved;
    const wchar_t* readOnlyForMe;
    const wchar_t* readOnlyChild;

    /// Returns false, and shows the notice that says why, if the design or a changed component is reserved by
    /// another user or marked as read-only by this one. Also does so if a changed component is read-only for
    /// another reason, which isn't checked for the design itself.
    bool check(const Ks::Document* document) const;
    void tellReserved(const Ks::Document* document) const;
    void tellReadOnlyForMe(const Ks::Document* saved, const Ks::Document* readOnly) const;
    void tellReadOnlyChild(const Ks::Document* child) const;
};

/// Returns the result of `distinctName`, as rich text.
Ks::IString shownName(const Ks::Document* document);
/// Returns the name of the user who has reserved the design, as rich text.
Ks::IString reservationHolder(const Ks::Document* document);
Ks::IString lockedText(const Ks::Document* document);
/// Returns why nobody can save to the design's place any more, such as "The project was deleted". Empty if
/// only this user can't save there.
Ks::IString whyPlaceIsClosed(const Ks::DesignState& state);
/// Lists the changed components that can't be saved now, with the reasons and what helps, as rich text. Empty
/// if there are none.
Ks::IString leftOutComponents(const Ks::Document* document);
/// If the design is read-only, tells the user why it can't be saved where it is and what to do, and returns
/// true.
bool tellWhyUnsavable(const Ks::Document* document);
/// Does the same for a user who has tried to save although that is disabled. If the design is an earlier
/// version or a file on this computer, or only components have changes, tells him that.
void tellWhySaveIsDisabled(const Ks::Document* document);
/// Does the same as `tellWhyUnsavable`, but returns false when the design is read-only, with an error in the
/// status.
bool checkSavable(const Ks::Document* document, Ks::Status& status);
/// If changed components can't be saved, tells the user that they are left out. In an automated run, returns
/// false, with an error in the status.
bool checkComponents(const Ks::Document* document, Ks::Status& status);
/// Does the same as `checkSavable` and `checkComponents`. Also returns false when another user has saved a
/// newer version and the user doesn't want to save over it. `asLatest` is set when he does.
bool checkMaySaveInPlace(const Ks::Document* document, bool& asLatest, Ks::Status& status);
/// The last check of `checkMaySaveInPlace`. Asks about each design that would be saved, including changed
/// components, if it would take the place of newer work, see `Document::isOvertaken`.
bool checkNewerVersions(const Ks::Document* document, bool& asLatest, Ks::Status& status);
/// The part of `checkNewerVersions` about changed components. Enough for a design that is saved elsewhere.
bool checkNewerComponents(const Ks::Document* document, Ks::Status& status);

/// Called when a design was saved and will be closed. Returns false, and tells the user, when this would lose
/// changes of components that can't be saved. The user has already agreed to lose those of the `known` ones.
bool checkNothingElseLeftOut(Ks::Document* document, const Ks::Utility::UnsavableDocuments& known);

/// If the design or a changed component was deleted from its project meanwhile, asks whether the save should
/// restore it. Returns false, with an error in the status, when it stays deleted.
bool checkStillInProject(Ks::Document* document, Ks::Status& status);

}  // namespace Ku::Commands::Utils
