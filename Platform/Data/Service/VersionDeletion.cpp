#include "Platform/Data/Service/VersionDeletion.h"

#include "Platform/Data/Service/LocalServiceData.h"

namespace Ks::Store {

Status deleteVersion(const HString& versionId, bool force) {
    return makeChange([&](Change& change) {
        const auto version = change.need<Version>(versionId);
        const auto item = change.need<Item>(version.itemId);
        change.allow(item.folderId, Role::editor);
        change.allowWork(item.id);
        // References from files in the trash count too, since these files can be restored. A component that
        // was saved together with its assembly had no number yet, so the reference has 0. It means the
        // component's newest version at the time when the assembly was stored.
        const bool isUsed =
            change.db
                .value<int>(
                    "SELECT 1 FROM refs JOIN versions AS user ON user.id = fromVersion "
                    "WHERE toItem = ?1 AND (toVersion = ?2 OR toVersion = 0 AND ?2 = "
                    "(SELECT max(number) FROM versions WHERE item = ?1 AND created <= user.created))",
                    item.id, version.number)
                .has_value();
        if (version.number == item.tipVersion || (isUsed && !force))
            throw Refusal("IN_USE", L"This version is in use.");
        change.release(version.content);
        change.release(version.thumbnail);
        change.db.run("DELETE FROM versions WHERE id = ?", versionId);
        change.db.run("DELETE FROM refs WHERE fromVersion = ?", versionId);
        change.announce(LocalServiceEvent::version, LocalServiceEvent::removed, versionId, item.id);
        change.announce(LocalServiceEvent::item, LocalServiceEvent::changed, item.id, item.folderId);
    });
}

}  // namespace Ks::Store
