/*
 * Writes log lines to a file and keeps the latest errors in memory, and builds the time
 * measurements on top of that. A line first has its hidden texts replaced, is then counted, and
 * goes to the open file or waits in memory until `open` creates one. One mutex guards this shared
 * state, and the listener is called after it is released. The clocks measure with a steady clock,
 * which changes of the system time don't affect, and log their results as details.
 */
#include "Platform/Base/Log.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/FolderEntries.h"

#include <cstdio>
#include <deque>
#include <set>

namespace Ks {

// The functions in here don't lock. Callers must hold `mutex`, which isn't recursive, so locking
// it again in here would block forever.
struct AppLogMgr::Data {
    std::mutex mutex;
    std::filesystem::path folder;
    std::filesystem::path file;
    FILE* stream = nullptr;
    // Lines that wait for a file. `openNew` writes them at the top of the next one.
    std::vector<HString> early;
    std::vector<HString> hidden;
    int errors = 0;
    int warnings = 0;
    std::deque<HString> recentErrors;
    std::function<void(LogType, const HString&)> listener;

    /// Removes the oldest logs, since each start and each sign-in leaves one. Their names sort by time.
    void removeOldest() const {
        constexpr std::size_t most = 100;
        std::set<std::filesystem::path> logs;
        std::error_code ignored;
        for (const auto& entry : folderEntries(folder)) {
            const HString name = entry.filename().string();
            if (name.starts_with("veltra-") && name.ends_with(".log"))
                logs.insert(entry);
        }
        // The set is sorted, so its first entry is the oldest: of 103 logs, the first three go. An
        // entry leaves the set even if its file can't be deleted, so the loop always ends.
        for (; logs.size() > most; logs.erase(logs.begin()))
            std::filesystem::remove(*logs.begin(), ignored);
    }

    // Used for the first file and for each later one. If the file can't be opened, `stream` is
    // null and further lines are collected in `early` again.
    void openNew() {
        if (stream)
            std::fclose(stream);
        const auto stamp = QDateTime::currentDateTime().toString("yyyyMMdd-hhmmss-zzz").toStdString();
        file = folder / ("veltra-" + stamp + ".log");
        // The "a" appends, so a file of the same name isn't overwritten. The "e" closes the file
        // in programs that this one starts.
        stream = std::fopen(file.c_str(), "ae");
        for (const HString& line : early)
            write(line);
        early.clear();
    }

    void count(LogType type, const HString& text) {
        warnings += type == LogType::warning;
        // A smaller value is more severe, so fatal lines count as errors too.
        if (type > LogType::error)
            return;
        ++errors;
        const HString time = QDateTime::currentDateTime().toString("yyyyMMddThhmmss").toStdString();
        recentErrors.push_back(time + " E " + std::to_string(errors) + " " + text);
        // Only the list is limited, while the numbering goes on: after 101 errors it starts with
        // "E 2".
        if (recentErrors.size() > 100)
            recentErrors.pop_front();
    }

