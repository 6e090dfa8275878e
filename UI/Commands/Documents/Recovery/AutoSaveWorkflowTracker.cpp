/*
 * Sends CrashRecovery events to analytics about what becomes of recovery copies. Reports made by
 * direct calls carry the last location set, while those caused by backup events leave it empty.
 */
#include "UI/Commands/Documents/Recovery/AutoSaveWorkflowTracker.h"

#include "Platform/Base/Analytics.h"

namespace Ks {

AutoSaveWorkflowTracker* AutoSaveWorkflowTracker::get() {
    static AutoSaveWorkflowTracker tracker;
    return &tracker;
}

// Success outranks declined: true with true reports Recovered, false with true Declined, and false
// with false Failed.
void AutoSaveWorkflowTracker::crashRecoveryAnalyticsReporter(bool success, bool declined,
                                                             const IString& reason) const {
    Analytics::Report report(L"CrashRecovery", location_, {},
                             success    ? L"Recovered"
                             : declined ? L"Declined"
                                        : L"Failed");
    if (!reason.empty())
        report.addAttribute(L"reason", reason);
    Analytics::trackEvent(report);
}

void AutoSaveWorkflowTracker::sendAnalyticsForCRFileDeleted() const {
    Analytics::trackEvent(Analytics::Report(L"CrashRecovery", location_, {}, L"Deleted"));
}

// The outcome is the event's follow-up workflow, and a failed save adds a fixed reason instead of
// the status text.
void AutoSaveWorkflowTracker::crashRecoveryAnalytics(AutoSaveEvent& event) {
    Analytics::Report report(L"CrashRecovery", {}, {}, event.followUpWorkflow());
    if (event.status().isError())
        report.addAttribute(L"reason", L"SaveFailed");
    Analytics::trackEvent(report);
}

}  // namespace Ks
