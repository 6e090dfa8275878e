#pragma once

#include "Platform/Data/Service/ContentStore.h"
#include "Platform/Data/Service/Database.h"
#include "Platform/Data/Service/LocalService.h"

#include <atomic>
#include <condition_variable>
#include <shared_mutex>
#include <thread>

namespace Ks {

namespace Store {

#define VELTRA_TABLE(Record, table, columnList, ...)                    \
    template <>                                                         \
    struct Table<Record> {                                              \
        static constexpr const char* name = table;                      \
        static constexpr const char* columns = columnList;              \
        static auto fields(Record& r) { return std::tie(__VA_ARGS__); } \
    };

VELTRA_TABLE(User, "users", "id, firstName, lastName, email", r.id, r.firstName, r.lastName, r.email)
VELTRA_TABLE(Hub, "hubs", "id, name, edition, product, region, status, owner, migrated, created", r.id,
             r.name, r.edition, r.product, r.region, r.status, r.ownerId, r.migrated, r.created)
VELTRA_TABLE(Member, "members", "user, role, status", r.userId, r.role, r.status)
VELTRA_TABLE(Project, "projects", "id, hub, name, owner, rootFolder, kind, archived, created, modified", r.id,
             r.hubId, r.name, r.ownerId, r.rootFolderId, r.kind, r.archived, r.created, r.modified)
VELTRA_TABLE(Folder, "folders", "id, project, parent, name, createdBy, created, modified, trashed", r.id,
             r.projectId, r.parentId, r.name, r.createdBy, r.created, r.modified, r.trashed)
VELTRA_TABLE(
    Item, "items",
    "id, folder, project, name, extension, mimeType, subType, tipVersion, milestone, size, createdBy, "
    "modifiedBy, created, modified, trashed",
    r.id, r.folderId, r.projectId, r.name, r.extension, r.mimeType, r.subType, r.tipVersion, r.milestone,
    r.size, r.createdBy, r.modifiedBy, r.created, r.modified, r.trashed)
VELTRA_TABLE(
    Version, "versions",
    "id, item, number, name, size, createdBy, created, description, milestone, milestoneDescription, "
    "properties, content, thumbnail",
    r.id, r.itemId, r.number, r.name, r.size, r.createdBy, r.created, r.description, r.milestone,
    r.milestoneDescription, r.properties, r.content, r.thumbnail)
VELTRA_TABLE(Reference, "refs", "fromVersion, toItem, toVersion, kind, name", r.fromVersionId, r.toItemId,
             r.toVersion, r.kind, r.name)
VELTRA_TABLE(Comment, "comments", "id, item, version, parent, author, text, properties, created, modified",
             r.id, r.itemId, r.version, r.parentId, r.authorId, r.text, r.properties, r.created, r.modified)
VELTRA_TABLE(PublicLink, "publicLinks", "version, id, downloadEnabled, passwordProtected, created, expires",
             r.versionId, r.id, r.downloadEnabled, r.passwordProtected, r.created, r.expires)
VELTRA_TABLE(Job, "jobs", "id, type, state, progress, owner, properties, created, modified", r.id, r.type,
             r.state, r.progress, r.ownerId, r.properties, r.created, r.modified)
VELTRA_TABLE(Reservation, "reservations", "item, user, note, created", r.itemId, r.userId, r.note, r.created)
VELTRA_TABLE(Use, "uses", "item, user, since", r.itemId, r.userId, r.since)
VELTRA_TABLE(Invitation, "invitations", "id, hub, project, email, role, fromUser, status, created", r.id,
             r.hubId, r.projectId, r.email, r.role, r.fromUserId, r.status, r.created)

#undef VELTRA_TABLE

template <>
struct Table<Recent> {
    static constexpr const char* name = "recents JOIN items ON id = item";
    static inline const HString& columns = *new HString(HString(Table<Item>::columns) + ", used");
    static auto fields(Recent& r) { return std::tuple_cat(Table<Item>::fields(r), std::tie(r.opened)); }
};

/// The last error on this thread that reading the data has caused.
inline thread_local Status readError;

/// Why a call is refused. Thrown inside the service only; callers get its status.
class Refusal {
public:
    Refusal(const char* code, IString message) : status(StatusCode::makeError(std::move(message), code)) {}
    explicit Refusal(Status status) : status(std::move(status)) {}
    Status status;
};

/// One change of the data: it happens as a whole or not at all, and is announced afterwards.
class Change {
public:
    Change(Database& database, HString userId) : db(database), userId(std::move(userId)) {}

