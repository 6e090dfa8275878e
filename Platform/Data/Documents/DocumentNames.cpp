/*
 * Finds the open documents that a script can mean by a name. The open documents are first filtered
 * by display name and file name, ignoring case, and background documents drop out. The rest is
 * then narrowed by a fixed series of preferences, and if several are still left, an error text
 * lists a way to name each one.
 */
#include "Platform/Data/Documents/DocumentNames.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"

namespace Ks::DocumentNames {

std::vector<IString> namesOf(const Document* document) {
    return {document->displayName(), ToIString(toPath(document->path()).filename())};
}

std::vector<Document*> documentsNamed(const IString& name) {
    std::vector<Document*> documents = DocumentMgr::get()->openDocuments();
    std::erase_if(documents, [&](const Document* document) {
        // An empty name must match nothing: a document without a path has an empty file name and
        // would otherwise be found.
        return name.empty() || document->isNoUI() ||
               std::ranges::none_of(namesOf(document), [&](const IString& own) {
                   return Strings::equalIgnoringCase(own, name);
               });
    });
    return documents;
}

std::vector<Document*> documentsMeant(const IString& name) {
    std::vector<Document*> named = documentsNamed(name);
    // A preference that no remaining document meets is skipped, so this never empties the list.
    // The order counts: an earlier version with this asset type wins over a newest version without
    // it.
    const auto prefer = [&named](const auto& isMeant) {
        if (std::ranges::any_of(named, isMeant))
            std::erase_if(named, std::not_fn(isMeant));
    };
    // A drawing often has the name of its design, and the file of an earlier version that of the newest one.
    prefer([](const Document* each) { return each->findAsset(veltraAssetType) != nullptr; });
    prefer([](const Document* each) { return !EarlierVersions::isEarlierVersion(*each); });
    // Recordings name a new design in this way, since it has no path yet.
    prefer([active = Utility::activeDocument()](const Document* each) {
        return each == active && each->path().empty();
    });
    return named;
}

IString whyAmbiguous(const IString& text) {
    const std::vector<Document*> meant = documentsMeant(text);
    if (meant.size() < 2 || DocumentMgr::get()->document(text))
        return {};
    IString error = L"Several open documents have this name. Name one by its path, or go to its tab first:";
    for (const Document* each : meant)
        error += L"\n" + (each->path().empty() ? L"Transcripting.Activate DocumentSession::" +
                                                     std::to_wstring(each->sessionWideID())
                                               : Strings::quote(each->path()));
    return error;
}

}  // namespace Ks::DocumentNames
