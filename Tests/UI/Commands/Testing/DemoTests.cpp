/*
 * Operates the demo commands the way a user would, with clicks, keys and typed text, and checks
 * the inputs behind the dialogs. Demos starts a command on a design, finds widgets by name in the
 * visible dialog and collects the keys of changed inputs as events. BrowserDemos needs no design
 * and drives web pages instead. Since dialogs are built, updated and deleted through the event
 * loop, settle() has to run between an action and a look at its result; start() and press() do
 * this themselves.
 */
#include "Tests/Support/PageDriver.h"
#include "Tests/UI/Commands/Support/DesignOnCanvas.h"
#include "UI/Client/Framework/CommandDialog.h"
#include "UI/Client/Framework/FutureCommandInput.h"
#include "UI/Client/Toolbars/HUD.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Commands/Testing/Demos/DemoCommand.h"

#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QApplication>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QMenu>
#include <QtWidgets/QTabBar>
#include <QtWidgets/QToolButton>

using testing::ElementsAre;
using Tests::run;

namespace {

// One round can post work for the next, so there are three. Deferred deletions are sent explicitly
// because processEvents() may leave them pending, and closed widgets would then still be found.
void settle() {
    for (int turn = 0; turn < 3; ++turn) {
        Ks::Application::get()->runPending();
        QCoreApplication::processEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
}

/// The visible widgets of a type with this object name or text; all of them if the name is empty.
template <class Widget = QWidget>
QList<Widget*> shown(const QString& name, const QWidget* parent = nullptr) {
    QList<Widget*> found;
    for (const QWidget* window : QApplication::topLevelWidgets()) {
        for (Widget* widget : window->findChildren<Widget*>()) {
            const bool named =
                name.isEmpty() || widget->objectName() == name || widget->property("text") == name;
            // A dialog with a parent is both a window of its own and a descendant of its parent,
            // so its widgets can turn up twice; the list takes them once. The parent itself is not
            // part of the result.
            if (named && widget->isVisible() && !found.contains(widget) &&
                (!parent || parent->isAncestorOf(widget)))
                found << widget;
        }
    }
    return found;
}

class Demos : public Tests::DesignOnCanvas, private Ku::CommandInputEventSite {
protected:
    Demos() { Ku::CommandInputEventSource::get()->subscribe(this); }
    ~Demos() override {
        // Ends the commands while this object can still receive their events and before the base
        // class closes the documents.
        Ku::CommandMgr::getActiveCommandManager(-1)->cancelAll();
        settle();
    }

    void start(const std::wstring& id) {
        run(L"Commands.Start " + id);
        settle();
        // Stops only start() itself on a failure; the test goes on.
        ASSERT_EQ(runningId(), id);
    }
    template <class Input>
    static Input* input(const wchar_t* key) {
        // Needs a running interactive command. The result is null if the key is unknown or the
        // input has another type.
        return dynamic_cast<Input*>(
            dynamic_cast<Ku::InteractiveCommandBase*>(running())->commandInputSet()->find(key));
    }
    template <class Widget = QWidget>
    static Widget* field(const QString& name, int index = 0) {
        // Looks only inside the first visible command dialog. With no dialog open the parent is
        // null, and the search covers all windows.
        Widget* const widget = ::shown<Widget>(name, ::shown<Ku::CommandDialog>({}).value(0)).value(index);
        if (!widget)
            throw std::runtime_error("The dialog does not show " + name.toStdString());
        return widget;
    }
    static void press(const QString& name, int index = 0) {
        // Aims near the upper left corner and not at the middle, because a check box that is wider
        // than its label ignores clicks in the empty part.
        QTest::mouseClick(field<QAbstractButton>(name, index), Qt::LeftButton, {}, {8, 8});
        settle();
    }
    /// Types the text and leaves the field.
    static void type(QLineEdit* edit, const QString& text) {
        edit->selectAll();
        // The characters arrive one at a time, so an input can change several times before the
        // field is left.
        QTest::keyClicks(edit, text);
        // Sent by hand, since the focus does not really move away from the field here.
        Q_EMIT edit->editingFinished();
    }
    static std::vector<std::wstring> column(const Ku::TableCommandInput* table, int number) {
        std::vector<std::wstring> texts;
        // The texts keep the order in which the table lists its cells.
        for (const auto& cell : table->cells()) {
            if (cell.column == number)
                texts.push_back(cell.input->valueText());
        }
        return texts;
    }
    /// The keys of the inputs that have changed since the last call.
    std::vector<std::wstring> events() { return std::exchange(events_, {}); }

private:
    void onCommandInputEvent(Ku::CommandInputEvent& event) override {
        if (event.isValueChange())
            events_.push_back(event.commandInput()->info()->key());
    }
    std::vector<std::wstring> events_;
};

TEST_F(Demos, CommonInputsSendOneEventForEachUse) {
    start(L"DemoControls2Command");
    type(field<QLineEdit>("MaxLength"), "abcde");
    EXPECT_EQ(input<Ku::StringCommandInput>(L"MaxLength")->value(), L"abc");
    // The field takes three characters, so "abcde" is cut to "abc", and each accepted character
    // sends one event.
    EXPECT_EQ(events().size(), 3u);

    press("Option2");
    // Pressing the selected option again must not clear it, but still counts as a use and sends a
    // second event.
    press("Option2");
    EXPECT_FALSE(field<QAbstractButton>("Option0")->isChecked());
    EXPECT_TRUE(field<QAbstractButton>("Option2")->isChecked()) << "one option must always be selected";
    QTest::keyClick(field("infoGroupToolType"), Qt::Key_Down);
    QTest::keyClick(field("infoTestEditType1"), Qt::Key_Down);
    press("For API");
    EXPECT_THAT(events(), ElementsAre(L"Option2", L"Option2", L"infoGroupToolType", L"infoTestEditType1",
                                      L"RadioButtonGroup"));
    EXPECT_EQ(input<Ku::RealValueCommandInput>(L"infoTestEditType1")->value(), 3.14);

    press("AddButton");
    // Index 1 is the second widget with this text, which is the option just added. It must be
    // selected at once, and after the removals the selection must return to "For API".
    EXPECT_TRUE(field<QAbstractButton>("hello world", 1)->isChecked());
    press("RemoveButton");
    press("RemoveButton");
    EXPECT_TRUE(field<QAbstractButton>("For API")->isChecked());

    QWidget* const list = field("infoTestEditType3");
    // A turn of -120 is one notch of the wheel downwards.
    QWheelEvent wheel(list->rect().center(), list->mapToGlobal(list->rect().center()), {}, {0, -120}, {}, {},
                      Qt::NoScrollPhase, false);
    QApplication::sendEvent(list, &wheel);
    EXPECT_EQ(input<Ku::RealValueCommandInput>(L"infoTestEditType3")->value(), 100)
        << "the wheel must scroll the dialog and not change the value";

    type(field<QComboBox>("infoTestEditType2")->lineEdit(), "9 cm");
    EXPECT_FALSE(field("OK")->isEnabled()) << "the value is below its minimum, so OK must be disabled";
    type(field<QComboBox>("infoTestEditType2")->lineEdit(), "50 cm");
    int cancelled = 0;
    // Enter on the focused Cancel button must count as exactly one click.
    QObject::connect(field<QAbstractButton>("Cancel"), &QAbstractButton::clicked, [&] { ++cancelled; });
    field("Cancel")->setFocus();
    QTest::keyClick(field("Cancel"), Qt::Key_Return);
    EXPECT_EQ(cancelled, 1);
}

TEST_F(Demos, AFutureValueComesLaterAndNeverToADialogThatIsGone) {
    start(L"DemoControls2Command");
    const auto ask = [](const wchar_t* answer) {
        Ku::ScriptedAnswers::get()->add(answer);
        press("Select");
    };
    ask(L"Yes");
    // Cancels the dialog while the answer to its question is still on the way. The value must not
    // reach the closed dialog, nor the new one opened next.
    press("Cancel");
    start(L"DemoControls2Command");
    const auto* const future = input<Ku::FutureCommandInput>(L"FutureString");
    ask(L"No");
    EXPECT_EQ(future->value().size(), 10u);
    // No answer is queued this time, so the question is closed unanswered.
    run(L"Commands.SetInput FutureString");
    EXPECT_EQ(future->text(), L"Select")
        << "the question was closed without an answer, so the text must not change";
    ask(L"Yes");
    // Right after the answer the value is still empty; "data" arrives later through the event
    // loop.
    EXPECT_EQ(future->value(), L"");
    Tests::waitUntil([future] { return future->value() == L"data"; });
    EXPECT_TRUE(future->text().starts_with(L"FUT:"));
    // The pointer is kept, because field() finds visible widgets only and would throw once the
    // button is hidden.
    QAbstractButton* const remove = field<QToolButton>({});
    remove->click();
    EXPECT_FALSE(remove->isVisible());
    EXPECT_EQ(future->value(), L"");
    // The events have not been fetched before, so this one entry covers the whole test, including
    // the dialog that was cancelled.
    EXPECT_THAT(events(), ElementsAre(L"FutureString"));
}

TEST_F(Demos, NumbersOfferWhatWasEnteredBeforeAndKeepTheirUnshownDigits) {
    start(L"DropdownHandleTestCommand");
    type(field<QLineEdit>("RealValue12"), "2 cm");
    type(field<QLineEdit>("RealValue12"), "nonsense");
    // Two texts were entered but only "2 cm" is a number, so "nonsense" must send no event.
    EXPECT_THAT(events(), ElementsAre(L"RealValue12"));
    QTest::keyClicks(field("RealValue12"), "?");
    QTest::keyClick(field("RealValue12"), Qt::Key_Return);
    EXPECT_EQ(field<QLineEdit>("RealValue12")->text(), "20.0 mm")
        << "Enter with an invalid text must restore the last number, not close the dialog";
    field("RealValue12")->setFocus();
    QTest::keyClick(field("RealValue12"), Qt::Key_Tab);
    EXPECT_EQ(QApplication::focusWidget(), field("Cancel"));
    start(L"DropdownHandleTestCommand");
    // A new start shows the default of 120 again; the earlier entry is offered in the menu.
    // Choosing it gives 2, the number entered as "2 cm" and displayed as 20.0 mm.
    EXPECT_EQ(input<Ku::RealValueCommandInput>(L"RealValue12")->value(), 120);
    QTest::keyClick(field("RealValue12"), Qt::Key_Down);
    QMenu* const menu = field("RealValue12")->findChild<QMenu*>();
    menu->actions().front()->trigger();
    menu->close();
    EXPECT_EQ(input<Ku::RealValueCommandInput>(L"RealValue12")->value(), 2);

    start(L"TestTabBarCommand");
    // Leaves the field without typing. The value must not be read back from the rounded text,
    // which would lose digits of 123.345678.
    Q_EMIT field<QLineEdit>("infoGroupToolDiameter")->editingFinished();
    EXPECT_EQ(input<Ku::RealValueCommandInput>(L"infoGroupToolDiameter")->value(), 123.345678);
}

TEST_F(Demos, TablesFollowClicksAndTheirButtons) {
    start(L"TestTableCommand");
    const auto* const first = input<Ku::TableCommandInput>(L"infoGroupToolTable1");
    const auto* const second = input<Ku::TableCommandInput>(L"infoGroupToolTable2");
    EXPECT_FALSE(field("Remove3")->isEnabled());
    press("Add2");
    // The new row has the id 4 and not 2, so ids are not simply positions in this table.
    EXPECT_THAT(column(first, 0), ElementsAre(L"RowId: 0", L"RowId: 1", L"RowId: 4"));

    QTest::mouseClick(field("Cell:2/2"), Qt::LeftButton);
    EXPECT_EQ(first->currentRow(), -1);
    EXPECT_FALSE(field("Remove2")->isEnabled());
    // The space key makes row 1 current, so Remove3 takes out "RowId: 1". Afterwards no row is
    // current and the button must be disabled again.
    QTest::keyClick(field("Cell:1/2"), Qt::Key_Space);
    press("Remove3");
    EXPECT_THAT(column(second, 0), ElementsAre(L"RowId: 0", L"RowId: 2", L"RowId: 3"));
    EXPECT_FALSE(field("Remove3")->isEnabled());

    const int threeRows = field("infoGroupToolTable1")->height();
    // Three presses must leave a limit that is lower than the three rows shown before.
    for (int i = 0; i < 3; ++i)
        press("MaxRows");
    EXPECT_LT(field("infoGroupToolTable1")->height(), threeRows);
    press("HideCOL1");
    EXPECT_TRUE(::shown("Textbox_01").isEmpty());
    press("HideCOL1");
    // The field contains text that isn't applied yet when its row is deleted.
    field("Textbox_01")->setFocus();
    QTest::keyClicks(field("Textbox_01"), "5");
    press("Clear");
    EXPECT_EQ(first->lastRow(), -1);
}

TEST_F(Demos, AnotherModuleCanRegisterTheSecondDemoOfTables) {
    ASSERT_FALSE(command(L"DemoControlsCommand"));
    // The command exists only from here on. The definition is a local variable, so it has to
    // outlive the dialog that is opened from it.
    const auto definition = Ku::Commands::makeDemoControlsCmdDef();
    start(L"DemoControlsCommand");
    auto* const order = field<QListWidget>("INPUT_SELREORDER");
    order->setCurrentRow(0);
    // Ctrl+Down moves the current entry down by one, which brings "Textbox_01" to the top.
    QTest::keyClick(order, Qt::Key_Down, Qt::ControlModifier);
    EXPECT_EQ(order->item(0)->text(), "Textbox_01");
    EXPECT_THAT(events(), ElementsAre(L"INPUT_SELREORDER"));

    const auto* const first = input<Ku::TableCommandInput>(L"infoGroupToolTable1");
    press("Remove2");
    press("Remove2");
    EXPECT_THAT(column(first, 0), ElementsAre(L"Row: 0", L"Row: 1"))
        << "after the first press no row is current, so the second one must remove nothing";
    press("Add3");
    EXPECT_THAT(column(input<Ku::TableCommandInput>(L"infoGroupToolTable2"), 2),
                ElementsAre(L"Comment: 0", L"Comment: 1", L"Comment: 2", L"Comment: 3"));
    // Closes the dialog before the definition goes out of scope; the fixture would cancel the
    // command only after that.
    press("Cancel");
}

TEST_F(Demos, TabsAndGroupsComeAndGo) {
    start(L"TestTabBarCommand");
    EXPECT_FALSE(field("infoGroupToolHolderLibrary2")->isEnabled());
    EXPECT_TRUE(::shown("infoGroupFeedAndSpeedSpindleSpeed").isEmpty());
    press("infoGroupTool");
    EXPECT_FALSE(field("infoGroupToolDiameter")->isEnabled());
    // The first press has disabled the fields of the group, and this one enables them, including
    // the one that was disabled at the start.
    press("infoGroupTool");
    EXPECT_TRUE(field("infoGroupToolHolderLibrary2")->isEnabled());

    field<QTabBar>("infoTabBar")->setCurrentIndex(5);
    press("infoButtonToggleGeoTabVis");
    EXPECT_FALSE(field<QTabBar>("infoTabBar")->isTabVisible(6));
    // The first Remove meets an empty list and must do nothing. Of the two items added after that,
    // the last Remove leaves one.
    for (const char* button : {"Add", "Clear", "Remove", "Add", "Add", "Remove"})
        press(button);
    ASSERT_EQ(::shown("DynamicGroupItem").size(), 1);
    EXPECT_EQ(field<QLineEdit>("DynamicGroupItem")->text(), "GroupItemId: 2");

    field<QTabBar>("infoTabBar")->setCurrentIndex(4);
    settle();
    press("infoButtonStart");
    // The position changes by itself after the start, so the test waits for movement and then
    // compares only the beginning of the text.
    Tests::waitUntil([] { return input<Ku::RealValueCommandInput>(L"infoPosZ")->value() > 0; });
    EXPECT_THAT(Ks::ToHString(input<Ku::TextAreaCommandInput>(L"infoGroupToolMyString")->value()),
                testing::StartsWith("<b>Speed:</b> 10.00<br><b>X Position:</b> 0.0"));
}

TEST_F(Demos, SlidersAreSharedWithTheirDisplayWhichGoesWithTheCommand) {
    start(L"TestToolkitCommand");
    // Starting the command again must replace the first run and leave a display that works.
    start(L"TestToolkitCommand");
    Ku::HUD* const display = Ku::HUDManager::get()->hudById("TestToolkitCommand");
    ASSERT_TRUE(display->widget());
    // This slider moves without any input, which shows that the command is updating the display.
    Tests::waitUntil([display] { return display->item(L"Slider6")->range.handles[0] > 1; });

    newDesign(L"Other");
    settle();
    EXPECT_TRUE(::shown<Ku::CommandDialog>({}).isEmpty())
        << "the dialog must only be visible for the design that it was opened for";
    EXPECT_FALSE(display->widget()->isVisible());
    start(L"TestOptionGroupCommand");
    EXPECT_EQ(::shown("Layout Option").size(), 1);
    Ku::SessionMgr::documentSession(design->document.get())->activateDocument();
    settle();
    EXPECT_TRUE(display->widget()->isVisible());
    EXPECT_TRUE(::shown("Layout Option").isEmpty())
        << "the panel must have the title of this design's dialog";

    const auto* const four = input<Ku::RangeCommandFloatInput>(L"Slider4");
    // The key goes to the slider in the display, yet the new value must appear in the input of the
    // dialog, as both share it.
    QTest::keyClick(::shown<Ku::Slider>("Slider4", display->widget()).front(), Qt::Key_Right);
    EXPECT_EQ(four->value(0), 0.5);
    for (const char* limit : {"2.5", "0.1", "10"})
        type(::shown<QLineEdit>("Textbox3", display->widget()).front(), limit);
    // The limit 2.5 lifts the value from 0.5. The later entries 0.1 and 10 must not change the
    // minimum, although the field shows the last one.
    EXPECT_EQ(four->value(0), 2.5);
    EXPECT_EQ(four->range().minimum, 2.5);
    EXPECT_EQ(field<QLineEdit>("Textbox3")->text(), "10.0");

    field<QTabBar>("TabBar")->setCurrentIndex(0);
    settle();
    // Drops what has been collected so far, so that the next check sees the drag alone.
    events();
    const auto drag = [](Ku::Slider* slider, QPoint from, std::initializer_list<double> values) {
        QTest::mousePress(slider, Qt::LeftButton, {}, from);
        for (const double value : values) {
            // The moves are built by hand so that they carry the held left button, which makes
            // them a drag and not mere hovering.
            QMouseEvent move(QEvent::MouseMove, slider->positionOf(value), QPoint(), Qt::NoButton,
                             Qt::LeftButton, {});
            QApplication::sendEvent(slider, &move);
        }
        QTest::mouseRelease(slider, Qt::LeftButton);
    };
    auto *const one = field<Ku::Slider>("Slider1"), *const two = field<Ku::Slider>("Slider2");
    // Two moves and one release must give a single event. The drag aims at 45, but the value ends
    // at 40.123456.
    drag(one, one->positionOf(10), {20, 45});
    EXPECT_THAT(events(), ElementsAre(L"Slider1"))
        << "the event must only be fired when the user releases the handle";
    EXPECT_EQ(input<Ku::RangeCommandFloatInput>(L"Slider1")->value(0), 40.123456);
    QTest::keyClick(two, Qt::Key_PageUp);
    EXPECT_EQ(input<Ku::RangeCommandFloatInput>(L"Slider2")->value(0), 4)
        << "the handle must stop at the other one";
    drag(two, two->positionOf(4) - QPoint(2, 0), {10});
    EXPECT_EQ(input<Ku::RangeCommandFloatInput>(L"Slider2")->value(1), 10)
        << "the second handle must stop at the first one";

    press("Cancel");
    EXPECT_FALSE(display->widget());
    // The display object is still there without its widget. Its slider moved by itself before, so
    // an unchanged value after 0.3 seconds shows that the movement has ended with the command.
    const double stopped = display->item(L"Slider6")->range.handles[0];
    Ks::Utility::sleep(0.3);
    EXPECT_EQ(display->item(L"Slider6")->range.handles[0], stopped);
}

TEST_F(Demos, OneTextCommandTogglesTheDisplays) {
    // The steps depend on their order. An unknown name hides the display that is showing, as in
    // the last step, but does nothing when none is showing, as in the fourth.
    const std::tuple<const wchar_t*, const char*, const char*> steps[] = {
        {L"", "Showing HUD: KorvaneDebugHUD", "Debug"},
        {L"/large /small", "Showing HUD: KorvaneDebugHUDSmall", "Command"},
        {L"KorvaneDebugHUDSmall", "Hidding HUD: KorvaneDebugHUDSmall", ""},
        {L"unknown", "", ""},
        {L"/slider", "Showing HUD: KorvaneDebugHUDSlider", "Sliders"},
        {L"unknown", "Hidding HUD: KorvaneDebugHUDSlider", ""}};
    for (const auto& [words, answer, title] : steps) {
        EXPECT_EQ(run(std::wstring(L"Debug.showHUD ") + words), answer);
        // The titles are joined, so a second display left open would make the comparison fail.
        QString titles;
        for (const QLabel* label : ::shown<QLabel>("hudTitle"))
            titles += label->text();
        EXPECT_EQ(titles, title);
    }
}

class BrowserDemos : public Tests::OpenWindow {
protected:
    // Lets closed windows be deleted before the base class takes the workspace down.
    ~BrowserDemos() override { settle(); }
    static void send(const Tests::PageDriver& page, const std::string& text) {
        // Waits until the page is loaded and has its one form, since "complete" and the count 1
        // make "complete1".
        page.expect("document.readyState + document.forms.length", "complete1");
        // The text is placed between single quotes in the script, so it must not contain one.
        page.value("document.forms[0].text.value = '" + text + "'");
        page.click("button", "Send");
    }
};

TEST_F(BrowserDemos, ThePageAndTheApplicationAskEachOther) {
    run(L"QTWebBrowser.Display /multitab");
    // Becomes null when the window is deleted, which the wait at the end of the test relies on.
    const QPointer<QWidget> demo = ::shown("QTWebBrowserDemo").front();
    const Tests::PageDriver page(Ku::WebBrowser::all().back()->currentTab());
    const QLabel* const messages = demo->findChild<QLabel*>("messages");
    send(page, "<b>hello");
    page.see("li", "this is the return value from C++");
    EXPECT_EQ(messages->text(), "<b>hello");
    // Text from the page must be shown literally, so the tag stays visible and is not read as
    // formatting.
    EXPECT_EQ(messages->textFormat(), Qt::PlainText);
    ::shown<QAbstractButton>("Send Async Command to Javascript").front()->click();
    page.see("li", "this is the parameter from CPP command");
    ::shown<QAbstractButton>("Send Async Query to Javascript").front()->click();
    Tests::waitUntil([messages] { return messages->text() == "this is the answer from JavaScript"; });
    // An empty name matches every button in the window; the first two are skipped to get to the
    // arrows.
    const auto arrows = ::shown<QAbstractButton>({}, demo).mid(2);
    arrows.at(0)->click();
    EXPECT_EQ(demo->findChild<QLabel*>("tabIndex")->text(), "-1");
    arrows.at(1)->click();
    // The page must be loaded and without list entries, so the messages from before are gone.
    page.expect("texts('li') + document.readyState", "complete");
    // The delay lets this call return before the click closes the page that is running the script.
    page.value("setTimeout(() => find('button', 'Close').click(), 100)");
    Tests::waitUntil([&demo] { return !demo || !demo->isVisible(); });
}

TEST_F(BrowserDemos, WindowsHearEachOther) {
    run(L"MultiDialogBroadcast.Display");
    const auto& browsers = Ku::WebBrowser::all();
    // Takes the two browsers added last, so others that are already open don't matter.
    const Tests::PageDriver first(browsers[browsers.size() - 2]), second(browsers.back());
    // Sending from the second window first makes sure that its page is loaded before the first one
    // broadcasts; otherwise the message could be missed.
    send(second, "ready");
    send(first, "hello");
    second.see("li", "Received: hello");
    for (const QWidget* window : QApplication::topLevelWidgets()) {
        if (window->windowTitle() == "BroadcastChannel Dialog 1")
            QTest::keyClick(window->windowHandle(), Qt::Key_Escape);
    }
    settle();
    // One of the two dialogs was closed by a key and not by the demo's own button, and the count
    // must still follow.
    EXPECT_EQ(::shown("Status: 1 dialog windows active with SingleTabBrowser").size(), 1);
    ::shown<QAbstractButton>("❌ Close All Dialogs").front()->click();
    settle();
    EXPECT_EQ(::shown("Status: All dialog windows closed").size(), 1);
}

}  // namespace
