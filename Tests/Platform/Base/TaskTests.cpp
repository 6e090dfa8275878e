/*
 * Checks how tasks added to the application are run by a Qt event loop: beside a task that blocks
 * in a nested loop, together for a thread that holds an Unhurried, and in turns with queued events
 * when they are idle. These tests block in a local QEventLoop until one of the tasks quits it. The
 * remaining tests check when waiting for a condition ends and when a pending timer lets go of what
 * it captured.
 */
#include "Platform/Base/AddIn.h"
#include "Platform/Base/Unhurried.h"
#include "Tests/Support/TestSupport.h"

#include <QtCore/QEventLoop>

TEST(Tasks, GoOnWhileOneOfThemWaitsForADialog) {
    auto* tasks = Ks::Application::get()->tasks();
    QEventLoop program, dialog;
    int answer = -1;
    tasks->add([&] {
        QTimer::singleShot(5000, &dialog, [&] { dialog.exit(1); });
        // Returns the code of whichever exit comes first: 0 from the second task, or 1 from the
        // timer if that task did not run while this one was waiting.
        answer = dialog.exec();
        program.quit();
    });
    tasks->add([&] { dialog.exit(0); });
    program.exec();
    EXPECT_EQ(answer, 0);
}

TEST(Tasks, OfAnUnhurriedThreadRunTogether) {
    auto* tasks = Ks::Application::get()->tasks();
    // Earlier tests may have left tasks. The first task would run together with these, and too early.
    Ks::waitFor([] { return false; }, 50);
    QEventLoop program;
    std::vector<int> run;
    bool isSecondWaiting = false;
    std::thread worker([&] {
        const Ks::Unhurried unhurried;
        tasks->add([&] {
            run.push_back(1);
            // The second task is added 5 ms after the first, so it can only be found here if the
            // first was held back.
            isSecondWaiting = !tasks->empty();
        });
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        tasks->add([&] {
            run.push_back(2);
            program.quit();
        });
    });
    program.exec();
    worker.join();
    EXPECT_TRUE(isSecondWaiting);
    EXPECT_EQ(run, (std::vector{1, 2}));
}

TEST(Tasks, ThatAreIdleLeaveTimeToTheEventLoop) {
    constexpr int count = 10;
    int run = 0, rounds = 0;
    QEventLoop program;
    const std::function<void()> next = [&] {
        ++rounds;
        if (run < count)
            QMetaObject::invokeMethod(&program, next, Qt::QueuedConnection);
    };
    for (int i = 0; i < count; ++i)
        Ks::Application::get()->idleTasks()->add([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            if (++run == count)
                program.quit();
        });
    next();
    program.exec();
    // Each round queues the next one, so more than 100 rounds for 10 tasks means that the loop
    // handled over ten events per task on average.
    EXPECT_GT(rounds, 10 * count);
}

TEST(Waiting, AsksNoMoreOnceItsConditionWasTrue) {
    int asked = 0;
    // The condition is true for the second call alone. A third one would make it false again and
    // leave 3 in the counter.
    EXPECT_TRUE(Ks::waitFor([&] { return ++asked == 2; }, 1000));
    EXPECT_EQ(asked, 2);
}

TEST(Waiting, EndsBeforeTheCodeOfModulesIsUnloaded) {
    const auto module = std::make_shared<int>();
    QTimer::singleShot(60'000, qApp, [module] {});
    Ks::AddInMgr::get()->unloadAddIns();
    // The timer has a minute to go, so its copy of the pointer disappears only if unloading
    // destroys the pending call.
    EXPECT_EQ(module.use_count(), 1);
}
