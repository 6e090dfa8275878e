#pragma once

#include "Platform/Data/Documents/AutoSave.h"

namespace Ks {

/// Reports to analytics what happens to recovery copies.
class AutoSaveWorkflowTracker : private AutoSaveEventSite {
public:
    static AutoSaveWorkflowTracker* get();

    /// Sets where the user is offered recovery copies, such as "File menu", for the following reports.
    void setRecoveryLocation(const IString& location) { location_ = location; }
    void crashRecoveryAnalyticsReporter(bool success, bool declined, const IString& reason = {}) const;
    void sendAnalyticsForCRFileDeleted() const;

private:
    AutoSaveWorkflowTracker() { AutoSaveEventSource::get()->subscribe(this); }
    /// Called after each attempt to save a recovered design, and when the user closes it without saving.
    void crashRecoveryAnalytics(AutoSaveEvent& event) override;

    IString location_;
};

}  // namespace Ks
