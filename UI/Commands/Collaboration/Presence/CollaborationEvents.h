#pragma once

#include "Platform/Data/Session/Collaboration.h"

namespace Ku {

class CollaborationUIEvent : public Ks::ReservationEvent {
public:
    enum Kind {
        /// A user has reserved these designs.
        reserved = 0,
        /// Reservations have ended: `reservations` has an empty user id for each of these designs. Also fired
        /// when the program goes offline, with the designs that the user keeps reserved, and with his id.
        settled = 1
    };
    CollaborationUIEvent(const Ks::ReservationEvent& event, Kind kind)
        : ReservationEvent(event), kind(kind) {}
    Kind kind;
};

class CollaborationChangeEventSite : public Ks::EventSite {
public:
    virtual void onReservationChange(CollaborationUIEvent&) {}
    virtual void inUseByUpdate(Ks::InUseByEvent&) {}
};

/// Combines the events about users who open designs and users who reserve them.
class CollaborationChangeEventSource : public Ks::EventSource<CollaborationChangeEventSite> {
    using Site = CollaborationChangeEventSite;

public:
    static CollaborationChangeEventSource* get();
    void fireOnReservationChanged(CollaborationUIEvent& event) { fire(&Site::onReservationChange, event); }
    void fireInUseByUpdate(Ks::InUseByEvent& event) { fire(&Site::inUseByUpdate, event); }
};

}  // namespace Ku
