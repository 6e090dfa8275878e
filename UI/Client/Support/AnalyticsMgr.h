#pragma once

#include "Platform/Base/Analytics.h"

namespace Ku {

/// The way in for reports from commands, dialogs and pages. They are kept on this machine.
class AnalyticsMgr {
public:
    static AnalyticsMgr* get() {
        static auto* instance = new AnalyticsMgr;
        return instance;
    }
    static bool allowTracking() { return true; }
    void track(const Ks::Analytics::Report& report) { Ks::Analytics::trackEvent(report, true); }
};

}  // namespace Ku
