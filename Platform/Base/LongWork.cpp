#include "Platform/Base/LongWork.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/LongRead.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Thread.h"

#include <QtCore/QCoreApplication>
#include <QtCore/QScopeGuard>

#include <future>
#include <latch>

using namespace std::chrono_literals;

namespace Ks {

namespace {

using Time = std::chrono::steady_clock;

constexpr auto betweenPaints = 15ms;
/// The window is painted only after this time, so that painting doesn't delay the caller of short work.
constexpr auto untilPainting = 30ms;
constexpr auto untilShown = 600ms;
/// The longest time between two paints of a window whose contents always take long to paint.
constexpr auto longestRest = 500ms;
/// How long cancelled work that can be left behind may take to end.
constexpr auto patience = 2s;

thread_local Progress* ownProgress = nullptr;
thread_local int undisturbed = 0;
LongWork::MakeWindow makeWindow = nullptr;
int waiting = 0;

/// Short pieces of work that follow each other closely would also keep the window from painting. So they
/// count as one piece: `busySince` is the time since which the window couldn't paint.
Time::time_point busySince, lastEnd;

/// When long work has last painted the window, and by how much painting has lately taken longer than the
/// work. The work then goes on for as long, so that painting takes at most half of the time. A single long
/// paint, such as the first one of an opened design, doesn't delay the next.
Time::time_point painted;
Time::duration excess{};

Time::time_point nextPaint() {
    return painted + std::max<Time::duration>(excess, betweenPaints);
}

/// The innermost series on the user-interface thread.
std::shared_ptr<LongWork::Watch> series;

/// The series of the innermost script.
std::shared_ptr<LongWork::Watch> script;

}  // namespace

/// The progress window of a piece of work, or of a series of them.
struct LongWork::Watch {
    explicit Watch(IString title) : title(std::move(title)) {}

    void showAfterAMoment() {
        // In the event loop of a question, the window would cover the question.
        const bool isAsking = loop != QThread::currentThread()->loopLevel();
        const bool isDue = !isAsking && !isTurnOfUser && Time::now() - start > untilShown;
        if (!window && makeWindow && !title.empty() && isDue)
            window = makeWindow(title, progress);
        // The window is hidden during a question. It has to be back before what the user has done since then
        // is handled, such as the second click on a button.
        QTimerEvent now(0);
        if (window)
            QCoreApplication::sendEvent(window.get(), &now);
    }
    void keepPainting() {
        const auto begun = Time::now();
        const auto worked = begun - painted;
        showAfterAMoment();
        // The progress window is modal, so it is the only window that takes input.
        QCoreApplication::processEvents(window ? QEventLoop::AllEvents : QEventLoop::ExcludeUserInputEvents);
        busySince = painted = Time::now();
        excess = std::clamp<Time::duration>(excess + (painted - begun) - worked, -longestRest, longestRest);
    }

