/*
 * Checks when the progress window of a LongWork appears, gives way and closes. The work passed to
 * run() sleeps on another thread while the event loop goes on, so QTimers can play the user during
 * the blocking call. InSteps is the other form: the work stays on the calling thread and reports
 * through goOn(), which is where its window can come up. Several tests put dialogs or pages beside
 * that window, which must not take the input away from them.
 */
#include "Platform/Base/LongWork.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"

#include <QtCore/QTimer>
#include <QtTest/QTest>
#include <QtWidgets/QApplication>
#include <QtWidgets/QPushButton>

using namespace std::chrono_literals;

TEST(ProgressWindow, CancelsTheWorkAndStaysUntilItHasEnded) {
    // Atomic because the timer counts it up on the main thread while the work reads it on its own.
    std::atomic<int> seenAfterCancel = 0;
    bool cancelled = false;
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, [&] {
        if (!QApplication::activeModalWidget())
            return;
        // The first tick that finds the window clicks Cancel. Later ticks count only while a modal
        // window is still there, so the count shows that it stayed after the click.
        if (std::exchange(cancelled, true))
            ++seenAfterCancel;
        else
            QApplication::activeModalWidget()->findChild<QPushButton*>("cancel")->click();
    });
    user.start(5);
    EXPECT_FALSE(Ks::LongWork::run(L"Waiting", [&](Ks::Progress&) {
        // The work ignores the cancellation until three ticks were counted. The limit of 4000
        // rounds of 5 ms, about 20 seconds, keeps a failure from hanging the test.
        for (int i = 0; seenAfterCancel < 3 && i < 4000; ++i)
            std::this_thread::sleep_for(5ms);
    }));
    EXPECT_GE(seenAfterCancel, 3);
    EXPECT_FALSE(QApplication::activeModalWidget());
}

TEST(ProgressWindow, IsCancelledByEscapeAndNotByWhatIsTypedForTheNextDialog) {
    std::atomic<bool> hasTyped = false;
    bool wasCancelled = false;
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, [&] {
        QWidget* const window = QApplication::activeModalWidget();
        if (!window || !window->focusWidget() || hasTyped)
            return;
        // The text holds a space, which presses a button that has the focus, and Return could
        // press it as well. Neither may cancel the work.
        QTest::keyClicks(window->focusWidget(), "New name");
        QTest::keyClick(window->focusWidget(), Qt::Key_Return);
        // Read before Escape is sent. A cancelled window has its button disabled, so this tells
        // whether the typing alone has cancelled it.
        wasCancelled = !window->findChild<QPushButton*>("cancel")->isEnabled();
        QTest::keyClick(window->focusWidget(), Qt::Key_Escape);
        hasTyped = true;
    });
    user.start(5);
    EXPECT_FALSE(Ks::LongWork::run(L"Waiting", [&](Ks::Progress&) {
        for (int i = 0; !hasTyped && i < 4000; ++i)
            std::this_thread::sleep_for(5ms);
    }));
    EXPECT_TRUE(hasTyped);
    EXPECT_FALSE(wasCancelled);
}

TEST(ProgressWindow, StaysWithAScriptExceptWhileOneOfItsCommandsAsksTheUser) {
    const Ks::LongWork::InSteps script(L"Script");
    // The window doesn't come up with the first step, so goOn() is repeated until it does.
    Tests::waitUntil([&] {
        script.goOn();
        return QApplication::activeModalWidget() != nullptr;
    });
    const QWidget* const window = QApplication::activeModalWidget();
    ASSERT_TRUE(window);
    EXPECT_FALSE(Ku::DialogScript::get()->question()) << "the manual would close together with it";
    QDialog manual;
    manual.show();
    {
        // The inner block ends the question's life, and with it the reason for the progress window
        // to stay hidden.
        QDialog question;
        question.setModal(true);
        question.show();
        EXPECT_EQ(Ku::DialogScript::get()->question(), &question);
        Tests::waitUntil([&] { return !window->isVisible(); });
        EXPECT_FALSE(window->isVisible());
    }
    Tests::waitUntil([&] { return window->isVisible(); });
    EXPECT_TRUE(window->isVisible()) << "the progress must remain visible while the command waits";
}

TEST(ProgressWindow, StaysAwayFromAPageThatOpensWhileItIsHidden) {
    const Ks::LongWork::InSteps script(L"Script");
    Tests::waitUntil([&] {
        script.goOn();
        return QApplication::activeModalWidget() != nullptr;
    });
    // A QPointer turns null if the window is deleted, so the check below can't follow a stale
    // pointer.
    const QPointer<QWidget> progress = QApplication::activeModalWidget();
    ASSERT_TRUE(progress);
    progress->hide();  // as when the script signs the user out
    QWidget window;
    window.show();
    QDialog page(&window);
    // Leaves the hidden window 300 ms to come back wrongly before looking at it.
    QTimer::singleShot(300, &page, [&] {
        EXPECT_FALSE(progress->isVisible()) << "nobody could sign in again";
        page.accept();
    });
    Ku::ScriptedAnswers::get()->automated(false);
    EXPECT_EQ(Ku::DialogScript::get()->runOverWindow(page), QDialog::Accepted);
    Ku::ScriptedAnswers::get()->automated(true);
}

TEST(ProgressWindow, LeavesAQuestionToTheUserAlthoughOtherWorkRunsMeanwhile) {
    const Ks::LongWork::InSteps opening(L"Opening");
    // The question must win both when the progress window isn't up yet and when it already is.
    for (const bool isVisibleBefore : {false, true}) {
        if (isVisibleBefore)
            Tests::waitUntil([&] {
                opening.goOn();
                return QApplication::activeModalWidget() != nullptr;
            });
        std::this_thread::sleep_for(700ms);
        QDialog question;
        bool hasRun = false;
        // Fires inside question.exec(), so the other work starts and ends while the question is
        // open.
        QTimer::singleShot(200, [&] {
            opening.goOn();  // as a script does when an event calls one of its functions
            hasRun = Ks::LongWork::run(L"Recovery copy",
                                       [](Ks::Progress&) { std::this_thread::sleep_for(200ms); });
        });
        QTimer user;
        QObject::connect(&user, &QTimer::timeout, [&] {
            // Accepts once the other work is over and the question is the active modal window
            // again. If the progress keeps the input, the timer below rejects after 2 seconds and
            // the test fails instead of hanging.
            if (hasRun && QApplication::activeModalWidget() == &question)
                question.accept();
        });
        user.start(100);
        QTimer::singleShot(2000, &question, &QDialog::reject);
        EXPECT_EQ(question.exec(), QDialog::Accepted) << isVisibleBefore;
    }
}
