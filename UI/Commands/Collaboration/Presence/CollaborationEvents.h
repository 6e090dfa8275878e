#pragma once

#include "Platform/Data/Session/Collaboration.h"

namespace Ku {

class CollaborationUIEvent : public Ks::ReservationEvent {
public:
    enum Kind {
        /// Somebody has just reserved these designs.
        reserved = 0,
        /// Nothing is under way for these any more: they are released, or stay the user's while offline.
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

/// Who has designs open and who has reserved them, in one source.
class CollaborationChangeEventSource : public Ks::EventSource<CollaborationChangeEventSite> {
    using Site = CollaborationChangeEventSite;

public:
    static CollaborationChangeEventSource* get();
    void fireOnReservationChanged(CollaborationUIEvent& event) { fire(&Site::onReservationChange, event); }
    void fireInUseByUpdate(Ks::InUseByEvent& event) { fire(&Site::inUseByUpdate, event); }
};

}  // namespace Ku
