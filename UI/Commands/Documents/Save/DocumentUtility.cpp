/*
 * Collects the names of imported appearances on the bodies of a design and, on request, of the
 * documents inserted in it.
 */
#include "UI/Commands/Documents/Save/DocumentUtility.h"

#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/LinkedGeometry.h"
#include "Platform/Scene/Photo/Appearance.h"

namespace Ku::Commands::Utils {

bool DocumentUtility::hasUnsupportedAppearanceForMaterialX(Ks::Document* document,
                                                           std::vector<Ks::IString>& names,
                                                           bool withInsertedDocuments) {
    std::vector<Ks::Document*> documents{document};
    if (withInsertedDocuments) {
        const auto inserted = Ks::Utility::getTopologicallySortedChildren(document);
        documents.insert(documents.end(), inserted.begin(), inserted.end());
    }
    // The set merges repeats and sorts: three bodies with the same appearance in two documents
    // give one name.
    std::set<Ks::IString> unsupported;
    for (const Ks::Document* one : documents) {
        const Ks::Asset* design = one ? one->findAsset(Ks::veltraAssetType) : nullptr;
        // Null entries and documents without this kind of asset add nothing.
        if (!design)
            continue;
        for (const auto& [id, entity] : design->entities()) {
            const auto* body = Ks::query<Ks::Geometry::Body>(entity.get());
            if (body && !Ks::LinkedGeometry::isMissing(*body) && Ks::Scene::Appearance::isImported(*body))
                unsupported.insert(body->appearance());
        }
    }
    // Replaces what the caller had in `names`, so the list is empty whenever the result is false.
    names.assign(unsupported.begin(), unsupported.end());
    return !names.empty();
}

}  // namespace Ku::Commands::Utils
