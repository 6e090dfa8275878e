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
    /// Runs the task. True: finished. False: it stays queued and is tried again after a pause.
    bool execute() { return onExecute(); }
    virtual std::string toString() const { return getInterfaceId()->name(); }

protected:
    virtual bool onExecute() = 0;
};

/// A task made of a function. A function that returns false is tried again after a pause; one that returns
/// nothing runs once.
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

/// A queue of tasks, filled from any thread and run in order on the user-interface thread.
/// A running task may open a modal dialog: the queue then goes on without it.
class Tasks {
public:
    using Clock = std::chrono::steady_clock;

    /// Takes ownership.
    void add(Task* task) { add(std::unique_ptr<Task>(task)); }
    void add(std::unique_ptr<Task> task);
    void add(std::function<void()> body, std::string name = {});

    /// Runs the oldest task that is due. False when there was none.
    bool executeOne();
    /// Runs all tasks that wait now, but not those that are added meanwhile. Returns false when the time was
    /// over before.
    bool executeAll(Clock::time_point until = Clock::time_point::max());
    /// The waiting tasks with this interface. On the user-interface thread only.
    std::vector<Task*> tasks(const UniqueString* interfaceId) const;
    void remove(Task* task);
    bool empty() const;
    /// Milliseconds until the next task is due; -1 when none waits.
    int nextDue() const;
    /// Drops all tasks without running them.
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
