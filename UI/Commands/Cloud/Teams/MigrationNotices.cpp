/*
 * Polls the service for migration notices on one background thread, which UI start, hub switches,
 * new feature flags and online changes restart. The handlers use startPolling, which ends the old
 * thread before it decides whether to run a new one, or stopPolling. pollLoop then alternates
 * between a wait that a stop request can interrupt and a request whose answer sets the next wait,
 * until the service reports the end. The initializer creates the one static controller, whose
 * constructor subscribes it.
 */
#include "Platform/Base/Flags.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/ThreadName.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Service/Retirement.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Framework/ApplicationEvents.h"

#include <condition_variable>
#include <thread>

using namespace std::chrono_literals;

namespace Ku {
namespace {

/// Before a hub has the home tab, the service migrates its data. Until that is done, this class asks the
/// service for notices about it, on a separate thread while the program is online.
class MigrationNotificationController : Ks::CloudFileStoreEventSite,
                                        Ks::OnlineStatusEventSite,
                                        Ks::FlagsManagerEventSite,
                                        ApplicationEventSite {
public:
    MigrationNotificationController() {
        Ks::CloudFileStoreEventSource::get()->subscribe(this);
        Ks::OnlineStatusEventSource::get()->subscribe(this);
        Ks::FlagsManagerEventSource::get()->subscribe(this);
        ApplicationEventSource::get()->subscribe(this);
    }

private:
    void applicationUIReady(ApplicationEvent&) override {
        if (!Ks::Test::TestMgr::testContext())
            startPolling(15s);
    }
    void hubSwitched(Ks::CloudFileStoreEvent&) override { startPolling(15s); }
    void featureFlagsChanged(Ks::FeatureFlagsDownloadEvent&) override { startPolling(0s); }
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override {
        // The start-up change leaves polling as it is, whichever state it reports;
        // applicationUIReady has its own start with a wait of 15 seconds.
        if (event.reason() == Ks::OnlineStateChangeReason::eStartup)
            return;
        if (event.to() == Ks::OnlineState::eOffline)
            stopPolling();
        else if (event.to() == Ks::OnlineState::eOnline)
            startPolling(0s);
    }
    void applicationClosing(ApplicationEvent&) override { stopPolling(); }

    void startPolling(std::chrono::seconds delay) {
        // Stopping comes first, so two loops never overlap, and polling stays off if the
        // experience is disabled or the program is offline.
        stopPolling();
        if (Ks::Utility::showCeMigrationExperience() &&
            Ks::OnlineStatusController::get()->onlineState() != Ks::OnlineState::eOffline)
            poller_ = std::jthread(pollLoop, delay);
    }
    // Assigning an empty jthread requests a stop and joins, so this blocks until pollLoop has
    // returned.
    void stopPolling() { poller_ = {}; }

    static void pollLoop(const std::stop_token& stop, std::chrono::seconds delay) {
        const Ks::ThreadName name("CENotificationsThread");
        Ks::appLog(Ks::LogType::information, "CENotificationsThread started");
        // Cancels the running request, since stopping this thread waits for its end.
        const std::stop_callback cancelQuestion(stop,
                                                [&question = Ks::Progress::current()] { question.cancel(); });
        std::mutex mutex;
        std::unique_lock lock(mutex);
        std::condition_variable_any wakeUp;
        // Nobody notifies wakeUp: a stop request ends the wait with true, while a timeout yields
        // false and leads to a request. With a delay of 0s the first request is made at once.
        while (!wakeUp.wait_for(lock, stop, delay, [&] { return stop.stop_requested(); })) {
            const auto result = Ks::CloudBrowser::Utilities::pollForCeNotification();
            if (result.ended)
                return;
            // An answer of 0 or less still means one minute, so the loop can't spin.
            delay = std::chrono::minutes(std::max(result.minutesToNextPoll, 1));
        }
    }

    std::jthread poller_;
};

const Ks::Initializer initializer("MigrationNotificationControllerInitializer",
                                  [] { static MigrationNotificationController controller; });

}  // namespace
}  // namespace Ku
