#include "Platform/Base/Event.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Thread.h"

namespace Ks {

namespace {
// One lock for the lists of all sources and sites is enough, since it is only held for a very short time.
std::recursive_mutex& subscriptions() {
    static auto& mutex = *new std::recursive_mutex;
    return mutex;
}
/// The number of subscriptions that have ended. While it doesn't change, a delivery needn't check whether
/// each site still exists, which takes long with thousands of sites.
std::uint64_t ended = 0;
}  // namespace

EventSite::~EventSite() {
    std::lock_guard lock(subscriptions());
    while (!sources_.empty())
        sources_.back()->remove(this);
}

EventSourceBase::~EventSourceBase() {
    std::lock_guard lock(subscriptions());
    while (!sites_.empty())
        remove(sites_.back());
}

void EventSourceBase::add(EventSite* site) {
    std::lock_guard lock(subscriptions());
    if (!site || has(site))
        return;
    sites_.push_back(site);
    site->sources_.push_back(this);
}

void EventSourceBase::remove(EventSite* site) {
    std::lock_guard lock(subscriptions());
    if (!has(site))
        return;
    ++ended;
    std::erase(sites_, site);
    std::erase(site->sources_, this);
}

bool EventSourceBase::has(const EventSite* site) const {
    std::lock_guard lock(subscriptions());
    return std::find(sites_.begin(), sites_.end(), site) != sites_.end();
}

std::vector<EventSite*> EventSourceBase::subscribed() const {
    std::lock_guard lock(subscriptions());
    return sites_;
}

void EventSourceBase::deliver(const std::function<void(EventSite*)>& call) {
    std::unique_lock lock(subscriptions());
    const std::vector<EventSite*> sites = sites_;
    const auto canBeCalled = [this, here = isUIThread(), before = ended](const EventSite* site) {
        std::lock_guard lock(subscriptions());
        return (ended == before || has(site)) && (here || site->onAnyThread_);
    };
    lock.unlock();
    for (EventSite* site : sites) {
        if (canBeCalled(site))
            call(site);
    }
}

bool EventSourceBase::deliversHere(const Event& event) {
    return isUIThread() || event.immediateFiringOnNonUIThread();
}

void EventSourceBase::deliverLater(std::shared_ptr<Event> event, std::function<void()> delivery) {
    DelayedEventMgr::get()->add(std::move(event), std::move(delivery));
}

DelayedEventMgr* DelayedEventMgr::get() {
    static auto* instance = new DelayedEventMgr;
    return instance;
}

void DelayedEventMgr::add(std::shared_ptr<Event> event, std::function<void()> delivery) {
    {
        std::lock_guard lock(mutex_);
        waiting_.push_back({std::move(event), std::move(delivery)});
    }
    Application::get()->wake();
}

bool DelayedEventMgr::fireEvents(std::chrono::steady_clock::time_point until) {
    std::size_t due;
    {
        std::lock_guard lock(mutex_);
        due = waiting_.size();
    }
    // Events are taken from the list one at a time. If a handler opens a dialog, the dialog's event loop then
    // delivers the others in the right order. `wake` ensures that they are delivered even if this function
    // stops early.
    if (due > 1)
        Application::get()->wake();
    for (; due > 0; --due) {
        Waiting next;
        {
            std::lock_guard lock(mutex_);
            if (waiting_.empty())
                return true;
            next = std::move(waiting_.front());
            waiting_.pop_front();
        }
        next.delivery();
        if (due > 1 && std::chrono::steady_clock::now() >= until)
            return false;
    }
    return true;
}

void DelayedEventMgr::removeEventsInReverseOrder(const std::function<bool(const Event&)>& test) {
    std::lock_guard lock(mutex_);
    for (std::size_t i = waiting_.size(); i-- > 0;) {
        if (test(*waiting_[i].event))
            waiting_.erase(waiting_.begin() + std::ptrdiff_t(i));
    }
}

}  // namespace Ks