    Database& db;
    const HString userId;
    Time time = nextTime(db);

    /// Gives what follows a later time. This is needed between two versions of a design, since the versions
    /// of its configurations are found by their time.
    void passTime() { time = nextTime(db); }
    /// The record with this id, or a refusal.
    template <class Record>
    Record need(const HString& id) {
        if (auto record = db.one<Record>("WHERE id = ?", id))
            return *record;
        throw Refusal("NOT_FOUND", missing(Table<Record>::name));
    }
    /// Throws a refusal if the user's role at this place is lower than `role`.
    void allow(const HString& placeId, Role role);
    /// Throws a refusal if the user may not change one of these folders, which are all in this project. They
    /// may be in the trash.
    void allowAll(const std::vector<HString>& folderIds, const HString& projectId);
    /// Throws a refusal if the item is locked or another user has reserved it.
    void allowWork(const HString& itemId);
    /// Throws a refusal if the item is locked. Nobody can rename, move or delete it then.
    void refuseLocked(const HString& itemId);
    void refuseLockedIn(const std::vector<HString>& folderIds);
    /// Notes that something in this folder has changed, also for the folders around it and for its project.
    void touch(const HString& folderId);
    /// Notes when a file or folder was deleted.
    void noteDeletion(const HString& id) {
        db.run("INSERT OR REPLACE INTO deletions VALUES(?, ?)", id, time);
    }
    /// Ends the user's reservations and locks in a hub or project if the user can no longer edit there.
    /// Otherwise nobody could save these files.
    void endReservations(const HString& placeId, const HString& ofUser);
    /// Does the same for files that were moved to another place, for all users.
    void endReservations(const std::vector<Item>& moved);
    /// Ends the user's own reservation of a file that he deletes, or of all files directly in a deleted
    /// folder. He doesn't work on them any more, and the saves of others would wait for him.
    void endOwnReservations(const HString& deletedId);
    /// Called when a version no longer uses a stored file. If no other does, the next start deletes it.
    void release(const HString& content) { db.run("INSERT OR IGNORE INTO released VALUES(?)", content); }
    void announce(LocalServiceEvent::Kind kind, LocalServiceEvent::Action action, const HString& id,
                  const HString& placeId) {
        events.emplace_back(kind, action, id, placeId, userId);
    }

    std::vector<LocalServiceEvent> events;

private:
    /// Returns a later time than that of the last version, even within a millisecond or after the clock was
    /// set back, since earlier versions find their components by it.
    static Time nextTime(Database& db);
    static IString missing(std::string_view table);
};

/// Notes this version in those that show it only because it was the newest at their time, and whose time will
/// lead to another one from now on.
void keepShown(Change& change, const Version& version);

/// For operations outside the service's class: runs `body` as one change, whose refusal becomes the status.
Status makeChange(const std::function<void(Change&)>& body);

/// What a user may do at a hub, project or folder. In an archived project, and in all projects of a read-only
/// hub, everybody is at most a reader; `evenArchived` returns the role without this limit.
Role roleAt(Database& db, const HString& userId, const HString& placeId, bool evenArchived = false);

/// The form in which names are stored: without blanks around them, and with "ä" as one character. Names of
/// files may have two for it, and would not be found when the user types "ä".
HString usualName(const HString& name);
/// Returns a name in its `usualName` form, and refuses an empty one. Everything else is allowed: names are
/// never paths.
HString checkedName(const HString& name);

/// `name`, or "name (2)" and so on when `taken` says so.
HString freeName(const HString& name, const std::function<bool(const HString&)>& taken);

}  // namespace Store

struct LocalService::Data {
    using Database = Store::Database;

    /// Runs `body(Change&)` in a transaction. Its errors, those of the disk and of the database become the
    /// status.
    template <class Body>
    Status change(Body&& body) {
        return guarded([&] { transact(std::forward<Body>(body)); });
    }

