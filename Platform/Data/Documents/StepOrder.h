#pragma once

namespace Ks {

class Document;
class Transaction;

/// The order of the steps of all documents. Later steps have higher ids.
namespace StepOrder {

/// The id of the last step.
int last();
/// The id of the last step when this one was undone.
int undoneAt(const Transaction& step);
Document& documentOf(const Transaction& step);
/// The design inside which the user has made this step by editing in place, or null.
const Document* placeOf(const Transaction& step);
/// Whether the unsaved steps of a document do nothing but show or hide objects, or activate another
/// configuration.
bool areOfView(const Document& document);
/// Has to be called for a recovered document whose unsaved steps were of this kind.
void recoverView(Document& document);

}  // namespace StepOrder
}  // namespace Ks
