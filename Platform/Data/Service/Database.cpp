/*
 * Runs SQL on one SQLite connection and turns its errors into exceptions. The templates in the
 * header get their statements from the cache in `prepare` and advance them with `step`, while
 * `script` bypasses the cache. Failures end in `fail`, which also records when SQLite itself has
 * ended a transaction. From then on `checkTransaction` throws that recorded error again, even for
 * `commit`, until `rollBack` clears it.
 */
#include "Platform/Data/Service/Database.h"

#include <QtCore/QCollator>
#include <QtCore/QtEndian>

namespace Ks::Store {

/// Compares names like pages do: "Project 2" comes before "Project 10".
static int compareNames(void*, int sizeA, const void* a, int sizeB, const void* b) {
    // The fixed locale keeps the order independent of the system's language. Names that differ
    // only in case count as equal.
    thread_local const QCollator order = [] {
        QCollator numeric{QLocale(QLocale::English)};
        numeric.setNumericMode(true);
        numeric.setCaseSensitivity(Qt::CaseInsensitive);
        return numeric;
    }();
    return order.compare(QString::fromUtf8(static_cast<const char*>(a), sizeA),
                         QString::fromUtf8(static_cast<const char*>(b), sizeB));
}

Database::Database(const std::filesystem::path& file, bool readOnly) {
    const int flags = readOnly ? SQLITE_OPEN_READONLY : SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE;
    if (sqlite3_open_v2(file.c_str(), &handle_, flags | SQLITE_OPEN_NOMUTEX, nullptr) != SQLITE_OK) {
        // SQLite usually provides a handle even on failure. It owns the message, so copy that
        // before closing.
        const DatabaseError error(sqlite3_errcode(handle_), sqlite3_errmsg(handle_));
        sqlite3_close(handle_);
        throw error;
    }
    sqlite3_busy_timeout(handle_, 10000);
    sqlite3_create_collation(handle_, "NAMES", SQLITE_UTF8, nullptr, compareNames);
}

Database::~Database() {
    // `sqlite3_close` refuses to close a connection that still has statements.
    for (const auto& [sql, statement] : statements_)
        sqlite3_finalize(statement);
    sqlite3_close(handle_);
}

bool Database::isLost() const {
    int hasMoved = 0;
    std::error_code ignored;
    sqlite3_file_control(handle_, nullptr, SQLITE_FCNTL_HAS_MOVED, &hasMoved);
    // If the size can't be read, `file_size` returns the largest number, so this doesn't count as
    // emptied.
    return hasMoved || std::filesystem::file_size(sqlite3_db_filename(handle_, nullptr), ignored) == 0;
}

int Database::fileId() const {
    sqlite3_file* file = nullptr;
    sqlite3_file_control(handle_, nullptr, SQLITE_FCNTL_FILE_POINTER, &file);
    constexpr int position = 68;
    qint32 id = 0;
    file->pMethods->xRead(file, &id, sizeof id, position);
    return qFromBigEndian(id);
}

void Database::leaveLog() {
    sqlite3_db_config(handle_, SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, nullptr);
}

bool Database::copyTo(const std::filesystem::path& file, const std::stop_token& stop) {
    Database copy(file, false);
    // The caller flushes the file when it is complete.
    copy.script("PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF;");
    sqlite3_backup* const backup = sqlite3_backup_init(copy.handle_, "main", handle_, "main");
    if (!backup)
        copy.fail();
    constexpr int pagesPerStep = 1000;
    int result = SQLITE_OK;
    // A stop takes effect between steps: 2500 pages need three, and the third returns
    // `SQLITE_DONE`.
    while (result == SQLITE_OK && !stop.stop_requested())
        result = sqlite3_backup_step(backup, pagesPerStep);
    // This also passes an error of the steps on to `copy`, where `fail` reads it.
    sqlite3_backup_finish(backup);
    if (result != SQLITE_OK && result != SQLITE_DONE)
        copy.fail();
    // Otherwise the copy would need a log, which would remain beside it.
    copy.script("PRAGMA journal_mode = DELETE");
    return result == SQLITE_DONE;
}

void Database::script(const char* sql) {
    checkTransaction();
    if (sqlite3_exec(handle_, sql, nullptr, nullptr, nullptr) != SQLITE_OK)
        fail();
}

void Database::begin() {
    // Takes the write lock now, so that waiting for another writer happens here and not at the
    // first change.
    script("BEGIN IMMEDIATE");
    inTransaction_ = true;
}

void Database::commit() {
    script("COMMIT");
    inTransaction_ = false;
}

// Works without `script`, which would refuse to run after an early end. SQLite may have rolled
// back already.
void Database::rollBack() {
    inTransaction_ = false;
    end_.reset();
    if (!sqlite3_get_autocommit(handle_))
        sqlite3_exec(handle_, "ROLLBACK", nullptr, nullptr, nullptr);
}

// For `t` and "id, name", the update part is "id = excluded.id, name = excluded.name". The first
// column must be unique.
HString Database::upsert(const HString& table, const HString& columns) {
    const QStringList names = QString::fromStdString(columns).split(", ");
    QStringList marks, changes;
    for (const QString& name : names) {
        marks += "?";
        changes += name + " = excluded." + name;
    }
    return QString("INSERT INTO %1 (%2) VALUES (%3) ON CONFLICT (%4) DO UPDATE SET %5")
        .arg(QString::fromStdString(table), names.join(", "), marks.join(", "), names.front(),
             changes.join(", "))
        .toStdString();
}

sqlite3_stmt* Database::prepare(const std::string& sql) {
    checkTransaction();
    // A failed preparation leaves null here, so the next call tries again. Equal texts share one
    // statement, so don't run a text again while its rows are still being read.
    sqlite3_stmt*& statement = statements_[sql];
    if (!statement && sqlite3_prepare_v3(handle_, sql.data(), int(sql.size()), SQLITE_PREPARE_PERSISTENT,
                                         &statement, nullptr) != SQLITE_OK)
        fail();
    return statement;
}

bool Database::Statement::step() {
    const int result = sqlite3_step(handle_);
    if (result != SQLITE_ROW && result != SQLITE_DONE)
        database_.fail();
    return result == SQLITE_ROW;
}

void Database::checkTransaction() const {
    if (end_)
        throw DatabaseError(*end_);
}

void Database::fail() {
    const DatabaseError error(sqlite3_errcode(handle_), sqlite3_errmsg(handle_));
    // Autocommit is on again only if SQLite has rolled back. After a mere constraint error the
    // transaction normally stays open and usable.
    if (inTransaction_ && !end_ && sqlite3_get_autocommit(handle_))
        end_.emplace(error);
    throw error;
}

}  // namespace Ks::Store
