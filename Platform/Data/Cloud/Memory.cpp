/*
 * Brings the shared objects of the cloud browser up to date after service events, after a switch
 * between online and offline, and at sign-out. An event passes from serviceChangedOnAnyThread to
 * follow, which renews objects that are already held and forgets lists that may have changed; new
 * objects come only from load in the header. Two locks are shared with load: order_ keeps the
 * reading of a record and its use together, and mutex_ guards the maps. Code that needs both takes
 * order_ first.
 */
#include "Platform/Data/Cloud/Memory.h"

#include "Platform/Data/Cloud/CloudFileUtility.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"

namespace Ks::CloudBrowser {

Memory& Memory::get() {
    static auto* instance = new Memory;
    return *instance;
}

Memory::Memory() {
    LocalServiceEventSite::listenOnAnyThread();
    LocalServiceEventSource::get()->subscribe(this);
    CloudFileStoreEventSource::get()->subscribe(this);
}

void Memory::onSignOut(CloudFileStoreEvent&) {
    const std::unique_lock lock(mutex_);
    // Objects that a caller still has stay alive, but later events no longer reach them, since
    // held doesn't find them any more.
    objects_ = {};
}

// Goes down the whole tree below the folder, even through inner folders that aren't held, because
// a held file may lie below one of them. Ends at once if the service has no such folder.
void Memory::renewWithContent(const HString& folderId) {
    const LocalService& service = *LocalService::get();
    const auto record = service.folder(folderId);
    if (!record)
        return;
    if (const auto folder = held<Folder>(folderId)) {
        folder->renew(*record);
        // The content is loaded again, since it was empty if the folder was in the trash.
        folder->content_.forget();
    }
    for (const Store::Item& item : service.items(folderId)) {
        if (const auto file = held<File>(item.id))
            file->renew(item);
        // The configurations of a configured design are in a folder of their own, whose id is
        // derived from the id of the design.
        if (item.subType == CloudFileUtility::ConfiguredDesignSubType)
            renewWithContent(Store::configurationFolderId(item.id));
    }
    for (const Store::Folder& inner : service.folders(folderId))
        renewWithContent(inner.id);
}

void Memory::serviceChangedOnAnyThread(LocalServiceEvent& event) {
    const std::lock_guard order(order_);
    // Events that arrive offline are dropped, and renewAll catches up later.
    if (!OfflineFileCache::get()->isOffline())
        follow(event);
}

void Memory::renewAll() {
    const std::lock_guard order(order_);
    const LastKnownData whileOffline;
    // Held to the end, so that nobody gets a new reference between the check of use_count and the
    // removal. The maps are read directly here, as held would lock the same mutex again.
    const std::unique_lock lock(mutex_);
    for (const auto& [id, tenant] : std::get<Objects<Tenant>>(objects_))
        tenant->groups_.forget();
    for (const auto& [id, folder] : std::get<Objects<Folder>>(objects_))
        folder->content_.forget();
    // Most objects were only in these lists. They are loaded again when they are needed.
    const auto renew = [](auto& objects, auto read) {
        // A count of 1 means that only the map still has the object. This works only after the
        // lists were forgotten, since their references count too.
        std::erase_if(objects, [](const auto& entry) { return entry.second.use_count() == 1; });
        for (const auto& [id, object] : objects) {
            if (const auto record = read(id))
                object->renew(*record);
        }
    };
    const LocalService& service = *LocalService::get();
    renew(std::get<Objects<Tenant>>(objects_), [&](const HString& id) { return service.hub(id); });
    renew(std::get<Objects<Group>>(objects_), [&](const HString& id) { return service.project(id); });
    renew(std::get<Objects<Folder>>(objects_), [&](const HString& id) { return service.folder(id); });
    renew(std::get<Objects<File>>(objects_), [&](const HString& id) { return service.item(id); });
    renew(std::get<Objects<User>>(objects_), [&](const HString& id) { return service.user(id); });
}

void Memory::follow(const LocalServiceEvent& event) {
    const LocalService& service = *LocalService::get();
    const auto renew = [&](auto object, const auto& record) {
        if (object && record)
            object->renew(*record);
    };
    const auto forgetContent = [&](const HString& folderId) {
        if (const auto folder = held<Folder>(folderId))
            folder->content_.forget();
    };
    switch (event.kind) {
        case LocalServiceEvent::user:
            return renew(held<User>(event.id), service.user(event.id));
        case LocalServiceEvent::hub:
            return renew(held<Tenant>(event.id), service.hub(event.id));
        case LocalServiceEvent::member:
        case LocalServiceEvent::project: {
            const auto project = service.project(event.id);
            renew(held<Group>(event.id), project);
            // The root folder has the same name as the project.
            if (project)
                renew(held<Folder>(project->rootFolderId), service.folder(project->rootFolderId));
            // Locked only now, because held locks the same mutex above. A shared lock is enough,
            // as the map itself doesn't change.
            const std::shared_lock lock(mutex_);
            for (const auto& [id, tenant] : std::get<Objects<Tenant>>(objects_))
                tenant->groups_.forget();
            return;
        }
        case LocalServiceEvent::folder:
            renew(held<Folder>(event.id), service.folder(event.id));
            // The folder may have been moved or restored from the trash together with its content.
            if (event.action == LocalServiceEvent::added)
                renewWithContent(event.id);
            return forgetContent(event.placeId);
        case LocalServiceEvent::item:
            // Most changed files are in no list or dialog, so the service isn't asked about them.
            if (const auto file = held<File>(event.id))
                renew(file, service.item(event.id));
            return forgetContent(event.placeId);
        default:
            return;
    }
}

}  // namespace Ks::CloudBrowser
