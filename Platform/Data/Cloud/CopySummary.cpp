/*
 * Sorts the components and drawings of one design version by what a copy does with them: take them
 * along, go on using the originals, or report them as unavailable. Components are first translated
 * by `copiedVersion`, which also helps to decide whether the drawings of the newest version are
 * meant. Neither part clears earlier results, so each should run only once for an object.
 */
#include "Platform/Data/Cloud/CopySummary.h"

#include "Platform/Data/Cloud/EarlierVersions.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "Platform/Data/Cloud/MissingXRef.h"
#include "Platform/Data/Cloud/RelationshipGraph.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/LocalService.h"

#include <set>

namespace Ks::CloudBrowser {

using namespace Store;

void CopySummary::generateDesignCopySummaryData() {
    const LocalService& service = *LocalService::get();
    const auto design = service.item(lineageOfVersion(versionUrn_));
    if (!design)
        return;
    // The design counts as seen from the start, so it isn't listed as a component of itself.
    std::set<HString> seen{design->id};
    // If a component is used in several versions, the lists have the one nearest to the top.
    const auto visit = [&](const Reference& reference, const EarlierVersions::ShownDesign& component) {
        if (reference.kind == "DERIVED") {
            const auto source = service.item(reference.toItemId);
            ++derivesCount;
            hasManyformFile |= source && !CloudFileUtility::isNativeFile(source->mimeType);
            return HString();
        }
        const HString copied = copiedVersion(component.urn);
        const auto item = service.item(lineageOf(copied));
        // Configurations that lead to the same configured design share its lineage, so only the
        // first one counts.
        const bool isFirst = seen.insert(lineageOf(copied)).second;
        const auto project = item ? service.project(item->projectId) : std::nullopt;
        const bool wasDeleted = !service.version(copied);
        // Without an item there is no project either, so `!project` has to be tested first: what
        // follows dereferences both.
        if (!project || wasDeleted || MissingXRefUtil::whyMissing(item->id)) {
            // A missing component counts once, but a deleted version at each visit. If version 5
            // of a part is already listed and version 3 is gone, `isFirst` is false, yet the count
            // rises by 1.
            unresolvedCount += isFirst || wasDeleted;
        } else if (CloudFileUtility::isECADFile(item->mimeType)) {
            hasECadFile = true;
        } else if (project->kind == "library") {
            libraryCount += isFirst;
        } else if (project->id != design->projectId) {
            otherProjectCount += isFirst;
        } else {
            if (isFirst) {
                shownXrefs.push_back(component);
                validXrefUrns.push_back(copied);
                outOfDateXrefCount += copied != item->tipVersionId();
            }
            return copied;
        }
        return HString();
    };
    EarlierVersions::visitShown({{.urn = versionUrn_, .below = EarlierVersions::compositionOf(versionUrn_)}},
                                visit);
}

HString CopySummary::copiedVersion(const HString& urn) {
    // A lineage becomes its newest version. If its item isn't found, the URN is used unchanged.
    const auto newest = isVersionId(urn) ? std::nullopt : LocalService::get()->item(urn);
    const HString version = newest ? newest->tipVersionId() : urn, configured = configuredVersionOf(version);
    return configured.empty() ? version : configured;
}

void CopySummary::generateDrawingCopySummaryData(std::optional<bool> wasNewest) {
    const LocalService& service = *LocalService::get();
    const auto design = service.item(lineageOfVersion(versionUrn_));
    if (!design)
        return;
    const int number = numberOfVersion(versionUrn_);
    // A configuration that has left the table has no later versions, but its configured design has.
    const bool isNewest = wasNewest.value_or(!EarlierVersions::isEarlier(copiedVersion(versionUrn_)));
    drawings = isNewest ? service.usedBy(design->id) : service.usedByVersion(versionUrn_);
    // The drawings of configurations are copied with their configurations.
    std::erase_if(drawings, [&](const Reference& reference) {
        return reference.kind != "DRAWING" || reference.toItemId != design->id;
    });
    for (const Reference& reference : drawings) {
        const auto drawing = service.item(lineageOfVersion(reference.fromVersionId));
        if (!drawing || MissingXRefUtil::whyMissing(drawing->id)) {
            inaccessibleDrawingUrns.push_back(reference.fromVersionId);
        } else if (reference.toVersion == 0 || reference.toVersion == number) {
            // Version 0 matches whichever version is copied. If that is version 4, a reference to
            // 4 is valid too, but one to 3 is out of date.
            validDrawingUrns.push_back(reference.fromVersionId);
        } else {
            outOfDateDrawingUrns.push_back(reference.fromVersionId);
            outOfDateDrawingNames.push_back(ToIString(drawing->name));
        }
    }
}

}  // namespace Ks::CloudBrowser
