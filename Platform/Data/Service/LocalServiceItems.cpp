/*
 * Keeps items, their numbered versions and the references between versions in a database, with
 * file contents in a separate store. Queries run inside `data_->read`; edits run inside
 * `data_->change`, where a `Change` supplies the user, the time and the checks of rights, and
 * `announce` reports what is different. A new version passes through `takeFiles`, which stores its
 * contents, and then `addVersion`, which checks the place again and writes the rows. An item's row
 * repeats the number, size and milestone of its tip version, so both must stay in step. A design's
 * configurations live in a folder whose id derives from the design's id.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Service/LocalServiceData.h"

namespace Ks {

using namespace Store;

namespace {

// A name is compared together with the extension, so files that differ only in extension can share
// a folder. Trashed items don't hold their names. The item's own row is left out, so keeping its
// present name is no conflict.
bool taken(Database& db, const HString& folderId, const HString& name, const Item& item) {
    return db
        .value<int>(
            "SELECT 1 FROM items WHERE folder = ? AND name = ? AND extension = ? AND trashed = 0 AND id <> ?",
            folderId, name, item.extension, item.id)
        .has_value();
}

// `item` must already have its final id, folder and extension, because `taken` compares all three.
// Callers therefore set these first and the name afterwards.
HString freeItemName(Change& change, const HString& name, const Item& item) {
    return freeName(name,
                    [&](const HString& wanted) { return taken(change.db, item.folderId, wanted, item); });
}

// Starts the changes of an existing item: it loads the row and requires the editor role in the
// folder where the item is now. A move must check the target folder separately.
Item usableItem(Change& change, const HString& id) {
    const Item item = change.need<Item>(id);
    change.allow(item.folderId, Role::editor);
    return item;
}

/// The version that this upload has already stored, if it is sent again after a crash.
std::optional<Version> madeBefore(Database& db, const HString& requestId) {
    // An upload without a request id can't be recognized again. For an unknown id the inner query
    // gives NULL, which equals no version id, so the result is empty too.
    return requestId.empty()
               ? std::nullopt
               : db.one<Version>("WHERE id = (SELECT version FROM requests WHERE id = ?)", requestId);
}

/// `properties` has "shown" from `EarlierVersions::shownNow`. Leaves out the components that `Composition`
/// finds without it: in the version that the reference names, or else in the newest one.
void noteShownComponents(Change& change, const NewVersion& request, HString& properties) {
    // Detaching "shown" lets the list be rebuilt from nothing: it comes back only if some
    // component needs an entry. Without "shown", `properties` keeps its exact text.
    const JSONNode all(properties.empty() ? "{}" : properties), shown = all.detachChild("shown");
    if (!shown.isValid())
        return;
    // Maps a component's lineage to the version number that an XREF names. A reference with
    // version 0 names none, so its component is compared with the newest version instead.
    std::map<HString, int> referenced;
    for (const Reference& reference : request.references) {
        if (reference.kind == "XREF" && reference.toVersion)
            referenced[reference.toItemId] = reference.toVersion;
    }
    for (const JSONRef& component : shown.children()) {
        const HString lineage = component.name(), version = component.asHString();
        // A component's value can be the id of an upload instead of a version id. It is translated
        // if that upload has stored a version; otherwise the value stays as it is and is noted
        // below.
        const auto uploaded = isVersionId(version) ? std::nullopt : madeBefore(change.db, version);
        const HString& known = uploaded ? uploaded->id : version;
        const auto usual = referenced.find(lineage);
        const int number =
            usual != referenced.end()
                ? usual->second
                : change.db
                      .value<int>("SELECT max(number) FROM versions WHERE item = ? AND created <= ?", lineage,
                                  change.time)
                      .value_or(0);
        // Only differences are kept. If the reference names version 3 and version 3 was shown,
        // nothing is written; if version 2 was shown, the entry stays. Without a numbered
        // reference, the same comparison uses the highest number created up to the time of this
        // change.
        if (known != versionId(lineage, number))
            all["shown"][lineage] = known;
    }
    properties = all.stringify();
}

/// Refuses if the user may not add the version. Returns its item, if there is one.
std::optional<Item> checkPlace(Change& change, const NewVersion& version) {
    // For an existing item its present folder counts, not the one in the request, so a new version
    // follows an item that was moved in the meantime.
    const auto known = change.db.one<Item>("WHERE id = ?", version.itemId);
    const HString& folderId = known ? known->folderId : version.folderId;
    change.need<Store::Folder>(folderId);
    change.allow(folderId, Role::editor);
    change.allowWork(version.itemId);
    return known;
}

// Creates the configuration folder of a design or moves the existing one below `parent`. The id
// depends only on the design, so repeated calls save the same folder again. Callers check the
// rights for `parent` beforehand.
void placeConfigurations(Change& change, const HString& designId, const Store::Folder& parent) {
    // The name takes what follows the last colon of the design's id: "a:b:xyz" gives
    // "Configurations xyz".
    const HString id = configurationFolderId(designId);
    // Names in a folder are unique, and nobody would choose this one.
    const HString name = "Configurations " + designId.substr(designId.rfind(':') + 1);
    // The folder's creator is the person who has converted the design, whoever moves or saves it later.
    const auto former = change.db.one<Store::Folder>("WHERE id = ?", id);
    change.db.save(Store::Folder{id, parent.projectId, parent.id, name,
                                 former ? former->createdBy : change.userId,
                                 former ? former->created : change.time, change.time});
    // Items carry their own project id, which `search` and `trashedItems` select by, so the
    // members must follow when the folder gets into another project. Trashed members are included.
    change.db.run("UPDATE items SET project = ? WHERE folder = ?", parent.projectId, id);
    change.announce(LocalServiceEvent::folder, LocalServiceEvent::changed, id, parent.id);
    for (const HString& member : change.db.values<HString>("SELECT id FROM items WHERE folder = ?", id))
        change.announce(LocalServiceEvent::item, LocalServiceEvent::changed, member, id);
}

/// Announces that a change of a configured design also concerns its configurations.
void announceConfigurations(Change& change, const Item& design) {
    const HString id = configurationFolderId(design.id);
    // A design without configurations has no such folder, and then nothing is announced.
    if (change.db.one<Store::Folder>("WHERE id = ?", id))
        change.announce(LocalServiceEvent::folder, LocalServiceEvent::changed, id, design.folderId);
}

/// Changes a version. Also announces a change of its item, since lists show the version in the item's row.
void changeVersion(Change& change, const HString& versionId, const std::function<void(Version&)>& work) {
    // `work` runs after the editor role is checked and before anything is saved, so it may still
    // refuse. It changes the loaded copy, which is then written back whole.
    Version version = change.need<Version>(versionId);
    Item item = usableItem(change, version.itemId);
    work(version);
    change.db.save(version);
    // The item shows the milestone of its tip only. With tip version 5, naming version 3 leaves
    // the item's row alone, while naming or clearing version 5 is copied to it.
    if (version.number == item.tipVersion && item.milestone != version.milestone) {
        item.milestone = version.milestone;
        change.db.save(item);
    }
    change.announce(LocalServiceEvent::version, LocalServiceEvent::changed, versionId, item.id);
    change.announce(LocalServiceEvent::item, LocalServiceEvent::changed, item.id, item.folderId);
}

}  // namespace

// Finds trashed items as well, unlike the lookups by folder or name.
std::optional<Item> LocalService::item(const HString& id) const {
    return data_->read([&](Database& db) { return db.one<Item>("WHERE id = ?", id); });
}

std::vector<Item> LocalService::items(const HString& folderId) const {
    return data_->read([&](Database& db) {
        return db.all<Item>("WHERE folder = ? AND trashed = 0 ORDER BY name COLLATE NOCASE", folderId);
    });
}

std::optional<Item> LocalService::itemByName(const HString& folderId, const HString& name,
                                             const HString& extension) const {
    // The name goes through `usualName` before the lookup, and the comparison is exact, so callers
    // can pass a name as it was entered.
    return data_->read([&](Database& db) {
        return db.one<Item>("WHERE folder = ? AND name = ? AND extension = ? AND trashed = 0", folderId,
                            usualName(name), extension);
    });
}

// Collects matches project by project, the latest changes first within each. The limit can end the
// search before later projects are read, so the result isn't the newest across the hub.
std::vector<Item> LocalService::search(const HString& hubId, const HString& text, int limit) const {
    const QString wanted = QString::fromStdString(text);
    std::vector<Item> found;
    for (const Project& project : projects(hubId)) {
        if (project.archived)
            continue;
        for (Item& item : data_->read([&](Database& db) {
                 return db.all<Item>("WHERE project = ? AND trashed = 0 ORDER BY modified DESC", project.id);
             })) {
            // Configurations are left out, as they belong to their design. An empty text matches
            // every name, and the role is asked only for items that match.
            if (!isConfigurationFolder(item.folderId) &&
                QString::fromStdString(item.name).contains(wanted, Qt::CaseInsensitive) &&
                role(item.folderId) != Role::none)
                found.push_back(std::move(item));
            if (int(found.size()) >= limit)
                return found;
        }
    }
    return found;
}

Status LocalService::renameItem(const HString& id, const HString& name) {
    return data_->change([&](Change& change) {
        Item item = usableItem(change, id);
        change.refuseLocked(id);
        item.name = checkedName(name);
        // An explicit rename is refused if the name is in use, while moving, restoring and
        // uploading pick a free name. The refusal comes before the save, so the old name stays.
        if (taken(change.db, item.folderId, item.name, item))
            throw Refusal("NAME_TAKEN", StringTable::getLocalizedString(
                                            "LocalService", "ItemNameTaken",
                                            "There is already a file with this name in this folder. "
                                            "Choose another name."));
        change.db.save(item);
        change.announce(LocalServiceEvent::item, LocalServiceEvent::changed, id, item.folderId);
        // Users see this name as a part of the names of the configurations.
        announceConfigurations(change, item);
    });
}

Status LocalService::moveItem(const HString& id, const HString& folderId) {
    return data_->change([&](Change& change) {
        Item item = usableItem(change, id);
        change.refuseLocked(id);
        const auto target = change.need<Store::Folder>(folderId);
        // `usableItem` has checked the folder that the item leaves; this checks the one it enters.
        change.allow(folderId, Role::editor);
        // The new folder must be set before `freeItemName`, which looks for clashes in
        // `item.folderId`. The former one is kept for the touch and the event below.
        const HString former = std::exchange(item.folderId, folderId);
        item.projectId = target.projectId;
        item.name = freeItemName(change, item.name, item);
        change.db.save(item);
        // The configurations must come along, or their folder would stay below the old parent and
        // in the old project.
        if (change.db.one<Store::Folder>("WHERE id = ?", configurationFolderId(id)))
            placeConfigurations(change, id, target);
        change.endReservations({item});
        change.touch(former);
        change.touch(folderId);
        // The two events name different folders, so a list of either folder can tell that the item
        // has left or arrived.
        change.announce(LocalServiceEvent::item, LocalServiceEvent::removed, id, former);
        change.announce(LocalServiceEvent::item, LocalServiceEvent::added, id, folderId);
    });
}

// Places the configuration folder by the design's id alone and doesn't look up the design's item,
// so it doesn't depend on that row.
Status LocalService::keepConfigurationsIn(const HString& designId, const HString& folderId) {
    return data_->change([&](Change& change) {
        change.allow(folderId, Role::editor);
        placeConfigurations(change, designId, change.need<Store::Folder>(folderId));
    });
}

Status LocalService::trashItem(const HString& id, bool trashed) {
    return data_->change([&](Change& change) {
        Item item = usableItem(change, id);
        // Asking for the state that the item already has succeeds without events, and without
        // noting a second deletion.
        if (item.trashed == trashed)
            return;
        change.refuseLocked(id);
        // Another file may have taken the name while this one was in the trash, since `taken`
        // ignores trashed items.
        if (!trashed)
            item.name = freeItemName(change, item.name, item);
        item.trashed = trashed;
        change.db.save(item);
        if (trashed) {
            change.noteDeletion(id);
            change.endOwnReservations(id);
        }
        change.touch(item.folderId);
        change.announce(LocalServiceEvent::item,
                        trashed ? LocalServiceEvent::removed : LocalServiceEvent::added, id, item.folderId);
        announceConfigurations(change, item);
    });
}

// Lists the latest deletions first; items without a row in `deletions` come last. Items inside a
// trashed folder are left out, and so are configurations, which go with their design.
std::vector<Item> LocalService::trashedItems(const HString& projectId) const {
    return data_->read([&](Database& db) {
        auto found = db.all<Item>(
            "WHERE project = ? AND trashed = 1 AND folder IN (SELECT id FROM folders WHERE trashed = 0) "
            "ORDER BY (SELECT time FROM deletions WHERE deletions.id = items.id) DESC, modified DESC",
            projectId);
        std::erase_if(found, [](const Item& item) { return isConfigurationFolder(item.folderId); });
        return found;
    });
}

// Can be called ahead of `addVersion`, which calls it again: once `storedFile` is set or the
// request is known, it does nothing.
Status LocalService::takeFiles(NewVersion& version) {
    if (!version.storedFile.empty() ||
        data_->read([&](Database& db) { return madeBefore(db, version.requestId); }))
        return {};
    Status status;
    // Checks the place before the file is stored, unless the folder is made together with the version.
    if (!version.folderId.empty() || item(version.itemId))
        status = data_->change([&](Change& change) { checkPlace(change, version); });
    HString file, thumbnail;
    const auto contents = data_->contents;
    if (status.isOk())
        status = contents->add(version.file, version.shareFile, file);
    if (status.isOk() && !version.thumbnail.empty())
        status = contents->add(version.thumbnail, version.shareFile, thumbnail);
    // Both names are set together and only after each step has succeeded. After an error the
    // request is unchanged, so a later call starts again.
    if (status.isOk())
        std::tie(version.storedFile, version.storedThumbnail) = std::tie(file, thumbnail);
    return status;
}

Status LocalService::addVersion(const NewVersion& asked, Version& created) {
    // Sending the same request twice gives the version of the first time, not a second one with
    // the next number.
    if (const auto made = data_->read([&](Database& db) { return madeBefore(db, asked.requestId); })) {
        created = *made;
        return {};
    }
    NewVersion request = asked;
    if (const Status status = takeFiles(request); status.isError())
        return status;
    return data_->change([&](Change& change) {
        // Checked again, since others may have changed the folder meanwhile.
        const auto known = checkPlace(change, request);
        Version version;
        version.content = request.storedFile;
        version.thumbnail = request.storedThumbnail;
        // An existing item keeps the fields that aren't set below, such as its creator and
        // creation time. A new one gets its identity and place first, as the later steps need
        // them.
        Item item = known.value_or(Item());
        if (!known) {
            // The sender may choose the lineage id in advance; a value of another form is replaced
            // by a new id.
            item.id = isLineageId(request.itemId) ? request.itemId : newLineageId();
            item.folderId = request.folderId;
            item.projectId = change.need<Store::Folder>(request.folderId).projectId;
            item.createdBy = change.userId;
            item.created = change.time;
        }
        // Empty values mean "unchanged", so a later version needn't repeat them. The extension
        // must be settled before the type is derived from it and the name is checked.
        for (const auto& [own, given] :
             {std::pair(&item.extension, &request.extension), std::pair(&item.mimeType, &request.mimeType),
              std::pair(&item.subType, &request.subType)}) {
            if (!given->empty())
                *own = *given;
        }
        if (item.mimeType.empty())
            item.mimeType = mimeTypeOf(item.extension);
        // If another file has got this name meanwhile, the new one gets a number.
        item.name = freeItemName(change, checkedName(request.name.empty() ? item.name : request.name), item);
        item.size = version.size =
            std::int64_t(std::filesystem::file_size(data_->contents->path(version.content)));
        // The tip moves before `tipVersionId` is read: an item at version 4 gets 5, and the new
        // version takes that id and number. The milestone is cleared because the new tip has none.
        item.tipVersion += 1;
        item.milestone.clear();
        item.modified = change.time;
        item.modifiedBy = change.userId;
        // A new version brings a trashed item back. Its name has just been checked against the
        // files in the folder.
        item.trashed = false;

        version.id = item.tipVersionId();
        version.itemId = item.id;
        version.number = item.tipVersion;
        version.name = item.name;
        version.createdBy = change.userId;
        version.created = change.time;
        version.description = request.description;
        version.properties = request.properties;
        // This must follow the copying of the properties and precede the save, as it shortens the
        // text that is stored.
        noteShownComponents(change, request, version.properties);
        // After the clock was set back by more than a day, earlier assemblies would find the new version.
        if (change.db.value<int>("SELECT 1 FROM versions WHERE created > ?", change.time)) {
            for (const Version& former : change.db.all<Version>("WHERE item = ?", item.id))
                keepShown(change, former);
        }

        change.db.save(item);
        change.db.save(version);
        change.touch(item.folderId);
        // Works on a copy, as the sender can't know the id of the new version; whatever
        // `fromVersionId` held is replaced.
        for (Reference reference : request.references) {
            reference.fromVersionId = version.id;
            change.db.run("INSERT INTO refs VALUES(?, ?, ?, ?, ?)", reference.fromVersionId,
                          reference.toItemId, reference.toVersion, reference.kind, reference.name);
        }
        // Recorded in the same change as the version, so that `madeBefore` finds the version if
        // the request comes again.
        if (!request.requestId.empty())
            change.db.run("INSERT INTO requests VALUES(?, ?)", request.requestId, version.id);
        change.announce(LocalServiceEvent::item,
                        known ? LocalServiceEvent::changed : LocalServiceEvent::added, item.id,
                        item.folderId);
        change.announce(LocalServiceEvent::version, LocalServiceEvent::added, version.id, item.id);
        // Set as the last step, so a refusal further up leaves the caller's value untouched.
        created = version;
    });
}

/// `versionId` can also be the id of the upload that has created the version.
std::optional<Version> LocalService::version(const HString& versionId) const {
    return data_->read([&](Database& db) {
        return isVersionId(versionId) ? db.one<Version>("WHERE id = ?", versionId)
                                      : madeBefore(db, versionId);
    });
}

std::vector<Version> LocalService::versions(const HString& itemId) const {
    return data_->read(
        [&](Database& db) { return db.all<Version>("WHERE item = ? ORDER BY number DESC", itemId); });
}

// The time is compared for equality, so it must be exactly a version's `created`. Versions of
// trashed items in the folder count too.
std::vector<Version> LocalService::versionsStoredAt(Time time, const HString& folderId) const {
    return data_->read([&](Database& db) {
        return db.all<Version>("WHERE item IN (SELECT id FROM items WHERE folder = ?) AND created = ?",
                               folderId, time);
    });
}

std::vector<Version> LocalService::milestones(const HString& itemId) const {
    return data_->read([&](Database& db) {
        // A version is a milestone exactly if its milestone name isn't empty.
        return db.all<Version>("WHERE item = ? AND milestone <> '' ORDER BY number DESC", itemId);
    });
}

// Gives an empty path for an unknown version, which `fetch` turns into an error. An upload's id
// works here too, as the lookup goes through `version`.
std::filesystem::path LocalService::content(const HString& versionId) const {
    const auto found = version(versionId);
    return found ? data_->contents->path(found->content) : std::filesystem::path();
}

Status LocalService::fetch(const HString& versionId, const std::filesystem::path& target) const {
    const auto source = content(versionId);
    if (source.empty())
        return StatusCode::makeError(StringTable::getLocalizedString("LocalService", "VersionNotFound",
                                                                     "This version no longer exists."),
                                     "NOT_FOUND");
    // The content goes to the path that `writeFile` passes in, not directly to `target`.
    return FileUtil::writeFile(target, [&](const auto& beside) { return linkOrCopy(source, beside, true); });
}

std::filesystem::path LocalService::thumbnail(const HString& versionId) const {
    const auto found = version(versionId);
    return found && !found->thumbnail.empty() ? data_->contents->path(found->thumbnail)
                                              : std::filesystem::path();
}

Status LocalService::setThumbnail(const HString& versionId, const std::filesystem::path& picture) {
    // Most saves don't change the picture, so the same one isn't stored again.
    HString known;
    // The stored name of a picture can be compared with its hash. If hashing fails, the method
    // goes on, and `add` gets to report the problem.
    if (const auto found = version(versionId);
        found && Store::hashFile(picture, known).isOk() && found->thumbnail == known)
        return {};
    HString name;
    const auto contents = data_->contents;
    if (const Status status = contents->add(picture, false, name); status.isError())
        return status;
    return data_->change([&](Change& change) {
        // The new picture is already stored when the version switches to it; the exchange hands
        // the former name to `release` in the same step.
        changeVersion(change, versionId,
                      [&](Version& version) { change.release(std::exchange(version.thumbnail, name)); });
    });
}

Status LocalService::describeVersion(const HString& versionId, const HString& description) {
    return data_->change([&](Change& change) {
        changeVersion(change, versionId, [&](Version& version) { version.description = description; });
    });
}

Status LocalService::setMilestone(const HString& versionId, const HString& name, const HString& description) {
    return data_->change([&](Change& change) {
        changeVersion(change, versionId, [&](Version& version) {
            // Only turning a plain version into a milestone needs `allowWork`. Renaming a
            // milestone, or removing it with an empty name, doesn't.
            if (version.milestone.empty())
                change.allowWork(version.itemId);
            version.milestone = name;
            version.milestoneDescription = description;
        });
    });
}

std::vector<Reference> LocalService::references(const HString& versionId) const {
    return data_->read([&](Database& db) { return db.all<Reference>("WHERE fromVersion = ?", versionId); });
}

// Finds users of the item or of its configurations that aren't trashed, but counts only what is in
// use now: a reference from version 3 of an assembly whose tip is 4 is dropped, as is one from a
// trashed item.
std::vector<Reference> LocalService::usedBy(const HString& itemId) const {
    return data_->read([&](Database& db) {
        auto references = db.all<Reference>(
            "WHERE toItem IN (SELECT ?1 UNION ALL SELECT id FROM items WHERE folder = ?2 AND trashed = 0)",
            itemId, configurationFolderId(itemId));
        std::erase_if(references, [&](const Reference& reference) {
            const auto folder = db.value<HString>(
                "SELECT folder FROM items WHERE id = ? AND tipVersion = ? AND trashed = 0",
                lineageOfVersion(reference.fromVersionId), numberOfVersion(reference.fromVersionId));
            // A configuration is in the trash with its configured design.
            return !folder || db.value<int>("SELECT 1 FROM items WHERE id = ? AND trashed <> 0",
                                            designOfConfigurations(*folder));
        });
        return references;
    });
}

// Unlike `usedBy`, this also finds users whose tip no longer has the reference. For each item it
// takes the newest version that refers to this one: if versions 2, 3 and 5 do, version 5 counts,
// even if the tip is 7. SQLite takes the plain `id` column from the row that has the maximum.
std::vector<Reference> LocalService::usedByVersion(const HString& versionId) const {
    return data_->read([&](Database& db) {
        return db.all<Reference>(
            "WHERE toItem = ?1 AND fromVersion IN (SELECT id FROM (SELECT versions.id AS id, max(number) "
            "FROM refs JOIN versions ON versions.id = fromVersion JOIN items ON items.id = item "
            "WHERE toItem = ?1 AND toVersion = ?2 AND trashed = 0 GROUP BY item))",
            lineageOfVersion(versionId), numberOfVersion(versionId));
    });
}

std::vector<Recent> LocalService::recents(int limit, bool evenTrashed) const {
    return data_->read([&](Database& db) {
        const HString user = data_->actor();
        // The limit applies before unreadable items are removed, so fewer entries can come back.
        // With `evenTrashed`, the condition on the trash is always true.
        auto items = db.all<Recent>("WHERE user = ? AND (trashed = 0 OR ?) ORDER BY used DESC LIMIT ?", user,
                                    evenTrashed, limit);
        std::map<HString, bool> readable;
        std::erase_if(items, [&](const Item& item) {
            // The role is looked up once per folder: `try_emplace` reports whether the folder is
            // new, and later items reuse the answer.
            const auto [known, isNew] = readable.try_emplace(item.folderId);
            if (isNew)
                known->second = roleAt(db, user, item.folderId) != Role::none;
            return !known->second;
        });
        return items;
    });
}

Status LocalService::addRecent(const HString& itemId) {
    return data_->change([&](Change& change) {
        const Item item = change.need<Item>(itemId);
        // If the clock was ahead and was corrected, entries from the future would stay at the top.
        change.db.run("UPDATE recents SET used = ?1 - 1 WHERE user = ?2 AND used > ?1", change.time,
                      change.userId);
        change.db.run("INSERT OR REPLACE INTO recents VALUES(?, ?, ?)", change.userId, itemId, change.time);
        change.announce(LocalServiceEvent::recent, LocalServiceEvent::added, itemId, item.folderId);
    });
}

// Doesn't load the item, so an entry can be removed even if its item no longer exists. For the
// same reason the event has no folder. A missing entry is no error.
Status LocalService::removeRecent(const HString& itemId) {
    return data_->change([&](Change& change) {
        change.db.run("DELETE FROM recents WHERE user = ? AND item = ?", change.userId, itemId);
        change.announce(LocalServiceEvent::recent, LocalServiceEvent::removed, itemId, {});
    });
}

}  // namespace Ks
