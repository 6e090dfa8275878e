#include "Platform/Data/Documents/DistinctNames.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentType.h"

#include <array>
#include <functional>
#include <map>

namespace Ks {

/// What may distinguish a design from others with its name. The marks at the same place in two of these lists
/// are compared.
using Marks = std::array<IString, 4>;

static Marks marksOf(const DesignState& place, const IString& kind = {}) {
    if (place.project.empty())
        return {IString(), IString(), IString(), kind};
    return {place.project, place.folder, place.project + L" > " + place.folder, kind};
}

static Marks marksOf(const Document& document) {
    const IString kind = document.documentType() ? document.documentType()->name() : IString();
    if (!document.isCloud()) {
        const auto file = document.isOnDisk() ? toPath(document.path()) : std::filesystem::path();
        return {ToIString(file.parent_path().filename()), ToIString(file.filename()), IString(), kind};
    }
    // The service doesn't know a design that waits for its first upload.
    const DesignState place = DesignStates::get()->of(document);
    return marksOf(place.project.empty() ? DesignStates::ofPlace(ToHString(document.projectId()),
                                                                 ToHString(document.parentFolderUrn()))
                                         : place,
                   kind);
}

/// Adds to each name that occurs several times what tells its design apart.
static std::vector<IString> distinct(std::vector<IString> names,
                                     const std::function<Marks(std::size_t)>& marksOf) {
    std::map<IString, std::vector<std::size_t>> alike;
    for (std::size_t i = 0; i < names.size(); ++i)
        alike[names[i]].push_back(i);
    for (const auto& [name, places] : alike) {
        if (places.size() < 2)
            continue;
        // Each design is looked up only once, since a script may have opened hundreds with the same name.
        std::vector<Marks> all;
        std::ranges::transform(places, std::back_inserter(all), marksOf);
        for (std::size_t own = 0; own < all.size(); ++own) {
            const auto isUnique = [&](std::size_t mark) {
                return !all[own][mark].empty() &&
                       std::ranges::count(all, all[own][mark],
                                          [mark](const Marks& each) { return each[mark]; }) == 1;
            };
            std::size_t mark = 0;
            while (mark < all[own].size() && !isUnique(mark))
                ++mark;
            if (mark < all[own].size())
                names[places[own]] += L" \u2013 " + all[own][mark];
            else if (own > 0)
                names[places[own]] += L" (" + std::to_wstring(own + 1) + L")";
        }
    }
    return names;
}

std::vector<IString> distinctNames(const std::vector<const Document*>& documents) {
    std::vector<IString> names;
    for (const Document* const document : documents)
        names.push_back(DesignStates::get()->shownName(*document));
    return distinctNames(documents, names);
}

std::vector<IString> distinctNames(const std::vector<const Document*>& documents,
                                   const std::vector<IString>& names) {
    return distinct(names, [&](std::size_t i) { return marksOf(*documents[i]); });
}

std::vector<IString> distinctNames(const std::vector<DesignState>& designs,
                                   const std::vector<IString>& names) {
    return distinct(names, [&](std::size_t i) { return marksOf(designs[i]); });
}

IString distinctName(const Document& open) {
    const IString name = DesignStates::get()->shownName(open);
    // Its assembly may contain others with this name that have no tabs either.
    const bool isComponent = open.openedForReference();
    std::vector<const Document*> alike;
    for (int i = 0; i < DocumentMgr::get()->documents(); ++i) {
        const Document* const other = DocumentMgr::get()->document(i);
        if (other == &open || ((isComponent || (!other->openedForReference() && !other->isNoUI())) &&
                               // A copied file has the lineage of the original.
                               (other->lineageId() != open.lineageId() || !open.isCloud()) &&
                               DesignStates::get()->shownName(*other) == name))
            alike.push_back(other);
    }
    const auto own = std::ranges::find(alike, &open);
    return own == alike.end() ? name
                              : distinctNames(alike, std::vector(alike.size(), name))[own - alike.begin()];
}

}  // namespace Ks
