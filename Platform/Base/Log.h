#pragma once

#include "Platform/Base/Text.h"

#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <vector>

namespace Ks {

enum class LogType { fatal = 0, error = 1, warning = 2, information = 3, detail = 4 };

/// The application's log file. Can be used from any thread and at any time. Lines that are logged before the
/// file is open are written later.
class AppLogMgr {
public:
    static AppLogMgr* get();

    void appLog(LogType type, std::wstring_view text);
    void appLog(LogType type, std::string_view utf8);
    void appLog(int type, std::wstring_view text) { appLog(LogType(type), text); }

    /// The numbers of errors and warnings since the start.
    void counts(int& errors, int& warnings) const;
    /// The last errors, oldest first, such as "20260301T123000 E 1 text". The number after the E counts the
    /// errors.
    std::vector<IString> recentErrors() const;

    /// Starts a new file in `folder`.
    void open(const std::filesystem::path& folder);
    /// Starts a new file in the same folder. Called after each sign-in.
    void refresh();
    std::filesystem::path file() const;
    IString getAppLogFile() const { return ToIString(file().string()); }
    /// Replaces this text in all further lines, until `clearHidden` is called. For passwords, tokens, and the
    /// user's name and e-mail address.
    void hide(std::string_view secret);
    void clearHidden();
    /// For tests: also passes each line to `listener`, on the thread that logs it.
    void listener(std::function<void(LogType, const HString&)> listener);

private:
    AppLogMgr() = default;
    struct Data;
    Data& data() const;
};

inline void appLog(LogType type, std::wstring_view text) {
    AppLogMgr::get()->appLog(type, text);
}
inline void appLog(LogType type, std::string_view utf8) {
    AppLogMgr::get()->appLog(type, utf8);
}

/// Logs an error in the program's own code. The program continues.
void bugAlertInternal(std::string_view message, const char* function, const char* file, int line);

namespace AppLog {
/// Logs the result of a measurement, such as how long something took.
void appPerfLog(std::wstring_view text);
/// Seconds since the program was started.
double appPerfElapsed();
}  // namespace AppLog

/// Logs the time from its construction to its destruction.
class ClockPerfLog {
public:
    explicit ClockPerfLog(HString name) : name_(std::move(name)) {}
    ~ClockPerfLog();
    double elapsedMilliseconds() const;

private:
    HString name_;
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};
using Clock = ClockPerfLog;

/// Logs its construction and its destruction, with the time between them.
class AppLogBeginEndTime {
public:
    explicit AppLogBeginEndTime(const HString& name) : clock_(name + " ended") {
        appLog(LogType::detail, name + " begins");
    }

private:
    ClockPerfLog clock_;
};

/// Named clocks, for measurements that start and end in different functions.
class ClockMgr {
public:
    static ClockMgr* get();
    void start(const HString& name);
    /// Logs the time since the start and returns it in milliseconds. Returns 0 if the clock wasn't started.
    double end(const HString& name);

private:
    std::mutex mutex_;
    std::map<HString, std::chrono::steady_clock::time_point> running_;
};

}  // namespace Ks

#define KS_BUG(message) ::Ks::bugAlertInternal(message, __func__, __FILE__, __LINE__)
