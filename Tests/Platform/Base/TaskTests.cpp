#include "Tests/Support/TestSupport.h"

#include <QtCore/QEventLoop>

TEST(Tasks, GoOnWhileOneOfThemWaitsForADialog) {
    auto* tasks = Ks::Application::get()->tasks();
    QEventLoop program, dialog;
    int answer = -1;
    tasks->add([&] {
        QTimer::singleShot(5000, &dialog, [&] { dialog.exit(1); });
        answer = dialog.exec();
        program.quit();
    });
    tasks->add([&] { dialog.exit(0); });
    program.exec();
    EXPECT_EQ(answer, 0);
}

TEST(Waiting, AsksNoMoreOnceItsConditionWasTrue) {
    int asked = 0;
    EXPECT_TRUE(Ks::waitFor([&] { return ++asked == 2; }, 1000));
    EXPECT_EQ(asked, 2);
}
