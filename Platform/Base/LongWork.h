#pragma once

#include "Platform/Base/Status.h"

#include <atomic>
#include <functional>
#include <memory>

class QObject;

namespace Ks {

/// How far a piece of long work has come, and whether the user still wants it. Usable from any thread.
class Progress {
public:
    /// Of the long work that runs on this thread. Elsewhere one that nobody watches or cancels.
    static Progress& current();

    /// From 0 to 1, of the innermost step.
    void report(double part) { done_ = from_ + span_ * part; }
    /// From 0 to 1, of the whole; below 0 until something was reported.
    double done() const { return done_; }
    void cancel() { cancelled_ = true; }
    bool isCancelled() const { return cancelled_; }

    /// While it lives, what is reported on this thread's progress fills this stretch of the step around it.
    class Step {
    public:
        Step(double from, double to);
        ~Step();
        Step(const Step&) = delete;
        Step& operator=(const Step&) = delete;

    private:
        Progress& progress_ = current();
        const double from_ = progress_.from_, span_ = progress_.span_;
    };

private:
    std::atomic<double> done_{-1}, from_{0}, span_{1};
    std::atomic<bool> cancelled_{false};
};

/// Work that its caller has to wait for, such as reading or writing a design.
namespace LongWork {

/// Runs `work` on a worker thread and returns when it has ended. Meanwhile windows are painted, while input,
/// tasks and delayed events wait; after a moment the progress is shown under `title`, with a way to cancel.
/// Returns false when the user asked for that; work that was nearly done may have succeeded all the same. On
/// other threads than the user interface's, `work` is simply called. It may wait for `meanwhile`, which runs
/// on the calling thread.
bool run(
    const IString& title, const std::function<void(Progress&)>& work,
    const std::function<void()>& meanwhile = [] {});

/// While it lives, the pieces of work that the user-interface thread runs count as one, however short each of
/// them is: they share one progress window, and once that is cancelled all further pieces are. A series
/// inside another is a part of it.
class Series {
public:
    explicit Series(const IString& title);
    ~Series();
    Series(const Series&) = delete;
    Series& operator=(const Series&) = delete;

    bool isCancelled() const;

private:
    const bool outermost_;
};

/// Work that the user-interface thread has to do itself, such as a script: a series with all the pieces that
/// it asks for. Called often, `goOn` keeps the window alive as `run` does.
class InSteps : public Series {
public:
    using Series::Series;

    void goOn() const;
};

/// While it lives, this thread's work is simply called, so that no timer or paint sees what is half made.
class Undisturbed {
public:
    Undisturbed();
    ~Undisturbed();
    Undisturbed(const Undisturbed&) = delete;
    Undisturbed& operator=(const Undisturbed&) = delete;
};

/// Whether the user-interface thread is waiting for such work.
bool isRunning();

/// The error of work that the user cancelled, who needs no message about it.
Status cancelled();
bool wasCancelled(const Status& status);

/// Makes the modal window that shows the progress for as long as it lives.
using MakeWindow = std::unique_ptr<QObject> (*)(const IString& title, Progress& progress);
void showWith(MakeWindow make);

}  // namespace LongWork
}  // namespace Ks
