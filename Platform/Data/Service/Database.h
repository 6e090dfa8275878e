#pragma once

#include "Platform/Base/Text.h"

#include <sqlite3.h>

#include <filesystem>
#include <optional>
#include <stdexcept>
#include <stop_token>
#include <tuple>
#include <unordered_map>
#include <vector>

namespace Ks::Store {

class DatabaseError : public std::runtime_error {
public:
    DatabaseError(int code, const std::string& message) : std::runtime_error(message), code(code) {}
    const int code;
};

/// Says where records of a type are stored: the table's `name`, its `columns`, and `fields`, the members in
/// the same order.
template <class Record>
struct Table;

/// A connection to the database. Only one thread at a time may use it.
class Database {
public:
    Database(const std::filesystem::path& file, bool readOnly);
    ~Database();
    Database(const Database&) = delete;
    Database& operator=(const Database&) = delete;

    /// Whether the file was deleted, replaced or emptied since it was opened. If so, later changes get lost.
    bool isLost() const;
    /// The id in the header of the file, without the changes in the log.
    int fileId() const;
    /// Keeps the log unchanged when the connection is closed. Otherwise it would be applied to the file,
    /// which would damage one that was put in its place.
    void leaveLog();

    /// Writes a copy into a new file. Returns false if `stop` was requested before the copy was complete.
    bool copyTo(const std::filesystem::path& file, const std::stop_token& stop);

    /// Runs one or more statements without values.
    void script(const char* sql);

    /// A transaction. An error such as a full disk may end it early. All further statements are refused until
    /// the caller rolls back, since they would be stored without the earlier ones.
    void begin();
    void commit();
    void rollBack();

    template <class... Values>
    void run(const std::string& sql, const Values&... values) {
        Statement statement(*this, sql, values...);
        while (statement.step()) {
        }
    }

    /// The first column of the first row.
    template <class T, class... Values>
    std::optional<T> value(const std::string& sql, const Values&... values) {
        Statement statement(*this, sql, values...);
        if (!statement.step())
            return {};
        T result{};
        statement.read(0, result);
        return result;
    }

    /// The first column of all rows.
    template <class T, class... Values>
    std::vector<T> values(const std::string& sql, const Values&... values) {
        Statement statement(*this, sql, values...);
        std::vector<T> result;
        while (statement.step())
            statement.read(0, result.emplace_back());
        return result;
    }

    /// The records for a condition such as "WHERE … ORDER BY …".
    template <class Record, class... Values>
    std::vector<Record> all(const std::string& rest, const Values&... values) {
        Statement statement(
            *this, HString("SELECT ") + Table<Record>::columns + " FROM " + Table<Record>::name + " " + rest,
            values...);
        std::vector<Record> records;
        while (statement.step()) {
            // Reserving memory costs less than moving thousands of records several times.
            constexpr std::size_t many = 2048;
            if (records.size() == many)
                records.reserve(
                    value<std::size_t>(HString("SELECT count(*) FROM ") + Table<Record>::name + " " + rest,
                                       values...)
                        .value_or(0));
            int column = 0;
            std::apply([&](auto&... field) { (statement.read(column++, field), ...); },
                       Table<Record>::fields(records.emplace_back()));
        }
        return records;
    }

    template <class Record, class... Values>
    std::optional<Record> one(const std::string& rest, const Values&... values) {
        auto records = all<Record>(rest + " LIMIT 1", values...);
        return records.empty() ? std::nullopt : std::optional(std::move(records.front()));
    }

    /// Adds a record, or replaces the one with the same key, which is the first column.
    template <class Record>
    void save(const Record& record) {
        // Never destroyed, since uploads may still save while the program ends.
        static const auto& sql = *new HString(upsert(Table<Record>::name, Table<Record>::columns));
        std::apply([&](const auto&... field) { run(sql, field...); },
                   Table<Record>::fields(const_cast<Record&>(record)));
    }

private:
    class Statement {
    public:
        template <class... Values>
        Statement(Database& database, const std::string& sql, const Values&... values)
            : database_(database), handle_(database.prepare(sql)) {
            int index = 0;
            (bind(++index, values), ...);
        }
        ~Statement() { sqlite3_reset(handle_); }
        Statement(const Statement&) = delete;

        bool step();
        template <class T>
        void read(int column, T& value) {
            if constexpr (std::is_same_v<T, HString>) {
                const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(handle_, column));
                value.assign(text ? text : "", std::size_t(sqlite3_column_bytes(handle_, column)));
            } else {
                value = static_cast<T>(sqlite3_column_int64(handle_, column));
            }
        }

    private:
        template <class T>
        void bind(int index, const T& value) {
            if constexpr (std::is_convertible_v<T, std::string_view>) {
                const std::string_view text = value;
                sqlite3_bind_text(handle_, index, text.data() ? text.data() : "", int(text.size()),
                                  SQLITE_TRANSIENT);
            } else {
                sqlite3_bind_int64(handle_, index, static_cast<sqlite3_int64>(value));
            }
        }
        Database& database_;
        sqlite3_stmt* const handle_;
    };

    static HString upsert(const HString& table, const HString& columns);
    sqlite3_stmt* prepare(const std::string& sql);
    void checkTransaction() const;
    [[noreturn]] void fail();

    sqlite3* handle_ = nullptr;
    bool inTransaction_ = false;
    /// The error that ended the transaction.
    std::optional<DatabaseError> end_;
    std::unordered_map<std::string, sqlite3_stmt*> statements_;
};

}  // namespace Ks::Store
