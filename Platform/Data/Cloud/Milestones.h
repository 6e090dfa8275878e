#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Status.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Service/Records.h"

/// A milestone is a version with a name. In the newer vocabulary it is called a version, and every save a
/// change.
namespace Ks {

namespace CloudBrowser::MilestoneCloudUtil {
inline constexpr Switch enabled{"Milestones"};
}

/// Returns "revision" for a milestone that was released as a revision, otherwise "standard".
HString milestoneCategory(const Store::Version& version);

/// Returns why no version of a design can become a milestone now; empty if one can.
IString whyNoMilestone(const HString& subType, const DesignState& state);

/// Returns an error if a milestone can't have this name, because it is empty.
Status checkMilestoneName(const IString& name);

/// Whether a save can also make the new version of a design a milestone. With
/// `isConfigVersionsOnDemandEnabled`, it can't for a configured design.
bool takesMilestone(const Document& document);

/// Makes milestones ordinary versions again if they were saved together with this save of a component, whose
/// upload was cancelled. They show an older state than the one that the user has named. Notices tell him.
void withdrawMilestones(const HString& componentUrn, const HString& cancelledSave);

/// Queries about milestones. Can be used on any thread.
namespace MilestoneDataCache {
/// The newest milestone comes first.
std::vector<Store::Version> getAllMilestoneVersions(const HString& lineageUrn);
bool isMilestoneversionUrn(const HString& versionUrn);
/// Returns an error for users if the version is a milestone already.
Status checkIsNoMilestone(const HString& versionUrn);
}  // namespace MilestoneDataCache

/// Both functions wait for the service, while the window stays responsive.
namespace MilestoneService {
/// Fails if the version is already a milestone, since its name would be lost.
Status createMilestone(const HString& name, const HString& description, const HString& versionUrn);
Status updateMilestoneByPIM(const HString& name, const HString& description, const HString& versionUrn);
}  // namespace MilestoneService

namespace VersionPluginsService {
/// Whether the service for `createVersionAsync` is available. In tests, `Store.Answers 503 0 PIMGQLXS` makes
/// it unavailable.
bool isServiceAvailable();
/// Makes the newest version of a design a milestone. A notice shows the result.
void createVersionAsync(const HString& lineageUrn, const HString& name);
/// Shows the notice with the result. Can be called on any thread.
void reportCreation(const HString& lineageUrn, const HString& name, const Status& outcome);
/// Reports that a save was left out, which would have given this name to a design without changes, since
/// others have changed or deleted the design meanwhile.
void reportOvertaken(const HString& lineageUrn, const HString& name);
}  // namespace VersionPluginsService

/// A milestone of a design was created or changed, by this user or another one.
class MilestoneEvent : public Event {
public:
    explicit MilestoneEvent(HString lineageUri) : Event(after), lineageUri_(std::move(lineageUri)) {}
    const HString& lineageUri() const { return lineageUri_; }

private:
    HString lineageUri_;
};

class MilestoneEventSite : public EventSite {
public:
    virtual void onMilestoneDataUpdated(MilestoneEvent&) {}
};

class MilestoneEventSource : public EventSource<MilestoneEventSite> {
public:
    static MilestoneEventSource* get();
    void fireMilestoneDataUpdated(MilestoneEvent& event) {
        fire(&MilestoneEventSite::onMilestoneDataUpdated, event);
    }
};

}  // namespace Ks
