/*
 * Checks which button index a MessageBox returns for keys, scripted answers and remembered
 * choices. A box blocks in show(), so answer() queues a task that presses keys once the box is
 * open, and switches the automated answers off meanwhile. Buttons are numbered from 0 in the order
 * they are added, whatever their place on screen, and `dismissed` stands for a box left without
 * choosing one. Other tests cover how queued answers are shared with file dialogs, the layout of
 * long texts and the loss of the parent window.
 */
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Dialogs/FileDialog.h"
#include "UI/Client/Dialogs/MessageBox.h"

#include <QtGui/QKeyEvent>
#include <QtGui/QScreen>
#include <QtWidgets/QApplication>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QDialog>
#include <QtWidgets/QPushButton>

using Ku::MessageBox;

namespace {

/// Shows the box, presses the keys, and returns the box's result.
int answer(MessageBox& box, const std::vector<Qt::Key>& keys) {
    Ku::ScriptedAnswers::get()->automated(false);
    // Must be queued before show(), which doesn't return while the box is open. The reference to
    // `keys` relies on the task running within that call.
    Ks::Application::get()->urgentTasks()->add(
        [&keys] {
            QWidget* dialog = QApplication::activeModalWidget();
            if (!dialog)
                return ADD_FAILURE() << "no message box";
            for (const Qt::Key key : keys) {
                // Looked up again for each key, because an arrow key moves the focus and the next
                // key has to go to the new button.
                QWidget* focus = dialog->focusWidget() ? dialog->focusWidget() : dialog;
                QKeyEvent press(QEvent::KeyPress, key, Qt::NoModifier);
                QApplication::sendEvent(focus, &press);
            }
            // If the keys haven't closed the box, closes it. Its result is then `dismissed`.
            if (auto* open = qobject_cast<QDialog*>(QApplication::activeModalWidget()))
                open->done(0);
        },
        "Press");
    const int result = box.show();
    Ku::ScriptedAnswers::get()->automated(true);
    return result;
}

}  // namespace

TEST(MessageBox, KeysAnswerWithTheMainAndTheRefusingButton) {
    struct Case {
        const char* name;
        std::function<void(MessageBox&)> fill;
        // The indexes expected for the Return and the Escape key.
        int enter, escape;
    };
    const Case cases[] = {
        {"question",
         [](MessageBox& box) {
             // Escape prefers cancel (2) to no (1) when both are there.
             box.addButton(MessageBox::yes, true);
             box.addButton(MessageBox::no);
             box.addButton(MessageBox::cancel);
         },
         0, 2},
        {"no cancel",
         [](MessageBox& box) {
             // Without a cancel button, Escape means no, here 0, although it was added first and
             // Return gives the main button, 1.
             box.addButton(MessageBox::no);
             box.addButton(MessageBox::yes, true);
         },
         1, 0},
        {"message with a further action",
         [](MessageBox& box) {
             // Escape gives "Close" (1) too, not the further action. The lone "Try again" below
             // differs: Escape must not trigger it, so the box is dismissed.
             box.addButton(L"Open File Location");
             box.addButton(L"Close", true);
         },
         1, 1},
        {"cancel in the question's own words",
         [](MessageBox& box) {
             // A button with the plain text "Cancel" refuses just like the predefined one.
             box.addButton(L"Go on", true);
             box.addButton(L"Cancel");
         },
         0, 1},
        {"refusal in the question's own words",
         [](MessageBox& box) {
             box.addButton(L"Allow", true);
             // This wording isn't recognised as a refusal by itself, so the button's index is
             // passed on explicitly.
             box.refusingButton(box.addButton(L"Don't Allow"));
         },
         0, 1},
        {"message", [](MessageBox&) {}, 0, 0},
        {"one action", [](MessageBox& box) { box.addButton(L"Try again", true); }, 0, MessageBox::dismissed},
        {"no main button",
         [](MessageBox& box) {
             // With no main button, Return gives the last one added, 2.
             box.addButton(L"Open");
             box.addButton(L"Go on");
             box.addButton(L"Later");
             box.forceCloseButton(true);
         },
         2, MessageBox::dismissed},
        {"two actions that can be left",
         [](MessageBox& box) {
             box.addButton(L"Save As", true);
             box.addButton(L"Open");
             box.forceCloseButton(true);
         },
         0, MessageBox::dismissed},
    };
    for (const Case& each : cases) {
        for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Escape}) {
            // A fresh box for each key, since each.fill() adds the buttons anew.
            MessageBox box;
            box.text(L"Really?");
            each.fill(box);
            EXPECT_EQ(answer(box, {key}), key == Qt::Key_Return ? each.enter : each.escape) << each.name;
        }
    }
}

