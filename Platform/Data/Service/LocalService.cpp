/*
 * Opens the data folder for one process at a time, and runs reads and changes of its SQLite
 * database. A lock file guards the folder; `openHere` makes the first content if needed, and
 * `ensureOpen` opens the folder at first use. Changes go one after another through `transact` on a
 * single writing connection, while `borrowReader` lends other connections to readers. Inner
 * methods throw refusals and database errors, which `guarded` turns into a status. Thread-local
 * variables hold the acting user and the running change. The last part imitates slow, failing or
 * absent answers of a service and a full disk.
 */
#include "Platform/Data/Service/LocalServiceData.h"

#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/SharedFiles.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Thread.h"
#include "Platform/Data/Session/Accounts.h"
#include "Platform/Data/Session/NetworkMonitor.h"

#include <QtCore/QScopedValueRollback>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace Ks {

namespace {

IString text(const HString& key, const HString& otherwise) {
    return StringTable::getLocalizedString("LocalService", key, otherwise);
}

// Stored in the database as "user_version". `openDatabase` refuses files with a higher number, and
// `keepLastKnown` reuses a copy only if its number is equal. Tables and columns that are added
// under the same number must be added to existing files at each opening.
constexpr int schemaVersion = 1;

// Two folders in one folder can't have the same name, and two files can't have the same name and extension,
// unless one of them is deleted.
constexpr const char* schema = R"(
CREATE TABLE settings(name TEXT PRIMARY KEY, value TEXT);
CREATE TABLE users(id TEXT PRIMARY KEY, firstName TEXT, lastName TEXT, email TEXT);
CREATE TABLE hubs(id TEXT PRIMARY KEY, name TEXT, edition TEXT, product TEXT, region TEXT, status TEXT, owner TEXT,
    migrated INTEGER, created INTEGER);
CREATE TABLE members(place TEXT, user TEXT, role INTEGER, status TEXT, PRIMARY KEY(place, user)) WITHOUT ROWID;
CREATE TABLE projects(id TEXT PRIMARY KEY, hub TEXT, name TEXT, owner TEXT, rootFolder TEXT, kind TEXT,
    archived INTEGER, created INTEGER, modified INTEGER);
CREATE INDEX projectsOfHub ON projects(hub);
CREATE TABLE folders(id TEXT PRIMARY KEY, project TEXT, parent TEXT, name TEXT, createdBy TEXT, created INTEGER,
    modified INTEGER, trashed INTEGER);
CREATE UNIQUE INDEX foldersOfFolder ON folders(parent, name) WHERE trashed = 0 AND parent <> '';
CREATE INDEX allFoldersOfFolder ON folders(parent);
CREATE TABLE folderRoles(folder TEXT, user TEXT, role INTEGER, PRIMARY KEY(folder, user)) WITHOUT ROWID;
CREATE TABLE items(id TEXT PRIMARY KEY, folder TEXT, project TEXT, name TEXT, extension TEXT, mimeType TEXT,
    subType TEXT, tipVersion INTEGER, milestone TEXT, size INTEGER, createdBy TEXT, modifiedBy TEXT, created INTEGER,
    modified INTEGER, trashed INTEGER);
CREATE UNIQUE INDEX itemsOfFolder ON items(folder, name, extension) WHERE trashed = 0;
CREATE INDEX allItemsOfFolder ON items(folder);
CREATE TABLE versions(id TEXT PRIMARY KEY, item TEXT, number INTEGER, name TEXT, size INTEGER, createdBy TEXT,
    created INTEGER, description TEXT, milestone TEXT, milestoneDescription TEXT, properties TEXT, content TEXT,
    thumbnail TEXT);
CREATE INDEX versionsOfItem ON versions(item, number);
CREATE TABLE requests(id TEXT PRIMARY KEY, version TEXT) WITHOUT ROWID;
CREATE TABLE refs(fromVersion TEXT, toItem TEXT, toVersion INTEGER, kind TEXT, name TEXT);
CREATE INDEX refsFrom ON refs(fromVersion);
CREATE INDEX refsTo ON refs(toItem);
CREATE TABLE recents(user TEXT, item TEXT, used INTEGER, PRIMARY KEY(user, item)) WITHOUT ROWID;
CREATE INDEX recentsByTime ON recents(user, used);
CREATE TABLE comments(id TEXT PRIMARY KEY, item TEXT, version INTEGER, parent TEXT, author TEXT, text TEXT,
    properties TEXT, created INTEGER, modified INTEGER);
CREATE INDEX commentsOfItem ON comments(item);
CREATE TABLE publicLinks(id TEXT, version TEXT PRIMARY KEY, downloadEnabled INTEGER, passwordProtected INTEGER,
    created INTEGER, expires INTEGER);
CREATE TABLE linkPasswords(version TEXT PRIMARY KEY, salt TEXT, hash TEXT);
CREATE TABLE jobs(id TEXT PRIMARY KEY, type TEXT, state TEXT, progress INTEGER, owner TEXT, properties TEXT,
    created INTEGER, modified INTEGER);
CREATE TABLE reservations(item TEXT PRIMARY KEY, user TEXT, note TEXT, created INTEGER);
CREATE TABLE invitations(id TEXT PRIMARY KEY, hub TEXT, project TEXT, email TEXT, role INTEGER, fromUser TEXT,
    status TEXT, created INTEGER);
)";

