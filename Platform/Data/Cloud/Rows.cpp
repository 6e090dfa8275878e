/*
 * Turns the records of projects, folders and files into rows for pages, joining what the local
 * service knows with the state of the cache, the upload queue, locks, reservations and milestones.
 * Repeated lookups go through `known`, which keeps their results in the `Rows` object, so a row
 * can be as old as that object and a fresh list needs a new one. Saves that still wait for their
 * upload count as changes: `LastChange` lays them over the stored data. For whole folders,
 * `uploadsInto` finds the uploads that end there, `uploadsOfNewFiles` narrows them down, and
 * `arrivingItems` turns uploads into item records.
 */
#include "Platform/Data/Cloud/Rows.h"

#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/Conversion.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "Platform/Data/Cloud/Milestones.h"
#include "Platform/Data/Cloud/QueuedImport.h"
#include "Platform/Data/Service/ConfiguredItems.h"
#include "Platform/Data/Service/HubDocuments.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/Collaboration.h"

#include <ranges>

namespace Ks::CloudBrowser {

namespace {

// Returns the value for `id` and calls `make` only at the first request. An empty result is kept
// too, so an unknown id isn't looked up again. The entry exists before `make` runs, and `make` may
// add others to the same map, as `location` does for parent folders. This relies on `std::map`,
// whose iterators and references stay valid when entries are added; a vector or a hash map with
// iterators wouldn't do.
template <class Value, class Make>
const Value& known(std::map<HString, Value>& values, const HString& id, Make&& make) {
    const auto [found, isNew] = values.try_emplace(id);
    if (isNew)
        found->second = make();
    return found->second;
}

JSONNode describeMilestone(const Store::Version& version) {
    const JSONNode json;
    json["name"] = version.milestone;
    json["category"] = milestoneCategory(version);
    json["description"] = version.milestoneDescription;
    // The properties are JSON text, so a version without any gets an empty object instead of an
    // empty string, which couldn't be parsed.
    json["property"] = version.properties.empty() ? "{}" : version.properties;
    json["versionUrn"] = version.id;
    return json;
}

}  // namespace

Membership::Membership(const Store::Project& project) {
    const LocalService& service = *LocalService::get();
    // Being listed isn't enough: a member whose status isn't "ACTIVE" is treated like somebody who
    // isn't in the project.
    const bool isMember = std::ranges::any_of(service.members(project.id), [&](const Store::Member& member) {
        return member.userId == service.currentUserId() && member.status == "ACTIVE";
    });
    projectType = project.kind == "controlled" ? "CONTROLLED"
                  : project.kind == "legacy"   ? "CLOSED"
                  : project.kind == "secret"   ? "SECRET"
                                               : "OPEN";
    status = isMember ? "SUCCESSFUL" : "NONE";
    // The sample project is tested first, so its members get "ALL_USERS" as well, although their
    // status is "SUCCESSFUL".
    permissionType = project.isSample() ? "ALL_USERS" : isMember ? "MEMBERS" : "CORP_ADMINS";
}

// Starts with the stored change and replaces both values if a save is waiting. Such a save is in
// the queue of this computer, so it is ascribed to the current user.
LastChange::LastChange(const Store::Item& item) : time(item.modified), userId(item.modifiedBy) {
    const auto* const store = CloudService::CloudFileStore::get();
    if (!store->isLineageQueued(item.id))
        return;
    // The queue can change between the two calls, so the list can be empty even though the design
    // was queued a moment ago. The stored values then remain.
    const auto waiting = store->queuedFiles(item.id);
    if (waiting.empty())  // it has just arrived
        return;
    time = waiting.back().queuedTime;
    userId = LocalService::get()->currentUserId();
}

// Goes from the cached file to its parent folder and searches the files waiting there. The result
// is also null if the browser hasn't cached that folder, so null doesn't prove that nothing is
// waiting.
std::shared_ptr<File> waitingFile(const HString& lineageUrn) {
    const auto saved = CloudService::CloudFileStore::get()->fileById(lineageUrn);
    const auto folder = saved ? Browser::get()->getCachedFolderById(saved->parentFolderUrn) : nullptr;
    return folder ? folder->waitingFiles().find(lineageUrn) : nullptr;
}

// Names with mixed case are found whatever the case of the extension and are returned in their
// usual spelling: "catpart" gives "CATPart". Others become upper case, so "v3d" gives "V3D".
HString fileTypeOf(const HString& extension) {
    const QString type = toQString(extension);
    for (const char* mixed : {"CATProduct", "CATPart", "PentraX"}) {
        if (type.compare(QLatin1String(mixed), Qt::CaseInsensitive) == 0)
            return mixed;
    }
    return type.toUpper().toStdString();
}

std::optional<JSONNode> latestMilestone(const HString& lineageUrn) {
    const auto milestones = LocalService::get()->milestones(lineageUrn);
    return milestones.empty() ? std::nullopt : std::optional(describeMilestone(milestones.front()));
}

// The locks are read once for the whole list, so `writeFile` needs only a set lookup for each
// file. Locks that change later don't show in this object.
Rows::Rows() {
    const auto locked = LocalService::get()->lockedItems();
    locked_.insert(locked.begin(), locked.end());
}

void Rows::project(const JSONRef& row, const Store::Project& project) {
    const Membership membership(project);
    row["id"] = project.id;
    row["type"] = "Project";
    row["name"] = project.name;
    row["kind"] = project.kind;
    row["hubId"] = project.hubId;
    row["rootFolderUrn"] = project.rootFolderId;
    row["ownerId"] = project.ownerId;
    row["ownerFullName"] = person(project.ownerId);
    row["lastModifiedTime"] = project.modified;
    // Projects and folders share one map of permissions, with their ids as keys.
    row["permission"] = permission(project.id);
    row["isArchived"] = project.archived;
    row["isLibraryProject"] = project.kind == "library";
    row["isManagerOrAdmin"] = LocalService::get()->mayArchive(project.id);
    row["ownedByMe"] = project.ownerId == LocalService::get()->currentUserId();
    row["membershipStatusInfo"] = membership.status;
    row["permissionType"] = membership.permissionType;
    row["projectType"] = membership.projectType;
}

void Rows::folder(const JSONRef& row, const Store::Folder& folder) {
    row["id"] = folder.id;
    row["type"] = "Folder";
    row["isFolder"] = true;
    row["name"] = folder.name;
    row["parentId"] = folder.parentId;
    row["projectId"] = folder.projectId;
    row["createdBy"] = person(folder.createdBy);
    row["lastModifiedTime"] = folder.modified;
    row["permission"] = permission(folder.id);
    row["isLibraryProject"] = projectKind(folder.projectId) == "library";
    row["isSample"] = projectKind(folder.projectId) == "sample";
}

// Serves both kinds of rows. One of them is text that can't be read back or changed, so each key
// is written at most once, and only after its value is final.
template <class Row>
void Rows::writeFile(const Row& row, const Store::Item& item) {
    row["id"] = item.id;
    row["versionUrn"] = item.tipVersionId();
    row["type"] = "File";
    row["name"] = item.name;
    row["extension"] = item.extension;
    row["mimeType"] = item.mimeType;
    row["subType"] = item.subType;
    // Users don't see the folder of the configurations, so the location is that of their configured design.
    const HString designId = Store::configuredDesignOf(item.folderId);
    const auto design = designId.empty() ? std::nullopt : LocalService::get()->item(designId);
    // Both alternatives are constant strings that outlive this reference, so nothing is copied.
    // `design` must stay in scope as long as `place` is used.
    const HString& place = design ? design->folderId : item.folderId;
    if (design)
        row["configuredDesignId"] = design->id;
    row["parentId"] = place;
    row["projectId"] = item.projectId;
    row["location"] = location(place);
    row["version"] = item.tipVersion;
    row["size"] = item.size;
    row["createdBy"] = person(item.createdBy);
    row["ownerFullName"] = person(item.createdBy);
    // Taken from `LastChange` and not from the item, so that a save shows up in the list before it
    // has been uploaded.
    const LastChange last(item);
    row["lastModifiedBy"] = person(last.userId);
    row["lastModifiedTime"] = last.time;
    row["lastModifiedDate"] = last.time;
    // The role is that for the folder in which the file really is, even if `place` names the
    // folder of the configured design.
    row["permission"] = permission(item.folderId);

    const Kind& itemKind = kind(item);
    row["fileType"] = itemKind.fileType;
    for (const char* flag : itemKind.flags)
        row[flag] = true;
    const HString& project = projectKind(item.projectId);
    const auto& store = *CloudService::CloudFileStore::get();
    const auto cached = store.newestCachedVersion(item.id);
    // With 5 as the newest version, a cached version 5 sets only "fileCached" of the first two
    // flags below, and a cached version 3 sets "onlyEarlierCached" too. Without a cached version,
    // neither is set.
    const bool isNewest = cached && *cached >= item.tipVersion;
    // Looked up only for the newest version, so "keptOffline" and "onlyEarlierCached" exclude each
    // other.
    const auto copy = isNewest ? store.fileById(item.id) : nullptr;
    for (const auto& [flag, isSet] :
         {std::pair("fileCached", cached.has_value()), std::pair("onlyEarlierCached", cached && !isNewest),
          // Such a copy stays even if the cache grows too large.
          std::pair("keptOffline", copy && copy->keepOffline),
          std::pair("isLibraryProject", project == "library"), std::pair("isSample", project == "sample")}) {
        if (isSet)
            row[flag] = true;
    }
    if (store.isLineageQueued(item.id))
        row["waitsForUpload"] = DesignState(DesignState::waitingForUpload).reason();
    DesignState state;
    state.set(DesignState::locked, locked_.contains(item.id));
    // This call also fills in `state.holder`, so it has to come before "reservedBy" is written.
    state.set(DesignState::reserved, DesignStates::isReservedByOther(item.id, state.holder));
    if (state.has(DesignState::reserved))
        row["reservedBy"] = state.holder;
    if (state.has(DesignState::locked))
        row["locked"] = state.reason();
    // Needs the complete state, so it follows both calls of `set`.
    if (const IString why = whyNoMilestone(item.subType, state); !why.empty())
        row["whyNoMilestone"] = why;
    if (const auto users = CollaborationDataStore::get()->getInUseByData(item.id); !users.empty()) {
        const JSONNode others("[]");
        for (const CollaborationState& user : users) {
            // The user's own session is left out. If nobody else has the file open, the list stays
            // empty and "inUseBy" isn't written.
            if (user.userId != LocalService::get()->currentUserId())
                others.push_back(user.userName);
        }
        if (others.size() > 0)
            row["inUseBy"] = others;
    }
    // A file with a single version and without a milestone needs no query. Most files of a large folder are
    // like this.
    if (item.tipVersion < 2 && item.milestone.empty())
        return;
    // Only files that pass the test above get here, so a field that every file needs must be
    // written before it.
    if (const auto milestones = LocalService::get()->milestones(item.id); !milestones.empty()) {
        const Store::Version& newest = milestones.front();
        row["milestoneInfo"] = describeMilestone(newest);
        // If the newest milestone is version 3 and the file is at version 5, the category is
        // followed by "_old"; if it is version 5, by "_latest".
        row["milestoneStatus"] =
            milestoneCategory(newest) + (newest.number == item.tipVersion ? "_latest" : "_old");
    }
}

// The header calls this template from inline methods, but its body is only here. Other source
// files can link only to the instances named here, so another type of row needs another line.
template void Rows::writeFile(const JSONRef&, const Store::Item&);
template void Rows::writeFile(const JSONObjectText&, const Store::Item&);

// Goes through the uploads from the back and keeps the first one found for each design. For
// uploads of A, B and A again, the result is the second A, then B.
std::vector<Store::Recent> arrivingItems(const std::vector<CloudService::QueueItem>& uploads) {
    const LocalService& service = *LocalService::get();
    std::vector<Store::Recent> items;
    std::set<HString> listed;
    for (const CloudService::QueueItem& upload : uploads | std::views::reverse) {
        if (!listed.insert(upload.lineageUrn).second)
            continue;
        Store::Recent item;
        if (const auto stored = service.item(upload.lineageUrn)) {
            item = {*stored};
        } else {
            item.id = upload.lineageUrn;
            item.folderId = upload.parentFolderUrn;
            item.projectId = upload.projectId;
            item.name = ToHString(upload.name);
            item.extension = upload.extension;
            item.mimeType = Store::mimeTypeOf(upload.extension);
            item.createdBy = service.currentUserId();
        }
        std::error_code error;
        // If the size can't be read, the item keeps the one it has: the stored size, or the
        // default for a new file.
        if (const auto size = std::filesystem::file_size(CloudService::contentOf(upload), error); !error)
            item.size = std::int64_t(size);
        if (const HString subType = upload.arguments["subType"].asHString(); !subType.empty())
            item.subType = subType;
        item.modifiedBy = service.currentUserId();
        item.modified = item.opened = upload.queuedTime;
        items.push_back(std::move(item));
    }
    return items;
}

// Gathers the uploads queued for the folder and for each folder above it, then keeps those whose
// path of subfolders really ends in `folderId`.
std::vector<CloudService::QueueItem> uploadsInto(const HString& folderId, bool newFolders) {
    const auto& store = *CloudService::CloudFileStore::get();
    auto uploads = store.queuedFilesInto(folderId);
    // Folders that the user has uploaded are below the one that he has chosen.
    for (auto folder = LocalService::get()->folder(folderId); folder && !folder->parentId.empty();
         folder = LocalService::get()->folder(folder->parentId))
        std::ranges::move(store.queuedFilesInto(folder->parentId), std::back_inserter(uploads));
    // Many uploads of a folder share the same parent and subfolders, so the answer for each such
    // pair is worked out only once.
    std::map<std::pair<HString, HString>, bool> places;
    std::erase_if(uploads, [&](const CloudService::QueueItem& upload) {
        const auto [isHere, isNew] =
            places.try_emplace({upload.parentFolderUrn, upload.arguments["subfolders"].asHString()});
        bool isMissing = false;
        // `folderOf` sets `isMissing`, so the comparison has to stay to the left of the test that
        // reads it.
        if (isNew)
            isHere->second =
                CloudService::folderOf(upload, &isMissing) == folderId && (newFolders || !isMissing);
        return !isHere->second;
    });
    return uploads;
}

std::vector<CloudService::QueueItem> uploadsOfNewFiles(const HString& folderId, bool newFolders) {
    using CloudService::QueueItem;
    auto uploads = uploadsInto(folderId, newFolders);
    // Collected in a pass of its own, since a design can have several uploads. If any of them has
    // failed, the one that would create the file is dropped too, wherever it is in the list.
    std::set<HString> refused;
    for (const QueueItem& upload : uploads) {
        if (upload.state == QueueItem::State::failed)
            refused.insert(upload.lineageUrn);
    }
    std::erase_if(uploads, [&](const QueueItem& upload) {
        return upload.target != QueueItem::Target::newItem || refused.contains(upload.lineageUrn);
    });
    return uploads;
}

const Rows::Kind& Rows::kind(const Store::Item& item) {
    // The flags depend only on extension and MIME type, so files that agree in both share one
    // entry.
    return known(kinds_, item.extension + ' ' + item.mimeType, [&] {
        const bool isTranslated = CloudService::canConvert(item.extension);
        const std::pair<const char*, bool> flags[] = {
            {"isVeltraFile", CloudFileUtility::isNativeFile(item.mimeType)},
            {"isFilePlusDatum", CloudFileUtility::isFilePlusItem(item.mimeType)},
            {"isNonVeltraFileSupported", isTranslated},
            {"isFileConversionSupported", isTranslated},
            {"isECADFile", CloudFileUtility::isECADFile(item.mimeType)},
            {"isECADProjectFile", LoquoUtilities::mapMimeTypeToExtension(item.mimeType) == "vprj"}};
        Kind found{fileTypeOf(item.extension), {}};
        for (const auto& [flag, isSet] : flags) {
            if (isSet)
                found.flags.push_back(flag);
        }
        return found;
    });
}

const HString& Rows::person(const HString& id) {
    return known(people_, id, [&] {
        const auto user = LocalService::get()->user(id);
        return user ? user->name() : HString();
    });
}

const HString& Rows::permission(const HString& placeId) {
    return known(permissions_, placeId, [&] { return Store::roleName(LocalService::get()->role(placeId)); });
}

// Builds the path from the top by asking for the parent's location first, such as "Gearbox > Parts
// > Bolts". Each folder on the way gets its own entry, so siblings reuse the parent's path.
const HString& Rows::location(const HString& folderId) {
    return known(locations_, folderId, [&] {
        const auto folder = LocalService::get()->folder(folderId);
        if (!folder)
            return HString();
        if (!folder->parentId.empty())
            return location(folder->parentId) + " > " + folder->name;
        // A project of another team is named after the team too, since the user doesn't find it in this one.
        const auto project = LocalService::get()->project(folder->projectId);
        const HString current = Browser::get()->currentHubId();
        // While no hub is current, nothing counts as elsewhere and the team's name is left out.
        // Otherwise a path in another team's project begins with it: "Team B > Gearbox > Parts".
        const bool isElsewhere =
            project && !project->isSample() && !current.empty() && project->hubId != current;
        const auto team = isElsewhere ? LocalService::get()->hub(project->hubId) : std::nullopt;
        return (team ? team->name + " > " : "") + folder->name;
    });
}

// An unknown project has an empty kind, so its files and folders count neither as library nor as
// sample.
const HString& Rows::projectKind(const HString& projectId) {
    return known(projectKinds_, projectId, [&] {
        const auto project = LocalService::get()->project(projectId);
        return project ? project->kind : HString();
    });
}

}  // namespace Ks::CloudBrowser
