#pragma once

#include "Platform/Data/Cloud/Milestones.h"

namespace Ku {

using Ks::MilestoneEvent;

/// A design that the active one refers to has a new or renamed milestone.
class MilestoneDataUIEventSite : public Ks::EventSite {
public:
    /// For what offers that design's versions.
    virtual void onRelatedMilestoneChanged(MilestoneEvent&) {}
    /// For what shows its history.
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
