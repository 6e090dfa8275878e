/*
 * Checks how dialogs behave on screen: their size, focus, keys and wheel, and how DialogScript
 * runs pages, nested dialogs and scripted steps. Events are sent straight to the widgets, and
 * timers act from inside the blocking event loops of exec(), run() and runOverWindow(). Tests that
 * need a page to wait as it does for a person switch the automated answers off before the call and
 * on again after it, since that setting is shared by the whole process.
 */
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

#include <QtCore/QAbstractEventDispatcher>
#include <QtCore/QTimer>
#include <QtGui/QKeyEvent>
#include <QtGui/QScreen>
#include <QtWidgets/QApplication>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QSlider>
#include <QtWidgets/QSpinBox>
#include <QtWidgets/QVBoxLayout>

TEST(FrameWindow, AnyDialogFitsItsScreenWithItsButtonsInSight) {
    const QRect room = QGuiApplication::primaryScreen()->availableGeometry();
    Ku::QTFrameWindow framed;
    QDialog plain;
    // The same demands hold for a QTFrameWindow and for a bare QDialog that knows nothing of them.
    for (QDialog* dialog : {static_cast<QDialog*>(&framed), &plain}) {
        auto* const column = new QVBoxLayout(dialog);
        auto* const high = new QWidget;
        // The content is twice as high as the screen, and the minimum size set below is also twice
        // the screen's, so the dialog fits only if both are overcome. The content must keep its
        // height all the same, which rules out squeezing it.
        high->setFixedSize(300, 2 * room.height());
        column->addWidget(high);
        column->addWidget(new QLineEdit("last row"));
        auto* const ok = new QPushButton("OK");
        column->addWidget(ok);
        dialog->setMinimumSize(room.size() * 2);
        dialog->show();
        // The button's geometry is relative to its parent, so this holds once the button lies
        // within the dialog's visible area.
        Tests::waitUntil([&] { return dialog->rect().contains(ok->geometry()); });
        EXPECT_TRUE(room.contains(dialog->frameGeometry()));
        EXPECT_GE(high->height(), 2 * room.height()) << "a dialog that is higher than the screen must scroll";
    }
    QCoreApplication::processEvents();
    // As when the monitor with the dialog was unplugged.
    plain.move(room.bottomRight());
    // No monitor really changes here. The signal is emitted by hand after the dialog was moved to
    // the corner, where nearly all of it is off the screen.
    Q_EMIT plain.screen()->availableGeometryChanged(room);
    Tests::waitUntil([&] { return room.contains(plain.frameGeometry()); });
}

TEST(FrameWindow, TheTabKeyGoesThroughItAsOneReadsIt) {
    Ku::QTFrameWindow dialog;
    auto* const column = new QVBoxLayout(&dialog);
    QList<QWidget*> rows;
    // Both calls insert at the front, so the last button made is the top row and rows[0]. Qt's own
    // tab order follows creation and would run from the bottom up, so the expected order can't
    // come about by accident.
    for (int i = 0; i < 4; ++i)
        column->insertWidget(0, rows.emplaceFront(new QPushButton));
    // This widget passes the focus to a field inside it.
    auto* const group = new QWidget;
    // The field takes index 2 in `rows`, and its group takes the same place in the layout, which
    // gives five stops from top to bottom. The last Tab goes from rows[4] back to rows[0].
    rows.insert(2, new QLineEdit(group));
    group->setFocusProxy(rows[2]);
    column->insertWidget(2, group);
    dialog.setupUI();
    dialog.show();
    dialog.activateWindow();
    rows[0]->setFocus();
    for (QWidget* next : {rows[1], rows[2], rows[3], rows[4], rows[0]}) {
        QKeyEvent press(QEvent::KeyPress, Qt::Key_Tab, Qt::NoModifier);
        // Sent to whichever widget has the focus now, so each step starts where the one before
        // ended.
        QApplication::sendEvent(dialog.focusWidget(), &press);
        EXPECT_EQ(dialog.focusWidget(), next) << rows.indexOf(next);
    }
}