    void write(const HString& line) {
        if (!stream)
            return;
        std::fwrite(line.data(), 1, line.size(), stream);
        // Flushed after each line, so the last lines before a crash aren't left in the program's
        // buffer.
        std::fflush(stream);
    }
};

AppLogMgr* AppLogMgr::get() {
    // Never deleted, so destructors of static objects can still log while the program ends. The
    // same holds for the data below.
    static auto* instance = new AppLogMgr;
    return instance;
}

AppLogMgr::Data& AppLogMgr::data() const {
    static auto& data = *new Data;
    return data;
}

void AppLogMgr::appLog(LogType type, std::wstring_view text) {
    appLog(type, ToHString(text));
}

void AppLogMgr::appLog(LogType type, std::string_view utf8) {
    static const char* const names[] = {"fatal", "error", "warning", "info", "detail"};
    HString text(utf8);
    std::function<void(LogType, const HString&)> listener;
    {
        std::lock_guard lock(data().mutex);
        // This comes before everything else, so the file, the waiting lines, the recent errors and
        // the listener all get the masked text.
        for (const HString& secret : data().hidden) {
            // The search goes on behind the five asterisks just inserted. Otherwise a hidden text
            // that consists of asterisks would be found in its own replacement again and again.
            for (auto at = text.find(secret); at != HString::npos; at = text.find(secret, at + 5))
                text.replace(at, secret.size(), "*****");
        }
        data().count(type, text);
        // Callers can pass the type as a plain number, so it is limited to the five names.
        const int index = std::clamp(int(type), 0, 4);
        const HString line = QDateTime::currentDateTime().toString(Qt::ISODateWithMs).toStdString() + " " +
                             names[index] + ": " + text + "\n";
        if (data().stream)
            data().write(line);
        else if (data().early.size() < 10000)
            data().early.push_back(line);
        // Called from a copy after unlocking, so the listener can log something itself or be
        // replaced meanwhile without a deadlock.
        listener = data().listener;
    }
    if (listener)
        listener(type, text);
}

void AppLogMgr::counts(int& errors, int& warnings) const {
    std::lock_guard lock(data().mutex);
    errors = data().errors;
    warnings = data().warnings;
}

std::vector<IString> AppLogMgr::recentErrors() const {
    std::lock_guard lock(data().mutex);
    std::vector<IString> lines;
    for (const HString& line : data().recentErrors)
        lines.push_back(ToIString(line));
    return lines;
}

void AppLogMgr::open(const std::filesystem::path& folder) {
    std::error_code ignored;
    std::filesystem::create_directories(folder, ignored);
    std::lock_guard lock(data().mutex);
    data().folder = folder;
    // Runs before the new file exists, so up to 100 older logs remain beside it.
    data().removeOldest();
    data().openNew();
}

void AppLogMgr::refresh() {
    std::lock_guard lock(data().mutex);
    // Before the first `open` there is no folder, and the file would end up in the current
    // directory.
    if (!data().folder.empty())
        data().openNew();
}

std::filesystem::path AppLogMgr::file() const {
    std::lock_guard lock(data().mutex);
    return data().file;
}

void AppLogMgr::hide(std::string_view secret) {
    std::lock_guard lock(data().mutex);
    // An empty text would be found at every position, and the replacement in `appLog` would never
    // end.
    if (!secret.empty())
        data().hidden.emplace_back(secret);
}

void AppLogMgr::clearHidden() {
    std::lock_guard lock(data().mutex);
    data().hidden.clear();
}

void AppLogMgr::listener(std::function<void(LogType, const HString&)> listener) {
    std::lock_guard lock(data().mutex);
    data().listener = std::move(listener);
}

void bugAlertInternal(std::string_view message, const char* function, const char* file, int line) {
    // The validation of logged errors finds these lines by "KORVANE_ASSERT" and ignores all numbers in them.
    appLog(LogType::error, "KORVANE_ASSERT: " + HString(message) + " (" + function + ", " +
                               std::filesystem::path(file).filename().string() + ":" + std::to_string(line) +
                               ")");
}

namespace AppLog {

namespace {
// Set when the program's static objects are initialized, so the time before that isn't included.
const auto programStart = std::chrono::steady_clock::now();
}

double appPerfElapsed() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - programStart).count();
}

void appPerfLog(std::wstring_view text) {
    appLog(LogType::detail, L"[perf] " + IString(text));
}
}  // namespace AppLog

double ClockPerfLog::elapsedMilliseconds() const {
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start_).count();
}

ClockPerfLog::~ClockPerfLog() {
    AppLog::appPerfLog(
        ToIString(name_ + ": " + QByteArray::number(elapsedMilliseconds(), 'f', 1).toStdString() + " ms"));
}

ClockMgr* ClockMgr::get() {
    static auto* instance = new ClockMgr;
    return instance;
}

// Starting a name that is already running restarts its clock.
void ClockMgr::start(const HString& name) {
    std::lock_guard lock(mutex_);
    running_[name] = std::chrono::steady_clock::now();
}

double ClockMgr::end(const HString& name) {
    // Read before locking, so waiting for other threads doesn't add to the measured time.
    const auto now = std::chrono::steady_clock::now();
    std::unique_lock lock(mutex_);
    // Takes the clock out of the map, so a second `end` without a new `start` returns 0. The entry
    // now belongs to this function and can be read after unlocking, which keeps the lock short
    // while the line is logged.
    const auto clock = running_.extract(name);
    lock.unlock();
    if (clock.empty())
        return 0;
    const double milliseconds = std::chrono::duration<double, std::milli>(now - clock.mapped()).count();
    AppLog::appPerfLog(
        ToIString(name + ": " + QByteArray::number(milliseconds, 'f', 1).toStdString() + " ms"));
    return milliseconds;
}

}  // namespace Ks
