#pragma once

#include "Platform/Base/Task.h"

#include <atomic>
#include <optional>

namespace Ks {

namespace Services {
class ApplicationEditionService;
}

/// The running application: its task queues, and whether it is about to exit.
class Application {
public:
    static Application* get();

    const std::string& name() const;
    /// The product's names and addresses.
    Services::ApplicationEditionService* service() const;

    /// The queue for most tasks, such as those for documents, dialogs and the session.
    Tasks* tasks() { return &main_; }
    /// The queue for urgent tasks, such as events for pages. It runs before the main queue.
    Tasks* urgentTasks() { return &urgent_; }
    /// The queue for tasks that run when nothing else is waiting.
    Tasks* idleTasks() { return &idle_; }
    void addIdleTask(Task* task) { idle_.add(task); }

    /// Ends the main loop as soon as the running functions have returned. `isRequested` is false if nobody
    /// has asked for that, as when the program can't go on.
    void exit(bool isRequested = true);
    /// Whether `exit` was called. It may be called even before the main loop runs.
    bool isExiting() const { return exiting_; }
    bool isExitRequested() const { return exiting_ && isRequested_; }
    /// Exits, and starts the program again with these arguments.
    void restart(std::vector<std::string> arguments);
    /// The arguments for the restart. No value if the program only exits.
    const std::optional<std::vector<std::string>>& restartArguments() const { return restartArguments_; }

    /// From now on the event loop runs the queues. Called once the QCoreApplication exists.
    void start();
    /// From now on the event loop doesn't run the queues any more. Removes the waiting events and tasks.
    void stop();
    /// Tells the event loop that there are new tasks or events. Can be called on any thread.
    void wake();
    /// Delivers delayed events and runs the waiting tasks, but no idle tasks. When `patience` is over, the
    /// others wait for the next call, so that the window can paint and take input.
    void runPending(std::chrono::milliseconds patience = std::chrono::hours(1));
    /// Removes all waiting events and tasks without running them.
    void dropPending();

private:
    Application() = default;
    void turn();

    Tasks main_;
    Tasks urgent_;
    Tasks idle_;
    Tasks::Clock::time_point nextIdleTask_;
    std::optional<std::vector<std::string>> restartArguments_;
    std::atomic<bool> exiting_{false}, isRequested_{false};
    class Pump;
    std::mutex pumpMutex_;
    Pump* pump_ = nullptr;
};

}  // namespace Ks
