/*
 * Keeps what people do around the files of a team: comments, public links, reservations, locks,
 * open files, invitations and jobs. Reading methods pass a query to data_->read. Changing methods
 * run inside data_->change, where they load the stored row, check the user's rights where these
 * matter, write, and then announce an event. A failed check throws a Refusal, so the checks stand
 * before the writes. Methods that take a record by reference complete a copy, with its id and
 * times, and hand it back at the end. Reservations and locks share their rules: allowWork guards
 * taking one, and endReservations ends those whose holders lost their rights.
 */
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Service/LocalServiceData.h"

#include <QtCore/QRandomGenerator>
#include <QtCore/QRegularExpression>
#include <QtNetwork/QPasswordDigestor>

namespace Ks {

using namespace Store;

namespace {

// Derives 32 bytes from the password with PBKDF2 and returns them as 64 hex digits. savePublicLink
// stores this text and opensPublicLink compares with it, so another hash function, round count or
// length would keep the passwords stored before from matching.
HString hashOfPassword(const HString& password, const HString& salt) {
    // fromHex skips characters that aren't hex digits, so separators in the salt have no effect.
    // The salt must be passed in the same form when a link is saved and when it is opened.
    return QPasswordDigestor::deriveKeyPbkdf2(QCryptographicHash::Sha256, QByteArray::fromStdString(password),
                                              QByteArray::fromHex(QByteArray::fromStdString(salt)), 100000,
                                              32)
        .toHex()
        .toStdString();
}

/// Returns the item of a public link, even if the link's version was deleted. The user must be an editor.
Item itemOfLink(Change& change, const HString& versionId) {
    // The item's id is derived from the version's id alone, without a look at the stored versions.
    // That is why a link can still be managed after its version is gone.
    const auto item = change.need<Item>(lineageOfVersion(versionId));
    change.allow(item.folderId, Role::editor);
    return item;
}

/// Also tells the configured design of a configuration, since its list has the comment too.
void announceComment(Change& change, LocalServiceEvent::Action action, const Comment& comment) {
    change.announce(LocalServiceEvent::comment, action, comment.id, comment.itemId);
    const auto item = change.db.one<Item>("WHERE id = ?", comment.itemId);
    // The second event has the same comment id but names the design as its place. If the item is
    // no longer stored, or no design is found for its folder, the first event is the only one.
    if (const HString design = item ? designOfConfigurations(item->folderId) : HString(); !design.empty())
        change.announce(LocalServiceEvent::comment, action, comment.id, design);
}

}  // namespace

std::vector<Comment> LocalService::comments(const HString& itemId) const {
    // In the order of writing, even if the clock was set back, so that answers follow their comment. A
    // configured design also has the comments on its configurations, since no list shows those. The first one
    // is the standard design that was converted.
    return data_->read([&](Database& db) {
        return db.all<Comment>(
            "WHERE item = ?1 OR item IN (SELECT id FROM items WHERE folder = ?2) ORDER BY rowid", itemId,
            configurationFolderId(itemId));
    });
}

Status LocalService::saveComment(Comment& comment) {
    return data_->change([&](Change& change) {
        // Works on a copy, so that a refusal leaves the caller's comment as it was.
        Comment saved = comment;
        // A reply to a comment on a configuration belongs there, even if the user reads it in the list of the
        // configured design.
        if (const auto parent = change.db.one<Comment>("WHERE id = ?", comment.parentId))
            saved.itemId = parent->itemId;
        // The item id may have been replaced just before by that of the parent. The role has to be
        // checked for the item at which the comment is really stored.
        change.allow(change.need<Item>(saved.itemId).folderId, Role::reader);
        // A new comment isn't found by its id, so the check of the author is passed over. The role
        // check above applies to new and changed comments alike.
        const auto known = change.db.one<Comment>("WHERE id = ?", comment.id);
        if (known && known->authorId != change.userId)
            throw Refusal("NO_PERMISSION",
                          StringTable::getLocalizedString("LocalService", "OthersComment",
                                                          "Only its author can change a comment."));
        if (saved.id.empty())
            saved.id = newId();
        saved.authorId = change.userId;
        // The author and both times are set here, whatever the caller put into the record. A
        // comment written at 100 and changed at 250 keeps 100 as created and gets 250 as modified.
        saved.created = known ? known->created : change.time;
        saved.modified = change.time;
        change.db.save(saved);
        announceComment(change, known ? LocalServiceEvent::changed : LocalServiceEvent::added, saved);
        comment = saved;
    });
}

// Authors may remove their own comments without any further role, others need to be administrators
// at the item's folder. The query collects the whole thread first: if B answers A and C answers B,
// removing A deletes all three, whoever wrote B and C.
Status LocalService::removeComment(const HString& id) {
    return data_->change([&](Change& change) {
        const Comment comment = change.need<Comment>(id);
        if (comment.authorId != change.userId)
            change.allow(change.need<Item>(comment.itemId).folderId, Role::administrator);
        // Deletes all answers too, with the answers to them.
        change.db.run(
            "WITH RECURSIVE thread(id) AS (VALUES(?) UNION SELECT comments.id FROM comments, thread "
            "WHERE parent = thread.id) DELETE FROM comments WHERE id IN thread",
            id);
        // Uses the copy loaded at the start, since the row is deleted by now. There is one event
        // for the comment that was removed and none for its answers, so a list has to drop those
        // by itself.
        announceComment(change, LocalServiceEvent::removed, comment);
    });
}

std::optional<PublicLink> LocalService::publicLink(const HString& versionId) const {
    return data_->read([&](Database& db) { return db.one<PublicLink>("WHERE version = ?", versionId); });
}

// A version has one link, so the stored link is looked up by version and not by the id that the
// caller passes. The password is kept apart from the link, in linkPasswords, and an empty one
// means that the user entered none.
Status LocalService::savePublicLink(PublicLink& link, const HString& password) {
    return data_->change([&](Change& change) {
        const Item item = itemOfLink(change, link.versionId);
        PublicLink saved = link;
        const auto known = change.db.one<PublicLink>("WHERE version = ?", link.versionId);
        // A changed link keeps its id, so that links already given to others still lead to it.
        saved.id = known ? known->id : newId();
        // With another password, it counts as a new link.
        saved.created = known && password.empty() ? known->created : change.time;
        const bool hasPassword =
            change.db.value<int>("SELECT 1 FROM linkPasswords WHERE version = ?", link.versionId).has_value();
        // An empty password is fine if one is stored already: the user may change the expiry of a
        // protected link without entering its password again. It is refused when protection is
        // switched on for the first time.
        if (saved.passwordProtected && password.empty() && !hasPassword)
            throw Refusal("NO_PASSWORD", StringTable::getLocalizedString("LocalService", "NoPassword",
                                                                         "Enter a password for the link."));
        // Switching the protection off also discards the stored password, so switching it on again
        // later needs a new one.
        if (!saved.passwordProtected) {
            change.db.run("DELETE FROM linkPasswords WHERE version = ?", link.versionId);
        } else if (!password.empty()) {
            // Each new password gets its own salt, so equal passwords of two links have different
            // hashes. The salt is stored in the row because opensPublicLink needs it to repeat the
            // calculation.
            const HString salt = newId();
            change.db.run("INSERT OR REPLACE INTO linkPasswords VALUES(?, ?, ?)", link.versionId, salt,
                          hashOfPassword(password, salt));
        }
        change.db.save(saved);
        change.announce(LocalServiceEvent::publicLink,
                        known ? LocalServiceEvent::changed : LocalServiceEvent::added, saved.id, item.id);
        link = saved;
    });
}

// Finds the link by its version and clears both tables. If the row in linkPasswords stayed,
// savePublicLink would find it for a later link of the same version and accept protection without
// a new password.
Status LocalService::removePublicLink(const HString& versionId) {
    return data_->change([&](Change& change) {
        const Item item = itemOfLink(change, versionId);
        change.db.run("DELETE FROM publicLinks WHERE version = ?", versionId);
        change.db.run("DELETE FROM linkPasswords WHERE version = ?", versionId);
        change.announce(LocalServiceEvent::publicLink, LocalServiceEvent::removed, versionId, item.id);
    });
}

// Looks up the link by its own id, not by version, and asks for no role, since whoever opens a
// public link needn't be a member. False with versionId untouched means an unknown or expired
// link, false with versionId set means that the password is missing or wrong.
bool LocalService::opensPublicLink(const HString& linkId, const HString& password, HString& versionId) const {
    return data_->read([&](Database& db) {
        const auto link = db.one<PublicLink>("WHERE id = ?", linkId);
        // An expiry of 0 means that the link doesn't expire. Otherwise it still opens at the very
        // moment of its expiry and is refused after that.
        if (!link || (link->expires && link->expires < now()))
            return false;
        // Also set for a wrong password, so that the caller knows the link and can ask for its password.
        versionId = link->versionId;
        if (link->passwordProtected) {
            const auto salt =
                db.value<HString>("SELECT salt FROM linkPasswords WHERE version = ?", link->versionId);
            const auto hash =
                db.value<HString>("SELECT hash FROM linkPasswords WHERE version = ?", link->versionId);
            // A protected link without a stored salt or hash stays closed. These cases are checked
            // first, since both values are dereferenced in the last comparison.
            if (password.empty() || !salt || !hash || hashOfPassword(password, *salt) != *hash)
                return false;
        }
        return true;
    });
}

std::optional<Reservation> LocalService::reservation(const HString& itemId) const {
    return data_->read([&](Database& db) { return db.one<Reservation>("WHERE item = ?", itemId); });
}

std::vector<Reservation> LocalService::reservations() const {
    return data_->read([](Database& db) { return db.all<Reservation>("ORDER BY created"); });
}

// Refuses for anybody, even for the user who set the lock. Reservations are different, see
// allowWork.
void Change::refuseLocked(const HString& itemId) {
    if (db.value<int>("SELECT 1 FROM locks WHERE item = ?", itemId))
        throw Refusal("RESERVED",
                      StringTable::getLocalizedString("LocalService", "Locked", "This file is locked."));
}

// Looks at the files directly in each given folder, so the caller must pass the folders below as
// well, as moveFolder and trashFolder do with their subtree. Files in the trash don't count. The
// first locked file found ends the search, and its name goes into the message.
void Change::refuseLockedIn(const std::vector<HString>& folderIds) {
    for (const HString& folderId : folderIds) {
        if (const auto name = db.value<HString>(
                "SELECT name FROM items JOIN locks ON item = id WHERE folder = ? AND trashed = 0", folderId))
            throw Refusal("RESERVED", StringTable::getLocalizedString("LocalService", "LockedInside",
                                                                      "A file in this folder is locked: ") +
                                          ToIString(*name));
    }
}

// To be called before a change to a file's content or state. A lock stops everybody, a reservation
// stops everybody but its holder, and a file with neither is free for work.
void Change::allowWork(const HString& itemId) {
    refuseLocked(itemId);
    const auto known = db.one<Reservation>("WHERE item = ?", itemId);
    if (known && known->userId != userId)
        throw Refusal("RESERVED", ToIString(need<User>(known->userId).name()) +
                                      StringTable::getLocalizedString("LocalService", "Reserved",
                                                                      " has reserved this file."));
}

// Collects the files that may be affected after a user's role has changed. The place can be a
// project or a hub, since it is compared with both columns of the projects. Locks without a stored
// user are included because they could belong to this one. The other overload then decides what
// really ends.
void Change::endReservations(const HString& placeId, const HString& ofUser) {
    endReservations(
        db.all<Item>("WHERE id IN (SELECT item FROM reservations WHERE user = ?1 UNION SELECT "
                     "item FROM locks WHERE user = ?1 OR user IS NULL) AND project IN "
                     "(SELECT id FROM projects WHERE ?2 IN (id, hub))",
                     ofUser, placeId));
}

// Ends reservations and locks whose holders can't edit the file any more. It reads the roles and
// folders as they are stored now, so callers must write the new role or place first. Called
// earlier, it would judge by the old rights and keep too much.
void Change::endReservations(const std::vector<Item>& moved) {
    const auto end = [&](const char* table, LocalServiceEvent::Kind kind, const Item& item) {
        const HString ofItem = HString(" FROM ") + table + " WHERE item = ?";
        if (!db.value<int>("SELECT 1" + ofItem, item.id))
            return;
        auto holders = db.values<HString>("SELECT user" + ofItem + " AND user IS NOT NULL", item.id);
        // Earlier program versions didn't store who has locked a file. It can be anybody else.
        if (holders.empty())
            holders = db.values<HString>("SELECT DISTINCT user FROM members WHERE user <> ?", userId);
        // One holder with the rights of an editor is enough to keep the entry. For a lock without
        // a stored user this means that it stays as long as any other member could edit the file.
        if (std::ranges::any_of(holders, [&](const HString& holder) {
                return roleAt(db, holder, item.folderId) >= Role::editor;
            }))
            return;
        db.run("DELETE" + ofItem, item.id);
        announce(kind, LocalServiceEvent::removed, item.id, item.folderId);
    };
    for (const Item& item : moved) {
        end("reservations", LocalServiceEvent::reservation, item);
        end("locks", LocalServiceEvent::lock, item);
    }
}

// Takes the id of an item or of a folder. For a folder it covers the files directly in it, so
// trashFolder calls it for each folder of the tree. Reservations of other users are left alone.
void Change::endOwnReservations(const HString& deletedId) {
    for (const Item& item :
         db.all<Item>("WHERE ?1 IN (id, folder) AND id IN (SELECT item FROM reservations WHERE user = ?2)",
                      deletedId, userId)) {
        db.run("DELETE FROM reservations WHERE item = ?", item.id);
        announce(LocalServiceEvent::reservation, LocalServiceEvent::removed, item.id, item.folderId);
    }
}

Status LocalService::reserve(const HString& itemId, const HString& note) {
    return data_->change([&](Change& change) {
        const Item item = change.need<Item>(itemId);
        change.allow(item.folderId, Role::editor);
        // The user's own reservation passes this check, so reserving again is possible and gives
        // the reservation a new note and time.
        change.allowWork(itemId);
        change.db.save(Reservation{itemId, change.userId, note, change.time});
        change.announce(LocalServiceEvent::reservation, LocalServiceEvent::added, itemId, item.folderId);
    });
}

Status LocalService::release(const HString& itemId) {
    return data_->change([&](Change& change) {
        const Item item = change.need<Item>(itemId);
        const auto known = change.db.one<Reservation>("WHERE item = ?", itemId);
        // Releasing a file that isn't reserved succeeds without an event. Users can release their
        // own reservation without any role, even after they lost access to the file. For that of
        // another user they must be administrators.
        if (!known)
            return;
        if (known->userId != change.userId)
            change.allow(item.folderId, Role::administrator);
        change.db.run("DELETE FROM reservations WHERE item = ?", itemId);
        change.announce(LocalServiceEvent::reservation, LocalServiceEvent::removed, itemId, item.folderId);
    });
}

std::vector<Use> LocalService::uses() const {
    return data_->read([&](Database& db) {
        auto uses = db.all<Use>("ORDER BY since");
        // Other people don't hold a design any more when they have lost their access to it.
        std::erase_if(uses, [&](const Use& use) {
            const auto folder = db.value<HString>("SELECT folder FROM items WHERE id = ?", use.itemId);
            // The user's own entries stay in the list even without access, so that they can still
            // be closed.
            return use.userId != data_->actor() &&
                   roleAt(db, use.userId, folder.value_or(HString())) == Role::none;
        });
        return uses;
    });
}

Status LocalService::use(const HString& itemId, bool isOpen) {
    return data_->change([&](Change& change) {
        const Item item = change.need<Item>(itemId);
        if (isOpen) {
            change.allow(item.folderId, Role::reader);
            // A file that is opened again keeps its first entry, and with it the time since when
            // it is in use.
            change.db.run("INSERT OR IGNORE INTO uses VALUES(?, ?, ?)", itemId, change.userId, change.time);
        } else {
            // Closing asks for no role, unlike opening. Otherwise the entry of a user who lost
            // access while the file was open would remain.
            change.db.run("DELETE FROM uses WHERE item = ? AND user = ?", itemId, change.userId);
        }
        change.announce(LocalServiceEvent::use,
                        isOpen ? LocalServiceEvent::added : LocalServiceEvent::removed, itemId,
                        item.folderId);
    });
}

std::vector<HString> LocalService::lockedItems() const {
    return data_->read([](Database& db) { return db.values<HString>("SELECT item FROM locks"); });
}

bool LocalService::isLocked(const HString& itemId) const {
    return data_->read([&](Database& db) {
        return db.value<int>("SELECT 1 FROM locks WHERE item = ?", itemId).has_value();
    });
}

Status LocalService::lock(const HString& itemId, bool locked) {
    return data_->change([&](Change& change) {
        const Item item = change.need<Item>(itemId);
        change.allow(item.folderId, Role::editor);
        if (locked) {
            // Refuses a file that is locked already, so the plain INSERT below doesn't meet an
            // existing lock. A file reserved by another user can't be locked either.
            change.allowWork(itemId);
            change.db.run("INSERT INTO locks VALUES(?, ?)", itemId, change.userId);
        } else {
            // Any editor can unlock a file, not just the user who locked it. Unlocking a file
            // without a lock changes nothing but is still announced.
            change.db.run("DELETE FROM locks WHERE item = ?", itemId);
        }
        change.announce(LocalServiceEvent::lock,
                        locked ? LocalServiceEvent::added : LocalServiceEvent::removed, itemId,
                        item.folderId);
    });
}

std::vector<Invitation> LocalService::invitations() const {
    return data_->read([&](Database& db) {
        // Invitations are addressed to an e-mail address and not to a user id, so they are found
        // through the address of the present user. Capitals don't matter.
        return db.all<Invitation>(
            "WHERE email = (SELECT email FROM users WHERE id = ?) COLLATE NOCASE AND status = 'PENDING' "
            "ORDER BY created",
            data_->actor());
    });
}

std::vector<Invitation> LocalService::openInvitations(const HString& hubId) const {
    return data_->read([&](Database& db) {
        return db.all<Invitation>("WHERE hub = ? AND status = 'PENDING' ORDER BY created", hubId);
    });
}

Status LocalService::invite(Invitation& invitation) {
    return data_->change([&](Change& change) {
        // An invitation without a project is for the whole hub. The inviting user must be an
        // administrator of just the place in question, so a project's administrator can invite to
        // that project.
        const HString place = invitation.projectId.empty() ? invitation.hubId : invitation.projectId;
        change.need<Hub>(invitation.hubId);
        change.allow(place, Role::administrator);
        // Asks for one @ with text before it and at least two parts with a dot between them after
        // it. After the @, "b.c" passes, but "b" and "b..c" don't.
        static const QRegularExpression address(R"(^[^\s@]+@[^\s@.]+(\.[^\s@.]+)+$)");
        if (!address.match(toQString(invitation.email)).hasMatch())
            throw Refusal("INVALID_NAME", StringTable::getLocalizedString(
                                              "LocalService", "NoEmail", "Enter a complete e-mail address."));
        // A row with the role none doesn't count as membership, so such a person can be invited.
        // For a project its own members are checked, which lets a member of the hub be invited to
        // one of its projects.
        if (change.db.value<int>("SELECT 1 FROM members JOIN users ON id = user "
                                 "WHERE place = ? AND role <> ? AND status = 'ACTIVE' AND email = ? COLLATE "
                                 "NOCASE",
                                 place, Role::none, invitation.email))
            throw Refusal("ALREADY_MEMBER",
                          StringTable::getLocalizedString("LocalService", "AlreadyMember",
                                                          "This person is a member already."));
        // A second invitation replaces the first.
        change.db.run(
            "DELETE FROM invitations WHERE hub = ? AND project = ? AND email = ? COLLATE NOCASE AND "
            "status = 'PENDING'",
            invitation.hubId, invitation.projectId, invitation.email);
        // Id, sender, status and time are set here, whatever the caller passed, so a new
        // invitation starts as pending.
        Invitation saved = invitation;
        saved.id = newId();
        saved.fromUserId = change.userId;
        saved.status = "PENDING";
        saved.created = change.time;
        change.db.save(saved);
        change.announce(LocalServiceEvent::invitation, LocalServiceEvent::added, saved.id, place);
        invitation = saved;
    });
}

Status LocalService::answerInvitation(const HString& id, bool accept) {
    return data_->change([&](Change& change) {
        auto invitation = change.need<Invitation>(id);
        const auto user = change.db.one<User>("WHERE id = ?", change.userId);
        // The user is recognized by the address, as in invitations(), since knowing an
        // invitation's id isn't enough to accept it.
        if (!user || QString::fromStdString(user->email)
                             .compare(QString::fromStdString(invitation.email), Qt::CaseInsensitive) != 0)
            throw Refusal("NO_PERMISSION",
                          StringTable::getLocalizedString("LocalService", "OthersInvitation",
                                                          "This invitation is for someone else."));
        // An invitation can be used once, not again after the person was removed.
        if (invitation.status != "PENDING")
            throw Refusal("NO_PERMISSION", StringTable::getLocalizedString(
                                               "LocalService", "InvitationAnswered",
                                               "This invitation has been answered already. Ask for "
                                               "a new one."));
        invitation.status = accept ? "ACCEPTED" : "DECLINED";
        change.db.save(invitation);
        if (accept) {
            const auto join = [&](const HString& place, Role role) {
                // Adds a member, or replaces the role of one who has the role none. Any other role
                // stays: an editor who accepts an invitation as a reader remains an editor.
                change.db.run(
                    "INSERT INTO members VALUES(?, ?, ?, 'ACTIVE') ON CONFLICT DO UPDATE SET role = "
                    "excluded.role, status = excluded.status WHERE role = ?",
                    place, change.userId, role, Role::none);
            };
            // Someone invited to a project also joins its hub, as a reader, because roleAt gives
            // no access to a project without a role in the hub. The role from the invitation then
            // applies to the project alone.
            join(invitation.hubId, invitation.projectId.empty() ? invitation.role : Role::reader);
            if (!invitation.projectId.empty())
                join(invitation.projectId, invitation.role);
            change.announce(LocalServiceEvent::member, LocalServiceEvent::added, change.userId,
                            invitation.hubId);
        }
        change.announce(LocalServiceEvent::invitation, LocalServiceEvent::changed, id, invitation.hubId);
    });
}

std::vector<Job> LocalService::jobs() const {
    return data_->read(
        [&](Database& db) { return db.all<Job>("WHERE owner = ? ORDER BY created DESC", data_->actor()); });
}

std::optional<Job> LocalService::job(const HString& id) const {
    return data_->read([&](Database& db) { return db.one<Job>("WHERE id = ?", id); });
}

Status LocalService::saveJob(Job& job) {
    return data_->change([&](Change& change) {
        const auto known = change.db.one<Job>("WHERE id = ?", job.id);
        Job saved = job;
        if (saved.id.empty())
            saved.id = newId();
        // A known job keeps its owner and creation time, even if another user saves it.
        saved.ownerId = known ? known->ownerId : change.userId;
        saved.created = known ? known->created : change.time;
        saved.modified = change.time;
        change.db.save(saved);
        // Lists show finished jobs for a day.
        constexpr Time day = 24 * 60 * 60 * 1000;
        // Each save clears old jobs of all users, so no separate cleanup is needed. The job just
        // saved was modified now and stays, even if it is finished.
        change.db.run("DELETE FROM jobs WHERE state <> 'IN_PROGRESS' AND modified < ?", change.time - day);
        change.announce(LocalServiceEvent::job, known ? LocalServiceEvent::changed : LocalServiceEvent::added,
                        saved.id, {});
        job = saved;
    });
}

}  // namespace Ks
