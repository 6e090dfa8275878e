/*
 * Tells whether designs and their components belong to another hub than the browser's current one,
 * and names the place of a design. Open documents are found in the file store by their path. For a
 * cached file, the links are read from disk and followed through the moved designs first. Both
 * ways end in the same comparison of teams.
 */
#include "UI/Commands/Documents/Open/OtherTeams.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/RefusedSaves.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"

namespace Ku::Commands {

// A file whose team is empty counts as not outside. With the current hub "A", a file of team "B"
// gives true, and one of "A" or without a team gives false.
static bool isOutside(const Ks::CloudService::CloudFile& file, const Ks::HString& hubId) {
    const Ks::HString team = Ks::CloudService::teamOf(file);
    return !team.empty() && team != hubId;
}

// A document that the store doesn't find by its path counts as not outside.
static bool isOutside(const Ks::Document* document, const Ks::HString& hubId) {
    const auto file = Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(document->path()));
    return file && isOutside(*file, hubId);
}

bool belongsToTeam(Ks::Document* document) {
    const auto isStored = [](const Ks::Document* each) {
        return !each->lineageUrl().empty() || each->isCloud();
    };
    return isStored(document) ||
           std::ranges::any_of(Ks::Utility::getTopologicallySortedChildren(document), isStored);
}

bool isInOtherTeam(const Ks::Document* document) {
    return isOutside(document, Ks::CloudBrowser::Browser::get()->currentHubId());
}

Ks::IString teamAndPlace(const Ks::Document* document) {
    const auto file = Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(document->path()));
    auto* const browser = Ks::CloudBrowser::Browser::get();
    // Each lookup needs the one before it. If the file, the team or the project is not found,
    // `project` stays null and the text is empty.
    const auto team = file ? browser->getTenantByHubId(file->hubId) : nullptr;
    std::shared_ptr<Ks::CloudBrowser::Group> project;
    if (team)
        browser->getGroupById(file->projectId, project);
    return project ? Ks::ToIString(team->name() + " > " + project->name()) : Ks::IString();
}

std::vector<Ks::Document*> referencesInOtherTeams(Ks::Document* document) {
    std::vector<Ks::Document*> references = Ks::Utility::getTopologicallySortedChildren(document);
    const Ks::HString hubId = Ks::CloudBrowser::Browser::get()->currentHubId();
    std::erase_if(references, [&](const Ks::Document* reference) { return !isOutside(reference, hubId); });
    return references;
}

bool showsOtherTeams(const std::filesystem::path& file) {
    const auto* const store = Ks::CloudService::CloudFileStore::get();
    const Ks::HString hubId = Ks::CloudBrowser::Browser::get()->currentHubId();
    const auto moved = Ks::CloudService::movedDesigns();
    const auto waiting = store->queuedFiles(file);
    // Looks up which save of a component the last queued save of this file shows. Empty if nothing
    // is queued.
    const auto saveOf = [&](const Ks::HString& lineage) {
        return waiting.empty() ? Ks::HString()
                               : waiting.back().arguments["properties"]["shown"][lineage].asHString();
    };
    return std::ranges::any_of(Ks::LinkMgr::readLinksFromDisk(Ks::ToIString(file)), [&](const auto& link) {
        if (link->keepsGeometry())
            return false;
        const Ks::HString lineage = Ks::ToHString(link->lineageId());
        // The queued save's entry is tried before the lineage itself. The first design found
        // decides, even if it is in the current hub, and then the store is not asked about the
        // component.
        for (const Ks::HString& id : {saveOf(lineage), lineage}) {
            if (const auto* const design = Ks::CloudService::findFollowed(moved, id, hubId, lineage))
                return isOutside(design->file, hubId);
        }
        const auto component = store->fileById(lineage);
        return component && isOutside(*component, hubId);
    });
}

}  // namespace Ku::Commands
