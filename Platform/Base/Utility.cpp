/*
 * Supports work that has to happen at a certain time or on a certain thread, and adapts numbers,
 * languages and help addresses to the user's locale. Repeated tasks run through timers on the
 * user-interface thread, start-up functions wait in a list until they are run, and background work
 * goes to a new named thread or to a shared pool. The state behind these is made on first use.
 */
#include "Platform/Base/Utility.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/Uri.h"

#include <QtCore/QThreadPool>

namespace Ks::Utility {

// A negative time counts as 0, and 1.5 becomes 1500 ms. On the user-interface thread the condition
// is never true, so the wait ends by its time limit; other events may be handled before this
// returns.
void sleep(double seconds) {
    const int milliseconds = int(std::max(seconds, 0.0) * 1000);
    if (isUIThread())
        waitFor([] { return false; }, milliseconds);
    else
        std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

// The name is copied into a string, since the next call of `setlocale` may overwrite the text
// behind the returned pointer. The locale belongs to the whole process, so nested objects must end
// in reverse order.
LocaleSwitchToClassic::LocaleSwitchToClassic() : previous_(std::setlocale(LC_NUMERIC, nullptr)) {
    std::setlocale(LC_NUMERIC, "C");
}

LocaleSwitchToClassic::~LocaleSwitchToClassic() {
    std::setlocale(LC_NUMERIC, previous_.c_str());
}

double localeTolerantLexicalCast(std::wstring_view text) {
    const QString trimmed = QString::fromWCharArray(text.data(), qsizetype(text.size())).trimmed();
    bool ok = false;
    // The plain form is tried first and wins: "1.234" is 1.234 even in German, where the point
    // groups thousands. "1,5" fails here and is read as 1.5 by the user's language below.
    const double plain = trimmed.toDouble(&ok);
    if (ok)
        return plain;
    const QLocale language(QString::fromStdWString(BootstrapOptionGroup::get()->userLanguage()));
    return language.toDouble(trimmed);
}

IString korvaneLocaleToServiceLocale(const IString& language, std::string_view service) {
    if (service == "WikiVeltra" || service == "Bitly") {
        static const std::map<IString, IString> codes{{L"de", L"DEU"}, {L"es", L"ESP"}, {L"fr", L"FRA"},
                                                      {L"it", L"ITA"}, {L"ja", L"JPN"}, {L"ko", L"KOR"},
                                                      {L"zh", L"CHS"}};
        // Only the first two letters count, so "de-AT" also gives "DEU". A language that isn't in
        // the table falls back to English, for which the two services have different codes.
        const auto code = codes.find(language.substr(0, 2));
        return code != codes.end() ? code->second : service == "Bitly" ? L"ENG" : L"ENU";
    }
    const QLocale locale(QString::fromStdWString(language));
    // Qt turns an unknown language into its "C" locale, whose name is of no use to a service, so
    // English takes its place.
    return (locale.language() == QLocale::C ? QLocale(QLocale::English) : locale)
        .name()
        .replace(u'_', u'-')
        .toStdWString();
}

IString getLocalizedHelpWebSiteBaseURL() {
    IString base = ApplicationOptions::tryGet(L"helpUrl");
    // The configured address may end with a slash or not; the result has exactly one at this place
    // and one at its end.
    if (!base.empty())
        base += (base.back() == L'/' ? L"view/veltra/" : L"/view/veltra/") +
                BootstrapOptionGroup::get()->userLanguageToServiceLocale("CLC") + L"/";
    return base;
}

IString getLocalizedHelpWebSite(const IString& topic) {
    const IString base = getLocalizedHelpWebSiteBaseURL();
    return base.empty() ? base : base + ToIString(Uri::urlencode(ToHString(topic)));
}

IString getLocalizedHelpQueryWebSite(const IString& topic) {
    const IString base = getLocalizedHelpWebSiteBaseURL();
    return base.empty() ? base : base + L"?guid=" + ToIString(Uri::urlencode(ToHString(topic)));
}

Scheduler* Scheduler::get() {
    static auto* instance = new Scheduler;
    return instance;
}

int Scheduler::addIntervalSchedule(std::function<void()> task, const HString& name, int milliseconds,
                                   bool atOnce) {
    std::lock_guard lock(mutex_);
    // Unnamed schedules never replace each other.
    std::erase_if(schedules_,
                  [&name](const Schedule& schedule) { return !name.empty() && schedule.name == name; });
    // Timers and queued tasks know only this id, not the schedule. If it has been removed
    // meanwhile, `run` finds nothing and does nothing.
    const int id = ++lastId_;
    // Timers have to live on the user-interface thread, whichever thread makes the schedule.
    std::shared_ptr<QTimer> timer(new QTimer, [](QTimer* timer) { timer->deleteLater(); });
    timer->moveToThread(QCoreApplication::instance()->thread());
    QObject::connect(timer.get(), &QTimer::timeout, timer.get(), [this, id] { run(id); });
    // A timer can only be started on its own thread, so the call is passed there. If it fires
    // before the schedule is in the list, `run` waits for the mutex held here.
    QMetaObject::invokeMethod(timer.get(),
                              [timer = timer.get(), milliseconds] { timer->start(milliseconds); });
    schedules_.push_back({id, name, std::move(task), std::move(timer)});
    if (atOnce)
        Application::get()->tasks()->add([this, id] { run(id); }, name);
    return id;
}

void Scheduler::run(int id) {
    // During long work the task is put back into the queue instead of being run in the middle of
    // it.
    if (LongWork::isRunning())
        return Application::get()->tasks()->add([this, id] { run(id); }, "Postponed schedule");
    // The task is copied and then called without the lock. So it may remove or replace its own
    // schedule without destroying the function that is being run.
    std::function<void()> task;
    {
        std::lock_guard lock(mutex_);
        const auto found = std::find_if(schedules_.begin(), schedules_.end(),
                                        [id](const Schedule& schedule) { return schedule.id == id; });
        if (found != schedules_.end())
            task = found->task;
    }
    if (task)
        task();
}

// The timer is deleted with `deleteLater`, so this may be called while the timer is just firing.
void Scheduler::removeIntervalSchedule(int id) {
    std::lock_guard lock(mutex_);
    std::erase_if(schedules_, [id](const Schedule& schedule) { return schedule.id == id; });
}

}  // namespace Ks::Utility

namespace Ks {

namespace {

struct Initializers {
    std::mutex mutex;
    std::vector<std::pair<const Initializer*, std::function<void()>>> waiting;
};

// Made on first use, because static objects of other source files may register before this file's
// own are initialized. It is never destroyed, so their destructors can still lock the mutex at the
// end of the program.
Initializers& initializers() {
    static auto& instance = *new Initializers;
    return instance;
}

}  // namespace

Initializer::Initializer(std::function<void()> function, HString name)
    : name_(std::move(name)), function_(std::move(function)) {
    std::lock_guard lock(initializers().mutex);
    initializers().waiting.emplace_back(this, function_);
}

// If the library is unloaded before `runAll`, its function must not be called any more.
Initializer::~Initializer() {
    std::lock_guard lock(initializers().mutex);
    std::erase_if(initializers().waiting, [this](const auto& entry) { return entry.first == this; });
}

void Initializer::runAll() {
    for (;;) {
        std::function<void()> function;
        {
            std::lock_guard lock(initializers().mutex);
            auto& waiting = initializers().waiting;
            if (waiting.empty())
                return;
            // The entry leaves the list before the call, so the function runs only once. The call
            // is made without the lock, so it may register further functions, for example by
            // loading a library; this loop runs them too.
            function = std::move(waiting.front().second);
            waiting.erase(waiting.begin());
        }
        function();
    }
}

bool TaskInvoker::invoke(const std::function<void()>& function) const {
    std::atomic<bool> done{false};
    bool succeeded = true;
    std::thread thread([&] {
        OS::platformThreadSetName(name_);
        appLog(LogType::detail, "Thread " + name_ + " has been started");
        try {
            function();
            appLog(LogType::detail, "Thread " + name_ + " has been ended");
        } catch (const std::exception& thrown) {
            succeeded = false;
            appLog(LogType::error, "Thread " + name_ + " ended with exception: " + thrown.what());
        }
        // Set last, after the log entry, because it ends the waiting on the user-interface thread.
        done = true;
    });
    // Each minute without a result writes a warning, and the wait goes on. Other threads skip this
    // loop and block in `join`, which also makes `succeeded` safe to read.
    while (isUIThread() && !waitFor([&] { return done.load(); }, 60'000))
        appLog(LogType::warning, name_ + " still runs");
    thread.join();
    return succeeded;
}

namespace {

QThreadPool& pool() {
    static auto& instance = *[] {
        auto* pool = new QThreadPool;
        pool->setMaxThreadCount(4);
        return pool;
    }();
    return instance;
}

}  // namespace

ThreadPool* ThreadPool::sharedThreadPool() {
    static ThreadPool instance;
    return &instance;
}

void ThreadPool::push(std::function<void()> task) {
    pool().start(std::move(task));
}

void ThreadPool::pushQuestion(std::function<void()> question) {
    push([question = std::move(question)] {
        // Lends this thread's place to the pool: with four threads at most, a fifth can run while
        // the question waits. `reserveThread` takes the place back.
        pool().releaseThread();
        question();
        pool().reserveThread();
    });
}

void ThreadPool::stopSharedThreadPool() {
    // The queue has to be cleared first, or the wait would include tasks that haven't begun.
    pool().clear();
    pool().waitForDone();
}

}  // namespace Ks
