#pragma once

#include "Platform/Base/Analytics.h"

/// Reports the user's choice about an update, and where he made it.
namespace Ku::LiveUpdateAnalytics {

enum ActionType { updateNow = 1, updateLater = 2, updateNextSession = 4, checkForUpdates = 5 };
enum TriggerFrom { jobStatus = 1, exitPrompt = 2, helpMenu = 3 };

inline void track(ActionType action, TriggerFrom trigger) {
    Ks::Analytics::Report report(L"LiveUpdate");
    report.addAttribute(L"action", action);
    report.addAttribute(L"trigger", trigger);
    Ks::Analytics::trackEvent(report);
}

}  // namespace Ku::LiveUpdateAnalytics
