#pragma once

#include "Platform/Base/Text.h"

namespace Ku {

/// Writes the log messages of pages into the application's log, and sets their log level.
class CDELogger {
public:
    static CDELogger& get();

    /// "TRACE", "DEBUG", "INFO", "WARN", "ERROR" (the default), "FATAL" or "OFF". Other names mean "INFO".
    void logLevel(const Ks::HString& name);
    Ks::HString logLevel() const;
    /// `message` is normally a JSON object with a "level". Credentials are removed. `loggerTarget` has no
    /// effect.
    void log(const Ks::HString& message, unsigned loggerTarget) const;

private:
    int level_ = 4;
};

}  // namespace Ku
