#pragma once

#include "Platform/Base/Task.h"

#include <atomic>
#include <optional>

namespace Ks {

namespace Services {
class ApplicationEditionService;
}

/// The running application, as far as the platform knows it: its task queues and the wish to leave.
class Application {
public:
    static Application* get();

    const std::string& name() const;
    /// The product's names and addresses.
    Services::ApplicationEditionService* service() const;

    /// The queue for deferred requests: documents, dialogs, the session.
    Tasks* tasks() { return &main_; }
    /// The queue by index; 0 is the one for quick follow-ups such as events for pages.
    Tasks* tasks(int index);
    /// Work for moments in which nothing else waits.
    Tasks* idleTasks() { return &idle_; }
    void addIdleTask(Task* task) { idle_.add(task); }

    /// Leaves the main loop as soon as the calls that run now have returned.
    void exit();
    /// Whether that was asked for, maybe before the main loop ran.
    bool isExiting() const { return exiting_; }
    /// Exits, and has the program start again with these words once it has ended.
    void restart(std::vector<std::string> arguments);
    /// The words for the new start; nothing when the program just ends.
    const std::optional<std::vector<std::string>>& restartArguments() const { return restartArguments_; }

    /// Runs the queues from the event loop. Called once the QCoreApplication exists.
    void start();
    /// Ends running the queues and drops what waits.
    void stop();
    /// Tells the event loop that there is something to do. From any thread.
    void wake();
    /// Delivers delayed events and runs the tasks that wait now. Tasks for which the time is over wait for
    /// the next call, so that painting and input come in between.
    void runPending(std::chrono::milliseconds patience = std::chrono::hours(1));
    /// Drops all of that without running it.
    void dropPending();

private:
    Application() = default;
    void turn();

    Tasks main_;
    Tasks quick_;
    Tasks idle_;
    std::optional<std::vector<std::string>> restartArguments_;
    std::atomic<bool> exiting_{false};
    class Pump;
    std::mutex pumpMutex_;
    Pump* pump_ = nullptr;
};

}  // namespace Ks