    /// Answers `body(Database&)`, or an empty value when the data can't be read. All its queries see the same
    /// state.
    template <class Body>
    auto read(Body&& body) -> decltype(body(std::declval<Database&>())) {
        decltype(body(std::declval<Database&>())) result{};
        const Status status = guarded([&] {
            const auto reader = borrowReader();
            result = body(*reader);
        });
        if (status.isError())
            Store::readError = status;
        report(status);
        return result;
    }

    HString actor() const;
    void ensureOpen();
    void checkFolder() const;
    void openHere(const std::filesystem::path& folder, int wait);
    void closeHere();
    void keepLastKnown(bool keep);

    std::mutex opening;
    /// The thread that is opening the data and may use them before all others.
    std::atomic<std::thread::id> opener;
    std::filesystem::path folder;
    std::atomic<bool> isOpen{false};
    bool closed = false;
    int lock = -1;
    /// Shared, since an upload can still be adding a file when the service is opened again.
    std::shared_ptr<Store::ContentStore> contents;
    /// What the user has to know about the data that was opened.
    Status warnings;
    std::atomic<bool> toldDamage{false};

    mutable std::shared_mutex signedInMutex;
    HString signedIn;

    // How the service answers. Text commands make it slow or let it fail, to try out what happens then.
    struct Answers {
        enum Mode { good, slow, failing, nonsense, absent } mode = good;
        int milliseconds = 0;
        HString operation;  // the only one that is slow or fails; empty for all
        int code = 503;     // the HTTP code of failed calls

        bool concern(std::string_view asked) const {
            return mode != good && (operation.empty() || operation == asked);
        }
    };
    std::mutex answersMutex;
    std::condition_variable answersChanged;
    Answers answers;
    /// The simulated error with which all changes fail, as a code of the database. 0 for none.
    std::atomic<int> diskError{0};

    Status guarded(const std::function<void()>& work);

private:
    void openDatabase(const std::filesystem::path& file);
    void closeDatabase();
    /// Called before each change and before closing. If the file of the database was deleted, writes it
    /// again, since everything would otherwise be lost.
    void keepDatabase();
    /// A connection that still reads the present state after later changes.
    std::unique_ptr<Database> presentState() const;
    /// Called before a database is created. If a former one was lost, puts its log and stored files aside.
    void startOver();
    /// Deletes the stored files that this database has released, and puts aside what it doesn't know.
    void tidyContents();
    /// Notes the stored files of versions that were then refused or cancelled as released.
    void noteRefused();
    /// Puts the log of changes aside if it belongs to another database. After a crash, a backup may have been
    /// copied over the files here.
    void checkLog();
    void putLogAside();
    /// Gives the database a new id and starts its log, beside which a file has the same id.
    void beginLog();
    void putAside(const std::vector<std::filesystem::path>& files, const IString& reason,
                  const IString& advice = {});
    /// Gives the database a new seal and returns it. `LocalServiceContents.cpp` explains seals.
    HString renewSeal();
    Status damagedDatabase();
    /// Fills an empty database: the local user with a team, projects and sample designs.
    void makeFirstContent();
    void transact(const std::function<void(Store::Change&)>& body);
    static void report(const Status& status);
    std::shared_ptr<Database> borrowReader();

    std::filesystem::path file;
    std::mutex writing;
    std::unique_ptr<Database> writer;
    /// The id in the header of the database's file. It changes if a backup is copied over the open file.
    int fileId = 0;
    std::mutex reading;
    /// Idle connections. A connection in use returns to the list that it was taken from. A new database gets
    /// a new list.
    using Readers = std::vector<std::unique_ptr<Database>>;
    std::shared_ptr<Readers> readers = std::make_shared<Readers>();
    /// The connection for `LastKnownData`. It reads the state from the moment when the program went offline.
    std::unique_ptr<Database> lastKnown;
    /// A copy of that state, for restarts. It stays until the program is online again.
    static constexpr const char* lastKnownName = "last known.db";
    /// The file with the id of the database to which the log belongs. It exists only while there is a log.
    static constexpr const char* logOwnerName = "service.db-wal-owner";
    /// Writes that copy, since this can take seconds with many projects.
    std::jthread copying;
};

}  // namespace Ks
