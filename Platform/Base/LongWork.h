#pragma once

#include "Platform/Base/Status.h"

#include <atomic>
#include <filesystem>
#include <functional>
#include <memory>

class QObject;

namespace Ks {

/// The progress of a piece of long work, and whether the user has cancelled it. Can be used from any thread.
class Progress {
public:
    /// The progress of the long work that runs on this thread. If there is none, returns an object that only
    /// this thread uses, unless it shares the object, as imports do.
    static Progress& current();

    /// Reports the progress of the innermost step, from 0 to 1.
    void report(double part) { done_ = from_ + span_ * part; }
    /// The progress of the whole work, from 0 to 1. Negative as long as it isn't known.
    double done() const { return done_; }
    void cancel() { cancelled_ = true; }
    bool isCancelled() const { return cancelled_; }

    /// While this object exists, reports on this thread cover only the part between `from` and `to` of the
    /// surrounding step.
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

/// Work that the caller waits for, such as reading or writing a design.
namespace LongWork {

/// Runs `work` on a worker thread and returns when it has ended. Meanwhile the window is painted, but input,
/// tasks and delayed events wait. After a moment, a window with the title shows the progress and
/// lets the user cancel. Returns false when the user has cancelled; if the work was nearly done, it may have
/// succeeded nevertheless. On any other thread than the user-interface thread, `work` is simply called.
/// `meanwhile` runs on the calling thread, and `work` may wait for it.
bool run(
    const IString& title, const std::function<void(Progress&)>& work,
    const std::function<void()>& meanwhile = [] {});

/// Waits until `done` returns true, without a time limit, while the user can go on working, unless a script
/// runs. After a moment, the progress window appears and lets him cancel. Returns false when he has cancelled
/// or the program closes. What he does meanwhile has its own progress and belongs to no series that is
/// waiting.
bool wait(const IString& title, const std::function<bool()>& done);

struct Watch;

/// While this object exists, all long work on the user-interface thread shares one progress window, even if
/// each piece is short. Once the user cancels, all further pieces are cancelled too. A series inside another
/// one belongs to the outer one. Work that begins while the user is being asked something belongs to no
/// series that has begun before. Without a title, no progress window appears.
class Series {
public:
    explicit Series(const IString& title);
    ~Series();
    Series(const Series&) = delete;
    Series& operator=(const Series&) = delete;

    bool isCancelled() const;

private:
    const std::shared_ptr<Watch> outer_;

protected:
    const std::shared_ptr<Watch> watch_;
};

/// For work that has to run on the user-interface thread itself, such as a script. The work has to call
/// `goOn` often, which keeps the window painted and shows the progress window, as `run` does.
class InSteps : public Series {
public:
    using Series::Series;

    void goOn() const;
};

/// For a script or replay. As long as it runs, the user's input reaches only the progress window and what the
/// script asks him. Otherwise he could go to another tab, and the next steps would change that design.
class Script : public InSteps {
public:
    explicit Script(const std::filesystem::path& file);
    ~Script();

private:
    const std::shared_ptr<Watch> outerScript_;
};

/// While this object exists, the user can use all windows although a script runs, since it waits for what he
/// does there.
class TurnOfUser {
public:
    TurnOfUser();
    ~TurnOfUser();
    TurnOfUser(const TurnOfUser&) = delete;
    TurnOfUser& operator=(const TurnOfUser&) = delete;

private:
    const std::shared_ptr<Watch> script_, series_;
};

/// Whether the user's input may be handled by code that waits on the user-interface thread. While a script
/// runs, it has to wait for the progress window, which this function shows after a moment. `withoutScript` is
/// the answer if no script runs.
bool takesInput(bool withoutScript = true);

/// Whether the user has cancelled the script or replay that runs. What it waits for needn't be cancelled.
bool isScriptCancelled();

/// While this object exists, `run` calls its work on this thread. So no timer or paint event happens in
/// between, in which other code could see incomplete data.
class Undisturbed {
public:
    Undisturbed();
    ~Undisturbed();
    Undisturbed(const Undisturbed&) = delete;
    Undisturbed& operator=(const Undisturbed&) = delete;
};

/// Whether the user-interface thread is waiting for long work.
bool isRunning();

/// The status of work that the user has cancelled. It is never shown in a message.
Status cancelled();
bool wasCancelled(const Status& status);

/// Creates the modal progress window, which is closed when the returned object is destroyed.
using MakeWindow = std::unique_ptr<QObject> (*)(const IString& title, Progress& progress);
void showWith(MakeWindow make);

}  // namespace LongWork
}  // namespace Ks
