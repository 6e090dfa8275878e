#pragma once

#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Documents/Document.h"

namespace Ks::Utility {

/// Why a document can't be saved.
enum class UnsavableReason {
    none = 0,
    openedForReference = 1,
    reserved = 3,
    readOnly = 6,
    readOnlyChild = 7
};
IString toStringUnsavableReason(UnsavableReason reason);
using UnsavableDocuments = std::vector<std::pair<Document*, UnsavableReason>>;

/// The documents that a save writes, each after its own references: the components that were changed or
/// contain changed ones, and the document itself as the last one. If that can't be saved, or isn't the newest
/// version, changed components are saved without it, unless `mustBeSaved` is true for it. `unsavable` gets
/// those that would have to be saved but can't. With `asLatest`, the document itself can always be saved,
/// even if it is read-only or an earlier version.
std::vector<Document*> getSavableDocuments(Document* document, UnsavableDocuments& unsavable,
                                           bool asLatest = false);
std::vector<Document*> getSavableDocuments(Document* document, bool asLatest = false);
/// Why this document itself can't be saved, whatever the state of the designs that it refers to.
UnsavableReason isDocumentSavable(const Document* document);
/// Whether a save has to store a version of the document itself: it is changed, or its next version gets a
/// name.
bool mustBeSaved(const Document& document);
/// Whether a save of a component that this document shows also saves this document, so that its links lead to
/// the new version. If it isn't the newest version itself, it is left out, since that would undo the work of
/// others.
bool isSavedWithComponents(const Document& document);

/// All open designs that the document shows as components, each once and after its own components. With
/// `withRemoved`, they include removed components that have unsaved changes.
std::vector<Document*> getTopologicallySortedChildren(Document* document, bool withRemoved = true);
/// The open designs that the user can see: those with a tab of their own, and all their components. A removed
/// component stays in memory for Undo, but counts only while it has unsaved changes.
std::set<const Document*> shownDocuments();
/// Whether the document is among its own components.
bool containsItself(Document* document);
/// Whether the document is an ordinary file on this computer, neither in a project nor a recovery copy.
bool isPlainFile(const Document& document);
bool hasXRefs(Document* document);
/// The open design with which the changes of a document are saved, closed and recovered. For a component
/// without a tab of its own, that is the design inside which it was edited, or else the first one that shows
/// it.
Document* topLevelOf(Document* document, bool withRemoved = true);
/// Whether a changed design stays open with its changes when its tab closes, as a component of others. Also
/// tells this while events announce that it was closed.
bool keepsChanges(Document& design);
/// What the user loses with this design if its tab and those in `together` close without saving. A component
/// that he has also changed by editing it in place in another tab stays there as it is. Each change is lost
/// with one of the tabs only, so that the user is asked about it once.
std::vector<Document*> lostWith(Document* design, const std::set<Document*>& together = {});

/// The design that the user sees. Without a window, or while no tab is active, the current document. Scripts
/// can change the current document without showing it, and there is none after an opening has failed.
Document* activeDocument();
/// The document that a text command uses when it names none. `error` says why there is none.
Document* getDefaultDocument(IString& error);
/// The document whose number stands in a parameter. Null when the text is no number of a document.
Document* getDocumentFromSessionWideId(const TextCommandParameters& parameters, int index, IString& error);

/// Sets the function with which `activeDocument` finds the active design of the user interface.
void activeDocumentProvider(std::function<Document*()> provider);

}  // namespace Ks::Utility

namespace Ks {

/// What a save of a design would store now, and whether the design has changes. It contains the design itself
/// and its components, also while one of them is edited in place, after it was changed inside another design,
/// or after it was removed. It is true only at the moment of the call. What closing the design would lose is
/// another question, see `Utility::lostWith`.
struct UnsavedWork {
    explicit UnsavedWork(Document* document);

    /// See `getSavableDocuments`. Unchanged documents are in these lists too, unless nothing is unsaved.
    std::vector<Document*> savable;
    Utility::UnsavableDocuments unsavable;
    /// The changed documents that belong to the design. While there are any, no other version may take its
    /// place. Components that have a tab of their own, or that belong to another open design, aren't among
    /// them.
    std::vector<Document*> changed;

    /// Whether all that the user sees in the design is saved.
    bool isEmpty() const;
    /// Whether the user has at most hidden or shown something, or activated another configuration. See
    /// `StepOrder::areOfView`.
    bool isOnlyViewed() const;
    /// Whether a save would store changes.
    bool canBeSaved() const;
};

}  // namespace Ks
