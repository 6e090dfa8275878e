#pragma once

#include "Platform/Data/Documents/Document.h"

namespace Ks::DocumentNames {

/// The names by which a person calls a document: its own and that of its file.
std::vector<IString> namesOf(const Document* document);
/// The documents on tabs with this name.
std::vector<Document*> documentsNamed(const IString& name);
/// Those of them that a script can mean by this name. There are several only if it doesn't say which.
std::vector<Document*> documentsMeant(const IString& name);
/// If a script can mean several documents by this name, returns an error that says how to name one of them. A
/// path names only one.
IString whyAmbiguous(const IString& text);

}  // namespace Ks::DocumentNames
