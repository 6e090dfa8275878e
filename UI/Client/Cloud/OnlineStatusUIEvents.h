#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

namespace Ku {

/// The program has gone online or offline, or the state of a service has changed. Some of the states are only
/// shown as notices, and not by the status icon.
class StatusIconChangeEvent : public Ks::Event {
public:
    enum IconStatus {
        none = 0,
        online = 1,
        onlineDegraded = 3,
        offlineOutage = 4,
        offlineMaintenance = 5,
        offlineAtStart = 6,
        jobStatus = 7,
        serviceImpaired = 8,
        serviceRestored = 9,
        offlineCircuitBreaker = 10,
        offlineConnectivity = 11,
        offlineManual = 12,
        switching = 13,
        storeImpaired = 15,
        storeRestored = 16,
        offlineServiceDownAgain = 17,
        offlineServiceDown = 18
    };

    explicit StatusIconChangeEvent(int icon, const Ks::HString* maintenanceTime = nullptr, int timing = plain,
                                   Ks::IString title = {}, Ks::IString message = {})
        : Event(timing),
          icon_(icon),
          maintenanceTime_(maintenanceTime),
          title_(std::move(title)),
          message_(std::move(message)) {}

    int iconStatus() const { return icon_; }
    bool isOffline() const { return isOffline(icon_); }
    static bool isOffline(int icon);
    /// The meaning of the state, as text for users. Empty for states that are only shown as notices.
    static Ks::IString describe(int icon);
    /// The time as text for users. Null when no maintenance is planned, and always for `switching` and
    /// notices.
    const Ks::HString* scheduledMaintenanceTime() const { return maintenanceTime_; }
    const Ks::IString& title() const { return title_; }
    const Ks::IString& message() const { return message_; }

private:
    int icon_;
    const Ks::HString* maintenanceTime_;
    Ks::IString title_, message_;
};

class OnlineStatusUIEventSite : public Ks::EventSite {
public:
    virtual void iconStatusChanged(StatusIconChangeEvent&) {}
    /// Lets the status icon show that the program begins to go online (`switching`) and, if that fails, the
    /// former state again. All other changes of the icon are reported by `iconStatusChanged`, and so is
    /// `offlineManual`, even if it is the former state.
    virtual void switcherStatusChanged(StatusIconChangeEvent&) {}
    virtual void notificationStatusChanged(StatusIconChangeEvent&) {}
};

class OnlineStatusUIEventSource : public Ks::EventSource<OnlineStatusUIEventSite> {
    using Site = OnlineStatusUIEventSite;

public:
    static OnlineStatusUIEventSource* get();
    void fireIconStatusChanged(StatusIconChangeEvent& event) { fire(&Site::iconStatusChanged, event); }
    void fireSwitcherStatusChanged(StatusIconChangeEvent& event) {
        fire(&Site::switcherStatusChanged, event);
    }
    void fireNotificationStatusChanged(StatusIconChangeEvent& event) {
        fire(&Site::notificationStatusChanged, event);
    }
};

}  // namespace Ku