TEST(FrameWindow, ReturnPressesTheButtonWithTheFocusAndElseTheDefaultOne) {
    Ku::QTFrameWindow dialog;
    auto* const column = new QVBoxLayout(&dialog);
    auto* const name = new QLineEdit;
    auto *const cancel = new QPushButton("Cancel"), *const save = new QPushButton("Save");
    for (QWidget* widget :
         {static_cast<QWidget*>(name), static_cast<QWidget*>(cancel), static_cast<QWidget*>(save)})
        column->addWidget(widget);
    // Without this, Cancel would be an auto-default button, which Qt makes the default while it
    // has the focus. Return must press it even so.
    cancel->setAutoDefault(false);
    save->setDefault(true);
    QObject::connect(cancel, &QPushButton::clicked, &dialog, &QDialog::reject);
    QObject::connect(save, &QPushButton::clicked, &dialog, &QDialog::accept);
    dialog.setupUI();

    const auto resultAt = [&](QWidget* focus) {
        // -1 is neither Rejected (0) nor Accepted (1), so a key press that does nothing can't pass
        // on the result of an earlier call.
        dialog.setResult(-1);
        dialog.show();
        focus->setFocus();
        QKeyEvent press(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
        QApplication::sendEvent(focus, &press);
        return dialog.result();
    };
    EXPECT_EQ(resultAt(cancel), QDialog::Rejected);
    EXPECT_EQ(resultAt(name), QDialog::Accepted);
}

TEST(FrameWindow, TheWindowBelowAPageKeepsItsFocus) {
    QWidget window;
    auto* const row = new QVBoxLayout(&window);
    auto *const first = new QLineEdit, *const second = new QLineEdit;
    row->addWidget(first);
    row->addWidget(second);
    window.show();
    second->setFocus();
    QDialog page(&window);
    // Closes the page from within its own event loop, as runOverWindow() doesn't return before
    // that.
    QTimer::singleShot(50, &page, &QDialog::reject);
    Ku::ScriptedAnswers::get()->automated(false);
    Ku::DialogScript::get()->runOverWindow(page);
    Ku::ScriptedAnswers::get()->automated(true);
    EXPECT_EQ(window.focusWidget(), second);
}

TEST(FrameWindow, APageAboveAnotherDialogTakesTheInput) {
    auto* const script = Ku::DialogScript::get();
    QWidget window;
    window.show();
    Ku::ScriptedAnswers::get()->automated(false);
    // The lower dialog is run in two ways: by exec(), which makes it modal and leaves the window
    // enabled, and by runOverWindow(), which disables the window instead.
    for (const bool isModal : {true, false}) {
        QDialog below(&window), page(&window);
        // The outer timer fires in the event loop of `below` and opens `page` there. The inner one
        // fires in the loop of `page`, so the checks inside it run while both dialogs are open.
        QTimer::singleShot(50, &below, [&] {
            QTimer::singleShot(50, &page, [&] {
                EXPECT_EQ(QApplication::activeModalWidget(), &page);
                EXPECT_EQ(script->current(), &page);
                EXPECT_TRUE(page.isEnabled());
                page.accept();
            });
            EXPECT_EQ(script->runOverWindow(page), QDialog::Accepted);
            EXPECT_TRUE(below.isEnabled());
            // When the upper page ends, the window must return to the state it had under the lower
            // dialog, not simply be enabled.
            EXPECT_EQ(window.isEnabled(), isModal)
                << "a page that isn't modal still needs the window disabled";
            below.accept();
        });
        EXPECT_EQ(isModal ? below.exec() : script->runOverWindow(below), QDialog::Accepted);
        EXPECT_TRUE(window.isEnabled());
    }
    Ku::ScriptedAnswers::get()->automated(true);
}

TEST(FrameWindow, ADialogThatOpensMeanwhileUsesTheStepsOfAScript) {
    auto* const script = Ku::DialogScript::get();
    for (const bool hasOtherSteps : {true, false}) {
        QDialog first, second;
        for (QDialog* const dialog : {&first, &second}) {
            auto* const button = new QPushButton(dialog);
            button->setObjectName(dialog == &first ? "firstButton" : "secondButton");
            QObject::connect(button, &QPushButton::clicked, dialog, &QDialog::accept);
        }
        // The step for the second dialog comes first although the first dialog is already running,
        // so the script has to hold it until `second` opens 50 ms later.
        script->add(L"secondButton", L"click");
        if (hasOtherSteps)
            script->add(L"firstButton", L"click");
        QTimer::singleShot(50, &first, [&] { EXPECT_EQ(script->run(second), QDialog::Accepted); });
        // With another step left, the script goes on in `first` after `second` has closed and
        // clicks its button. With none left, `first` ends as rejected instead of waiting for good.
        EXPECT_EQ(script->run(first), hasOtherSteps ? QDialog::Accepted : QDialog::Rejected);
        EXPECT_TRUE(script->waiting().empty());
    }
}

TEST(FrameWindow, TheWheelScrollsADialogInsteadOfChangingItsFields) {
    QDialog dialog;
    auto* const column = new QVBoxLayout(&dialog);
    auto* const list = new QComboBox;
    list->addItems({"mm", "cm", "m"});
    list->setCurrentIndex(1);
    auto* const number = new QSpinBox;
    number->setValue(5);
    auto* const slider = new QSlider;
    slider->setValue(5);
    for (QWidget* const field :
         {static_cast<QWidget*>(list), static_cast<QWidget*>(number), static_cast<QWidget*>(slider)})
        column->addWidget(field);
    dialog.show();
    // The search is recursive, so it also reaches inner widgets such as the spin box's line edit,
    // which could pass the wheel on to their field.
    for (QWidget* const field : dialog.findChildren<QWidget*>()) {
        const QPoint middle = field->rect().center();
        // A delta of -120 is one notch downwards. The start values lie inside their ranges, so a
        // field that did react would have room to change.
        QWheelEvent wheel(middle, field->mapToGlobal(middle), {}, {0, -120}, {}, {}, Qt::NoScrollPhase,
                          false);
        QApplication::sendEvent(field, &wheel);
    }
    EXPECT_EQ(list->currentIndex(), 1);
    EXPECT_EQ(number->value(), 5);
    EXPECT_EQ(slider->value(), 5);
}

TEST(FrameWindow, TheProgramRestsWhileAPageWaitsForTheUser) {
    QDialog page;
    int wakings = 0;
    // Counts how often the event loop wakes up. Fewer than 50 wakings in 500 ms means more than 10
    // ms between them on average, so a loop that polled every 5 ms, with about 100, would fail.
    QObject::connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::awake, &page,
                     [&] { ++wakings; });
    QTimer::singleShot(500, &page, &QDialog::reject);
    Ku::ScriptedAnswers::get()->automated(false);
    Ku::DialogScript::get()->runOverWindow(page);
    Ku::ScriptedAnswers::get()->automated(true);
    EXPECT_LT(wakings, 50);
}