// Empty means that the thread acts for the signed-in user. `LocalServiceActor` sets and restores
// it.
thread_local HString actingUser;
thread_local bool readsLastKnown = false;
/// Locked while a change writes a new seal, first into the database and then beside the stored files. Only
/// changes of versions need one. `LocalServiceContents.cpp` explains seals.
std::mutex sealing;
/// The change that this thread is making. Calls that the thread makes meanwhile belong to the same change.
thread_local Store::Change* runningChange = nullptr;

// `noteHolder` writes this mark, and a second program compares it byte for byte, so both must use
// the same text.
constexpr std::string_view scriptsMark = "script";

/// Writes into the lock file whether a script has the lock, so that other programs can tell their users.
void noteHolder(int lock) {
    const std::string_view mark =
        CommandLineMgr::get()->actionInCommandLine("execute") ? scriptsMark : std::string_view();
    // The file is emptied first, since a former holder may have left its mark. A failure is
    // ignored, because just the wording of another program's message depends on it.
    [[maybe_unused]] const bool noted =
        ::ftruncate(lock, 0) == 0 && ::pwrite(lock, mark.data(), mark.size(), 0) >= 0;
}

Store::Refusal refusalOfSecondProgram(int lock) {
    std::array<char, scriptsMark.size()> mark{};
    // Reading needs no lock. An empty file gives fewer bytes than the mark has, and so means that
    // the application itself is running.
    if (::pread(lock, mark.data(), mark.size(), 0) == ssize_t(mark.size()) &&
        std::string_view(mark.data(), mark.size()) == scriptsMark)
        return {"SCRIPT_RUNNING",
                text("ScriptRunning",
                     "A script is working with this data. Start again when it has ended, or use another data "
                     "folder with the option -data.")};
    return {"ALREADY_RUNNING", text("AlreadyRunning",
                                    "The application is already running with this data. Use the "
                                    "open window, or close it and start again.")};
}

