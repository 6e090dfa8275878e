/*
 * Checks how events travel from a source to its sites, on one thread and between threads, and how
 * events from other threads queue up until they are delivered. Sites write their number into the
 * event they receive, so its list shows who was called, in which order, and whether a copy was
 * delivered. The last two tests fill the queue directly and record the order in handlers of their
 * own.
 */
#include "Platform/Base/Event.h"

#include "Tests/Support/TestSupport.h"

namespace {

class Ring : public Ks::Event {
public:
    std::vector<int> heard;
};

class Listener : public Ks::EventSite {
public:
    virtual void ring(Ring&) {}
};

class Bell : public Ks::EventSource<Listener> {
public:
    void fireRing(Ring& event) { fire(&Listener::ring, event); }
};

class Ear : public Listener {
public:
    // Each ear subscribes as it is built, so the order of declaration in a test is the order of
    // delivery.
    Ear(Bell& bell, int number) : bell(bell), number(number) { bell.subscribe(this); }
    void ring(Ring& event) override {
        event.heard.push_back(number);
        if (onRing)
            onRing();
    }
    Bell& bell;
    int number;
    std::function<void()> onRing;
};

TEST(Events, ReachTheSitesInTheOrderOfSubscribing) {
    Bell bell;
    Ear first(bell, 1), second(bell, 2);
    // Subscribing again neither adds a second delivery nor moves the site to the end: the result
    // is 1, 2.
    bell.subscribe(&first);
    Ring event;
    bell.fireRing(event);
    EXPECT_EQ(event.heard, (std::vector{1, 2}));
}

TEST(Events, NeverReachASiteThatLeftMeanwhile) {
    Bell bell;
    Ear first(bell, 1);
    auto second = std::make_unique<Ear>(bell, 2);
    Ear third(bell, 3);
    // In the first round 1 is heard, the second ear is destroyed before its turn, and 3 is heard
    // and unsubscribes itself. The second round reaches the first ear alone, which gives 1, 3, 1.
    first.onRing = [&] { second.reset(); };
    third.onRing = [&] { bell.unsubscribe(&third); };
    Ring event;
    bell.fireRing(event);
    bell.fireRing(event);
    EXPECT_EQ(event.heard, (std::vector{1, 3, 1}));
}

TEST(Events, FromOtherThreadsAreDeliveredAsACopyOnTheUserInterfaceThread) {
    Bell bell;
    Ear ear(bell, 1);
    bool onUIThread = false;
    ear.onRing = [&] { onUIThread = Ks::isUIThread(); };
    Ring event;
    std::thread([&] { bell.fireRing(event); }).join();
    Tests::waitUntil([&] { return onUIThread; });
    // The ear wrote its number into the copy, so the event of the sending thread stays empty.
    EXPECT_TRUE(event.heard.empty());
}

TEST(Events, ForAnyThreadReachOnlyTheSitesThatAskForThem) {
    struct Always : Ear {
        Always(Bell& bell, int number) : Ear(bell, number) { listenOnAnyThread(); }
    };
    Bell bell;
    const Ear first(bell, 1);
    const Always second(bell, 2);
    Ring event;
    event.deliverOnAnyThread();
    std::thread([&] { bell.fireRing(event); }).join();
    bell.fireRing(event);
    // From the other thread the second ear alone hears the event, which adds 2. Fired again on
    // this thread, it reaches both and adds 1, 2.
    EXPECT_EQ(event.heard, (std::vector{2, 1, 2}));
}

TEST(Events, FromOtherThreadsKeepTheirOrderWhileAHandlerWaits) {
    auto* const waiting = Ks::DelayedEventMgr::get();
    std::vector<int> heard;
    const auto add = [&](int number) {
        waiting->add(std::make_shared<Ring>(), [&heard, number] { heard.push_back(number); });
    };
    waiting->add(std::make_shared<Ring>(), [&] {
        add(2);
        waiting->fireEvents();  // as the event loop of a dialog does
    });
    // This entry is queued after the handler above but before that handler runs and adds 2. The
    // nested call must therefore deliver 1 before 2.
    add(1);
    waiting->fireEvents();
    EXPECT_EQ(heard, (std::vector{1, 2}));
}

TEST(Events, FromOtherThreadsWaitForTheNextTurnWhenTheTimeIsOver) {
    std::vector<int> heard;
    const auto add = [&](int number, bool deliversAll = false) {
        Ks::DelayedEventMgr::get()->add(std::make_shared<Ring>(), [&heard, number, deliversAll] {
            heard.push_back(number);
            if (deliversAll)
                Ks::DelayedEventMgr::get()->fireEvents();
        });
    };
    for (const int number : {1, 2, 3, 4})
        add(number, number == 2);
    const auto over = std::chrono::steady_clock::now();
    // The time is already over, yet one event is delivered so that the queue moves on. False says
    // that others still wait.
    EXPECT_FALSE(Ks::DelayedEventMgr::get()->fireEvents(over));
    EXPECT_EQ(heard, (std::vector{1}));
    // One more event is due, number 2, but its handler delivers without a time limit and so brings
    // 3 and 4 along. The next call finds an empty queue and returns true.
    Ks::DelayedEventMgr::get()->fireEvents(over);
    EXPECT_EQ(heard, (std::vector{1, 2, 3, 4}));
    EXPECT_TRUE(Ks::DelayedEventMgr::get()->fireEvents(over));
}

}  // namespace
