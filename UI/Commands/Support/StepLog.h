#pragma once

#include "Platform/Base/Log.h"
#include "Platform/Base/Utility.h"

#include <QtCore/QString>

namespace Ku::Commands {

/// Logs the duration of the steps of some work.
class StepLog {
public:
    StepLog(const char* start, const char* end) : end_(end) { write(start, 0); }
    ~StepLog() { write(end_, whole_.elapsed()); }
    StepLog(const StepLog&) = delete;
    StepLog& operator=(const StepLog&) = delete;

    /// Logs a line. `format` may contain "%f" for the seconds since the last step.
    void step(const char* format) {
        write(format, step_.elapsed());
        step_.restart();
    }
    /// Logs the step only if it was slow. `format` has "%d" for its number `tag` and "%f" for the seconds.
    void quickStep(const char* format, int tag) {
        constexpr double slow = 0.01;
        if (step_.elapsed() > slow)
            Ks::AppLog::appPerfLog(QString::asprintf(format, tag, step_.elapsed()).toStdWString());
        step_.restart();
    }

private:
    static void write(const char* format, double seconds) {
        Ks::AppLog::appPerfLog(QString::asprintf(format, seconds).toStdWString());
    }

    const char* const end_;
    Ks::Utility::timer whole_, step_;
};

}  // namespace Ku::Commands
