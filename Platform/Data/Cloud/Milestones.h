#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

/// A milestone is a version with a name. In the newer vocabulary it is called a version, and every save a
/// change.
namespace Ks {

namespace CloudBrowser::MilestoneCloudUtil {
inline constexpr Switch enabled{"Milestones"};
}

/// "revision" for a milestone that was released as one, else "standard".
HString milestoneCategory(const Store::Version& version);

/// What is known of milestones. From any thread.
namespace MilestoneDataCache {
/// Newest first.
std::vector<Store::Version> getAllMilestoneVersions(const HString& lineageUrn);
bool isMilestoneversionUrn(const HString& versionUrn);
}  // namespace MilestoneDataCache

/// Both wait for the service while the window stays alive.
namespace MilestoneService {
/// Refuses a version that is a milestone already, whose name would be lost.
Status createMilestone(const HString& name, const HString& description, const HString& versionUrn);
Status updateMilestoneByPIM(const HString& name, const HString& description, const HString& versionUrn);
}  // namespace MilestoneService

namespace VersionPluginsService {
/// `Store.Answers 503 0 PIMGQLXS` takes it away.
bool isServiceAvailable();
/// Makes the newest state of a design a milestone. A notice tells how it went.
void createVersionAsync(const HString& lineageUrn, const HString& name);
/// Shows that notice. From any thread.
void reportCreation(const HString& lineageUrn, const HString& name, const Status& outcome);
}  // namespace VersionPluginsService

/// A milestone of a design was made or changed, by whomever.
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
