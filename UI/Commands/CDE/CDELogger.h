#pragma once

#include "Platform/Base/Text.h"

namespace Ku {

/// Writes what pages log into the application's log, and knows from which level on they should.
class CDELogger {
public:
    static CDELogger& get();

    /// "ERROR" until someone changes it. Unknown names stand for "INFO".
    void logLevel(const Ks::HString& name);
    Ks::HString logLevel() const;
    /// `message` is normally a JSON object with a "level". Credentials in it are not written.
    void log(const Ks::HString& message, unsigned loggerTarget) const;

private:
    int level_ = 4;
};

}  // namespace Ku
