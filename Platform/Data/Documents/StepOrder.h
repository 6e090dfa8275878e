#pragma once

#include "Platform/Base/Text.h"

#include <functional>

namespace Ks {

class Document;
class Transaction;

/// The order of the steps of all documents. Later steps have higher ids.
namespace StepOrder {

/// The id of the last step.
int last();
/// Stands for what the document contains. After it has changed, it has another state, and the former one
/// again if Undo or Cancel takes back all changes since then. A save, or an undo back to the saved state,
/// also gives it another state.
struct State {
    std::uint64_t changesWithoutStep;
    int lastStep, saves;
    bool operator==(const State&) const = default;
};
State stateOf(const Document& document);
/// Whether the document has only been saved between these states.
inline bool isSameExceptForSaves(const State& one, State other) {
    other.saves = one.saves;
    return one == other;
}
/// Makes changes that leave what the document contains as it was, and so its state.
void keepState(const Document& document, const std::function<void()>& change);
/// Marks a design as changed because a component was saved.
void markReferring(Document& document);
/// Whether a changed design has no other changes, or the user has undone them. Then closing it asks nothing.
bool isOnlyReferring(const Document& document);
/// The id of a new step. Undo and Redo give the step a higher position than all ids and positions until then.
int position(const Transaction& step);
Document& documentOf(const Transaction& step);
/// Whether the user has made this step in the design's tab, also by editing a component in place. Steps
/// before the last `end` don't count.
bool isReachedFrom(const Document& design, const Transaction& step);
/// Whether the design has unsaved changes that the user has made by editing it in place inside the other one.
bool isChangedInside(const Document& design, const Document& other);
/// The open design that shows this one, and inside which the user has made unsaved changes to it by editing
/// it in place. Null if there is none.
Document* placeOfChanges(const Document& design);
/// The lineage of that design, which may be closed after a crash. Empty if there is none.
IString lineageOfPlace(const Document& design);
/// Whether the user has made unsaved changes to the design in another tab than this one, also in its own.
bool isChangedElsewhere(const Document& design, const Document& tab);
/// Has to be called for a document that was opened with unsaved changes, since these have no steps. The user
/// had made them inside the design with this lineage, and some of them perhaps also elsewhere.
void recoverPlace(const Document& design, const IString& lineage, bool alsoElsewhere = false);
/// Has to be called when the user has brought components of the design up to date. All designs follow the
/// newest versions, so Undo can't bring the former ones back, and mustn't take back an earlier step in this
/// tab instead. What was changed by editing this design in place can still be undone where that was done.
void end(const Document& design);
/// Has to be called after Save As, when other designs show the original again. What was changed in it inside
/// them belongs to the history of the copy, so Undo can't take it back there, and mustn't take back an
/// earlier step instead.
void leaveOriginal(const Document& copy);
/// Whether no tab reaches the step any more, nor those that would have to be undone or redone after it.
bool isOutOfReach(const Transaction& step);
/// Whether the unsaved steps of a document do nothing but show or hide objects, or activate another
/// configuration.
bool areOfView(const Document& document);
/// Has to be called for a recovered document whose unsaved steps were of this kind.
void recoverView(Document& document);

}  // namespace StepOrder
}  // namespace Ks
