#include "Platform/Data/Documents/DocumentNames.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Documents/DocumentMgr.h"

namespace Ks::DocumentNames {

std::vector<IString> namesOf(const Document* document) {
    return {document->displayName(), ToIString(toPath(document->path()).filename())};
}

std::vector<Document*> documentsNamed(const IString& name) {
    std::vector<Document*> documents = DocumentMgr::get()->openDocuments();
    std::erase_if(documents, [&](const Document* document) {
        return document->isNoUI() || std::ranges::none_of(namesOf(document), [&](const IString& own) {
                   return Strings::equalIgnoringCase(own, name);
               });
    });
    return documents;
}

IString whyAmbiguous(const IString& text) {
    const std::vector<Document*> named = documentsNamed(text);
    if (named.size() < 2 || DocumentMgr::get()->document(text))
        return {};
    IString error = L"Several open documents have this name. Name one by its path:";
    for (const Document* each : named)
        error += L"\n" + (each->path().empty() ? L"(not saved yet)" : Strings::quote(each->path()));
    return error;
}

}  // namespace Ks::DocumentNames
