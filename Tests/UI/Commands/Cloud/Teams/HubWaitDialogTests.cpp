/*
 * Plays the states of a team hub to a wait dialog by scripted service commands and checks when the
 * dialog ends, what it shows and which status it reports. The fixture signs in, shortens the poll
 * interval and supplies the window below the dialog. The scripted answers and hub state belong to
 * the service, not to a test, so the teardown sets them back before it logs out.
 */
#include "Platform/Base/Utility.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Cloud/Teams/QTHubWaitDialog.h"

#include <QtTest/QTest>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>

namespace {

using Session = Ku::CloudSessionManager;

class HubWait : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(Session::get()->startSession());
        // The interval is a static member. At 5 ms the dialog has time for dozens of polls within
        // the short waits below.
        Ku::QTHubWaitDialog::pollInterval = std::chrono::milliseconds(5);
        window.resize(900, 700);
        window.show();
    }
    void TearDown() override {
        Tests::run(L"Store.Answers good");
        Tests::run(L"Service.Hubs Active");
        Session::get()->logOut(false);
    }
    static QString heading(const QWidget& dialog) {
        return dialog.findChild<QLabel*>("headingLabel")->text();
    }

    QWidget window;
};

TEST_F(HubWait, EndsWhenTheHubIsReadyAndNotBefore) {
    Tests::run(L"Service.Hubs Setup");
    Ku::QTHubWaitDialog dialog(&window, false, true, Session::eConfigurationInProgress, {});
    dialog.show();
    QTest::keyClick(&dialog, Qt::Key_Escape);
    dialog.close();
    // The condition is never true, so this just lets 300 ms pass, in which neither Escape nor
    // close() may have ended the dialog.
    Ks::waitFor([] { return false; }, 300);
    EXPECT_TRUE(dialog.isVisible());
    Tests::run(L"Store.Answers 429 0 hubs");
    Ks::waitFor([] { return false; }, 50);
    EXPECT_TRUE(dialog.isVisible())
        << "a refused request says nothing about the hub, so the dialog must stay open";
    EXPECT_TRUE(heading(dialog).contains("Hold tight"));
    Tests::run(L"Store.Answers good");
    Tests::run(L"Service.Hubs Active");
    Tests::waitUntil([&] { return !dialog.isVisible(); });
    EXPECT_EQ(dialog.hubStatus(), Session::eReady);
}

TEST_F(HubWait, LetsTheWindowBelowBeClosed) {
    Tests::run(L"Service.Hubs Setup");
    Ku::ScriptedAnswers::get()->automated(false);
    Ku::QTHubWaitDialog dialog(&window, false, true, Session::eConfigurationInProgress, {});
    // The task must be queued before wait(), which doesn't return until the dialog ends. It runs
    // inside that wait, and its click is what ends it.
    Ks::Application::get()->tasks()->add([&] {
        EXPECT_FALSE(QApplication::activeModalWidget())
            << "a modal dialog would disable the window's close button";
        EXPECT_FALSE(window.isEnabled()) << "the window's shortcuts must be disabled";
        EXPECT_TRUE(dialog.isEnabled());
        dialog.findChild<QPushButton*>("tryLoginAgainButton")->click();
    });
    EXPECT_EQ(dialog.wait(), Session::eTryToLoginAgain);
    EXPECT_TRUE(window.isEnabled());
    Ku::ScriptedAnswers::get()->automated(true);
}

TEST_F(HubWait, OffersAWayOutWhenTheServiceIsAwayOrDoesNotAnswer) {
    Ku::QTHubWaitDialog::patience = std::chrono::milliseconds(5);
    for (const auto& [answers, says] :
         {std::pair(L"503 0", "Server outage detected"), std::pair(L"slow 30000", "Hold tight")}) {
        Tests::run(L"Store.Answers " + Ks::IString(answers) + L" hubs");
        // The clock starts outside the inner block, so the time that the dialog's destructor takes
        // is measured too.
        const Ks::Utility::timer clock;
        {
            Ku::QTHubWaitDialog dialog(&window, false, true, Session::eConfigurationInProgress, {});
            dialog.show();
            auto* signIn = dialog.findChild<QPushButton*>("tryLoginAgainButton");
            Tests::waitUntil([&] { return signIn->isVisible() && heading(dialog).contains(says); });
            signIn->click();
            EXPECT_FALSE(dialog.isVisible());
            EXPECT_EQ(dialog.hubStatus(), Session::eTryToLoginAgain);
        }
        EXPECT_LT(clock.elapsed(), 30) << "the dialog must not wait for the service's answer";
    }
}

}  // namespace
