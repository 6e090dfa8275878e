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
    /// The progress of the long work that runs on this thread. Other threads get one that nobody watches or
    /// cancels.
    static Progress& current();

    /// How far the innermost step has come, from 0 to 1.
    void report(double part) { done_ = from_ + span_ * part; }
    /// How far the whole work has come, from 0 to 1; below 0 until something was reported.
    double done() const { return done_; }
    void cancel() { cancelled_ = true; }
    bool isCancelled() const { return cancelled_; }

    /// While it lives, progress that this thread reports counts only for a part of the step around it, from
    /// `from` to `to`.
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
/// tasks and delayed events wait. After a moment a window with the title shows the progress and can cancel
/// the work. Returns false when the user has cancelled; work that was nearly done may have succeeded all the
/// same. On other threads than the user-interface thread, `work` is simply called. `meanwhile` runs on the
/// calling thread, and `work` may wait for it.
bool run(
    const IString& title, const std::function<void(Progress&)>& work,
    const std::function<void()>& meanwhile = [] {});

/// While it lives, all long work that the user-interface thread runs shares one progress window, however
/// short each piece is. Once the user cancels it, all further pieces are cancelled too. A series inside
/// another is a part of it.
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

/// Work that the user-interface thread has to do itself, such as a script: a series with all the long work
/// that it runs. Called often, `goOn` keeps the window alive as `run` does.
class InSteps : public Series {
public:
    using Series::Series;

    void goOn() const;
};

/// While it lives, `run` simply calls its work on this thread, so that no timer or paint event sees a
/// half-made state.
class Undisturbed {
public:
    Undisturbed();
    ~Undisturbed();
    Undisturbed(const Undisturbed&) = delete;
    Undisturbed& operator=(const Undisturbed&) = delete;
};

/// Whether the user-interface thread is waiting for long work.
bool isRunning();

/// The status of work that the user has cancelled. No message is shown for it.
Status cancelled();
bool wasCancelled(const Status& status);

/// Makes the modal window that shows the progress for as long as it lives.
using MakeWindow = std::unique_ptr<QObject> (*)(const IString& title, Progress& progress);
void showWith(MakeWindow make);

}  // namespace LongWork
}  // namespace Ks
