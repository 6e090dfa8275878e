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

/// Waits. On the user-interface thread, the window can be used meanwhile.
void sleep(double seconds);
struct Sleeper {
    static void sleep(double seconds) { Utility::sleep(seconds); }
};

/// While this object exists, numbers are read and written with a decimal point, whatever the user's language
/// is.
class LocaleSwitchToClassic {
public:
    LocaleSwitchToClassic();
    ~LocaleSwitchToClassic();
    LocaleSwitchToClassic(const LocaleSwitchToClassic&) = delete;
    LocaleSwitchToClassic& operator=(const LocaleSwitchToClassic&) = delete;

private:
    const std::string previous_;
};

/// Reads a number that a user has entered, with a decimal point or in the form of the user's language.
/// Returns 0 if the text isn't a number.
double localeTolerantLexicalCast(std::wstring_view text);

/// Converts a language such as "de-DE" to the form that a service uses. This is "DEU" for the services
/// "WikiVeltra" and "Bitly", and "de-DE" for all others.
IString korvaneLocaleToServiceLocale(const IString& language, std::string_view service);

/// The address of the help pages in the user's language. Empty if the settings file has no help site.
IString getLocalizedHelpWebSiteBaseURL();
IString getLocalizedHelpWebSite(const IString& topic);
IString getLocalizedHelpQueryWebSite(const IString& topic);

/// A task that is run again and again.
class SchedulerTask {
public:
    virtual ~SchedulerTask() = default;
    virtual void doExecute() = 0;
};

/// Runs tasks at regular intervals on the user-interface thread. A new schedule replaces an earlier one with
/// the same name.
class Scheduler {
public:
    static Scheduler* get();

    /// Returns the id of the schedule, which is never 0. With `atOnce`, the task also runs soon.
    int addIntervalSchedule(std::function<void()> task, const HString& name, int milliseconds,
                            bool atOnce = false);
    int addIntervalSchedule(std::shared_ptr<SchedulerTask> task, const HString& name, int milliseconds,
                            bool atOnce = false) {
        return addIntervalSchedule([task] { task->doExecute(); }, name, milliseconds, atOnce);
    }
    /// A running task may also remove its own schedule.
    void removeIntervalSchedule(int id);

private:
    Scheduler() = default;
    struct Schedule {
        int id;
        HString name;
        std::function<void()> task;
        std::shared_ptr<QTimer> timer;
    };
    void run(int id);
    std::recursive_mutex mutex_;
    std::vector<Schedule> schedules_;
    int lastId_ = 0;
};

}  // namespace Ks::Utility

namespace Ks {

/// A function that is called once, after its library was loaded. Define it as a static object.
class Initializer {
public:
    explicit Initializer(std::function<void()> function, HString name = {});
    Initializer(HString name, std::function<void()> function)
        : Initializer(std::move(function), std::move(name)) {}
    ~Initializer();
    Initializer(const Initializer&) = delete;
    Initializer& operator=(const Initializer&) = delete;

    /// Calls the functions that weren't called yet, in the order of their registration.
    static void runAll();

private:
    const HString name_;
    std::function<void()> function_;
};

/// Runs a function on a new thread with a name and waits for the result. Meanwhile the window can be used.
class TaskInvoker {
public:
    explicit TaskInvoker(HString name) : name_(std::move(name)) {}
    /// Returns false if the function has thrown an exception, which is then in the log.
    bool invoke(const std::function<void()>& function) const;
    template <class T>
    T invoke(const std::function<T()>& function, T otherwise = {}) const {
        invoke([&] { otherwise = function(); });
        return otherwise;
    }

private:
    const HString name_;
};

/// A few threads for short work in the background.
class ThreadPool {
public:
    static ThreadPool* sharedThreadPool();
    void push(std::function<void()> task);
    /// For a call of a service, which may be slow. Meanwhile the pool can use one more thread, so that other
    /// tasks aren't delayed.
    void pushQuestion(std::function<void()> question);
    /// Removes the tasks that haven't begun and waits for the others.
    static void stopSharedThreadPool();
};

}  // namespace Ks
