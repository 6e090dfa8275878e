#pragma once

#include "Platform/Base/Object.h"

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace Ks {

/// Work that runs later on the user-interface thread.
class Task : public Object {
    KS_INTERFACE("Ks::Task", Task)
public:
    /// Runs the task. Returns true if it is finished. If it returns false, the task remains in the queue and
    /// is run again after a pause.
    bool execute() { return onExecute(); }
    virtual std::string toString() const { return getInterfaceId()->name(); }

protected:
    virtual bool onExecute() = 0;
};

/// A task that calls a function. If the function returns false, it is called again after a pause. A function
/// without a result is called once.
class LambdaTask : public Task {
    KS_INTERFACE("Ks::LambdaTask", LambdaTask, Task)
public:
    static std::unique_ptr<Task> make(std::function<bool()> body, std::string name = {});
    std::string toString() const override { return name_; }

protected:
    bool onExecute() override { return body_(); }

private:
    LambdaTask(std::function<bool()> body, std::string name)
        : body_(std::move(body)), name_(std::move(name)) {}
    std::function<bool()> body_;
    std::string name_;
};

/// A queue of tasks. Any thread can add tasks; they run in order on the user-interface thread. If a running
/// task opens a modal dialog, the next tasks run meanwhile.
class Tasks {
public:
    using Clock = std::chrono::steady_clock;

    /// Takes ownership.
    void add(Task* task) { add(std::unique_ptr<Task>(task)); }
    void add(std::unique_ptr<Task> task);
    void add(std::function<void()> body, std::string name = {});

    /// Runs the oldest task that is due. Returns false if there was none.
    bool executeOne();
    /// Runs all tasks that are due, but not those that are added meanwhile. Returns false if the time ran out
    /// before.
    bool executeAll(Clock::time_point until = Clock::time_point::max());
    /// The waiting tasks that have this interface. Must be called on the user-interface thread.
    std::vector<Task*> tasks(const UniqueString* interfaceId) const;
    void remove(Task* task);
    bool empty() const;
    /// The milliseconds until the next task is due; -1 if no task is waiting.
    int nextDue() const;
    /// Removes all tasks without running them.
    void clear();
    std::string toString() const;

private:
    struct Entry {
        std::unique_ptr<Task> task;
        Clock::time_point due;
        std::uint64_t number;
    };
    bool runNext(std::uint64_t limit);

    mutable std::mutex mutex_;
    std::vector<Entry> waiting_;
    std::uint64_t lastNumber_ = 0;
};

}  // namespace Ks
