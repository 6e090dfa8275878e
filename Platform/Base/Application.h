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

    /// The queue for deferred requests: documents, dialogs, the session.
    Tasks* tasks() { return &main_; }
    /// The queue by index; 0 is the one for quick follow-ups such as events for pages.
    Tasks* tasks(int index);
    /// Work for moments in which nothing else waits.
    Tasks* idleTasks() { return &idle_; }
    void addIdleTask(Task* task) { idle_.add(task); }

    /// Leaves the main loop as soon as the calls that run now have returned.
    void exit();
    /// Whether `exit` was called, also before the main loop ran.
    bool isExiting() const { return exiting_; }
    /// Exits, and starts the program again with these arguments.
    void restart(std::vector<std::string> arguments);
    /// The arguments for the new start; nothing when the program only exits.
    const std::optional<std::vector<std::string>>& restartArguments() const { return restartArguments_; }

    /// Has the event loop run the queues from now on. Called once the QCoreApplication exists.
    void start();
    /// Stops that, and drops the tasks that still wait.
    void stop();
    /// Tells the event loop that there is something to do. From any thread.
    void wake();
    /// Delivers delayed events and runs the tasks that wait now. After `patience` the rest waits for the next
    /// call, so that the window can paint and take input in between.
    void runPending(std::chrono::milliseconds patience = std::chrono::hours(1));
    /// Drops all waiting events and tasks without running them.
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