    const IString title;
    /// The event loop in which the work has begun.
    const int loop = QThread::currentThread()->loopLevel();
    Time::time_point start = Time::now();
    Progress progress;
    std::unique_ptr<QObject> window;
    /// Meanwhile, functions of the script can be called.
    bool isTurnOfUser = false;
};

/// Returns the series to which work that begins now belongs, or null. A question to the user has an event
/// loop of its own. Work that begins there, such as a recovery copy, isn't a part of the series that has
/// asked.
static std::shared_ptr<LongWork::Watch> ownSeries() {
    return series && series->loop == QThread::currentThread()->loopLevel() ? series : nullptr;
}

static void noteBeginning() {
    if (const auto now = Time::now(); !ownSeries() && now - lastEnd > betweenPaints)
        busySince = now;
}

Progress& Progress::current() {
    thread_local Progress unwatched;
    return ownProgress ? *ownProgress : unwatched;
}

Progress::Step::Step(double from, double to) {
    progress_.from_ = from_ + span_ * from;
    progress_.span_ = span_ * (to - from);
}

Progress::Step::~Step() {
    progress_.from_ = from_;
    progress_.span_ = span_;
}

static bool runOnWorker(const IString& title, const std::function<void(Progress&)>& work,
                        const std::function<void()>& meanwhile, bool canBeLeft) {
    if (undisturbed || !isUIThread() || !QCoreApplication::instance()) {
        meanwhile();
        work(Progress::current());
        return !Progress::current().isCancelled();
    }
    noteBeginning();
    ++waiting;
    const auto goOn = qScopeGuard([] {
        --waiting;
        lastEnd = Time::now();
        Application::get()->wake();
    });

    const auto whole = ownSeries();
    const auto watch = whole ? whole : std::make_shared<LongWork::Watch>(title);
    // A series shows no percentage, since nobody knows how much of the series one piece of work is.
    const double from = whole ? -1 : 0, to = whole ? -1 : 1;
    const auto begun = std::make_shared<std::latch>(1);
    std::packaged_task<void()> task([=] {
        begun->count_down();
        ownProgress = &watch->progress;
        const Progress::Step step(from, to);
        work(watch->progress);
    });
    auto ended = task.get_future();
    std::jthread worker(std::move(task));
    // Without this wait, `meanwhile` could use all processors before the work begins.
    begun->wait();
    meanwhile();
    std::optional<Time::time_point> cancelled;
    for (auto next = std::max(busySince + untilPainting, nextPaint());
         ended.wait_until(next) != std::future_status::ready; next = Time::now() + betweenPaints) {
        watch->keepPainting();
        if (!canBeLeft)
            continue;
        if (OperationContext::isOperationActive(OperationContext::eApplicationClosing))
            watch->progress.cancel();
        if (watch->progress.isCancelled() && !cancelled)
            cancelled = Time::now();
        if (cancelled && Time::now() - *cancelled > patience) {
            worker.detach();
            watch->window.reset();
            return false;
        }
    }
    ended.get();
    return !watch->progress.isCancelled();
}

bool LongWork::run(const IString& title, const std::function<void(Progress&)>& work,
                   const std::function<void()>& meanwhile) {
    return runOnWorker(title, work, meanwhile, false);
}

bool LongWork::read(const IString& title, const std::function<void(Progress&)>& work) {
    return runOnWorker(
        title, work, [] {}, true);
}

bool LongWork::wait(const IString& title, const std::function<bool()>& done) {
    std::shared_ptr<Watch> watch, waitingSeries;
    if (isUIThread()) {
        watch = ownSeries();
        if (!watch)
            watch = std::make_shared<Watch>(title);
        waitingSeries = std::exchange(series, nullptr);
    }
    const auto goOn = qScopeGuard([&] {
        if (waitingSeries)
            series = waitingSeries;
    });
    const Progress& progress = watch ? watch->progress : Progress::current();
    constexpr int unlimited = -1;
    const bool ended = waitUnlessClosing(
        [&] {
            if (watch)
                watch->showAfterAMoment();
            return progress.isCancelled() || done();
        },
        unlimited);
    return ended && !progress.isCancelled();
}

LongWork::Series::Series(const IString& title)
    : outer_(series), watch_(ownSeries() ? series : std::make_shared<Watch>(title)) {
    noteBeginning();
    series = watch_;
}

LongWork::Series::~Series() {
    series = outer_;
}

bool LongWork::Series::isCancelled() const {
    return watch_->progress.isCancelled();
}

void LongWork::InSteps::goOn() const {
    if (undisturbed || !QCoreApplication::instance() || Time::now() < nextPaint())
        return;
    ++waiting;
    watch_->keepPainting();
    --waiting;
    Application::get()->wake();
}

LongWork::Script::Script(const std::filesystem::path& file)
    : InSteps(StringTable::getLocalizedString("KsBase", "RunningScript", "Running ") +
              ToIString(file.filename())),
      outerScript_(std::exchange(script, watch_)) {}

LongWork::Script::~Script() {
    script = outerScript_;
}

LongWork::TurnOfUser::TurnOfUser()
    : script_(std::exchange(script, nullptr)), series_(std::exchange(series, nullptr)) {
    if (script_) {
        script_->isTurnOfUser = true;
        script_->window.reset();
    }
}

LongWork::TurnOfUser::~TurnOfUser() {
    if (script_)
        script_->isTurnOfUser = false;
    script = script_;
    series = series_;
}

bool LongWork::takesInput(bool withoutScript) {
    // What the script asks the user has an event loop of its own.
    if (!script || script->loop != QThread::currentThread()->loopLevel())
        return withoutScript;
    script->showAfterAMoment();
    return script->window != nullptr;
}

bool LongWork::isScriptCancelled() {
    return script && script->progress.isCancelled();
}

LongWork::Undisturbed::Undisturbed() {
    ++undisturbed;
}

LongWork::Undisturbed::~Undisturbed() {
    --undisturbed;
}

bool LongWork::isRunning() {
    return waiting > 0;
}

Status LongWork::cancelled() {
    Status status = StatusCode::makeError(
        StringTable::getLocalizedString("KsBase", "WorkCancelled", "Canceled by the user."), "CANCELLED");
    status.reported(true);
    return status;
}

bool LongWork::wasCancelled(const Status& status) {
    return status.matchingError("CANCELLED");
}

void LongWork::showWith(MakeWindow make) {
    makeWindow = make;
}

}  // namespace Ks
