/*
 * Subscribes one object to the platform's two sources of reservation and in-use events and fires
 * each event again from a single shared source, so that a UI class needs only one subscription.
 * Reservation events are copied and given a kind on the way, while in-use events are passed on as
 * they are.
 */
#include "UI/Commands/Collaboration/Presence/CollaborationEvents.h"

#include "Platform/Base/Utility.h"

namespace Ku {

CollaborationChangeEventSource* CollaborationChangeEventSource::get() {
    static CollaborationChangeEventSource instance;
    return &instance;
}

namespace {

/// Forwards the platform's events to `CollaborationChangeEventSource`.
class CollaborationUIUpdater : Ks::ReservationEventSite, Ks::InUseByEventSite {
public:
    CollaborationUIUpdater() {
        Ks::ReservationEventSource::get()->subscribe(this);
        Ks::InUseByEventSource::get()->subscribe(this);
    }

private:
    void onReserved(Ks::ReservationEvent& event) override { relay({event, CollaborationUIEvent::reserved}); }
    void onUnreserved(Ks::ReservationEvent& event) override { relay({event, CollaborationUIEvent::settled}); }
    void onKeptOffline(Ks::ReservationEvent& event) override {
        relay({event, CollaborationUIEvent::settled});
    }
    void inUseByUpdate(Ks::InUseByEvent& event) override {
        CollaborationChangeEventSource::get()->fireInUseByUpdate(event);
    }

    static void relay(CollaborationUIEvent event) {
        CollaborationChangeEventSource::get()->fireOnReservationChanged(event);
    }
};

// The updater is a static local of this function, so it is created and subscribed when the
// initializer runs the function.
const Ks::Initializer relay("CollaborationUIUpdater initializer",
                            [] { static CollaborationUIUpdater updater; });

}  // namespace
}  // namespace Ku
