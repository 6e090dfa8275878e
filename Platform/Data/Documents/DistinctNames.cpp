#include "Platform/Data/Documents/DistinctNames.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/DocumentType.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ks {

/// What may distinguish a design from others with its name: project, folder, both, kind; for a file of this
/// computer only folder and kind. `distinctNames` compares what is at the same place in two lists.
static std::vector<IString> marksOf(const Document& document) {
    const LocalService& service = *LocalService::get();
    const auto project = service.project(ToHString(document.projectId()));
    auto folder = service.folder(ToHString(document.parentFolderUrn()));
    // Configurations are in a hidden folder beside their configured design.
    if (folder && Store::isConfigurationFolder(folder->id))
        folder = service.folder(folder->parentId);
    std::vector<IString> marks;
    if (project && folder)
        marks = {ToIString(project->name), ToIString(folder->name),
                 ToIString(project->name + " > " + folder->name)};
    else if (document.isOnDisk())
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

}  // namespace Ks