/// Locks the folder. The system removes the lock when this process ends in any way. Other processes that it
/// has forked, such as those of a Python script, don't keep the lock.
int lockFolder(const fs::path& folder, int wait) {
    std::error_code error;
    fs::create_directories(folder, error);
    if (error)
        throw Store::Refusal(FileUtil::failure(folder, error.value()));
    FileUtil::makePrivate(folder);
    const int lock = ::open((folder / "lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (lock < 0)
        throw Store::Refusal(FileUtil::failure(folder, errno));
    // Tries again every 50 milliseconds. With `wait` 0 there is a single try; with 120 there are
    // four, at about 0, 50, 100 and 150 milliseconds, before the refusal.
    for (int waited = 0; ::flock(lock, LOCK_EX | LOCK_NB) != 0; waited += 50) {
        if (waited >= wait) {
            // The mark is read through this descriptor, so it must happen before the descriptor is
            // closed.
            const auto refusal = refusalOfSecondProgram(lock);
            ::close(lock);
            throw refusal;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    noteHolder(lock);
    // A lock of `flock` belongs to the open file, which a forked child shares. The child therefore
    // closes its own descriptor, which doesn't unlock the file for the parent; O_CLOEXEC does the
    // same for programs that are started. The handler can't capture anything, so the descriptor is
    // in a static variable.
    static std::atomic<int> held;
    held = lock;
    [[maybe_unused]] static const int registered =
        ::pthread_atfork(nullptr, nullptr, [] { ::close(held.exchange(-1)); });
    return lock;
}

Status statusOf(const Store::DatabaseError& error) {
    // SQLite puts details into the higher bits of extended codes. The lowest byte is the general
    // kind: 2067, a violated unique index, gives 19, which is SQLITE_CONSTRAINT.
    switch (error.code & 0xff) {
        case SQLITE_FULL:
            return StatusCode::makeError(
                text("DiskFull",
                     "The disk is full. Nothing was lost, but no more changes can be stored until there is "
                     "room on the one with the folder ") +
                    ToIString(PathInfo::userDataDirectory()),
                "DISK_FULL");
        case SQLITE_READONLY:
        case SQLITE_CANTOPEN:
        case SQLITE_IOERR:
            return StatusCode::makeError(text("CannotWrite",
                                              "The data folder cannot be written to, so that no changes "
                                              "can be stored. Check this folder: ") +
                                             ToIString(PathInfo::userDataDirectory()),
                                         "FILE");
        // The unique indexes of folders and items report a name that is in use this way.
        // Violations of other constraints get the same message.
        case SQLITE_CONSTRAINT:
            return StatusCode::makeError(text("NameTaken",
                                              "There is already something with this name. Choose another "
                                              "name."),
                                         "NAME_TAKEN");
        default:
            return StatusCode::makeError(
                text("DatabaseError", "The stored data could not be used: ") + ToIString(error.what()),
                "DATABASE");
    }
}

}  // namespace

LocalService::LocalService() : data_(std::make_unique<Data>()) {}
LocalService::~LocalService() = default;

LocalService* LocalService::get() {
    static auto* instance = new LocalService;
    return instance;
}

// Closes what is open first, so it can also be used to change to another folder. A failed opening
// is closed again, which releases the lock of the folder. Even a successful opening can return
// something: the warnings that were gathered meanwhile, which are handed over once.
Status LocalService::open(const fs::path& folder, int wait) {
    const std::lock_guard lock(data_->opening);
    data_->closeHere();
    const Status status = data_->guarded([&] { data_->openHere(folder, wait); });
    if (status.isOk())
        return std::exchange(data_->warnings, {});
    data_->closeHere();
    return status;
}

void LocalService::close() {
    SharedFiles::get()->finish();
    const std::lock_guard lock(data_->opening);
    data_->closeHere();
    // Keeps `ensureOpen` from opening the data again for a late call. A successful `open` resets
    // it.
    data_->closed = true;
}

bool LocalService::isOpen() const {
    return data_->isOpen;
}

Status LocalService::checkFolder() const {
    return data_->guarded([this] { data_->checkFolder(); });
}

/// Throws an error if the data folder is missing or was replaced: its lock file is then not the one that this
/// program holds.
void LocalService::Data::checkFolder() const {
    struct stat held {
    }, found{};
    // Device and inode identify the file itself. If the folder was deleted and made anew, its lock
    // file has the same path but isn't the file that is held here. Without a held lock there is
    // nothing to compare.
    if (lock >= 0 && (::fstat(lock, &held) != 0 || ::stat((folder / "lock").c_str(), &found) != 0 ||
                      held.st_dev != found.st_dev || held.st_ino != found.st_ino))
        throw Store::DatabaseError(SQLITE_CANTOPEN, "The data folder is away.");
}

void LocalService::Data::openHere(const fs::path& where, int wait) {
    folder = where.empty() ? PathInfo::userDataDirectory() / "service" : where;
    lock = lockFolder(folder, wait);
    contents = std::make_shared<Store::ContentStore>(folder / "contents");
    // While the data is being opened, `isOpen` is still false. Calls that this thread makes for
    // the first content must pass `ensureOpen` nevertheless, or they would try to open the data
    // once more.
    opener = std::this_thread::get_id();

    // The first content is stored in one step, so an interrupted first start begins again.
    const fs::path target = folder / "service.db";
    // A missing or empty database means a first start. The content is made in another file, which
    // is closed, flushed to the disk and then renamed. If the program ends before the renaming,
    // the next start finds no "service.db", deletes the unfinished file and begins again.
    if (!fs::exists(target) || fs::is_empty(target)) {
        startOver();
        const fs::path first = folder / "first.db";
        fs::remove(first);
        openDatabase(first);
        makeFirstContent();
        closeDatabase();
        if (const Status kept = FileUtil::flush(first); kept.isError())
            throw Store::Refusal(kept);
        fs::rename(first, target);
    }
    checkLog();
    openDatabase(target);
    tidyContents();
    report(Accounts::get()->restoreOwner());
    opener = std::thread::id();
    closed = toldDamage = false;
    // Set after the database is ready, since `ensureOpen` tests it without a lock and lets other
    // threads go on at once.
    isOpen = true;
    // Separates stored files from the user's files, which a killed program may have left linked.
    SharedFiles::get()->separate(folder / "contents");
}

void LocalService::Data::openDatabase(const fs::path& databaseFile) {
    file = databaseFile;
    writer = std::make_unique<Database>(file, false);
    FileUtil::makePrivate(file);
    // The first content is flushed at its end, and needs no log. Later, each commit is on the disk before its
    // call returns.
    const bool isFirst = file.filename() == "first.db";
    // SQLite gives 0 for a file in which no version was set. That is right for the new "first.db",
    // but "service.db" gets its name when it is complete, so there 0 counts as damage.
    const auto version = writer->value<int>("PRAGMA user_version").value_or(0);
    if (version > schemaVersion)
        throw Store::Refusal("DATABASE", text("NewerData",
                                              "This data was written by a newer version of the "
                                              "application. Install that version to open it."));
    if (version <= 0 && !isFirst)
        throw Store::Refusal(damagedDatabase());
    if (isFirst)
        writer->script("PRAGMA journal_mode = MEMORY; PRAGMA synchronous = OFF;");
    else
        beginLog();
    // The tables and the version number are committed together, so a file with this number has all
    // of these tables.
    if (version == 0)
        writer->script((HString("BEGIN IMMEDIATE;") + schema +
                        "PRAGMA user_version = " + std::to_string(schemaVersion) + "; COMMIT;")
                           .c_str());
    // These tables came without a new schema version. The statements run at each opening and
    // change nothing if the tables exist.
    writer->script(
        "CREATE TABLE IF NOT EXISTS uses(item TEXT, user TEXT, since INTEGER, PRIMARY KEY(item, user));"
        "CREATE TABLE IF NOT EXISTS locks(item TEXT PRIMARY KEY, user TEXT);"
        "CREATE TABLE IF NOT EXISTS deletions(id TEXT PRIMARY KEY, time INTEGER) WITHOUT ROWID;"
        "CREATE TABLE IF NOT EXISTS released(content TEXT PRIMARY KEY) WITHOUT ROWID;");
    // Earlier program versions didn't store who has locked a file.
    if (!writer->value<int>("SELECT 1 FROM pragma_table_info('locks') WHERE name = 'user'"))
        writer->script("ALTER TABLE locks ADD COLUMN user TEXT;");
    // These indexes are for the lists of large folders, which are sorted by name and show milestones, for the
    // search in projects, and for noticing that the clock was set back.
    writer->script(
        "CREATE INDEX IF NOT EXISTS itemsByName ON items(folder, name COLLATE NOCASE) WHERE trashed = 0;"
        "CREATE INDEX IF NOT EXISTS itemsOfProject ON items(project);"
        "CREATE INDEX IF NOT EXISTS versionsByTime ON versions(created);"
        "CREATE INDEX IF NOT EXISTS milestonesOfItem ON versions(item, number) WHERE milestone <> '';");
    fileId = writer->fileId();
}

void LocalService::Data::closeDatabase() {
    // Waits until a running copy has ended, since it reads from this database. Unlike
    // `keepLastKnown`, this doesn't ask the copy to stop.
    if (copying.joinable())
        copying.join();
    const std::scoped_lock all(writing, reading, sealing);
    // Starts a new list instead of emptying the old one. Connections that are still lent return to
    // the list they came from and are closed with it, so none of them is reused for a database
    // that is opened later.
    readers = std::make_shared<Readers>();
    lastKnown.reset();
    writer.reset();
    std::error_code ignored;
    // SQLite deletes its log when the last connection closes properly. If the log is still there,
    // the file that notes its owner must stay with it.
    if (!folder.empty() && !fs::exists(folder / "service.db-wal", ignored))
        fs::remove(folder / logOwnerName, ignored);
}

// The transaction is left open on purpose: the connection keeps showing this state, whatever is
// committed later, until it is destroyed.
std::unique_ptr<Store::Database> LocalService::Data::presentState() const {
    auto reader = std::make_unique<Database>(file, true);
    reader->script("BEGIN");
    reader->value<int>("SELECT 1 FROM hubs");  // a transaction sees the state at its first query
    return reader;
}

// Provides the state that the user interface can read without waiting for the data to be current.
// A usable copy from before is opened as it is and not renewed. Otherwise a connection that stays
// at the present state serves at once, while a thread writes the copy for later. If `keep` is
// false, the copy is deleted.
void LocalService::Data::keepLastKnown(bool keep) {
    copying = {};  // stops an unfinished copy
    lastKnown.reset();
    report(guarded([&] {
        ensureOpen();
        const fs::path kept = folder / lastKnownName;
        if (!keep) {
            fs::remove(kept);
            return;
        }
        // A copy from before an update of the program may lack columns.
        if (fs::exists(kept) && Database(kept, true).value<int>("PRAGMA user_version") == schemaVersion) {
            lastKnown = std::make_unique<Database>(kept, true);
            return;
        }
        lastKnown = presentState();
        // The thread gets a connection of its own, as `lastKnown` is in use by readers meanwhile.
        // It writes under another name and renames the file after flushing, so a file with the
        // final name is complete. A stopped copy is deleted.
        copying = std::jthread([this, kept, from = presentState()](const std::stop_token& stop) {
            report(guarded([&] {
                const fs::path copy = kept.string() + ".new";
                fs::remove(copy);
                if (!from->copyTo(copy, stop)) {
                    fs::remove(copy);
                    return;
                }
                FileUtil::makePrivate(copy);
                if (const Status flushed = FileUtil::flush(copy); flushed.isError())
                    throw Store::Refusal(flushed);
                fs::rename(copy, kept);
            }));
        });
    }));
}

void LocalService::Data::closeHere() {
    // The exchange lets the last work on the database happen once, and skips it if opening has
    // failed halfway. In that case there are just connections and the lock to release.
    if (isOpen.exchange(false)) {
        report(guarded([this] {
            const std::lock_guard guard(writing);
            // Throws if the folder was replaced, so that nothing more is written into it. The
            // error is logged, and closing goes on.
            checkFolder();
            keepDatabase();
            noteRefused();
        }));
    }
    opener = std::thread::id();
    closeDatabase();
    // Released last, so that another program can't open the data while this one still has
    // connections to it.
    if (lock >= 0)
        ::close(lock);
    lock = -1;
}

void LocalService::Data::ensureOpen() {
    if (isOpen || opener.load() == std::this_thread::get_id())
        return;
    const std::lock_guard guard(opening);
    // Tested again, because another thread may have opened the data while this one waited for the
    // lock.
    if (isOpen)
        return;
    if (closed)
        throw Store::Refusal("CLOSED", text("Closed", "The application is closing."));
    try {
        // The empty path stands for the usual folder, and no time is spent on waiting for another
        // program. After a failure everything is released, so the next call can try again.
        openHere({}, 0);
    } catch (...) {
        closeHere();
        throw;
    }
}

// Turns the errors that the inner methods throw into a status. Exceptions of other kinds pass
// through to the caller.
Status LocalService::Data::guarded(const std::function<void()>& work) {
    try {
        work();
        return {};
    } catch (const Store::Refusal& refusal) {
        return refusal.status;
    } catch (const Store::DatabaseError& error) {
        // An error of the database doesn't always tell the reason, so its file and the disk are checked.
        std::error_code ignored;
        const int kind = error.code & 0xff;
        if (kind == SQLITE_CORRUPT || kind == SQLITE_NOTADB || (isOpen && fs::is_empty(file, ignored)))
            return damagedDatabase();
        constexpr std::uintmax_t tooLittle = 64 << 10;
        // A full disk can show itself as a general input or output error. With less than 64 KiB
        // free, the user is told that the disk is full. If the free space can't be found out, the
        // library gives the highest number, and the original error is reported.
        if ((kind == SQLITE_IOERR || kind == SQLITE_CANTOPEN) &&
            fs::space(folder, ignored).available < tooLittle)
            return statusOf({SQLITE_FULL, error.what()});
        return statusOf(error);
    } catch (const fs::filesystem_error& error) {
        return FileUtil::failure(error.path1(), error.code().value());
    }
}

void LocalService::Data::report(const Status& status) {
    if (status.isError())
        appLog(LogType::error, L"LocalService::" + status.toString());
}

// Runs a change as one transaction: everything in `body` is stored, or nothing if it throws. The
// order matters: commit first, then seal the stored files, then tell the listeners.
void LocalService::Data::transact(const std::function<void(Store::Change&)>& body) {
    if (diskError)
        throw Store::DatabaseError(diskError, "");
    // A call inside a change belongs to it. It must not wait for `close`, which waits for the change.
    if (runningChange)
        return body(*runningChange);
    ensureOpen();
    checkFolder();
    // The first content is made before anybody else can read the data, so it needs no events.
    const bool isKnown = opener.load() != std::this_thread::get_id();
    std::vector<LocalServiceEvent> events;
    HString seal;
    // Declared outside the block, so that it stays locked after `writing` is released. Other
    // changes can then go on while the seal is written beside the files, but the next change that
    // needs a seal waits, and seals reach the files in the order of their commits.
    std::unique_lock sealed(sealing, std::defer_lock);
    {
        const std::lock_guard lock(writing);
        // The data may have been closed between `ensureOpen` and getting the lock.
        if (!writer)
            throw Store::Refusal("CLOSED", text("Closed", "The application is closing."));
        keepDatabase();
        writer->begin();
        Store::Change change(*writer, actor());
        const QScopedValueRollback running(runningChange, &change);
        try {
            body(change);
            const bool usesContents = isKnown && std::ranges::any_of(change.events, [](const auto& event) {
                                          return event.kind == LocalServiceEvent::version;
                                      });
            if (usesContents) {
                sealed.lock();
                // The stored files may have the database's former seal after a power cut, but no older one.
                report(contents->keepSeal());
                seal = renewSeal();
            }
            writer->commit();
        } catch (...) {
            writer->rollBack();
            throw;
        }
        // Taken after the commit, so listeners don't hear of a change that was rolled back.
        if (isKnown)
            events = std::move(change.events);
    }
    if (sealed) {
        // The change is already committed here, so a failure is logged and not returned as an
        // error of the change.
        const Status status = contents->seal(seal);
        sealed.unlock();
        report(status);
    }
    // Listeners act for the signed-in user, even if the change was made for another one.
    const LocalServiceActor listener{HString()};
    // By now `writing` is unlocked and `runningChange` is restored, so a listener can make a
    // change of its own.
    for (const LocalServiceEvent& event : events)
        LocalServiceEventSource::get()->fireChanged(event);
}

Status LocalService::atomically(const std::function<Status()>& work) {
    return data_->change([&](Store::Change&) {
        // Thrown, because a status that is merely returned would let the transaction commit. If
        // this runs inside another change, there is no separate rollback: the outer work must pass
        // the error on to undo its own earlier steps.
        if (const Status status = work(); status.isError())
            throw Store::Refusal(status);
    });
}

Status Store::makeChange(const std::function<void(Change&)>& body) {
    return LocalService::get()->atomically([&] {
        // The pointer is set here, since `transact` sets it before it runs any work.
        body(*runningChange);
        return Status();
    });
}

std::shared_ptr<Store::Database> LocalService::Data::borrowReader() {
    // Within a change, reads use the writing connection and so see what the change has written but
    // not yet committed. The empty deleter leaves the connection with its owner.
    if (runningChange)
        return {&runningChange->db, [](Database*) {}};
    // Comes before `ensureOpen`, so the user interface doesn't wait for the data to be opened.
    if (readsLastKnown && isUIThread() && lastKnown)
        return {lastKnown.get(), [](Database*) {}};
    ensureOpen();
    std::unique_ptr<Database> reader;
    std::shared_ptr<Readers> idle;
    {
        const std::lock_guard lock(reading);
        // The list is remembered together with the connection, because `closeDatabase` may replace
        // `readers` before the connection comes back.
        idle = readers;
        if (!idle->empty()) {
            reader = std::move(idle->back());
            idle->pop_back();
        }
    }
    if (!reader) {
        reader = std::make_unique<Database>(file, true);
        reader->script("PRAGMA cache_size = -16000;");  // kilobytes, for the items of a large folder
    }
    // All queries of one `read` see the same state.
    reader->run("BEGIN");
    // Returning a connection ends its transaction first; an idle one would otherwise hold on to an
    // old state. Then it goes back to its list for the next reader.
    return {reader.release(), [this, idle](Database* returned) {
                returned->rollBack();
                const std::lock_guard lock(reading);
                idle->emplace_back(returned);
            }};
}

HString LocalService::Data::actor() const {
    // The acting user of the thread comes first. The signed-in user is shared by all threads and
    // is therefore read under a lock.
    if (!actingUser.empty())
        return actingUser;
    const std::shared_lock lock(signedInMutex);
    return signedIn;
}

void LocalService::signIn(const HString& userId) {
    const std::unique_lock lock(data_->signedInMutex);
    data_->signedIn = userId;
}

HString LocalService::currentUserId() const {
    return data_->actor();
}

HString LocalService::localUserId() const {
    return data_->read([](Store::Database& db) {
        return db.value<HString>("SELECT value FROM settings WHERE name = 'localUser'").value_or("");
    });
}

// Remembers the former user, so actors can be nested. Each must end on the thread that made it, in
// reverse order.
LocalServiceActor::LocalServiceActor(const HString& userId) : former_(std::exchange(actingUser, userId)) {}
LocalServiceActor::~LocalServiceActor() {
    actingUser = former_;
}

bool LocalServiceActor::isActing() {
    return !actingUser.empty();
}

void LocalService::keepLastKnown(bool keep) {
    data_->keepLastKnown(keep);
}

// Has an effect on the UI thread alone, and only while there is a last known state; elsewhere
// `borrowReader` ignores the wish.
LastKnownData::LastKnownData(bool isWanted) : former_(std::exchange(readsLastKnown, isWanted)) {}
LastKnownData::~LastKnownData() {
    readsLastKnown = former_;
}

LocalServiceEventSource* LocalServiceEventSource::get() {
    static auto* instance = new LocalServiceEventSource;
    return instance;
}

// Sends each event twice: first marked for listeners on any thread, then unchanged to
// `serviceChanged`. A listener that implements both methods hears of the change twice.
void LocalServiceEventSource::fireChanged(const LocalServiceEvent& event) {
    LocalServiceEvent atOnce(event.kind, event.action, event.id, event.placeId, event.userId, true);
    fire(&LocalServiceEventSite::serviceChangedOnAnyThread, atOnce);
    LocalServiceEvent later = event;
    fire(&LocalServiceEventSite::serviceChanged, later);
}

namespace {

bool isConnected() {
    return OS::NetworkMonitor::get()->getStatus() == OS::NetworkMonitor::connected;
}

Status noAnswer() {
    return StatusCode::makeError(
        text("NoAnswer", "The service does not answer. Check the connection and try again in a moment."),
        "CB_RTO");
}

}  // namespace

// Imitates how a service answers this operation. Time counts from `asked`, so work done since then
// shortens the wait: with 3000 milliseconds and a question one second ago, it waits for two more
// at most.
Status LocalService::answer(std::string_view operation, std::chrono::steady_clock::time_point asked) const {
    using Answers = Data::Answers;
    constexpr auto patience = std::chrono::seconds(10);
    if (!isConnected())
        return noAnswer();
    std::unique_lock lock(data_->answersMutex);
    const Answers& answers = data_->answers;
    const auto wait = [&, mode = answers.mode, milliseconds = answers.milliseconds](auto time) {
        // Waits in short steps, since cancelling the work doesn't wake this thread. Slow answers can have
        // ended and begun again with another time before it wakes.
        using Clock = std::chrono::steady_clock;
        while (answers.mode == mode && answers.milliseconds == milliseconds && answers.concern(operation) &&
               !Progress::current().isCancelled() && Clock::now() < asked + time)
            data_->answersChanged.wait_until(
                lock, std::min(asked + time, Clock::now() + std::chrono::milliseconds(50)));
        return !answers.concern(operation);
    };
    if (!answers.concern(operation))
        return {};
    // If the mode is still slow, the answer is good even if its time was changed during the wait.
    // If it became another mode that concerns the operation, the checks below decide.
    if (answers.mode == Answers::slow &&
        (wait(std::chrono::milliseconds(answers.milliseconds)) || answers.mode == Answers::slow))
        return Progress::current().isCancelled() ? LongWork::cancelled() : Status();
    if (answers.mode == Answers::nonsense)
        return StatusCode::makeError(
            text("Nonsense", "The service gave an answer that can't be understood. Try again in a moment."),
            "CB_NONSENSE");
    // The service may come back within the ten seconds, and the operation then succeeds. Failing
    // answers get here too, but are refused without a wait.
    if (answers.mode == Answers::absent && wait(patience))
        return {};
    return Progress::current().isCancelled() ? LongWork::cancelled() : noAnswer();
}

// Gives a code at once and doesn't wait. Slow and nonsensical answers count as 200 here; their
// effects come from `answer`.
int LocalService::answerCode(std::string_view operation) const {
    constexpr int none = 28;
    if (!isConnected())
        return none;
    const std::lock_guard lock(data_->answersMutex);
    const Data::Answers& answers = data_->answers;
    if (!answers.concern(operation))
        return 200;
    return answers.mode == Data::Answers::absent    ? none
           : answers.mode == Data::Answers::failing ? answers.code
                                                    : 200;
}

bool LocalService::answersAtOnce(std::string_view operation) const {
    const std::lock_guard lock(data_->answersMutex);
    return isConnected() && !data_->answers.concern(operation);
}

Status LocalService::answers(const HString& how, int milliseconds, const HString& operation) {
    static const std::map<HString, Data::Answers::Mode> modes = {{"good", Data::Answers::good},
                                                                 {"slow", Data::Answers::slow},
                                                                 {"failing", Data::Answers::failing},
                                                                 {"nonsense", Data::Answers::nonsense},
                                                                 {"absent", Data::Answers::absent}};
    const int code = std::atoi(how.c_str());
    // A number from 400 to 599 selects the failing mode with that code: "404" fails with 404. The
    // word "failing" has no number and fails with 503, while "200" is refused as unknown.
    const auto mode = modes.find(code >= 400 && code < 600 ? "failing" : how);
    if (mode == modes.end())
        return StatusCode::makeError(
            L"good, slow, failing, nonsense, absent, or an HTTP code from 400 to 599");
    {
        const std::lock_guard lock(data_->answersMutex);
        data_->answers = {mode->second, milliseconds, operation, code ? code : 503};
    }
    // Wakes the threads that wait in `answer`, so that they notice the new mode without delay.
    data_->answersChanged.notify_all();
    return {};
}

Status LocalService::disk(const HString& state) {
    static const std::map<HString, int> errors = {
        {"good", 0}, {"full", SQLITE_FULL}, {"read-only", SQLITE_READONLY}};
    const auto error = errors.find(state);
    if (error == errors.end())
        return StatusCode::makeError(L"good, full or read-only");
    // `transact` throws this code before it does anything else, so changes fail while reads still
    // work. With 0, changes are stored again.
    data_->diskError = error->second;
    return {};
}

}  // namespace Ks
