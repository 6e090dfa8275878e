#pragma once

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Log.h"

namespace Ku {

/// Records usage reports of commands, dialogs and pages if the user allows it. They stay on this machine.
class AnalyticsMgr {
public:
    static AnalyticsMgr* get() {
        static AnalyticsMgr instance;
        return &instance;
    }
    void track(const Ks::Analytics::Report& report) { Ks::Analytics::trackEvent(report); }
    /// Tells the service for usage data, which is a part of this program, who is signed in.
    void updateUserId();
    /// Reports how long a step of the program's start took.
    void reportStartupTime(const Ks::IString& step, double seconds) {
        Ks::Analytics::Report report(L"StartupTime");
        report.addAttribute(step, std::int64_t(seconds * 1000));
        track(report);
    }
};

/// Logs and reports the time of a step of the program's start.
class StartupClock {
public:
    explicit StartupClock(Ks::IString step, const Ks::HString& logged)
        : step_(std::move(step)), clock_(logged) {}
    ~StartupClock() { AnalyticsMgr::get()->reportStartupTime(step_, clock_.elapsedMilliseconds() / 1000); }
    StartupClock(const StartupClock&) = delete;
    StartupClock& operator=(const StartupClock&) = delete;

private:
    const Ks::IString step_;
    const Ks::ClockPerfLog clock_;
};

}  // namespace Ku
