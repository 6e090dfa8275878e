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
    const Composition composition = EarlierVersions::compositionOf(versionUrn_);
    std::set<HString> seen{design->id};
    // Goes through the components level by level. If a component is used in several versions, the one nearest
    // to the top is copied.
    for (std::size_t next = 0; next <= validXrefUrns.size(); ++next) {
        const HString holder = next ? validXrefUrns[next - 1] : versionUrn_;
        const Composition shown = next ? shownXrefs[next - 1].below : composition;
        for (const auto& [reference, component] : EarlierVersions::shownBy(holder, shown)) {
            if (reference.kind == "DERIVED") {
                const auto source = service.item(reference.toItemId);
                ++derivesCount;
                hasManyformFile |= source && !CloudFileUtility::isNativeFile(source->mimeType);
                continue;
            }
            // A configuration is copied with its configured design.
            const HString configured = configuredVersionOf(component.urn);
            const HString copied = configured.empty() ? component.urn : configured;
            if (!seen.insert(lineageOf(copied)).second)
                continue;
            const auto item = service.item(lineageOf(copied));
            const auto project = item ? service.project(item->projectId) : std::nullopt;
            const bool wasDeleted = isVersionId(copied) && !service.version(copied);
            if (!project || wasDeleted || MissingXRefUtil::whyMissing(item->id)) {
                ++unresolvedCount;
            } else if (CloudFileUtility::isECADFile(item->mimeType)) {
                hasECadFile = true;
            } else if (project->kind == "library") {
                ++libraryCount;
            } else if (project->id != design->projectId || isConfigurationFolder(item->folderId)) {
                ++otherProjectCount;
            } else {
                shownXrefs.push_back(component);
                validXrefUrns.push_back(isVersionId(copied) ? copied : item->tipVersionId());
                outOfDateXrefCount += validXrefUrns.back() != item->tipVersionId();
            }
        }
    }
}

void CopySummary::generateDrawingCopySummaryData() {
    const LocalService& service = *LocalService::get();
    const auto design = service.item(lineageOfVersion(versionUrn_));
    if (!design)
        return;
    const int number = numberOfVersion(versionUrn_);
    drawings = number == design->tipVersion ? service.usedBy(design->id) : service.usedByVersion(versionUrn_);
    // The drawings of configurations are copied with their configurations.
    std::erase_if(drawings, [&](const Reference& reference) {
        return reference.kind != "DRAWING" || reference.toItemId != design->id;
    });
    for (const Reference& reference : drawings) {
        const auto drawing = service.item(lineageOfVersion(reference.fromVersionId));
        if (!drawing || MissingXRefUtil::whyMissing(drawing->id)) {
            inaccessibleDrawingUrns.push_back(reference.fromVersionId);
        } else if (reference.toVersion == 0 || reference.toVersion == number) {
            validDrawingUrns.push_back(reference.fromVersionId);
        } else {
            outOfDateDrawingUrns.push_back(reference.fromVersionId);
            outOfDateDrawingNames.push_back(ToIString(drawing->name));
        }
    }
}

}  // namespace Ks::CloudBrowser
