#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

namespace Ks {

/// An event of the update service.
struct LiveUpdateEvent : Event {
    explicit LiveUpdateEvent(IString info = {}, double progress = 0)
        : info(std::move(info)), progress(progress) {}
    /// A version or the reason of a failure, as plain text. For `updateNotifyAdmin` it is ": " and the
    /// version, which the notice ends with. For `showUpdate` it says how soon the user is told.
    IString info;
    /// From 0 to 1.
    double progress;
};

/// This installation may not be used any more.
struct LiveUpdateDraconianBlockEvent : Event {
    enum BlockType { withdrawn = 0, systemTooOld = 1, versionTooOld = 2 };
    explicit LiveUpdateDraconianBlockEvent(int blockType) : blockType(blockType) {}
    int blockType;
};

/// The designs of a hub need a newer program.
struct LiveUpdateHubCompatibilityEvent : Event {
    enum WorkflowType { start = 1, hubSwitch = 2 };
    LiveUpdateHubCompatibilityEvent(WorkflowType workflowType, HString targetHubDataVersion)
        : workflowType(workflowType), targetHubDataVersion(std::move(targetHubDataVersion)) {}
    IString workflowTypeStr() const { return workflowType == start ? L"StartVeltra" : L"SwitchHub"; }
    WorkflowType workflowType;
    HString targetHubDataVersion;
};

class LiveUpdateEventSite : public EventSite {
public:
    virtual void minorUpdateRequested(LiveUpdateEvent&) {}
    /// The user has to update now or quit. His answer is passed to `LiveUpdateBase::draconianDialogComplete`.
    virtual void majorUpdateRequested(LiveUpdateEvent&) {}
    virtual void blockedByDraconian(LiveUpdateDraconianBlockEvent&) {}
    virtual void updateByHubCompatibility(LiveUpdateHubCompatibilityEvent&) {}
    /// There is an update, but only an administrator may change this installation.
    virtual void updateNotifyAdmin(LiveUpdateEvent&) {}
    virtual void updateNoAction(LiveUpdateEvent&) {}
    virtual void updateDelayed(LiveUpdateEvent&) {}
    virtual void updateProgress(LiveUpdateEvent&) {}
    virtual void updateDownloadCompleted(LiveUpdateEvent&) {}
    virtual void updateDownloadError(LiveUpdateEvent&) {}
    /// The package of an earlier update could not be removed.
    virtual void updateUninstallError(LiveUpdateEvent&) {}
    /// The program has to check for updates now, for example because the time is over for which the user has
    /// postponed one.
    virtual void triggerUpdate(LiveUpdateEvent&) {}
    /// The user should be told about the update: at once if `info` is "1", else after a moment.
    virtual void showUpdate(LiveUpdateEvent&) {}
    virtual void startCheckSnoozeExpirationTimer(LiveUpdateEvent&) {}
    virtual void stopCheckSnoozeExpirationTimer(LiveUpdateEvent&) {}
    virtual void snoozeCheckExpiration(LiveUpdateEvent&) {}
};

class LiveUpdateEventSource : public EventSource<LiveUpdateEventSite> {
public:
    static LiveUpdateEventSource* get();

    /// Fires an event, for example `fire(&LiveUpdateEventSite::showUpdate, LiveUpdateEvent(L"1"))`.
    template <class Kind = LiveUpdateEvent>
    void fire(void (LiveUpdateEventSite::*handler)(Kind&), Kind event = Kind()) {
        EventSource::fire(handler, event);
    }
};

}  // namespace Ks
