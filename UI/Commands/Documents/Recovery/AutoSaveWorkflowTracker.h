#pragma once

#include "Platform/Data/Documents/AutoSave.h"

namespace Ks {

/// Reports to analytics what becomes of recovery copies.
class AutoSaveWorkflowTracker : private AutoSaveEventSite {
public:
    static AutoSaveWorkflowTracker* get();

    /// Where the user is offered the copies that are reported next.
    void setRecoveryLocation(const IString& location) { location_ = location; }
    void crashRecoveryAnalyticsReporter(bool success, bool declined, const IString& reason = {}) const;
    void sendAnalyticsForCRFileDeleted() const;

private:
    AutoSaveWorkflowTracker() { AutoSaveEventSource::get()->subscribe(this); }
    /// A recovered design is saved or closed.
    void crashRecoveryAnalytics(AutoSaveEvent& event) override;

    IString location_;
};

}  // namespace Ks
