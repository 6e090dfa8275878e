#pragma once

#include "Platform/Base/Log.h"

#include <QtCore/QString>

namespace Ku::Commands::Dashboard {

inline void log(const Ks::HString& text) {
    Ks::appLog(Ks::LogType::information, "Dashboard: " + text);
}

/// Logs that something happened, with the time since the start of the program.
inline void logTime(const Ks::HString& what, const Ks::HString& details = {}) {
    const Ks::HString seconds = QString::number(Ks::AppLog::appPerfElapsed()).toStdString();
    Ks::AppLog::appPerfLog(
        Ks::ToIString("\tPERF: " + what + " " + seconds + "s (time from start)" + details));
}

}  // namespace Ku::Commands::Dashboard
