#include "UI/Commands/Documents/Open/OtherTeams.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Service/LocalService.h"

namespace Ku::Commands {

static bool isOutside(const Ks::Document* document, const Ks::HString& hubId) {
    const auto file = Ks::CloudService::CloudFileStore::get()->fileByPath(Ks::toPath(document->path()));
    if (!file || file->hubId.empty())
        return false;
    // The project may have moved to another team while the program was offline, or with a restored backup.
    const auto project = Ks::LocalService::get()->project(file->projectId);
    return (project ? project->hubId : file->hubId) != hubId;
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

}  // namespace Ku::Commands
