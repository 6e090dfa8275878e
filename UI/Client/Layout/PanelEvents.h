#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"

namespace Ku {

class PanelEvent : public Ks::Event {
public:
    explicit PanelEvent(Ks::HString name) : name_(std::move(name)) {}
    /// The name of the panel's area in the layout.
    const Ks::HString& name() const { return name_; }

private:
    Ks::HString name_;
};

class PanelEventSite : public Ks::EventSite {
public:
    /// The user has closed the panel, with its button or the keyboard.
    virtual void panelClosed(PanelEvent&) = 0;
};

class PanelEventSource : public Ks::EventSource<PanelEventSite> {
public:
    static PanelEventSource* get();
    void firePanelClosed(PanelEvent& event) { fire(&PanelEventSite::panelClosed, event); }
};

}  // namespace Ku
