#include "Platform/Base/Log.h"

#include "Platform/Base/Files.h"

#include <cstdio>

namespace Ks {

struct AppLogMgr::Data {
    std::mutex mutex;
    std::filesystem::path folder;
    std::filesystem::path file;
    FILE* stream = nullptr;
    std::vector<HString> early;
    std::vector<HString> hidden;
    std::function<void(LogType, const HString&)> listener;

    void openNew() {
        if (stream)
            std::fclose(stream);
        const auto stamp = QDateTime::currentDateTime().toString("yyyyMMdd-hhmmss-zzz").toStdString();
        file = folder / ("veltra-" + stamp + ".log");
        stream = std::fopen(file.c_str(), "ae");
        for (const HString& line : early)
            write(line);
        early.clear();
    }

    void write(const HString& line) {
        if (!stream)
            return;
        std::fwrite(line.data(), 1, line.size(), stream);
        std::fflush(stream);
    }
};

AppLogMgr* AppLogMgr::get() {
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
        for (const HString& secret : data().hidden) {
            for (auto at = text.find(secret); at != HString::npos; at = text.find(secret, at + 5))
                text.replace(at, secret.size(), "*****");
        }
        const int index = std::clamp(int(type), 0, 4);
        const HString line = QDateTime::currentDateTime().toString(Qt::ISODateWithMs).toStdString() + " " +
                             names[index] + ": " + text + "\n";
        if (data().stream)
            data().write(line);
        else if (data().early.size() < 10000)
            data().early.push_back(line);
        listener = data().listener;
    }
    if (listener)
        listener(type, text);
}

void AppLogMgr::open(const std::filesystem::path& folder) {
    std::error_code ignored;
    std::filesystem::create_directories(folder, ignored);
    std::lock_guard lock(data().mutex);
    data().folder = folder;
    data().openNew();
}

void AppLogMgr::refresh() {
    std::lock_guard lock(data().mutex);
    if (!data().folder.empty())
        data().openNew();
}

std::filesystem::path AppLogMgr::file() const {
    std::lock_guard lock(data().mutex);
    return data().file;
}

void AppLogMgr::hide(std::string_view secret) {
    std::lock_guard lock(data().mutex);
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
    appLog(LogType::error, "Unexpected: " + HString(message) + " (" + function + ", " +
                               std::filesystem::path(file).filename().string() + ":" + std::to_string(line) +
                               ")");
}

namespace AppLog {
void appPerfLog(std::wstring_view text, bool) {
    appLog(LogType::detail, L"[perf] " + IString(text));
}
}  // namespace AppLog

double ClockPerfLog::elapsedMilliseconds() const {
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start_).count();
}

ClockPerfLog::~ClockPerfLog() {
    AppLog::appPerfLog(ToIString(name_ + ": " + QByteArray::number(elapsedMilliseconds(), 'f', 1).toStdString() +
                                 " ms"));
}

}  // namespace Ks
