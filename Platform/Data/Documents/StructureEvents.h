#pragma once

#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentEvents.h"

namespace Ks {

class XRefStructureChangeEventSite : public EventSite {
public:
    /// A reference to another design was added to an observed design or removed from it.
    virtual void xrefStructureChanged(AssetEvent&) {}
};

class XRefStructureChangeEventSource : public EventSource<XRefStructureChangeEventSite> {
public:
    static XRefStructureChangeEventSource* get();
    void fireChanged(AssetEvent& event) { fire(&XRefStructureChangeEventSite::xrefStructureChanged, event); }
};

/// While this object exists, `XRefStructureChangeEventSource` fires an event when the component's design gets
/// or loses a reference to another design.
class XRefStructureChangeObserver : private AssetEventSite {
public:
    explicit XRefStructureChangeObserver(Comp::Component* component);

private:
    void assetRefAdded(AssetEvent& event) override;
    void assetRefDeleted(AssetEvent& event) override { assetRefAdded(event); }
    PassiveRef<Comp::Component> component_;
};

class DelayedUIUpdateEvent : public Event {
public:
    explicit DelayedUIUpdateEvent(bool delayed) : delayed(delayed) {}
    bool delayed;
};

class DelayedUIUpdateEventSite : public EventSite {
public:
    virtual void delayedUIUpdate(DelayedUIUpdateEvent&) {}
};

class DelayedUIUpdateEventSource : public EventSource<DelayedUIUpdateEventSite> {
public:
    static DelayedUIUpdateEventSource* get();
    void fireDelayed(bool delayed) {
        DelayedUIUpdateEvent event(delayed);
        fire(&DelayedUIUpdateEventSite::delayedUIUpdate, event);
    }
};

/// Make this object before you change many designs one after the other. Views can then wait until it is
/// destroyed before they update.
class DelayedUIUpdate {
public:
    DelayedUIUpdate();
    ~DelayedUIUpdate();
    DelayedUIUpdate(const DelayedUIUpdate&) = delete;
    DelayedUIUpdate& operator=(const DelayedUIUpdate&) = delete;
};

}  // namespace Ks
