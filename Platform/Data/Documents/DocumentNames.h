#pragma once

#include "Platform/Data/Documents/Document.h"

namespace Ks::DocumentNames {

/// The names by which a person calls a document: its own and that of its file.
std::vector<IString> namesOf(const Document* document);
/// The documents on tabs with this name.
std::vector<Document*> documentsNamed(const IString& name);
/// If several documents on tabs have this name, returns an error that says how to name one of them. A path
/// names only one.
IString whyAmbiguous(const IString& text);

}  // namespace Ks::DocumentNames
