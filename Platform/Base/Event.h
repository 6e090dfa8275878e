#pragma once

#include <atomic>
#include <chrono>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

namespace Ks {

/// Something that has happened or is about to happen. Handlers may store results in the event.
class Event {
public:
    enum ETiming { plain = 0, before = 1, after = 2 };

    explicit Event(int timing = plain, bool onAnyThread = false)
        : timing_(timing), immediateFiringOnNonUIThread_(onAnyThread) {}
    virtual ~Event() = default;

    int timing() const { return timing_; }
    bool immediateFiringOnNonUIThread() const { return immediateFiringOnNonUIThread_; }
    /// Call this before the event is fired, so that it is delivered at once on the thread that fires it. On
    /// other threads than the user-interface thread, only sites that have called `listenOnAnyThread` receive
    /// it.
    void deliverOnAnyThread() { immediateFiringOnNonUIThread_ = true; }

private:
    int timing_;
    bool immediateFiringOnNonUIThread_;
};

class EventSourceBase;

/// Base of all observers. Its destructor ends every subscription of the site.
class EventSite {
public:
    EventSite() = default;
    EventSite(const EventSite&) {}
    EventSite& operator=(const EventSite&) { return *this; }
    virtual ~EventSite();

protected:
    /// Without this call, the site's handlers are never called on other threads. With it, the site must exist
    /// longer than the work of these threads, since it could be destroyed while they call it.
    void listenOnAnyThread() { onAnyThread_ = true; }

private:
    friend class EventSourceBase;
    std::vector<EventSourceBase*> sources_;
    std::atomic<bool> onAnyThread_ = false;
};

/// The part of an event source that doesn't depend on the class of its sites. Events are delivered in the
/// order of subscription.
class EventSourceBase {
public:
    EventSourceBase(const EventSourceBase&) = delete;
    EventSourceBase& operator=(const EventSourceBase&) = delete;

protected:
    EventSourceBase() = default;
    ~EventSourceBase();

    void add(EventSite* site);
    void remove(EventSite* site);
    bool has(const EventSite* site) const;
    std::vector<EventSite*> subscribed() const;
    void deliver(const std::function<void(EventSite*)>& call);
    /// Whether the calling thread may deliver the event now. If not, the event waits for the user-interface
    /// thread.
    static bool deliversHere(const Event& event);
    void deliverLater(std::shared_ptr<Event> event, std::function<void()> delivery);

private:
    friend class EventSite;
    std::vector<EventSite*> sites_;
};

/// An event source for sites of one class. Derive from it, add a static `get` and a fire operation for each
/// handler, as in `OptionEventSource`. Handlers are called on the user-interface thread. If another thread
/// fires an event, they get a copy later, unless `deliverOnAnyThread` was called.
template <class Site>
class EventSource : public EventSourceBase {
public:
    void subscribe(Site* site) { add(site); }
    void unsubscribe(Site* site) { remove(site); }
    bool isSubscribed(const Site* site) const { return has(site); }
    std::vector<Site*> sites() const {
        std::vector<Site*> typed;
        for (EventSite* site : subscribed())
            typed.push_back(static_cast<Site*>(site));
        return typed;
    }

protected:
    template <class HandlerEvent, class FiredEvent>
    void fire(void (Site::*handler)(HandlerEvent&), FiredEvent& event) {
        if (deliversHere(event))
            return deliver([&](EventSite* site) { (static_cast<Site*>(site)->*handler)(event); });
        auto copy = std::make_shared<std::remove_const_t<FiredEvent>>(event);
        deliverLater(copy, [this, handler, copy] {
            deliver([&](EventSite* site) { (static_cast<Site*>(site)->*handler)(*copy); });
        });
    }
};

/// Events that were fired on other threads and wait for the user-interface thread.
class DelayedEventMgr {
public:
    static DelayedEventMgr* get();

    void add(std::shared_ptr<Event> event, std::function<void()> delivery);
    /// Delivers the events that are waiting now, at least one of them. Stops at the time `until`, and returns
    /// false if some of them remain for the next call. Must be called on the user-interface thread.
    bool fireEvents(
        std::chrono::steady_clock::time_point until = std::chrono::steady_clock::time_point::max());
    /// Removes the waiting events for which `test` returns true. The newest event is tested first, so that
    /// `test` can keep the newest one of a kind and remove the others.
    void removeEventsInReverseOrder(const std::function<bool(const Event&)>& test);

private:
    struct Waiting {
        std::shared_ptr<Event> event;
        std::function<void()> delivery;
    };
    mutable std::mutex mutex_;
    std::deque<Waiting> waiting_;
};

}  // namespace Ks
