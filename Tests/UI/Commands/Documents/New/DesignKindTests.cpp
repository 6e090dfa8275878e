/*
 * Tests the choice among the kinds of a new design: which one is the default, which the user can
 * pick with buttons or keys, and what a recorded choice does when it is replayed. The fixture
 * registers fake kinds at a handler of its own, and the id of each comes back in its command, so
 * one string such as "Make2" tells which kind was chosen. Steps for the dialog are queued before
 * the handler opens it, because that call waits for the dialog to close. Where a test plays a real
 * user, it switches the scripted answers off and has to switch them on again, since that setting
 * outlives the test.
 */
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Documents/DesignExperience.h"
#include "Tests/Support/Designs.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandContext.h"
#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Documents/New/NewDocumentCommand.h"
#include "UI/Commands/Documents/New/NewDocumentHandler.h"

#include <QtCore/QTimer>
#include <QtTest/QTest>
#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QApplication>

#include <fstream>
#include <set>

namespace {

/// A kind of design that creates nothing, and counts how often it was chosen.
class Kind : public Ku::BaseDocumentCreationInfo {
public:
    // The name and the command both derive from the id: id 2 gives "Kind 2" here and "Make2" in
    // getCommandId().
    Kind(int id, bool preselected, bool enabled = true)
        : BaseDocumentCreationInfo(id, L"Kind " + std::to_wstring(id)), enabled_(enabled) {
        setPreselected(preselected);
    }
    bool enabled() const override { return enabled_; }
    void initialise() override {}
    Ks::IString getAssetType() const override { return L"Test"; }
    Ks::IString getCommandId() const override { return L"Make" + std::to_wstring(getId()); }
    void setCommandArguments(Ku::CommandContext&) override {}
    QWidget* createRightPanelWidget(QWidget* parent) override { return new QWidget(parent); }
    void updateFromPanelSettings(const QVariantMap&) override {}
    // The count shows how often a kind was selected, also where a replay gives no command that a
    // test could compare.
    void onSelected() override { ++chosen; }
    int chosen = 0;

private:
    const bool enabled_;
};

class DesignKinds : public testing::Test {
protected:
    // The member `handler` is constructed before this body runs, so its constructor can't rely on
    // what the initialisers set up.
    DesignKinds() { Ks::Initializer::runAll(); }
    void add(int id, bool preselected = false, bool enabled = true) {
        handler.addNewDocCreationInfoObject(std::make_unique<Kind>(id, preselected, enabled));
    }
    /// Opens the dialog, performs these steps, and returns the command for the selected kind; empty if the
    /// dialog was cancelled.
    Ks::IString choose(const std::vector<std::pair<const wchar_t*, const wchar_t*>>& steps) {
        // The steps go into the queue first, since the call below opens the dialog and waits until
        // it is closed.
        for (const auto& [widget, value] : steps)
            Ku::DialogScript::get()->add(widget, value);
        Ku::CommandContext context;
        Ks::IString command;
        return handler.setDocumentCreationArguments(context, command) ? command : Ks::IString();
    }
    /// A handler for these tests only, since later tests need the program's own one with the usual kinds.
    Ku::NewDocumentHandler handler;
};

}  // namespace

TEST_F(DesignKinds, the_default_is_the_preselected_one_else_the_first) {
    Ku::CommandContext context;
    Ks::IString command;
    // The ids are added out of order. Make1 shows that the first kind is the one with the lowest
    // id, not the one added first, which is 3.
    for (const int id : {3, 1, 2})
        add(id);
    handler.setDefaultDocumentCreationArguments(context, command);
    EXPECT_EQ(command, L"Make1");
    // Kind 4 has the highest id and was added last, so only its preselection can make it the
    // default.
    add(4, true);
    handler.setDefaultDocumentCreationArguments(context, command);
    EXPECT_EQ(command, L"Make4");
}

TEST_F(DesignKinds, the_user_chooses_among_those_that_can_be_made) {
    add(1);
    add(2, true, false);
    add(3);
    EXPECT_EQ(choose({{L"OkButton", L"click"}}), L"Make1")
        << "the preselected kind isn't available, so the first one must be used";
    // The number at the end of the button's name is the id of its kind.
    EXPECT_EQ(choose({{L"DynamicButton_3", L"click"}, {L"OkButton", L"click"}}), L"Make3");
    // The cast is valid because add() registers nothing but Kind objects.
    EXPECT_EQ(static_cast<Kind*>(handler.info(3))->chosen, 1);
    // On cancel the handler returns false, which choose() turns into an empty string.
    EXPECT_EQ(choose({{L"CancelButton", L"click"}}), L"");
}

