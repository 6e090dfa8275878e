/*
 * Checks work that runs aside while the calling thread waits for it: what goes on meanwhile, how
 * progress and failures get back, and what a cancel ends. Most tests replace the progress window
 * by a function that counts its calls or cancels at once, so no real user is needed. This function
 * is shared by the whole process and is set back to null when a test is done with it.
 */
#include "Platform/Base/Application.h"
#include "Platform/Base/LongRead.h"
#include "Tests/Support/TestSupport.h"

#include <QtCore/QTimer>

using namespace Ks;
using namespace std::chrono_literals;

TEST(LongWork, KeepsTheEventLoopGoingWhileTasksWait) {
    bool taskRan = false;
    // The task is queued before the work starts. It must stay queued during the work, although
    // timers run, and get its turn in the event loop below.
    Application::get()->tasks()->add([&] { taskRan = true; });
    std::atomic<int> beats = 0;
    QTimer beat;
    QObject::connect(&beat, &QTimer::timeout, [&] { ++beats; });
    beat.start(1);
    EXPECT_TRUE(LongWork::run(L"Waiting", [&](Progress&) {
        // The loop ends after five beats, or after 2000 rounds of 5 ms, about ten seconds, so a
        // blocked event loop fails the test and doesn't hang it.
        for (int i = 0; beats < 5 && i < 2000; ++i)
            std::this_thread::sleep_for(5ms);
    }));
    EXPECT_GE(beats, 5);
    EXPECT_FALSE(taskRan);

    QEventLoop loop;
    Application::get()->tasks()->add([&] { loop.quit(); });
    loop.exec();
    EXPECT_TRUE(taskRan);
}

TEST(LongWork, MayWaitForWhatItsCallerDoesMeanwhile) {
    std::thread::id found;
    for (const bool isUI : {true, false}) {
        std::promise<std::thread::id> caller;
        const auto run = [&] {
            // The work blocks until the second function has set the value. If that function ran
            // after the work, or not on the calling thread, this would hang or find the wrong
            // thread.
            LongWork::run(
                L"Waiting", [&](Progress&) { found = caller.get_future().get(); },
                [&] { caller.set_value(std::this_thread::get_id()); });
        };
        isUI ? run() : std::thread(run).join();
        EXPECT_EQ(found == std::this_thread::get_id(), isUI);
    }
}

TEST(LongWork, StepsShareTheProgressAndFailuresReachTheCaller) {
    EXPECT_FALSE(LongWork::run(L"Counting", [](Progress& progress) {
        const Progress::Step half(0.5, 1);
        {
            const Progress::Step quarter(0, 0.5);
            Progress::current().report(0.5);
            // The outer step covers 0.5 to 1 and the inner one the first half of that, 0.5 to
            // 0.75. Half of the inner step is therefore 0.625.
            EXPECT_EQ(progress.done(), 0.625);
        }
        progress.report(1);
        EXPECT_EQ(progress.done(), 1);
        // The function ends normally, but the cancel alone makes the run return false.
        progress.cancel();
    }));
    EXPECT_THROW(LongWork::run(L"Failing", [](Progress&) { throw std::bad_alloc(); }), std::bad_alloc);
    EXPECT_FALSE(LongWork::isRunning());
}

TEST(LongWork, AFileThatNeverAnswersIsLeftBehindAfterCancel) {
    LongWork::showWith([](const IString&, Progress& progress) {
        progress.cancel();
        return std::make_unique<QObject>();
    });
    // The work may outlive the call that started it, so both values are shared and the function
    // captures them by copy, not by reference.
    const auto answer = std::make_shared<std::promise<void>>();
    const auto hasEnded = std::make_shared<std::atomic<bool>>(false);
    EXPECT_FALSE(LongWork::read(L"Opening", [=](Progress&) {
        answer->get_future().wait();
        *hasEnded = true;
    }));
    EXPECT_FALSE(*hasEnded);
    answer->set_value();
    // The test lets the abandoned work finish before it ends, so that nothing of it runs into the
    // next test.
    Tests::waitUntil([&] { return hasEnded->load(); });
    LongWork::showWith(nullptr);
}

TEST(LongWork, ASeriesOfShortPiecesShowsOneWindowAndStaysCancelled) {
    static int windows = 0;
    LongWork::showWith([](const IString&, Progress& progress) {
        ++windows;
        progress.cancel();
        return std::make_unique<QObject>();
    });
    // Each piece takes about 25 ms, too short for a window of its own. The time has to add up over
    // the series before the window appears; 200 pieces would take about five seconds.
    const auto piece = [] {
        std::this_thread::sleep_for(20ms);
        return LongWork::run(L"Part", [](Progress&) { std::this_thread::sleep_for(5ms); });
    };
    {
        const LongWork::Series series(L"Assembly");
        for (int i = 0; i < 200 && piece();)
            ++i;
        EXPECT_TRUE(series.isCancelled());
        EXPECT_FALSE(piece());
        EXPECT_EQ(windows, 1);
    }
    LongWork::showWith(nullptr);
    // The cancel ended with the series, so a piece outside it runs to its end again.
    EXPECT_TRUE(piece());
}

TEST(LongWork, CancellingAWaitLeavesWhatTheUserDoesMeanwhile) {
    LongWork::showWith([](const IString& title, Progress& progress) {
        if (title == L"Opening")
            progress.cancel();
        return std::make_unique<QObject>();
    });
    bool isSaved = false;
    // This task gets its turn during the wait below. Its work is long enough for a window of its
    // own, which has another title and so doesn't cancel.
    Application::get()->tasks()->add([&] {
        const LongWork::Series saving(L"Saving");
        isSaved = LongWork::run(L"Writing", [](Progress&) { std::this_thread::sleep_for(700ms); }) &&
                  !saving.isCancelled();
    });
    {
        const LongWork::Series opening(L"Opening");
        // The condition never comes true, so it takes the cancel to end this wait.
        EXPECT_FALSE(LongWork::wait(L"Downloading", [] { return false; }));
        EXPECT_TRUE(opening.isCancelled());
    }
    EXPECT_TRUE(isSaved);
    LongWork::showWith(nullptr);
}

TEST(LongWork, AScriptTakesInputOnlyForWhatItAsksTheUser) {
    EXPECT_TRUE(LongWork::takesInput());
    {
        const LongWork::Script script("steps.txt");
        EXPECT_FALSE(LongWork::takesInput()) << "a click on another tab would send its steps there";
        QEventLoop question;
        // The timer fires inside the nested event loop, the state in which a script is asking the
        // user something.
        QTimer::singleShot(0, [&] {
            EXPECT_TRUE(LongWork::takesInput());
            question.quit();
        });
        question.exec();
        static int windows = 0;
        LongWork::showWith([](const IString&, Progress&) {
            ++windows;
            return std::make_unique<QObject>();
        });
        EXPECT_FALSE(LongWork::takesInput());
        // After this pause a window would be due, so the count of 0 below shows that the user's
        // turn holds it back.
        std::this_thread::sleep_for(700ms);
        {
            const LongWork::TurnOfUser signsIn;
            EXPECT_TRUE(LongWork::takesInput());
            script.goOn();  // as when an event calls a function of the script
            EXPECT_EQ(windows, 0);
        }
        EXPECT_TRUE(LongWork::takesInput(false)) << "nobody could cancel the script";
        LongWork::showWith(nullptr);
    }
    EXPECT_TRUE(LongWork::takesInput());
}