TEST(MessageBox, SaysThatAPersonAnswersInAWindow) {
    Ku::ScriptedAnswers::get()->automated(false);
    for (const wchar_t* const line : {L"Test.Answer OK", L"Test.Dialog okButton click"})
        EXPECT_THAT(Ks::ToHString(Ks::TextCommandMgr::get()->executeCommand(line).message),
                    testing::HasSubstr("waits for you"));
    Ku::ScriptedAnswers::get()->automated(true);
    Ks::IString answer;
    // The "OK" from above must have been turned down, not kept, or it would answer some later
    // question unseen.
    EXPECT_FALSE(Ku::ScriptedAnswers::get()->take(answer));
}

TEST(MessageBox, LeavesTheAnswerToTheNextQuestionIfItNeedsNone) {
    static const Ks::TextCommandFunction replace{
        "Test", "Replace", "Asks for a file in place of a missing one.", "Test.Replace",
        [](const Ks::TextCommandParameters&) {
            // This message has just its one way out, so it must not use up the queued
            // "/spare.v3d". The file dialog after it needs that answer.
            MessageBox::information(L"The part is missing");
            Ks::IString file;
            Ku::FileDialog::getFilenameForOpen(L"Designs (*.v3d)", file);
            return Ks::TextCommandResult(0, file);
        }};
    Ku::ScriptedAnswers::get()->add(L"/spare.v3d");
    const auto result = Ks::TextCommandMgr::get()->executeCommand(L"Test.Replace");
    EXPECT_EQ(Ks::ToHString(result.message), "/spare.v3d");
}

TEST(MessageBox, KeepsItsButtonsInSightBelowALongText) {
    MessageBox box;
    box.text(QString("One more file was not saved.\n").repeated(200).toStdWString());
    Ku::ScriptedAnswers::get()->automated(false);
    // Runs while the box is open. done(0) at its end is what lets show() return.
    Ks::Application::get()->urgentTasks()->add([] {
        auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        // No button was added, so this is the one that the box supplies by itself.
        const auto* const ok = dialog->findChild<QPushButton*>();
        Tests::waitUntil([&] { return dialog->rect().contains(ok->geometry()); });
        EXPECT_TRUE(dialog->screen()->availableGeometry().contains(dialog->frameGeometry()));
        dialog->done(0);
    });
    box.show();
    Ku::ScriptedAnswers::get()->automated(true);
}

TEST(MessageBox, TheLeftKeyGoesFromTheMainButtonToTheOneBesideIt) {
    MessageBox box;
    box.text(L"Save?");
    box.checkBox(L"Always", false);
    box.addButton(L"Save", true);
    box.addButton(L"Don't Save");
    box.addButton(MessageBox::cancel);
    // One step left of Save (0) is Cancel (2), and two steps are Don't Save (1). The order on
    // screen therefore differs from the indexes, and the check box must not catch the focus on the
    // way.
    EXPECT_EQ(answer(box, {Qt::Key_Left, Qt::Key_Return}), 2);
    EXPECT_EQ(answer(box, {Qt::Key_Left, Qt::Key_Left, Qt::Key_Return}), 1);
}

TEST(MessageBox, IsLeftOutOnlyForWhoeverHasAgreed) {
    const auto ask = [](Qt::Key key) {
        MessageBox box;
        box.text(L"Convert the design?");
        box.addButton(MessageBox::ok, true);
        box.addButton(MessageBox::cancel);
        box.doNotShowAgainKey("TestConvert");
        // Queued ahead of the task in answer(), because the tick has to be set before the key
        // closes the box.
        Ks::Application::get()->urgentTasks()->add(
            [] {
                if (QWidget* const dialog = QApplication::activeModalWidget())
                    dialog->findChild<QCheckBox*>()->setChecked(true);
            },
            "Don't show this again");
        return answer(box, {key});
    };
    EXPECT_EQ(ask(Qt::Key_Escape), 1);
    EXPECT_EQ(ask(Qt::Key_Escape), 1) << "the box must not be shown again, and must return the same result";
    EXPECT_EQ(ask(Qt::Key_Return), 0);
    MessageBox hidden;
    hidden.addButton(MessageBox::cancel);
    // The buttons are added the other way round here, so ok is 1 and a remembered 0 would mean
    // cancel. The result must follow the button that was agreed to, not its old number.
    const int ok = hidden.addButton(MessageBox::ok, true);
    hidden.doNotShowAgainKey("TestConvert");
    EXPECT_EQ(hidden.show(), ok);
}

TEST(MessageBox, EndsWithTheWindowItStandsIn) {
    auto* const window = new QWidget;
    window->show();
    window->activateWindow();
    Tests::waitUntil([&] { return QApplication::activeWindow() == window; });
    Ku::ScriptedAnswers::get()->automated(false);
    // Deletes the window while the message stands in it. show() must still return, and with
    // `dismissed`, as nobody pressed a button.
    Ks::Application::get()->urgentTasks()->add([window] { delete window; }, "Close the window");
    EXPECT_EQ(MessageBox::information(L"Done"), MessageBox::dismissed);
    Ku::ScriptedAnswers::get()->automated(true);
}
