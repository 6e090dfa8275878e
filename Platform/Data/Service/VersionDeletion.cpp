/*
 * Deletes a single version after finding out whether other stored versions still show it. Some
 * name it by number or id, others show it only because it was the newest at the time, which
 * `shownByTime` works out. When the deletion is forced, `keepShown` first writes the version's id
 * into the latter. All of this is one change, and refusals are thrown before anything is written.
 */
#include "Platform/Data/Service/VersionDeletion.h"

#include "Platform/Data/Service/LocalServiceData.h"

namespace Ks::Store {

/// Returns the stored versions that show this one only because it was the newest when they were saved.
static std::vector<HString> shownByTime(Database& db, const Version& version) {
    // `holders` starts with the versions that refer to the item and adds those that contain them
    // through "XREF" references; UNION drops repeated rows, so circles end. A `toVersion` of 0
    // means the newest version that existed when the holder was created: with versions 1, 2 and 3
    // from the times 10, 20 and 30, a holder from 25 shows version 2. Holders that name a version,
    // or whose properties mention the item, are left out.
    return db.values<HString>(
        "WITH RECURSIVE holders(id, item, number, created, named) AS ("
        "SELECT id, item, number, created, toVersion FROM refs JOIN versions ON id = fromVersion "
        "WHERE toItem = ?1 UNION "
        "SELECT versions.id, versions.item, versions.number, versions.created, 0 "
        "FROM holders JOIN refs ON toItem = holders.item AND kind = 'XREF' JOIN versions ON versions.id = "
        "fromVersion "
        "WHERE holders.number = CASE toVersion WHEN 0 THEN (SELECT max(number) FROM versions AS inner "
        "WHERE inner.item = holders.item AND inner.created <= versions.created) ELSE toVersion END) "
        "SELECT id FROM holders WHERE named = 0 AND ?2 = (SELECT max(number) FROM versions "
        "WHERE versions.item = ?1 AND versions.created <= holders.created) "
        "AND NOT EXISTS (SELECT 1 FROM refs WHERE fromVersion = holders.id AND toItem = ?1 AND "
        "kind = 'XREF' AND toVersion > 0) "
        "AND NOT EXISTS (SELECT 1 FROM versions WHERE versions.id = holders.id AND "
        "instr(properties, '\"' || ?1 || '\"'))",
        version.itemId, version.number);
}

/// Whether any stored version shows this one, as `Composition` finds its components. Files in the trash count
/// too, since they can be restored.
static bool isShown(Database& db, const Version& version) {
    // Ids are searched with their quotation marks, so that one can't match as part of a longer
    // one. This also finds the ids that `keepShown` has written.
    constexpr const char* byReference = "SELECT 1 FROM refs WHERE toItem = ? AND toVersion = ?";
    constexpr const char* byName =
        "WITH names(known) AS MATERIALIZED (SELECT ?1 UNION ALL SELECT id FROM requests WHERE version = ?1) "
        "SELECT 1 FROM names CROSS JOIN versions WHERE instr(properties, '\"' || known || '\"')";
    return db.value<int>(byReference, version.itemId, version.number) || db.value<int>(byName, version.id) ||
           !shownByTime(db, version).empty();
}

// Must run before the row is deleted, because `shownByTime` needs it to find the holders. Without
// the entry, a holder from the time 25 would turn from the deleted version 2 to version 1.
void keepShown(Change& change, const Version& version) {
    for (const HString& holder : shownByTime(change.db, version)) {
        const HString known = change.need<Version>(holder).properties;
        const JSONNode properties(known.empty() ? "{}" : known);
        properties["shown"][version.itemId] = version.id;
        change.db.run("UPDATE versions SET properties = ? WHERE id = ?", properties.stringify(), holder);
    }
}

Status deleteVersion(const HString& versionId, bool force) {
    return makeChange([&](Change& change) {
        const auto version = change.need<Version>(versionId);
        const auto item = change.need<Item>(version.itemId);
        change.allow(item.folderId, Role::editor);
        change.allowWork(item.id);
        const bool isUsed = isShown(change.db, version);
        if (version.number == item.tipVersion || (isUsed && !force))
            throw Refusal("IN_USE", L"This version is in use.");
        if (isUsed)
            keepShown(change, version);
        change.release(version.content);
        change.release(version.thumbnail);
        change.db.run("DELETE FROM versions WHERE id = ?", versionId);
        change.db.run("DELETE FROM refs WHERE fromVersion = ?", versionId);
        change.announce(LocalServiceEvent::version, LocalServiceEvent::removed, versionId, item.id);
        change.announce(LocalServiceEvent::item, LocalServiceEvent::changed, item.id, item.folderId);
    });
}

}  // namespace Ks::Store
