#pragma once

#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentEvents.h"

namespace Ks {

class XRefStructureChangeEventSite : public EventSite {
public:
    /// Another design was inserted into one that is observed, or taken out of it.
    virtual void xrefStructureChanged(AssetEvent&) {}
};

class XRefStructureChangeEventSource : public EventSource<XRefStructureChangeEventSite> {
public:
    static XRefStructureChangeEventSource* get();
    void fireChanged(AssetEvent& event) { fire(&XRefStructureChangeEventSite::xrefStructureChanged, event); }
};

/// Watches the references of a component's design while it lives.
class XRefStructureChangeObserver : private AssetEventSite {
public:
    explicit XRefStructureChangeObserver(Comp::Component* component);

private:
    void entitiesChanged(EntitiesChangedEvent& event) override;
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

/// While one lives, many designs change in a row: what shows them may wait for the end.
class DelayedUIUpdate {
public:
    DelayedUIUpdate();
    ~DelayedUIUpdate();
    DelayedUIUpdate(const DelayedUIUpdate&) = delete;
    DelayedUIUpdate& operator=(const DelayedUIUpdate&) = delete;
};

}  // namespace Ks
