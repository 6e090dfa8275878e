#include "Platform/Base/LongWork.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Base/Thread.h"

#include <QtCore/QCoreApplication>
#include <QtCore/QScopeGuard>

#include <future>

using namespace std::chrono_literals;

namespace Ks {

namespace {

using Time = std::chrono::steady_clock;

constexpr auto betweenPaints = 15ms;
/// Work that ends sooner sees no events at all.
constexpr auto untilPainting = 30ms;
constexpr auto untilShown = 600ms;

thread_local Progress* ownProgress = nullptr;
LongWork::MakeWindow makeWindow = nullptr;
int waiting = 0;

/// Pieces of work that follow each other closely, like the references of a design, keep the window from
/// painting as one long piece would.
Time::time_point busySince, lastEnd;

}  // namespace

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

bool LongWork::run(const IString& title, const std::function<void(Progress&)>& work) {
    if (!isUIThread() || !QCoreApplication::instance()) {
        work(Progress::current());
        return !Progress::current().isCancelled();
    }
    const auto start = Time::now();
    if (start - lastEnd > betweenPaints)
        busySince = start;
    ++waiting;
    const auto goOn = qScopeGuard([] {
        --waiting;
        lastEnd = Time::now();
        Application::get()->wake();
    });

    Progress progress;
    auto ended = std::async(std::launch::async, [&] {
        ownProgress = &progress;
        work(progress);
    });
    std::unique_ptr<QObject> window;
    for (auto next = busySince + untilPainting; ended.wait_until(next) != std::future_status::ready;
         next = Time::now() + betweenPaints) {
        if (!window && makeWindow && Time::now() - start > untilShown)
            window = makeWindow(title, progress);
        // The modal window keeps input from all the others.
        QCoreApplication::processEvents(window ? QEventLoop::AllEvents : QEventLoop::ExcludeUserInputEvents);
        busySince = Time::now();
    }
    ended.get();
    return !progress.isCancelled();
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

void LongWork::showWith(MakeWindow make) {
    makeWindow = make;
}

}  // namespace Ks
