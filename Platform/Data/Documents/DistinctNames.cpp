#include "Platform/Data/Documents/DistinctNames.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentType.h"

namespace Ks {

/// What may distinguish a design from others with its name: project, folder, both, kind; for a file of this
/// computer only folder and kind. `distinctNames` compares what is at the same place in two lists.
static std::vector<IString> marksOf(const Document& document) {
    DesignState place = DesignStates::get()->of(document);
    // The service doesn't know a design that waits for its first upload.
    if (document.isCloud() && place.project.empty())
        place = DesignStates::ofPlace(ToHString(document.projectId()), ToHString(document.parentFolderUrn()));
    std::vector<IString> marks;
    if (!place.project.empty())
        marks = {place.project, place.folder, place.project + L" > " + place.folder};
    else if (document.isOnDisk() && !document.isCloud())
        marks = {ToIString(toPath(document.path()).parent_path().filename())};
    marks.resize(3);
    marks.push_back(document.documentType() ? document.documentType()->name() : IString());
    return marks;
}

std::vector<IString> distinctNames(const std::vector<const Document*>& documents) {
    std::vector<IString> names;
    for (const Document* const document : documents)
        names.push_back(DesignStates::get()->shownName(*document));
    return distinctNames(documents, names);
}

std::vector<IString> distinctNames(const std::vector<const Document*>& documents,
                                   const std::vector<IString>& names) {
    // Each design is looked up only once, since a script may have opened hundreds with the same name.
    std::vector<std::vector<IString>> allMarks;
    for (std::size_t i = 0; i < documents.size(); ++i)
        allMarks.push_back(std::ranges::count(names, names[i]) > 1 ? marksOf(*documents[i])
                                                                   : std::vector<IString>());
    std::vector<IString> distinct = names;
    for (std::size_t i = 0; i < documents.size(); ++i) {
        std::vector<const std::vector<IString>*> others;
        int number = 1;
        for (std::size_t other = 0; other < documents.size(); ++other) {
            if (other == i || names[other] != names[i])
                continue;
            others.push_back(&allMarks[other]);
            number += other < i;
        }
        if (others.empty())
            continue;
        const auto& marks = allMarks[i];
        const auto found =
            std::ranges::find_if(marks, [&, column = std::size_t(0)](const IString& mark) mutable {
                const std::size_t own = column++;
                return !mark.empty() &&
                       std::ranges::none_of(others, [&](const auto* other) { return (*other)[own] == mark; });
            });
        if (found != marks.end())
            distinct[i] += L" \u2013 " + *found;
        else if (number > 1)
            distinct[i] += L" (" + std::to_wstring(number) + L")";
    }
    return distinct;
}

IString distinctName(const Document& open) {
    const IString name = DesignStates::get()->shownName(open);
    // Its assembly may contain others with this name that have no tabs either.
    const bool isComponent = open.openedForReference();
    std::vector<const Document*> alike;
    for (int i = 0; i < DocumentMgr::get()->documents(); ++i) {
        const Document* const other = DocumentMgr::get()->document(i);
        if (other == &open ||
            ((isComponent || (!other->openedForReference() && !other->isNoUI())) &&
             other->lineageId() != open.lineageId() && DesignStates::get()->shownName(*other) == name))
            alike.push_back(other);
    }
    const auto own = std::ranges::find(alike, &open);
    return own == alike.end() ? name
                              : distinctNames(alike, std::vector(alike.size(), name))[own - alike.begin()];
}

}  // namespace Ks