TEST_F(DesignKinds, the_keyboard_reaches_everything_and_chooses) {
    Ks::GeneralOptionGroup::get()->notifyPartAssemblyWorkflow(false);
    add(1, true);
    add(2);
    Ku::ScriptedAnswers::get()->automated(false);
    // The task is queued before choose() opens the dialog and runs while choose() waits for it.
    Ks::Application::get()->urgentTasks()->add(
        [] {
            QWidget* const dialog = QApplication::activeModalWidget();
            // ADD_FAILURE() with its message is a void expression, so it can be returned to leave
            // the lambda early.
            if (!dialog || !QTest::qWaitForWindowActive(dialog))
                return ADD_FAILURE() << "no dialog";
            for (const Qt::Key key : {Qt::Key_Tab, Qt::Key_Backtab}) {
                std::set<std::string> reached;
                // Twelve presses leave room for stops besides the three expected ones, and the set
                // drops those reached twice.
                for (int i = 0; i < 12; ++i) {
                    QTest::keyClick(QApplication::focusWidget(), key);
                    reached.insert(QApplication::focusWidget()->objectName().toStdString());
                }
                EXPECT_THAT(reached,
                            testing::IsSupersetOf({"DynamicButton_1", "LearnMoreLabel", "OkButton"}));
            }
            // The loops leave the focus on some widget that the test doesn't know. From the first
            // button, Right has to move on to kind 2 and Return has to accept it.
            dialog->findChild<QWidget*>("DynamicButton_1")->setFocus();
            for (const Qt::Key key : {Qt::Key_Right, Qt::Key_Return})
                QTest::keyClick(QApplication::focusWidget(), key);
        },
        "Press");
    EXPECT_EQ(choose({}), L"Make2");
    Ku::ScriptedAnswers::get()->automated(true);
}

TEST_F(DesignKinds, a_recorded_choice_can_be_replayed) {
    add(1);
    add(2, true);
    const auto file = Tests::newFolder() / "choice.txt";
    auto* const transcripts = Ks::TranscriptMgr::get();
    ASSERT_TRUE(transcripts->startRecording(file).isOk());
    EXPECT_EQ(choose({{L"OkButton", L"click"}}), L"Make2");
    ASSERT_TRUE(transcripts->endRecording().isOk());
    // Without its preselection, kind 2 can win the replay only if the recording itself names it.
    handler.info(2)->setPreselected(false);  // as for a user who usually makes other designs

    const Ks::TextCommandFunction ask{"Test", "Choose", "", "", [this](const Ks::TextCommandParameters&) {
                                          return Ks::TextCommandResult(0, choose({}));
                                      }};
    // The command that opens the dialog comes after the recorded lines, so they have already
    // supplied the choice.
    std::ofstream(file, std::ios::app) << "Test.Choose\n";
    Ks::Status status;
    transcripts->replay(file, status);
    EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    // One selection came from the recording and one from the replay.
    EXPECT_EQ(static_cast<Kind*>(handler.info(2))->chosen, 2);

    // The lines do the same when they are run one by one.
    std::ifstream lines(file);
    for (std::string line; std::getline(lines, line);)
        EXPECT_EQ(Ks::TranscriptMgr::runStep(Ks::ToIString(line)).code, 0) << line;
    EXPECT_EQ(static_cast<Kind*>(handler.info(2))->chosen, 3);
}

TEST_F(DesignKinds, the_unused_answers_of_a_script_are_not_those_of_the_user) {
    Ks::GeneralOptionGroup::get()->notifyPartAssemblyWorkflow(false);
    add(1, true);
    add(2);
    // No dialog is open that could use these two answers. If they waited for the dialog below, it
    // would give Make2 instead of the preselected Make1.
    Tests::run(L"Commands.SelectDocumentType 2");
    Tests::run(L"Commands.AcceptDocumentTypeDialog");
    Ku::ScriptedAnswers::get()->automated(false);
    // The user clicks long after a script would have answered.
    QTimer::singleShot(1000, [] {
        if (QWidget* const dialog = QApplication::activeModalWidget())
            dialog->findChild<QAbstractButton*>("OkButton")->click();
    });
    EXPECT_EQ(choose({}), L"Make1");
    Ku::ScriptedAnswers::get()->automated(true);
}
