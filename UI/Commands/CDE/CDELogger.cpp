/*
 * Turns a page's message into a line of the application's log: credentials are masked, the level
 * is read from the JSON, and the table gives the log type. The stored level doesn't filter these
 * messages; CDEComponentDef passes it on to the pages as "logLevel".
 */
#include "UI/Commands/CDE/CDELogger.h"

#include "Platform/Base/Json.h"
#include "Platform/Base/Log.h"

#include <QtCore/QRegularExpression>

namespace Ku {

namespace {

struct Level {
    const char* name;
    Ks::LogType type;
};
// Positions in the table below. They and the initial value of level_ have to change if its order
// does.
constexpr int information = 2, off = 6;
constexpr Level levels[] = {{"TRACE", Ks::LogType::detail},     {"DEBUG", Ks::LogType::detail},
                            {"INFO", Ks::LogType::information}, {"WARN", Ks::LogType::warning},
                            {"ERROR", Ks::LogType::error},      {"FATAL", Ks::LogType::fatal},
                            {"OFF", Ks::LogType::detail}};

// Case doesn't matter: "warn" gives 3. An empty or unknown name gives 2, "INFO".
int levelOf(const Ks::HString& name) {
    const auto found = std::find_if(std::begin(levels), std::end(levels), [&](const Level& level) {
        return QString::fromStdString(name).compare(level.name, Qt::CaseInsensitive) == 0;
    });
    return found == std::end(levels) ? information : int(found - std::begin(levels));
}

/// Removes credentials from a message. A credential ends at a quote, even an escaped one.
Ks::HString withoutCredentials(const Ks::HString& message) {
    static const QRegularExpression bearer(R"(\bbearer\s+[^"\\]+)",
                                           QRegularExpression::CaseInsensitiveOption);
    return QString::fromStdString(message).replace(bearer, "Bearer ************").toStdString();
}

}  // namespace

CDELogger& CDELogger::get() {
    static CDELogger logger;
    return logger;
}

void CDELogger::logLevel(const Ks::HString& name) {
    level_ = levelOf(name);
}

Ks::HString CDELogger::logLevel() const {
    return levels[level_].name;
}

void CDELogger::log(const Ks::HString& message, unsigned) const {
    // Masking comes before parsing, so that both log calls below use the masked text.
    const Ks::HString masked = withoutCredentials(message);
    const Ks::JSONNode line(masked);
    // A line in an unknown format is logged twice, so that developers notice it.
    if (!line.isObject())
        Ks::appLog(Ks::LogType::information, "CDE Log: " + masked);
    const int level = levelOf(line["level"].asHString());
    if (level != off)
        Ks::appLog(levels[level].type, "CDE Log: " + masked);
}

}  // namespace Ku
