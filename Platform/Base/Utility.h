#pragma once

#include "Platform/Base/Flags.h"
#include "Platform/Base/Task.h"
#include "Platform/Base/Text.h"

#include <chrono>
#include <clocale>

class QTimer;

namespace Ks::Utility {

/// Measures time in seconds.
class timer {
public:
    timer() = default;
    double elapsed() const {
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start_).count();
    }
    void restart() { start_ = std::chrono::steady_clock::now(); }

private:
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

/// Waits. On the user-interface thread events, tasks and painting go on meanwhile.
void sleep(double seconds);
struct Sleeper {
    static void sleep(double seconds) { Utility::sleep(seconds); }
};

/// Numbers are read and written with a point while this lives.
class LocaleSwitchToClassic {
public:
    LocaleSwitchToClassic();
    ~LocaleSwitchToClassic();
    LocaleSwitchToClassic(const LocaleSwitchToClassic&) = delete;
    LocaleSwitchToClassic& operator=(const LocaleSwitchToClassic&) = delete;

private:
    const std::string previous_;
};

/// Reads a number that a person typed, with a point or as the language writes it; 0 when it is none.
double localeTolerantLexicalCast(std::wstring_view text);

/// A language such as "de-DE" as a service writes it.
IString korvaneLocaleToServiceLocale(const IString& language, std::string_view service);

/// Help pages in the user's language. Empty when the installation names no help site.
IString getLocalizedHelpWebSiteBaseURL();
IString getLocalizedHelpWebSite(const IString& topic);
IString getLocalizedHelpQueryWebSite(const IString& topic);

/// Work that is repeated after an interval.
class SchedulerTask {
public:
    virtual ~SchedulerTask() = default;
    virtual void doExecute() = 0;
};

/// Runs tasks at intervals, on the user-interface thread. A second schedule of the same name replaces the
/// first.
class Scheduler {
public:
    static Scheduler* get();

    /// Takes ownership. Answers the schedule's id, never 0. With `atOnce` it also runs now.
    int addIntervalSchedule(std::unique_ptr<SchedulerTask> task, const HString& name, int milliseconds,
                            bool atOnce = false);
    int addIntervalSchedule(SchedulerTask* task, const HString& name, int milliseconds, bool atOnce = false) {
        return addIntervalSchedule(std::unique_ptr<SchedulerTask>(task), name, milliseconds, atOnce);
    }
    /// A task may remove its own schedule while it runs.
    void removeIntervalSchedule(int id);
    /// Ends all schedules. Called when the program closes.
    void clear();

private:
    Scheduler() = default;
    struct Schedule {
        int id;
        HString name;
        std::shared_ptr<SchedulerTask> task;
        std::shared_ptr<QTimer> timer;
    };
    void run(int id);
    std::recursive_mutex mutex_;
    std::vector<Schedule> schedules_;
    int lastId_ = 0;
};

}  // namespace Ks::Utility

namespace Ks {

/// A function that runs once, right after the library that holds it was loaded. Define it as a static object.
class Initializer {
public:
    explicit Initializer(std::function<void()> function, HString name = {});
    Initializer(HString name, std::function<void()> function)
        : Initializer(std::move(function), std::move(name)) {}
    ~Initializer();
    Initializer(const Initializer&) = delete;
    Initializer& operator=(const Initializer&) = delete;

    /// Runs those that have not run yet, in the order of their registering.
    static void runAll();

private:
    const HString name_;
    std::function<void()> function_;
};

/// Runs a function on a named thread of its own while the caller waits for its result; the window stays
/// alive.
class TaskInvoker {
public:
    explicit TaskInvoker(HString name) : name_(std::move(name)) {}
    /// False when the function threw; the log says why.
    bool invoke(const std::function<void()>& function) const;
    template <class T>
    T invoke(const std::function<T()>& function, T otherwise = {}) const {
        invoke([&] { otherwise = function(); });
        return otherwise;
    }

private:
    const HString name_;
};

/// A few threads for work that nobody waits for.
class ThreadPool {
public:
    static ThreadPool* sharedThreadPool();
    void push(std::function<void()> task);
    /// For a question to a service that may be slow: while it is asked, others get another thread.
    void pushQuestion(std::function<void()> question);
    /// Drops what has not begun and waits for the rest.
    static void stopSharedThreadPool();
};

}  // namespace Ks
