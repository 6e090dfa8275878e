#include "Platform/Base/Application.h"

#include "Platform/Base/Event.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Product.h"
#include "Platform/Base/Unhurried.h"

namespace Ks {

static thread_local int unhurried = 0;

Unhurried::Unhurried() {
    ++unhurried;
}

Unhurried::~Unhurried() {
    --unhurried;
}

/// Runs the queues on the user-interface thread after any thread has called `wake`. A timer starts each run,
/// so that the window can paint and take input even when tasks keep adding tasks.
class Application::Pump : public QObject {
public:
    explicit Pump(Application& application) : application_(application) {
        timer_.setSingleShot(true);
        connect(&timer_, &QTimer::timeout, this, [this] {
            woken_ = collects_ = false;
            application_.turn();
        });
    }

    void wake() {
        const bool collects = unhurried > 0;
        if (!(collects ? collects_ : woken_).exchange(true))
            QMetaObject::invokeMethod(
                this, [this, collects] { schedule(collects ? 50 : 0); }, Qt::QueuedConnection);
    }

    void schedule(int milliseconds) {
        if (milliseconds >= 0 && (!timer_.isActive() || timer_.remainingTime() > milliseconds))
            timer_.start(milliseconds);
    }

private:
    Application& application_;
    QTimer timer_;
    /// Whether `wake` has asked for a run of the queues: at once, or a moment later, so that further events
    /// and tasks can join in.
    std::atomic<bool> woken_{false}, collects_{false};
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

void Application::exit(bool isRequested) {
    if (!exiting_.exchange(true)) {
        isRequested_ = isRequested;
        OperationContext::startOperation(OperationContext::eApplicationClosing, L"The main loop ends");
    }
    // QCoreApplication::quit() would close the windows first, and they would ask the user whether the program
    // may exit.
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
    for (Tasks* queue : {&main_, &urgent_, &idle_})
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

/// Delivers the waiting events, and then runs the tasks, which may rely on what the events have reported.
/// Returns false when the time ran out before everything was done.
static bool runQueues(Application& application, std::chrono::milliseconds patience) {
    const auto until = Tasks::Clock::now() + patience;
    return DelayedEventMgr::get()->fireEvents(until) && application.urgentTasks()->executeAll(until) &&
           application.tasks()->executeAll(until);
}

void Application::runPending(std::chrono::milliseconds patience) {
    runQueues(*this, patience);
}

void Application::turn() {
    // While a design is being read or written, no task may change it. When that work ends, it wakes the
    // queues again.
    if (LongWork::isRunning())
        return;
    // A task may open a dialog and wait for it. The timer then runs the other tasks from the dialog's event
    // loop.
    if (pump_ && (urgent_.nextDue() == 0 || main_.nextDue() == 0))
        pump_->schedule(0);
    const bool isComplete = runQueues(*this, std::chrono::milliseconds(10));
    const auto now = Tasks::Clock::now();
    if (isComplete && urgent_.nextDue() != 0 && main_.nextDue() != 0 && now >= nextIdleTask_) {
        idle_.executeOne();
        // Pages need many rounds of the event loop, so a long task is followed by a pause.
        const auto end = Tasks::Clock::now();
        nextIdleTask_ = end + std::min<Tasks::Clock::duration>(end - now, std::chrono::milliseconds(10));
    }
    if (!pump_)
        return;
    for (const Tasks* queue : {&main_, &urgent_})
        pump_->schedule(queue->nextDue());
    if (const int due = idle_.nextDue(); due >= 0) {
        const auto pause = nextIdleTask_ - Tasks::Clock::now();
        pump_->schedule(int(std::max<long>(due, pause / std::chrono::milliseconds(1))));
    }
}

}  // namespace Ks
