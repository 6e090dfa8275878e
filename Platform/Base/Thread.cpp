#include "Platform/Base/Thread.h"

#include "Platform/Base/Application.h"

namespace Ks {

namespace {
const std::thread::id uiThread = std::this_thread::get_id();
}

bool isUIThread() {
    return std::this_thread::get_id() == uiThread;
}

bool waitFor(const std::function<bool()>& done, int milliseconds, bool takesInput) {
    QDeadlineTimer deadline(milliseconds);
    // The condition is not asked again once it was true, since asking may have an effect.
    for (bool idle = false; !done(); idle = true) {
        if (deadline.hasExpired())
            return false;
        if (!isUIThread() || !QCoreApplication::instance()) {
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            continue;
        }
        if (idle)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        // Conditions may depend on any of the events that wait, so these are delivered without a time limit.
        DelayedEventMgr::get()->fireEvents();
        Application::get()->runPending(std::chrono::milliseconds(10));
        QCoreApplication::processEvents(
            takesInput ? QEventLoop::AllEvents : QEventLoop::ExcludeUserInputEvents, 10);
    }
    return true;
}

}  // namespace Ks
