#pragma once

#include "Platform/Base/Log.h"
#include "Platform/Base/Utility.h"

#include <boost/format.hpp>

namespace Ku::Commands {

/// Logs the duration of the steps of some work.
class StepLog {
public:
    StepLog(Ks::IString start, Ks::IString end) : end_(std::move(end)) { Ks::AppLog::appPerfLog(start); }
    ~StepLog() { write(end_, whole_.elapsed()); }
    StepLog(const StepLog&) = delete;
    StepLog& operator=(const StepLog&) = delete;

    /// Logs a line. `format` may contain the seconds since the last step.
    void step(const Ks::IString& format) {
        write(format, step_.elapsed());
        step_.restart();
    }
    /// The same for a step that is only logged if it was slow.
    void quickStep(const Ks::IString& format, int tag) {
        constexpr double slow = 0.01;
        if (step_.elapsed() > slow)
            Ks::AppLog::appPerfLog((boost::wformat(format) % tag % step_.elapsed()).str());
        step_.restart();
    }

private:
    static void write(const Ks::IString& format, double seconds) {
        boost::wformat line(format);
        line.exceptions(boost::io::no_error_bits);
        Ks::AppLog::appPerfLog((line % seconds).str());
    }

    const Ks::IString end_;
    Ks::Utility::timer whole_, step_;
};

}  // namespace Ku::Commands
