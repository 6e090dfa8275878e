#pragma once

#include "Platform/Base/Event.h"

namespace Ku {

/// The program has started or is closing, or the user is idle or active again.
class ApplicationEvent : public Ks::Event {
public:
    explicit ApplicationEvent(int timing = plain) : Event(timing) {}
};

class ApplicationEventSite : public Ks::EventSite {
public:
    /// All modules are loaded, and the event loop runs.
    virtual void applicationReady(ApplicationEvent&) {}
    /// The program closes and can't be stopped. Fired before the modules are unloaded.
    virtual void applicationClosing(ApplicationEvent&) {}
    /// All sites have handled applicationReady, and the first window shows its content.
    virtual void applicationUIReady(ApplicationEvent&) {}
    virtual void applicationUserIdle(ApplicationEvent&) {}
    virtual void applicationUserActive(ApplicationEvent&) {}
};

class ApplicationEventSource : public Ks::EventSource<ApplicationEventSite> {
    using Site = ApplicationEventSite;

public:
    static ApplicationEventSource* get();
    void fireReady(ApplicationEvent& event) { fire(&Site::applicationReady, event); }
    void fireClosing(ApplicationEvent& event) { fire(&Site::applicationClosing, event); }
    void fireUIReady(ApplicationEvent& event) { fire(&Site::applicationUIReady, event); }
    void fireUserIdle(ApplicationEvent& event) { fire(&Site::applicationUserIdle, event); }
    void fireUserActive(ApplicationEvent& event) { fire(&Site::applicationUserActive, event); }
};

}  // namespace Ku
