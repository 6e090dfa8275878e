/*
 * Loads toolbars from small XML files and checks the buttons and menus that are made from them.
 * load() writes the XML and returns the toolbar, Tool supplies a command that can be switched off
 * and counts its runs, and ToolbarWidget or Menus::fill turns the items into something to click.
 * Changes to commands and toolbars reach a widget through the event loop, so the tests wait for
 * the effect. A toolbar keeps its items when its id is loaded again, so each test uses ids of its
 * own.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Framework/FunctionCommand.h"
#include "UI/Client/Toolbars/CommandWatch.h"
#include "UI/Client/Toolbars/Menus.h"
#include "UI/Client/Toolbars/Toolbar.h"
#include "UI/Client/Toolbars/ToolbarWidget.h"

#include <QtCore/QTimer>
#include <QtTest/QSignalSpy>
#include <QtTest/QTest>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QMenu>
#include <QtWidgets/QToolButton>

using testing::ElementsAre;

namespace {

/// A command that counts its runs.
struct Tool {
    explicit Tool(const wchar_t* id, const char* keys = "")
        : info(id, Ks::IString(L"Name of ") + id, keys),
          command(
              &info, [this](const Ku::CommandContext&) { return usable; },
              [this](const Ku::CommandContext&, Ks::Status&) { ++runs; }) {}
    // Declared before command, which is given its address: members are built in this order and
    // destroyed in reverse. The command's functions also hold this, so a Tool has to stay where it
    // was made.
    Ku::Info info;
    // The flag tells nobody when it changes, so a test calls command.invalidate() afterwards.
    bool usable = true;
    int runs = 0;
    Ku::FunctionCommandDefinition command;
};

class Toolbars : public testing::Test {
protected:
    static Ku::Toolbar* load(const char* id, const std::string& items) {
        const auto file = Tests::newFolder() / "toolbars.xml";
        Ks::FileUtil::writeFile(
            file, "<Toolbars><Toolbar id=\"" + std::string(id) + "\">" + items + "</Toolbar></Toolbars>");
        // Loads the toolbars twice, as an add-in does that is loaded again.
        for (int time = 0; time < 2; ++time) {
            const Ks::Status status = Ku::ToolbarPersister::loadToolbars(Ks::ToIString(file));
            EXPECT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
        }
        return Ku::ToolbarManager::get()->toolbarById(std::string_view(id));
    }
    // A button's object name is the id of its command, or the text of its menu, such as "More".
    // Gives null if there is no such button.
    static QToolButton* button(const QWidget& toolbar, const char* id) {
        return toolbar.findChild<QToolButton*>(id);
    }
};

}  // namespace

TEST_F(Toolbars, show_what_can_be_used_and_run_it) {
    Tool cut(L"TestCut"), paste(L"TestPaste");
    Ku::Toolbar* const toolbar =
        load("Test1", "<Item command='TestCut'/><Item command='TestPaste'/><Item command='Gone'/>");
    const Ku::ToolbarWidget widget(toolbar, Ku::ToolbarWidget::smallIcons, nullptr);
    // No command has this id. The button is made all the same, but hidden.
    EXPECT_TRUE(button(widget, "Gone")->isHidden());
    button(widget, "TestCut")->click();
    EXPECT_EQ(cut.runs, 1);
    paste.usable = false;
    paste.command.invalidate();
    Tests::waitUntil([&] { return !button(widget, "TestPaste")->isEnabled(); });
    EXPECT_TRUE(button(widget, "TestCut")->isEnabled());
}

TEST_F(Toolbars, take_the_items_of_several_files_each_once) {
    load("Test2", "<Item command='A'/><Separator/><Menu text='More'><Item command='B'/></Menu>");
    const Ku::Toolbar* const toolbar =
        load("Test2", "<Item command='A'/><Menu text='More'><Item command='D'/></Menu><Item command='C'/>");
    // The second load adds to the first: A is there already, the menu More gets D beside B, and C
    // goes to the end. That makes A, the separator, More and C, while commands() also looks into
    // the menu.
    EXPECT_EQ(toolbar->items().size(), 4u);
    EXPECT_THAT(toolbar->commands(), ElementsAre(L"A", L"B", L"D", L"C"));
    EXPECT_FALSE(Ku::ToolbarPersister::loadToolbars(L"/no/such/file.xml").isOk());
}

TEST_F(Toolbars, menus_leave_out_what_there_is_not_and_needless_lines) {
    Tool open(L"TestOpen & Close", "Ctrl+O");
    const Ku::Toolbar* const toolbar = load(
        "Test3",
        "<Separator/><Item command='TestOpen &amp; Close'/><Separator/><Item command='Gone'/><Separator/>");
    QMenu menu;
    Ku::Menus::fill(&menu, toolbar->items());
    // Gone has no command and drops out. The separators then have nothing left to part, so one
    // action remains.
    ASSERT_EQ(menu.actions().size(), 1);
    // In a Qt menu a single & marks the letter after it as a shortcut, so the one in the name is
    // doubled. The tab parts the name from the keys.
    EXPECT_EQ(menu.actions().front()->text(), "Name of TestOpen && Close\tCtrl+O");
    menu.actions().front()->trigger();
    EXPECT_EQ(open.runs, 1);
}

TEST_F(Toolbars, put_buttons_that_have_no_room_into_a_menu) {
    const Tool first(L"TestFirst"), second(L"TestSecond"), third(L"TestThird");
    Ku::Toolbar* const toolbar =
        load("Test8", "<Item command='TestFirst'/><Item command='TestSecond'/><Item command='TestThird'/>");
    QWidget window;
    Ku::ToolbarWidget widget(toolbar, Ku::ToolbarWidget::smallIcons, &window);
    const int whole = widget.sizeHint().width();
    // Lists the visible buttons by name. Hidden and unnamed ones give a null string, which is
    // removed before the names are joined.
    const auto shown = [&] {
        QStringList names;
        for (const QToolButton* each : widget.findChildren<QToolButton*>())
            names += each->isVisible() && !each->objectName().isEmpty() ? each->objectName() : QString();
        names.removeAll(QString());
        return names.join(' ').toStdString();
    };
    widget.resize(whole, 40);
    window.show();
    EXPECT_EQ(shown(), "TestFirst TestSecond TestThird");
    // Half the width has room for one button and for moreButtons, which stands for the other two.
    widget.resize(whole / 2, 40);
    EXPECT_EQ(shown(), "TestFirst moreButtons");
    EXPECT_EQ(widget.sizeHint().width(), whole)
        << "the toolbar must request its full width, or hidden buttons would never return";
    QMenu* menu = nullptr;
    // TestFirst has no menu, so this finds the one of moreButtons.
    for (const QToolButton* each : widget.findChildren<QToolButton*>())
        menu = each->isVisible() && each->menu() ? each->menu() : menu;
    ASSERT_TRUE(menu);
    // The menu is filled when it's about to open, and the signal brings that about without showing
    // it. It must then hold TestSecond and TestThird.
    Q_EMIT menu->aboutToShow();
    EXPECT_EQ(menu->actions().size(), 2);
    widget.resize(whole, 40);
    EXPECT_EQ(shown(), "TestFirst TestSecond TestThird");
}

TEST_F(Toolbars, leave_the_keyboard_where_it_is_when_they_change) {
    const Tool first(L"TestLeft"), second(L"TestRight");
    Ku::Toolbar* const toolbar =
        load("Test9", "<Item command='TestLeft'/><Item command='TestRight'/><Item command='TestRight2'/>");
    QWidget window;
    Ku::ToolbarWidget widget(toolbar, Ku::ToolbarWidget::smallIcons, &window);
    window.show();
    QApplication::setActiveWindow(&window);
    for (const char* const name : {"TestLeft", "moreButtons"}) {
        // At full width TestLeft is visible; one pixel less is enough to bring up moreButtons for
        // the second round.
        widget.resize(widget.sizeHint().width() - (name == std::string("TestLeft") ? 0 : 1), 40);
        button(widget, name)->setFocus();
        ASSERT_TRUE(button(widget, name)->hasFocus()) << name;
        for (const bool isNew : {false, true}) {
            // Made before the change, so that it can't miss the signal that the wait below needs.
            QSignalSpy told(Ku::CommandWatch::get(), &Ku::CommandWatch::changed);
            isNew ? toolbar->updateUI() : Ku::CommandWatch::get()->touch();
            Tests::waitUntil([&] { return !told.isEmpty(); });
            // Compares names and not pointers: a refresh is free to replace the button, provided
            // that the new one gets the focus.
            const auto* const focus = QApplication::focusWidget();
            EXPECT_EQ(focus ? focus->objectName() : QString(), name) << isNew;
        }
    }
}

TEST_F(Toolbars, take_the_typed_text_before_keys_open_a_menu) {
    const Tool tool(L"TestKeyed");
    Ku::Toolbar* const toolbar =
        load("Test12", "<Menu text='More' keys='F9'><Item command='TestKeyed'/></Menu>");
    QWidget window;
    const Ku::ToolbarWidget widget(toolbar, Ku::ToolbarWidget::smallIcons, &window);
    QLineEdit field(&window);
    window.show();
    QApplication::setActiveWindow(&window);
    field.setFocus();
    QTest::keyClicks(&field, "5");
    QSignalSpy taken(&field, &QLineEdit::editingFinished);
    QMenu* const menu = button(widget, "More")->menu();
    // Stays -1 if the menu doesn't open at all, whereas 0 would mean that it opened before the
    // text was taken.
    qsizetype takenBefore = -1;
    QObject::connect(menu, &QMenu::aboutToShow, menu, [&] {
        takenBefore = taken.size();
        // Closes the menu from the event loop, so that keyClick returns even if the menu runs a
        // loop of its own.
        QTimer::singleShot(0, menu, &QMenu::close);
    });
    QTest::keyClick(&field, Qt::Key_F9);
    EXPECT_EQ(takenBefore, 1);
}

TEST_F(Toolbars, keep_a_button_while_a_dialog_from_its_menu_is_open) {
    Tool open(L"TestDialog"), added(L"TestAdded");
    const Ku::ToolbarWidget widget(load("Test4", "<Menu text='More'><Item command='TestDialog'/></Menu>"),
                                   Ku::ToolbarWidget::smallIcons, nullptr);
    // A QPointer becomes null when its object is destroyed, which is how the test sees the end of
    // the old button.
    const QPointer<QToolButton> former = widget.findChild<QToolButton*>();
    ASSERT_TRUE(former);
    // This loop stands for the application's own, and the one named dialog, nested in the timer's
    // callback, for a dialog opened by a click in the menu.
    QEventLoop window;
    QTimer::singleShot(0, [&] {
        load("Test4", "<Item command='TestAdded'/>");
        added.command.invalidate();
        QEventLoop dialog;
        QTimer timer;
        int seen = 0;
        QObject::connect(&timer, &QTimer::timeout, [&] {
            // The timer has no interval and fires on each round of the loop. Waiting for three
            // sightings of the new button, not one, leaves time for a deletion of the old one to
            // show.
            seen += button(widget, "TestAdded") != nullptr;
            if (seen == 3)
                dialog.quit();
        });
        timer.start();
        dialog.exec();
        EXPECT_TRUE(former) << "the button must exist until its menu has handled the click";
        // The dialog's loop has ended, so after this change the old button has to go; the last
        // line waits for that.
        added.command.invalidate();
        window.quit();
    });
    window.exec();
    Tests::waitUntil([&] { return !former; });
}

TEST_F(Toolbars, keep_a_button_while_a_command_from_its_menu_waits) {
    Tool added(L"TestNews");
    Ku::Info info(L"TestDownload", L"Download");
    QPointer<QToolButton> former;
    // The command's function is made before the widget and captures this variable by reference. It
    // has to be set before the menu's action is triggered.
    QWidget* shown = nullptr;
    // Runs inside trigger() below, so the menu is still handling its click while this function
    // changes the toolbar and lets events pass.
    Ku::FunctionCommandDefinition download(&info, {}, [&](const Ku::CommandContext&, Ks::Status&) {
        load("Test5", "<Item command='TestNews'/>");
        added.command.invalidate();
        Tests::waitUntil([&] { return button(*shown, "TestNews") != nullptr; });
        // Waits a little longer once the new button is there, so that a deletion of the old one
        // that comes late is noticed too.
        Ks::waitFor([] { return false; }, 50);
        EXPECT_TRUE(former) << "the button must exist until its menu has handled the click";
    });
    Ku::ToolbarWidget widget(load("Test5", "<Menu text='More'><Item command='TestDownload'/></Menu>"),
                             Ku::ToolbarWidget::smallIcons, nullptr);
    shown = &widget;
    former = widget.findChild<QToolButton*>();
    ASSERT_TRUE(former);
    QMenu* const menu = former->menu();
    Q_EMIT menu->aboutToShow();
    ASSERT_EQ(menu->actions().size(), 1);
    menu->actions().front()->trigger();
    EXPECT_TRUE(button(widget, "TestNews"));
    added.command.invalidate();
    Tests::waitUntil([&] { return !former; });
}

TEST_F(Toolbars, choose_what_a_menu_shows_though_its_list_was_made_anew_meanwhile) {
    struct Chosen : Ku::IListControlHandler {
        void onListSelectionChanged(Ku::Info* item) override { names.push_back(item->name()); }
        std::vector<Ks::IString> names;
    } chosen;
    Ku::Info info(L"TestList", L"List");
    auto* const list = Ku::ListControl::make(&info, &chosen);
    std::vector<std::unique_ptr<Ku::Info>> owned;
    const auto offer = [&](const std::vector<const wchar_t*>& names) {
        std::vector<std::unique_ptr<Ku::Info>> made;
        std::vector<Ku::Info*> items;
        // All items have the same id, so an entry can be found again by its name, but not by its
        // id or address.
        for (const wchar_t* name : names)
            items.push_back(made.emplace_back(std::make_unique<Ku::Info>(L"step", name)).get());
        list->items(items);
        // Frees the former items only now that the list has the new ones, so it doesn't hold
        // pointers to deleted items in between.
        owned = std::move(made);
    };
    offer({L"Move", L"Move", L"Paste"});
    QMenu menu;
    Ku::Menus::fill(&menu, list);
    const auto actions = menu.actions();
    offer({L"Delete", L"Move", L"Move"});
    // These actions were made for Move, Move and Paste, whose items have been freed since. Each
    // must look for its name in the new list: both Moves find one, while Paste finds none and
    // reports nothing.
    for (QAction* action : actions)
        action->trigger();
    EXPECT_THAT(chosen.names, ElementsAre(L"Move", L"Move"))
        << "an entry whose tool was deleted must do nothing";
    // The list was given the addresses of info and chosen, so it has to go before they do.
    list->destroy();
}
