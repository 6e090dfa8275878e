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

/// The application's log file. Usable from any thread and at any time; lines written before the file is known
/// are kept and written then.
class AppLogMgr {
public:
    static AppLogMgr* get();

    void appLog(LogType type, std::wstring_view text);
    void appLog(LogType type, std::string_view utf8);
    void appLog(int type, std::wstring_view text) { appLog(LogType(type), text); }

    /// How many errors and warnings there have been since the start.
    void counts(int& errors, int& warnings) const;
    /// The last errors, oldest first: "20260301T123000 E 1 text", with the number of the error.
    std::vector<IString> recentErrors() const;

    /// Starts a new file in `folder`.
    void open(const std::filesystem::path& folder);
    /// Starts a new file in the same folder, after another user has signed in.
    void refresh();
    std::filesystem::path file() const;
    IString getAppLogFile() const { return ToIString(file().string()); }
    /// Texts that must never appear in a log: a password, a token, a signed address.
    void hide(std::string_view secret);
    void clearHidden();
    /// Passes each line on to `listener` too: a test, or the window for text commands.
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

/// Logs a fault in the program itself, which then goes on.
void bugAlertInternal(std::string_view message, const char* function, const char* file, int line);

namespace AppLog {
/// A line about how long something took.
void appPerfLog(std::wstring_view text);
/// Seconds since the program was started.
double appPerfElapsed();
}  // namespace AppLog

/// Writes how long its scope took.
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

/// Notes the begin and the end of its scope.
class AppLogBeginEndTime {
public:
    explicit AppLogBeginEndTime(const HString& name) : clock_(name + " ended") {
        appLog(LogType::detail, name + " begins");
    }

private:
    ClockPerfLog clock_;
};

/// Clocks by name, for spans that begin and end in different places.
class ClockMgr {
public:
    static ClockMgr* get();
    void start(const HString& name);
    /// Writes the time since the start and answers it in milliseconds; 0 for a clock that does not run.
    double end(const HString& name);

private:
    std::mutex mutex_;
    std::map<HString, std::chrono::steady_clock::time_point> running_;
};

}  // namespace Ks

#define KS_BUG(message) ::Ks::bugAlertInternal(message, __func__, __FILE__, __LINE__)
