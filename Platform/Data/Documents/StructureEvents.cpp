/*
 * Turns added or removed references of an observed design into structure events, and tells views
 * when a batch of changes begins and ends.
 */
#include "Platform/Data/Documents/StructureEvents.h"

namespace Ks {

// The number of living `DelayedUIUpdate` objects. With two nested ones it goes 0, 1, 2, 1, 0, and
// only leaving or reaching 0 fires an event.
static int delays = 0;

XRefStructureChangeEventSource* XRefStructureChangeEventSource::get() {
    static auto* instance = new XRefStructureChangeEventSource;
    return instance;
}

XRefStructureChangeObserver::XRefStructureChangeObserver(Comp::Component* component) : component_(component) {
    AssetEventSource::get()->subscribe(this);
}

// Also runs for removed references. Without a component or its asset, the event is ignored.
void XRefStructureChangeObserver::assetRefAdded(AssetEvent& event) {
    if (component_ && component_->asset() && component_->asset()->document() == event.asset()->document())
        XRefStructureChangeEventSource::get()->fireChanged(event);
}

DelayedUIUpdateEventSource* DelayedUIUpdateEventSource::get() {
    static auto* instance = new DelayedUIUpdateEventSource;
    return instance;
}

DelayedUIUpdate::DelayedUIUpdate() {
    if (delays++ == 0)
        DelayedUIUpdateEventSource::get()->fireDelayed(true);
}

DelayedUIUpdate::~DelayedUIUpdate() {
    if (--delays == 0)
        DelayedUIUpdateEventSource::get()->fireDelayed(false);
}

}  // namespace Ks
