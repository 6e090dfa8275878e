/*
 * Keeps waiting tasks in a list sorted by their number and runs them one at a time. The mutex
 * guards the list but isn't held while a task runs, so a task may itself add, remove or run
 * others. A task that isn't finished goes back to its old place with a later due time.
 */
#include "Platform/Base/Task.h"

#include "Platform/Base/Application.h"

namespace Ks {

namespace {
constexpr std::chrono::milliseconds pauseBeforeRetry{50};
}

std::unique_ptr<Task> LambdaTask::make(std::function<bool()> body, std::string name) {
    return std::unique_ptr<Task>(new LambdaTask(std::move(body), std::move(name)));
}

void Tasks::add(std::unique_ptr<Task> task) {
    {
        std::lock_guard lock(mutex_);
        waiting_.push_back({std::move(task), Clock::now(), ++lastNumber_});
    }
    Application::get()->wake();
}

void Tasks::add(std::function<void()> body, std::string name) {
    // The result true marks the task as finished after one call.
    add(LambdaTask::make(
        [body = std::move(body)] {
            body();
            return true;
        },
        std::move(name)));
}

bool Tasks::runNext(std::uint64_t limit) {
    std::unique_lock lock(mutex_);
    const auto now = Clock::now();
    // The list is sorted by number, so the first match is the oldest task that is due.
    const auto next = std::find_if(waiting_.begin(), waiting_.end(), [&](const Entry& entry) {
        return entry.due <= now && entry.number <= limit;
    });
    if (next == waiting_.end())
        return false;
    // The running task is removed from the list first. So an event loop inside the task doesn't run it again
    // or wait for it.
    Entry entry = std::move(*next);
    waiting_.erase(next);
    // The mutex isn't recursive: a task that adds another one would block here if it were still
    // locked.
    lock.unlock();

    if (entry.task->execute())
        return true;
    entry.due = Clock::now() + pauseBeforeRetry;
    lock.lock();
    // Restores the order by number: task 4 goes between 3 and 5, even if 5 has been added
    // meanwhile.
    const auto place = std::find_if(waiting_.begin(), waiting_.end(),
                                    [&](const Entry& other) { return other.number > entry.number; });
    waiting_.insert(place, std::move(entry));
    return true;
}

bool Tasks::executeOne() {
    return runNext(UINT64_MAX);
}

bool Tasks::executeAll(Clock::time_point until) {
    std::uint64_t limit;
    {
        std::lock_guard lock(mutex_);
        // Tasks added from now on get greater numbers, so a task that keeps adding new ones can't
        // prolong the loop.
        limit = lastNumber_;
    }
    while (runNext(limit)) {
        // The time is checked after a task has run, so a due task runs even if `until` has already
        // passed.
        if (Clock::now() >= until)
            return false;
    }
    return true;
}

std::vector<Task*> Tasks::tasks(const UniqueString* interfaceId) const {
    std::lock_guard lock(mutex_);
    std::vector<Task*> found;
    for (const Entry& entry : waiting_) {
        if (entry.task->queryInterface(interfaceId))
            found.push_back(entry.task.get());
    }
    return found;
}

void Tasks::remove(Task* task) {
    // Declared before the lock, so the task is destroyed after the mutex is released and its
    // destructor may use the queue. A task that is just running isn't in the list and isn't
    // affected.
    Entry removed;
    std::lock_guard lock(mutex_);
    const auto found = std::find_if(waiting_.begin(), waiting_.end(),
                                    [task](const Entry& entry) { return entry.task.get() == task; });
    if (found == waiting_.end())
        return;
    removed = std::move(*found);
    waiting_.erase(found);
}

bool Tasks::empty() const {
    std::lock_guard lock(mutex_);
    return waiting_.empty();
}

int Tasks::nextDue() const {
    std::lock_guard lock(mutex_);
    if (waiting_.empty())
        return -1;
    auto soonest = waiting_.front().due;
    for (const Entry& entry : waiting_)
        soonest = std::min(soonest, entry.due);
    // Rounded up, so that a wait of 0.3 ms becomes 1 and not 0, which would mean that the task is
    // due already. Overdue tasks give 0.
    const auto wait = std::chrono::ceil<std::chrono::milliseconds>(soonest - Clock::now()).count();
    return int(std::max<long>(wait, 0));
}

void Tasks::clear() {
    // Destroyed after the lock is released, as in `remove`.
    std::vector<Entry> dropped;
    std::lock_guard lock(mutex_);
    dropped.swap(waiting_);
}

std::string Tasks::toString() const {
    std::lock_guard lock(mutex_);
    std::string text;
    for (const Entry& entry : waiting_)
        text += entry.task->toString() + "\n";
    return text;
}

}  // namespace Ks
