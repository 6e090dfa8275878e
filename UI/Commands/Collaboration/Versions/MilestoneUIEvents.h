#pragma once

#include "Platform/Data/Cloud/Milestones.h"

namespace Ku {

using Ks::MilestoneEvent;

/// Fired when a design that the active design refers to has a new or changed milestone.
class MilestoneDataUIEventSite : public Ks::EventSite {
public:
    /// For lists from which the user chooses a version of that design.
    virtual void onRelatedMilestoneChanged(MilestoneEvent&) {}
    /// For pages that show the history of that design.
    virtual void onTimelineUpdated(MilestoneEvent&) {}
};

class MilestoneDataUIEventSource : public Ks::EventSource<MilestoneDataUIEventSite> {
public:
    static MilestoneDataUIEventSource* get();
    void fireRelatedMilestoneChanged(MilestoneEvent& event) {
        fire(&MilestoneDataUIEventSite::onRelatedMilestoneChanged, event);
    }
    void fireTimelineUpdated(MilestoneEvent& event) {
        fire(&MilestoneDataUIEventSite::onTimelineUpdated, event);
    }
};

}  // namespace Ku
