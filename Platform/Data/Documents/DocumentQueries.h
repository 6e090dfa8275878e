#pragma once

#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Documents/Document.h"

namespace Ks::Utility {

/// Why a document can't be saved together with the one it belongs to.
enum class UnsavableReason {
    none = 0,
    openedForReference = 1,
    reserved = 3,
    readOnly = 6,
    readOnlyChild = 7
};
IString toStringUnsavableReason(UnsavableReason reason);
using UnsavableDocuments = std::vector<std::pair<Document*, UnsavableReason>>;

/// What a save of the document writes: the changed designs it refers to, those without references first, and
/// last the document itself.
std::vector<Document*> getSavableDocuments(Document* document, UnsavableDocuments& unsavable,
                                           bool asLatest = false);
std::vector<Document*> getSavableDocuments(Document* document, bool asLatest = false);
/// Whether this one document can be saved, whatever it refers to.
UnsavableReason isDocumentSavable(const Document* document);

/// Everything the document refers to, each once, those without references first.
std::vector<Document*> getTopologicallySortedChildren(Document* document);
/// Whether the document is among its own components.
bool containsItself(Document* document);
/// Neither a design of a project nor its recovery copy.
bool isPlainFile(const Document& document);
bool hasXRefs(Document* document);
bool hasDirtyXRefs(Document* document);
/// Whether unsaved changes go with the design: its own, or those of its components. Components with a tab of
/// their own keep theirs.
bool wouldLoseChanges(Document* document);

/// The document that a text command means when it names none; `error` tells why there is none.
Document* getDefaultDocument(IString& error);
/// The document with the number in a parameter. Null for a text that is no known number.
Document* getDocumentFromSessionWideId(const TextCommandParameters& parameters, int index, IString& error);

/// What the user interface knows of the active design, for `getDefaultDocument`.
void activeDocumentProvider(std::function<Document*()> provider);

}  // namespace Ks::Utility
