/*
 * Finds out what keeps the user from reaching the designs that a design refers to, and whom he can
 * ask for access. A walk over the references yields a flat list of items. `find` waits for the
 * service and then sorts this list by the state of each item, while `join` and `accessRequest`
 * repeat the walk and pick the projects in which the user has no role. Two more functions answer
 * simpler questions: whether a cached file is closed to the user, and whether items are related to
 * others at all.
 */
#include "Platform/Data/Cloud/BlockedReferences.h"

#include "Platform/Base/LongWork.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Uri.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFile.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/LastSave.h"
#include "Platform/Data/Documents/DistinctNames.h"
#include "Platform/Data/Service/LocalService.h"

#include <deque>
#include <set>

namespace Ks::CloudBrowser {

namespace {

struct ReferencedItem : Store::Item {
    /// False for what a drawing or a derived design was made from. They outlive their source.
    bool isComponent = true;
};

/// Returns the items that a design refers to, directly and indirectly. `urn` is the design, or one of its
/// versions. An item that the user may not see gets the name that is stored in the reference to it.
std::vector<ReferencedItem> referencedItems(const HString& urn) {
    const auto& service = *LocalService::get();
    const HString fileId = Store::lineageOf(urn);
    std::vector<ReferencedItem> found;
    std::set<HString> seen;
    // Components are at the front, since one of them can also be the source of something.
    std::deque<std::tuple<HString, HString, bool>> waiting{{fileId, {}, true}};
    while (!waiting.empty()) {
        // This copies the entry. References into the deque would dangle after `pop_front`.
        const auto [id, name, isComponent] = waiting.front();
        waiting.pop_front();
        // Each id is expanded once, which also ends cycles. The first visit decides whether the
        // item is a component. Suppose A has the component B and the source C, and B has the
        // component C: C is waiting at the back as a source, but B puts it at the front as a
        // component, and that entry wins.
        auto item = seen.insert(id).second ? service.item(id) : std::nullopt;
        if (!item)
            continue;
        // Only the starting design can be read at an older version. Everything below it is
        // followed from its tip version.
        for (const Store::Reference& reference :
             service.references(id == fileId && Store::isVersionId(urn) ? urn : item->tipVersionId())) {
            // Whatever is reached through a source counts as a source too, even if the reference
            // itself is an "XREF".
            if (isComponent && reference.kind == "XREF")
                waiting.emplace_front(reference.toItemId, reference.name, true);
            else
                waiting.emplace_back(reference.toItemId, reference.name, false);
        }
        if (id == fileId)
            continue;
        const HString shown = ToHString(DesignStates::get()->ask(id).name);
        item->name = shown.empty() ? name : shown;
        found.push_back({*std::move(item), isComponent});
    }
    return found;
}

}  // namespace

// A default state means that nothing is closed. It is also the result while the file isn't ready
// or its last save isn't in the project, whatever the access rights are.
DesignState whyClosed(const CloudService::CloudFile& file, bool toCopy) {
    const DesignState state = DesignStates::get()->ask(file.lineageUrn);
    const bool isClosed = (!toCopy && state.has(DesignState::archivedProject)) ||
                          state.has(DesignState::noProjectAccess) || state.has(DesignState::noFolderAccess);
    return isClosed && file.isReady() && CloudService::lastSaveOf(file.lineageUrn).isInProject()
               ? state
               : DesignState();
}

void hasRelationships(const HString& itemsJson, const RelationshipsAnswer& answer) {
    struct Found {
        int used = 0, users = 0;
        HString reply;
    };
    // Shared, because both functions run after this one has returned, and the second reads what
    // the first has counted.
    const auto found = std::make_shared<Found>();
    const auto look = [itemsJson, found]() -> Status {
        for (const JSONRef& entry : JSONNode(itemsJson).children()) {
            const auto file = Browser::get()->getFileById(entry["id"].asHString());
            if (!file)
                continue;
            // Adds 0 or 1, so this counts items and not relationships: a file with five users adds
            // 1.
            found->used += !file->usedBy().empty();
            found->users += !file->relationships().empty();
            // A file that is being deleted overrides a project id found earlier, and no later file
            // replaces "inUse". Otherwise the first project id that isn't empty stays.
            if (file->status() == File::deleting)
                found->reply = "inUse";
            else if (found->reply.empty())
                found->reply = file->projectId();
        }
        return {};
    };
    Browser::get()->later("relationships", look, [look, found, answer](const Status& status) {
        // If the service doesn't answer, the last known data are used.
        if (status.isError()) {
            const LastKnownData known;
            look();
        }
        const bool inUse = found->reply == "inUse";
        // With "inUse", `referenced` is false even if the counts are above zero, so the caller has
        // to look at the reply as well.
        answer(!inUse && found->used + found->users > 0, found->used, found->users, found->reply);
    });
}

static BlockedReferences blockedAmong(const std::vector<ReferencedItem>& items) {
    BlockedReferences blocked;
    std::set<HString> projects;
    bool allOpen = true;
    std::vector<DesignState> states;
    std::vector<IString> names;
    // All names are collected before the main loop, since making them distinct needs the whole
    // list. `items`, `states` and `names` share their indices.
    for (const ReferencedItem& item : items) {
        states.push_back(DesignStates::get()->ask(item.id));
        names.push_back(ToIString(item.name));
    }
    names = distinctNames(states, names);
    for (std::size_t i = 0; i < items.size(); ++i) {
        const ReferencedItem& item = items[i];
        const DesignState& state = states[i];
        if (state.isMissing())
            blocked.missing.push_back(L"<b>" + Strings::sanitizeName(names[i]) + L"</b>: " + state.reason());
        // This comes after the entry in `missing`, so a deleted source can still be listed there,
        // but it doesn't count as a blocked project.
        if (state.isDeleted() && !item.isComponent)
            continue;
        if (state.isInTrash() && item.isComponent)
            blocked.inTrash.push_back(item.id);
        const auto project = LocalService::get()->project(item.projectId).value_or(Store::Project());
        // Reports a project once, however many items are in it: three components in two deleted
        // projects give a count of 2.
        const bool isNew = projects.insert(item.projectId).second;
        if (state.main() == DesignState::deletedProject) {
            blocked.deletedProjects += isNew;
        } else if (state.main() == DesignState::archivedProject) {
            if (isNew)
                blocked.archivedProjects.push_back(ToIString(project.name));
        } else if (state.main() == DesignState::noProjectAccess) {
            if (isNew)
                blocked.inaccessibleProjects.push_back(ToIString(project.name));
            // A single project that isn't open is enough to rule out joining.
            allOpen = allOpen && project.kind == "open";
        } else if (state.main() == DesignState::noFolderAccess) {
            blocked.hasClosedFolder = true;
        }
    }
    // With an archived project, joining the others wouldn't help.
    blocked.joinable = !blocked.inaccessibleProjects.empty() && allOpen && blocked.archivedProjects.empty();
    return blocked;
}

Status BlockedReferences::find(const HString& fileId, BlockedReferences& blocked) {
    Status status;
    LongWork::run(
        StringTable::getLocalizedString("KsData", "CheckingReferences", "Checking the referenced designs"),
        [&](Progress&) {
            // If the service fails, `blocked` keeps its old content, so callers must check the
            // status before they read it.
            status = LocalService::get()->answer("references");
            if (status.isOk())
                blocked = blockedAmong(referencedItems(fileId));
        });
    return status;
}

Status BlockedReferences::join(const HString& fileId) {
    auto& service = *LocalService::get();
    Status status;
    for (const Store::Item& item : referencedItems(fileId)) {
        // A failure doesn't end the loop. The remaining projects are still tried, and the statuses
        // are combined.
        if (service.project(item.projectId) && service.role(item.projectId) == Store::Role::none)
            status += service.joinProject(item.projectId);
    }
    return status;
}

/// Returns the people whom the user can ask for access to a project: its other administrators or, if it has
/// none, those of its team.
static std::vector<Store::User> administratorsOf(const Store::Project& project) {
    const auto& service = *LocalService::get();
    std::vector<Store::User> found;
    // The team is asked only if the project yields nobody. The user himself and people without an
    // address don't count, so a project whose only administrator is the user falls back to the
    // team.
    for (const HString& place : {project.id, project.hubId}) {
        for (const Store::Member& member : service.members(place)) {
            const auto user = service.user(member.userId);
            if (member.role == Store::Role::administrator && member.userId != service.currentUserId() &&
                user && !user->email.empty())
                found.push_back(*user);
        }
        if (!found.empty())
            break;
    }
    return found;
}

static AccessRequest requestFor(const std::vector<Store::Project>& projects) {
    std::set<HString> addresses;
    IString names, people;
    HString mail = "mailto:";
    for (const Store::Project& project : projects) {
        names += (names.empty() ? L"" : L", ") + ToIString(project.name);
        for (const Store::User& user : administratorsOf(project)) {
            // Somebody who administers two of the projects gets one entry in the link and in the
            // list of people.
            if (!addresses.insert(user.email).second)
                continue;
            people += (people.empty() ? L"" : L", ") + ToIString(user.name() + " (" + user.email + ")");
            // The text ends in the colon only before the first address, which therefore gets no
            // comma.
            mail += (mail.back() == ':' ? "" : ",") + Uri::urlencode(user.email);
        }
    }
    // Without a recipient both fields stay empty, even if there are project names.
    if (addresses.empty())
        return {};
    const IString subject =
        StringTable::getLocalizedString("KsData", "AccessRequest", "Please give me access to") + L" " + names;
    // The subject is encoded because it contains spaces, and a project name may contain characters
    // such as "&" that would end it early.
    return {ToIString(mail + "?subject=" + Uri::urlencode(ToHString(subject))), people};
}

AccessRequest BlockedReferences::accessRequest(const HString& fileId) {
    const auto& service = *LocalService::get();
    std::vector<Store::Project> closed;
    for (const Store::Item& item : referencedItems(fileId)) {
        const auto project = service.project(item.projectId);
        if (project && service.role(project->id) == Store::Role::none)
            closed.push_back(*project);
    }
    return requestFor(closed);
}

// An unknown item or project gives an empty request. Unlike `accessRequest`, this looks at the
// item's own project only and doesn't check the user's role in it.
AccessRequest BlockedReferences::accessRequestTo(const HString& itemId) {
    const auto item = LocalService::get()->item(itemId);
    const auto project = item ? LocalService::get()->project(item->projectId) : std::nullopt;
    return project ? requestFor({*project}) : AccessRequest();
}

}  // namespace Ks::CloudBrowser
