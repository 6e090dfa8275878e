#include "Platform/Base/Application.h"

#include "Platform/Base/DelayedEvents.h"
#include "Platform/Base/Event.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Product.h"

namespace Ks {

/// Lives on the user-interface thread and turns wake-ups from any thread into turns of the queues. A timer
/// does the turns, so that painting and input come in between tasks that queue further tasks.
class Application::Pump : public QObject {
public:
    explicit Pump(Application& application) : application_(application) {
        timer_.setSingleShot(true);
        connect(&timer_, &QTimer::timeout, this, [this] { application_.turn(); });
    }

    void wake() {
        if (!woken_.exchange(true))
            QMetaObject::invokeMethod(
                this, [this] { schedule(0); }, Qt::QueuedConnection);
    }

    void schedule(int milliseconds) {
        woken_ = false;
        if (milliseconds >= 0 && (!timer_.isActive() || timer_.remainingTime() > milliseconds))
            timer_.start(milliseconds);
    }

private:
    Application& application_;
    QTimer timer_;
    std::atomic<bool> woken_{false};
};

Application* Application::get() {
    static auto* instance = new Application;
    return instance;
}

const std::string& Application::name() const {
    static const std::string name = "Veltra";
    return name;
}

Services::ApplicationEditionService* Application::service() const {
    return Services::ApplicationEditionService::get();
}

Tasks* Application::tasks(int index) {
    return index == 0 ? &quick_ : &main_;
}

void Application::exit() {
    if (!exiting_.exchange(true))
        OperationContext::startOperation(OperationContext::eApplicationClosing, L"The main loop ends");
    // Not quit(): that asks the windows, which would ask whether the program may exit.
    QMetaObject::invokeMethod(
        qApp, [] { QCoreApplication::exit(); }, Qt::QueuedConnection);
}

void Application::restart(std::vector<std::string> arguments) {
    restartArguments_ = std::move(arguments);
    exit();
}

void Application::start() {
    exiting_ = false;
    restartArguments_.reset();
    {
        std::lock_guard lock(pumpMutex_);
        if (!pump_)
            pump_ = new Pump(*this);
    }
    wake();
}

void Application::dropPending() {
    for (Tasks* queue : {&main_, &quick_, &idle_})
        queue->clear();
    DelayedEventMgr::get()->removeEventsInReverseOrder([](const Event&) { return true; });
}

void Application::stop() {
    dropPending();
    Pump* pump = nullptr;
    {
        std::lock_guard lock(pumpMutex_);
        std::swap(pump, pump_);
    }
    delete pump;
    // Some widgets can't be deleted any more once the QCoreApplication ends.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

void Application::wake() {
    std::lock_guard lock(pumpMutex_);
    if (pump_)
        pump_->wake();
}

/// Tasks come after the events that were fired before them. False when the time was over before all had run.
static bool runQueues(Application& application, std::chrono::milliseconds patience) {
    const auto until = Tasks::Clock::now() + patience;
    return fireEventsUntil(until) && application.tasks(0)->executeAll(until) &&
           application.tasks()->executeAll(until);
}

void Application::runPending(std::chrono::milliseconds patience) {
    runQueues(*this, patience);
}

void Application::turn() {
    // Nothing changes a design while it is read or written. The end of that work wakes the queues again.
    if (LongWork::isRunning())
        return;
    // Work may open a dialog and wait for it. What stands behind it then goes on from the dialog's event
    // loop.
    if (pump_ && (quick_.nextDue() == 0 || main_.nextDue() == 0))
        pump_->schedule(0);
    const bool isComplete = runQueues(*this, std::chrono::milliseconds(10));
    if (isComplete && quick_.nextDue() != 0 && main_.nextDue() != 0)
        idle_.executeOne();
    if (!pump_)
        return;
    int next = -1;
    for (const Tasks* queue : {&main_, &quick_, &idle_}) {
        if (const int due = queue->nextDue(); due >= 0)
            next = next < 0 ? due : std::min(next, due);
    }
    pump_->schedule(next);
}

}  // namespace Ks
