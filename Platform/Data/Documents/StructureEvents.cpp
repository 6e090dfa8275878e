#include "Platform/Data/Documents/StructureEvents.h"

namespace Ks {

static int delays = 0;

XRefStructureChangeEventSource* XRefStructureChangeEventSource::get() {
    static auto* instance = new XRefStructureChangeEventSource;
    return instance;
}

XRefStructureChangeObserver::XRefStructureChangeObserver(Comp::Component* component) : component_(component) {
    AssetEventSource::get()->subscribe(this);
}

void XRefStructureChangeObserver::entitiesChanged(EntitiesChangedEvent& event) {
    const auto isReference = [](const StrongRef<Entity>& entity) {
        const auto* const instance = query<Comp::ComponentInstance>(entity.get());
        return instance && instance->isXDocumentRef();
    };
    if (component_ && component_->asset() == event.asset() &&
        (std::ranges::any_of(event.added, isReference) || std::ranges::any_of(event.removed, isReference)))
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
