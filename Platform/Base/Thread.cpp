#include "Platform/Base/Thread.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/LongWork.h"

namespace Ks {

namespace {
const std::thread::id uiThread = std::this_thread::get_id();
}

bool isUIThread() {
    return std::this_thread::get_id() == uiThread;
}

bool waitFor(const std::function<bool()>& done, int milliseconds, bool takesInput) {
    QDeadlineTimer deadline(milliseconds);
    // `done` isn't called again after it has returned true, since a call may have an effect.
    for (bool idle = false; !done(); idle = true) {
        if (deadline.hasExpired())
            return false;
        if (!isUIThread() || !QCoreApplication::instance()) {
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            continue;
        }
        if (idle)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        // `done` may depend on any waiting event, so all of them are delivered, without a time limit.
        DelayedEventMgr::get()->fireEvents();
        Application::get()->runPending(std::chrono::milliseconds(10));
        QCoreApplication::processEvents(
            LongWork::takesInput(takesInput) ? QEventLoop::AllEvents : QEventLoop::ExcludeUserInputEvents,
            10);
    }
    return true;
}

void severalAtOnce(std::size_t count, const std::function<void(std::size_t)>& work) {
    std::atomic<std::size_t> next = 0;
    std::vector<std::jthread> threads;
    for (std::size_t i = 0; i < std::min<std::size_t>(count, 24); ++i)
        threads.emplace_back([&] {
            for (std::size_t number = next++; number < count; number = next++)
                work(number);
        });
}

}  // namespace Ks
