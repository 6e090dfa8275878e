#include "Platform/Base/Thread.h"

#include "Platform/Base/Application.h"

namespace Ks {

namespace {
const std::thread::id uiThread = std::this_thread::get_id();
}

bool isUIThread() {
    return std::this_thread::get_id() == uiThread;
}

bool waitFor(const std::function<bool()>& done, int milliseconds) {
    QDeadlineTimer deadline(milliseconds);
    while (!done()) {
        if (deadline.hasExpired())
            return false;
        if (!isUIThread() || !QCoreApplication::instance()) {
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            continue;
        }
        Application::get()->runPending();
        QCoreApplication::processEvents(QEventLoop::AllEvents, 10);
        if (!done())
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

}  // namespace Ks
