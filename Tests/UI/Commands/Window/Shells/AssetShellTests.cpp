/*
 * Opens designs in a real window and checks its canvases, panels, focus, keys, notices and changes
 * of document. The fixture removes the stored layout and resets the options first, so that a test
 * doesn't inherit them from an earlier one. Tests act through commands, areas of the layout or
 * simulated input. Much of the layout follows later through events, so they wait for a size or
 * state instead of reading it at once. Closing the workspace stores the layout, and the first
 * design in the next workspace brings it back.
 */
#include "Platform/Base/Files.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/UI/Commands/Support/OpenWindow.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/InputEvents.h"
#include "UI/Client/Framework/Slider.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Client/Web/JavaScriptObject.h"
#include "UI/Client/Windows/QTTextCommandControl.h"
#include "UI/Client/Windows/Shortcuts.h"
#include "UI/Commands/Window/Shells/AssetShell.h"

#include <QtGui/QMouseEvent>
#include <QtGui/QShortcut>
#include <QtGui/QTextDocument>
#include <QtTest/QTest>
#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QApplication>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QMenu>
#include <QtWidgets/QPlainTextEdit>
#include <QtWidgets/QScrollBar>
#include <QtWidgets/QTabBar>
#include <QtWidgets/QToolButton>

using Ku::Commands::AssetShell;
using testing::HasSubstr;

// The base class is constructed first, so the window exists before the layout file is removed.
// That is early enough, because the file is read when a test opens its first design.
class AssetShells : public Tests::OpenWindow {
protected:
    /// Begins with the default layout and options.
    AssetShells() {
        std::filesystem::remove(lastLayout);
        for (Ks::OptionBase* option : Ku::UIBaseOptionGroup::get()->options())
            option->reset();
    }

    // Looks the shell up anew on each call, so it also works after a test has replaced the
    // workspace. Pointers to areas and widgets from before that must not be used any more.
    AssetShell* shell() const { return Ku::Commands::findAssetShell(workspace->shellManager()); }
    Ku::Area* area(const char* name) const {
        return shell()->arrangement()->layout()->childByName(Ks::UniqueString::find(name, true));
    }
    // Written when the workspace closes. Tests also put their own content here to see how it is
    // read.
    const std::filesystem::path lastLayout = Ks::PathInfo::optionsDirectory() / "KULastDisplayedLayout.xml";
};

TEST_F(AssetShells, divide_the_window_into_canvases) {
    newDesign(L"Part");
    // The unknown id follows an arrangement of four canvases and must still give four. The empty
    // id gives a single canvas.
    const std::pair<const wchar_t*, std::size_t> arrangements[] = {{L"2x2", 4},  {L"1H2V", 3},    {L"2V", 2},
                                                                   {L"1V3H", 4}, {L"strange", 4}, {L"", 1}};
    for (const auto& [id, count] : arrangements) {
        Ku::SplitViewMgr::get()->updateArrangement(id);
        const auto canvases = Ku::GraphicsCanvas::allCanvases();
        EXPECT_EQ(canvases.size(), count) << Ks::ToHString(id);
        // A set drops duplicates, so two canvases that share a view make it smaller than the
        // number of canvases.
        std::set<Ku::GraphicsView*> views;
        for (const Ku::GraphicsCanvas* canvas : canvases)
            views.insert(canvas->view());
        EXPECT_EQ(views.size(), count) << "each canvas must have its own view";
        EXPECT_FALSE(views.contains(nullptr));
    }
}

TEST_F(AssetShells, keep_the_active_canvas_while_the_home_tab_is_shown) {
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->show();
    // Qt reports a focus widget only for the active window, so without this the last check would
    // fail.
    QApplication::setActiveWindow(frame);
    newDesign(L"Part");
    Tests::run(L"SplitView.ResetLayout 2x2");
    // Takes the third canvas, because falling back to the first one would otherwise go unnoticed.
    Ku::SplitViewMgr::get()->activeCanvas(Ku::GraphicsCanvas::allCanvases().at(2));
    Tests::run(L"KuCommands.ShowVeltraHomeCmd");
    // Returns from the home tab to the design, which must bring back the four canvases, the active
    // one and its focus.
    Ku::ApplicationBar::get()->requestTabActivate(0);
    ASSERT_EQ(Ku::GraphicsCanvas::allCanvases().size(), 4u);
    EXPECT_EQ(Ku::SplitViewMgr::get()->activeCanvas(), Ku::GraphicsCanvas::allCanvases()[2]);
    EXPECT_EQ(QApplication::focusWidget(), Ku::GraphicsCanvas::allCanvases()[2]);
}

TEST_F(AssetShells, draw_a_design_only_once_its_canvas_has_its_size) {
    std::vector<QSize> drawn;
    // The address of the vector serves as the key under which the overlay is registered. The
    // overlay is called whenever a canvas is drawn, so it records the size at that moment.
    Ku::GraphicsCanvas::overlayAll(&drawn, [&](QPainter&, Ku::GraphicsCanvas& canvas) {
        if (canvas.view())
            drawn.push_back(canvas.size());
    });
    newDesign(L"Part");
    // Handles the events that opening the design has caused.
    for (int i = 0; i < 10; ++i)
        QCoreApplication::processEvents();
    // An empty function under the same key takes the overlay away before the vector that it refers
    // to is gone.
    Ku::GraphicsCanvas::overlayAll(&drawn, {});
    // Each() accepts an empty list, so the test would pass without this if nothing had been drawn.
    ASSERT_FALSE(drawn.empty());
    EXPECT_THAT(drawn, testing::Each(Ku::GraphicsCanvas::allCanvases().front()->size()));
}

// Goes through three workspaces: the first stores a folded browser, the second stores a browser of
// another width, and the third must show that width until the layout is reset.
TEST_F(AssetShells, come_back_with_the_layout_that_the_user_left) {
    newDesign(L"Part");
    Tests::run(L"SplitView.ResetLayout 2x2");
    area("BrowserPalette")->collapsed(true);
    Ku::WorkspaceMgr::get()->closeAll();
    ASSERT_TRUE(std::filesystem::exists(lastLayout));

    // The old workspace has been closed, so the member must point to a new one before shell() or
    // area() is used again.
    workspace = Ku::WorkspaceMgr::get()->create();
    newDesign(L"Other");
    EXPECT_TRUE(area("BrowserPalette")->collapsed());
    EXPECT_EQ(area("ShowHistoryPalette")->size().width(), 340)
        << "the panel was never open, so it must have its default width";
    EXPECT_EQ(Ku::GraphicsCanvas::allCanvases().size(), 1u)
        << "the stored layout must not split the canvas of another design";

    const auto browser = [this] { return qobject_cast<Ku::PanelWindow*>(area("BrowserPalette")->widget()); };
    const auto show = [this] {
        auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
        frame->resize(1400, 900);
        frame->show();
    };
    // Widths of docked panels are settled in a visible window, so the frame is shown and given a
    // fixed size before the width is set, and again before it is compared.
    show();
    area("BrowserPalette")->collapsed(false);
    shell()->arrangement()->window()->panelWidth(browser(), 420);
    Tests::waitUntil([&] { return browser()->width() == 420; });
    Ku::WorkspaceMgr::get()->closeAll();
    workspace = Ku::WorkspaceMgr::get()->create();
    newDesign(L"Third");
    show();
    Tests::waitUntil([&] { return browser()->width() == 420; });
    Tests::run(L"KuCommands.ResetToDefaultLayoutCommand");
    // Lets the layout finish first. Otherwise the browser could still have the 420 pixels from
    // before the reset.
    shell()->arrangement()->window()->settle();
    EXPECT_LE(browser()->width(), 250);
}

TEST_F(AssetShells, put_a_layout_aside_that_is_damaged_or_of_another_version) {
    // The contents are XML that breaks off, a layout with another version number, and an empty
    // file.
    for (const char* content : {"<Layout version=\"1\"><Area", "<Layout version=\"0\"/>", ""}) {
        Ks::FileUtil::writeFile(lastLayout, content);
        // Has to exist before the design is opened, since that is when the damaged file is read
        // and the message is logged.
        const Tests::LoggedLines log;
        newDesign(L"Part");
        EXPECT_TRUE(area("BrowserWindow")) << "an invalid layout file must be replaced by the default layout";
        EXPECT_THAT(log.lines(), HasSubstr("put aside")) << content;
        EXPECT_FALSE(std::filesystem::exists(lastLayout));
        // Begins the next round with a new workspace, because the file is read when its first
        // design opens. Closing comes before the next content is written, as it stores a layout
        // itself.
        Ku::WorkspaceMgr::get()->closeAll();
        workspace = Ku::WorkspaceMgr::get()->create();
    }
}

TEST_F(AssetShells, show_and_hide_panels_as_the_user_wants) {
    EXPECT_FALSE(isOffered(L"HideBrowserCommand")) << "there is no design, so the browser can't be hidden";
    newDesign(L"Part");
    const std::pair<const wchar_t*, const char*> panels[] = {{L"Browser", "BrowserWindow"},
                                                             {L"NavigationToolbar", "NavToolbar"},
                                                             {L"TextCommands", "TextCommands"}};
    for (const auto& [name, areaName] : panels) {
        // Makes the two command ids from one name, for example ShowBrowserCommand and
        // HideBrowserCommand.
        const Ks::IString show = L"Show" + Ks::IString(name) + L"Command",
                          hide = L"Hide" + Ks::IString(name) + L"Command";
        const bool wasShown = isOffered(hide.c_str());
        // Begins with the opposite of the current state, so that both commands have something to
        // change, and ends with the state in which the panel was found. A panel that was shown is
        // hidden first and then shown.
        for (const bool shown : {!wasShown, wasShown}) {
            Tests::run(L"Commands.Start " + (shown ? show : hide));
            EXPECT_EQ(area(areaName)->visible(), shown) << areaName;
            EXPECT_EQ(isOffered(hide.c_str()), shown);
            EXPECT_EQ(isOffered(show.c_str()), !shown);
        }
    }
    area("BrowserPalette")->collapsed(true);
    Tests::run(L"Commands.Start HideBrowserCommand");
    Tests::run(L"Commands.Start ShowBrowserCommand");
    EXPECT_FALSE(area("BrowserPalette")->collapsed()) << "the command must open the folded panel";

    // The first round ends with the palette hidden by the user. The second makes sure that a new
    // command shows its dialog nevertheless.
    for (const char* which : {"first", "second"}) {
        Tests::run(L"Commands.Start DefineGridCmd");
        EXPECT_TRUE(area("QTCommandDialogContentPanel")->visible()) << which;
        EXPECT_TRUE(isOffered(L"HideCommandPaletteCommand")) << which;
        Tests::run(L"KuCommands.HideCommandPaletteCmd");
        EXPECT_FALSE(area("QTCommandDialogContentPanel")->visible()) << which;
        EXPECT_TRUE(isOffered(L"ShowCommandPaletteCommand")) << which;
        Ku::CommandDefinitionMgr::get()->executeCancelCommand();
    }
}

TEST_F(AssetShells, measure_designs_but_no_drawings) {
    // Takes the picture of the canvas that is first in the list at the time of the call, so the
    // same function serves the drawing and the design.
    const auto picture = [] { return Ku::GraphicsCanvas::allCanvases().at(0)->picture(); };
    Tests::run(L"SplitView.NewDoc VeltraDrawingAssetType");
    // Both pictures are taken before the overlay is switched on, so that they can tell whether it
    // has been drawn.
    const QImage drawing = picture();
    newDesign(L"Part");
    const QImage design = picture();
    Tests::run(L"Commands.Start ShowPerformanceOverlayCommand");
    EXPECT_NE(picture(), design);
    // The drawing was opened first, so its tab has index 0. The overlay stays switched on for the
    // design, but the drawing must look as it did before and offer no command to hide the overlay.
    Ku::ApplicationBar::get()->requestTabActivate(0);
    EXPECT_FALSE(isOffered(L"HidePerformanceOverlayCommand"));
    EXPECT_EQ(picture(), drawing);
}

TEST_F(AssetShells, accept_a_dialog_with_return_unless_a_field_has_the_focus) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->show();
    QLineEdit field(frame);
    field.show();
    const auto isOpen = [this] { return area("QTCommandDialogContentPanel")->visible(); };
    Tests::run(L"Commands.Start DefineGridCmd");
    ASSERT_TRUE(isOpen());
    QApplication::setActiveWindow(frame);
    // The field has to come first: Return leaves the dialog open there, so the second round still
    // has a dialog to accept.
    for (const bool typing : {true, false}) {
        typing ? field.setFocus() : field.clearFocus();
        ASSERT_EQ(QApplication::focusWidget() == &field, typing);
        QKeyEvent press(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
        // The event goes straight to the widget that would get the key: the field while it has the
        // focus, otherwise the frame.
        QApplication::sendEvent(typing ? static_cast<QWidget*>(&field) : frame, &press);
        EXPECT_EQ(isOpen(), typing);
    }

    QCheckBox box(frame);
    box.show();
    box.setFocus();
    QTest::keyClick(&box, Qt::Key_Return);
    EXPECT_FALSE(box.isChecked()) << "Enter must not toggle the check box; only the space bar does";
}

// Tries three ways to the same menu: F10, Alt+F, and the space bar on the focused button. In each
// case the first entry must already be selected, so that the user can go on with the keyboard.
TEST_F(AssetShells, open_the_file_menu_with_a_key) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->show();
    for (const QKeyCombination keys :
         {QKeyCombination(Qt::Key_F10), Qt::ALT | Qt::Key_F, QKeyCombination(Qt::Key_Space)}) {
        QString selected;
        // An open menu holds up the key click until it closes. The timer is therefore started
        // first. It fires while the menu is open, notes the selected entry and closes the menu, so
        // that the test can go on.
        QTimer::singleShot(0, [&selected] {
            if (auto* const menu = qobject_cast<QMenu*>(QApplication::activePopupWidget())) {
                // Tells a menu without a selection from no menu at all, which leaves the string
                // empty.
                selected = menu->activeAction() ? menu->activeAction()->objectName() : "nothing";
                menu->close();
            }
        });
        QApplication::setActiveWindow(frame);
        // The toolbar may have made its buttons anew.
        auto* const button = frame->findChild<QToolButton*>("File");
        ASSERT_TRUE(button);
        button->setFocus();
        QTest::keyClick(button, keys.key(), keys.keyboardModifiers());
        EXPECT_EQ(selected, "NewDocumentCommand") << keys.toCombined();
    }
}

TEST_F(AssetShells, open_menus_with_their_first_enabled_entry_selected) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->show();
    // Goes through the captions of the toolbar groups, so a group that is added later is checked
    // too.
    for (QToolButton* const caption : frame->findChildren<QToolButton*>("toolbarGroupCaption")) {
        bool isReady = false;
        // showMenu() returns after the menu has closed, so the check has to be queued before it.
        // With the menu as its context, the timer is dropped if the menu is deleted.
        QTimer::singleShot(0, caption->menu(), [&isReady, menu = caption->menu()] {
            isReady = menu->activeAction() && menu->activeAction()->isEnabled();
            menu->close();
        });
        caption->showMenu();
        EXPECT_TRUE(isReady) << caption->text().toStdString();
    }
}

// Moves the focus from a text field to the browser, a slider, a panel in its own window and the
// document tabs. At each place it checks whether keys reach the design, the widget or the
// listeners for keys.
TEST_F(AssetShells, leave_keys_to_what_has_the_focus) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->show();
    QApplication::setActiveWindow(frame);
    Tests::run(L"Commands.Start ShowTextCommandsCommand");
    auto* const output = frame->findChild<QPlainTextEdit*>();
    output->setFocus();
    EXPECT_FALSE(Ku::Shortcuts::isDesignFocused())
        << "Delete must not change the design while the focus is in another widget";
    QTest::keyClick(output, Qt::Key_S);
    EXPECT_FALSE(QApplication::activePopupWidget())
        << "a letter must not open the menu of a shortcut while the focus is in a text field";
    auto* const browser = frame->findChild<QWidget*>("componentBrowser");
    // The component browser counts as part of the design, so keys such as Delete act on the design
    // from there.
    browser->setFocus();
    EXPECT_TRUE(Ku::Shortcuts::isDesignFocused());
    Tests::run(L"Debug.showHUD /slider");
    // A slider that is shown over the design takes keys itself, so the design doesn't count as
    // focused.
    frame->findChild<Ku::Slider*>()->setFocus();
    EXPECT_FALSE(Ku::Shortcuts::isDesignFocused());

    // Notes the last key that the program passes on to its listeners.
    struct : Ku::KeyEventSite {
        void keyPress(Ku::KeyEvent& event) override { pressed = event.key(); }
        int pressed = 0;
    } keys;
    Ku::KeyEventSource::get()->subscribe(&keys);
    // As a floating panel the browser is a window of its own, so its keys don't arrive by way of
    // the main window.
    qobject_cast<Ku::PanelWindow*>(area("BrowserPalette")->widget())->setFloating(true);
    QKeyEvent press(QEvent::KeyPress, Qt::Key_F2, Qt::NoModifier);
    QApplication::sendEvent(browser, &press);
    EXPECT_EQ(keys.pressed, Qt::Key_F2) << "a panel in a window of its own must receive all keys";

    // Delete on the tab bar closes the document of the tab. It was the only one, so no tabs
    // remain.
    QTest::keyClick(frame->findChild<QTabBar*>("documentTabs"), Qt::Key_Delete);
    EXPECT_THAT(tabs(), testing::IsEmpty());
}

TEST_F(AssetShells, show_the_newest_output_of_scripts) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->show();
    // Output may arrive while no panel can take it. One hundred lines are also more than a low
    // panel can show, so they give it something to scroll.
    for (int line = 0; line < 100; ++line)
        Ku::QTTextCommandControl::writeOutput(L"before there was a panel");
    Tests::run(L"Commands.Start ShowTextCommandsCommand");
    const auto* const output = frame->findChild<QPlainTextEdit*>();
    // Until the view has a height, its scroll range says nothing about which lines are visible.
    Tests::waitUntil([output] { return output->height() > 0; });
    Ku::QTTextCommandControl::writeOutput(L"new");
    // Being at the maximum means that the last line is in view, without the user having to scroll.
    EXPECT_EQ(output->verticalScrollBar()->value(), output->verticalScrollBar()->maximum());
}

TEST_F(AssetShells, open_the_data_panel_and_fold_others_for_it) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->resize(1400, 900);
    frame->show();
    // The same command shows and hides the panel. After three runs it is shown, which the next
    // step needs.
    for (const bool shown : {true, false, true}) {
        Tests::run(L"KuCommands.DashboardModeSwitchCmdDef");
        EXPECT_EQ(area("MainDashboardPalette")->widget()->isVisible(), shown);
        EXPECT_FALSE(area("BrowserPalette")->collapsed()) << "there is room for both panels";
    }
    area("MainDashboardPalette")->collapsed(true);
    Tests::run(L"KuCommands.DashboardModeSwitchCmdDef");
    EXPECT_FALSE(area("MainDashboardPalette")->collapsed()) << "the command must open the folded panel";
    // Hides the panel again, so that the last run of the command opens it in the narrower window.
    Tests::run(L"KuCommands.DashboardModeSwitchCmdDef");
    frame->resize(900, 900);
    auto* const browser = qobject_cast<QDockWidget*>(area("BrowserPalette")->widget());
    // On the right the browser no longer shares a column with the data panel. Both now take width
    // from the canvas, and 900 pixels are too few for that, so opening the data panel folds the
    // browser.
    shell()->arrangement()->window()->addDockWidget(Qt::RightDockWidgetArea, browser);
    Tests::run(L"KuCommands.DashboardModeSwitchCmdDef");
    EXPECT_TRUE(area("BrowserPalette")->collapsed());
}

// Resizes the window through several sizes and checks which panels fold for lack of room and which
// come back. A panel that was folded for room returns when there is space, but one that the user
// has folded does not.
TEST_F(AssetShells, keep_room_for_the_design_in_a_window_of_any_width) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->show();
    Ku::UIBaseOptionGroup::get()->gettingStartedPaletteVisible(true);
    area("QuickSetupPalette")->setVisible(true);
    // The panel with the higher value folds first: at 800 by 640 QuickSetup, with 10, is folded
    // while the data panel, with 2, is still open.
    area("MainDashboardPalette")->setParameter(L"GivesWay", L"2");
    area("QuickSetupPalette")->setParameter(L"GivesWay", L"10");
    Tests::run(L"KuCommands.DashboardModeSwitchCmdDef");
    // Lists the open panels in a fixed order with a space after each name, so that one comparison
    // covers all three.
    const auto open = [this] {
        std::string names;
        for (const char* name : {"Browser", "MainDashboard", "QuickSetup"})
            names +=
                area((name + std::string("Palette")).c_str())->collapsed() ? "" : name + std::string(" ");
        return names;
    };
    const auto hasRoom = [&] {
        // The canvas needs 480 pixels or half the window, whichever is less: 400 in a window of
        // 800 pixels, 480 in one of 1400.
        return area("GraphicsCanvases")->widget()->width() >= std::min(480, frame->width() / 2);
    };
    // Large and small sizes alternate, so that panels have to come back as well as fold. From 640
    // to 480 pixels in height the width stays the same, so it is the missing height that folds the
    // browser.
    const std::pair<QSize, const char*> windows[] = {{{1400, 900}, "Browser MainDashboard QuickSetup "},
                                                     {{800, 640}, "Browser MainDashboard "},
                                                     {{1400, 900}, "Browser MainDashboard QuickSetup "},
                                                     {{800, 480}, "MainDashboard "},
                                                     {{2560, 1400}, "Browser MainDashboard QuickSetup "}};
    for (const auto& [size, names] : windows) {
        frame->resize(size);
        Tests::waitUntil(hasRoom);
        EXPECT_EQ(open(), names) << size.width();
    }
    const auto height = [this](const char* name) { return area(name)->widget()->height(); };
    // After the growth the browser must get a real share of the column and not just the rest that
    // the data panel leaves.
    Tests::waitUntil([&] { return height("BrowserPalette") > height("MainDashboardPalette") / 3; });

    frame->resize(800, 640);
    area("QuickSetupPalette")->widget()->findChild<QAbstractButton*>("panelStrip")->click();
    EXPECT_FALSE(area("QuickSetupPalette")->collapsed()) << "a click on the strip must open the panel";
    // The panel opened by hand must not take the canvas's room either, so something else has to
    // give way.
    Tests::waitUntil(hasRoom);
    // The same fold as in the small window, but this time requested. The larger window would have
    // room for the panel, yet it must not open it.
    area("QuickSetupPalette")->collapsed(true);
    frame->resize(1400, 900);
    EXPECT_EQ(open(), "Browser MainDashboard ")
        << "the user has folded the other panel, so it must stay folded";
}

TEST_F(AssetShells, show_a_panel_that_was_folded_for_room_at_the_first_click) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    // At 450 pixels the column is too low for both the browser and the data panel, so opening one
    // folds the other.
    frame->resize(1400, 450);
    frame->show();
    Ku::Area *const panel = area("MainDashboardPalette"), *const browser = area("BrowserPalette");
    Tests::run(L"KuCommands.DashboardModeSwitchCmdDef");
    ASSERT_FALSE(panel->collapsed());
    // Opens the browser as the user would, which makes it the panel requested last and folds the
    // data panel.
    Ku::LayoutWindow::open(browser);
    ASSERT_TRUE(panel->collapsed());
    const auto name = [] { return command(L"DashboardModeSwitchCommand")->info()->name(); };
    // The panel is folded but not hidden. The command must offer to show it all the same, or the
    // user's first click would hide a panel that he can't see. The name is updated later, so the
    // test waits for it.
    Tests::waitUntil([&] { return name() == L"Show Data Panel"; });
    Tests::run(L"KuCommands.DashboardModeSwitchCmdDef");
    EXPECT_TRUE(panel->visible() && !panel->collapsed());
    Tests::waitUntil([&] { return name() == L"Hide Data Panel"; });

    // There is room for only one of the two panels, the one that the user has opened last. Once he has folded
    // the data panel, that is the browser.
    panel->collapsed(true);
    EXPECT_FALSE(browser->collapsed());
    // Unfolding the area directly doesn't count as a request, unlike the command above, so it
    // doesn't change which panel comes first.
    panel->collapsed(false);
    EXPECT_TRUE(panel->collapsed()) << "the browser was requested last, so the data panel must stay folded";
}

TEST_F(AssetShells, keep_the_width_that_a_panel_was_given_in_a_crowded_window) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    // At this width both panels stay open but have to be narrower than usual. The two assertions
    // below make sure of that, because the test would prove nothing in a roomier window.
    frame->resize(1010, 900);
    frame->show();
    Ku::UIBaseOptionGroup::get()->gettingStartedPaletteVisible(true);
    area("QuickSetupPalette")->setVisible(true);
    auto* const window = shell()->arrangement()->window();
    auto* const browser = qobject_cast<Ku::PanelWindow*>(area("BrowserPalette")->widget());
    window->settle();
    ASSERT_FALSE(area("QuickSetupPalette")->collapsed());
    const auto width = [&] { return browser->width(); };
    const int before = width();
    ASSERT_LT(before, 250) << "both panels must be narrower than usual";
    // Three pixels to the right of the browser's edge lies the divider, where a drag has to begin.
    const QPoint line(browser->geometry().right() + 3, browser->geometry().center().y());
    // Sends a mouse event to the window that holds the dividers. The last argument says which
    // buttons are held down, so it is the left one for the press and the move, but none for the
    // release.
    const auto send = [&](QEvent::Type type, const QPoint& at, Qt::MouseButtons buttons) {
        QMouseEvent event(type, at, window->mapToGlobal(at), Qt::LeftButton, buttons, Qt::NoModifier);
        QApplication::sendEvent(window, &event);
    };
    send(QEvent::MouseButtonPress, line, Qt::LeftButton);
    send(QEvent::MouseMove, line - QPoint(30, 0), Qt::LeftButton);
    Tests::waitUntil([&] { return width() == before - 30; });
    send(QEvent::MouseButtonRelease, line - QPoint(30, 0), Qt::NoButton);
    // The release may start another round of layout, which must keep the new width. If the panel
    // had 240 pixels before, it must end with 209 to 211.
    window->settle();
    EXPECT_NEAR(width(), before - 30, 1);
}

TEST_F(AssetShells, keep_panels_behind_each_other_open_in_a_small_window) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->resize(1400, 450);
    frame->show();
    Tests::run(L"KuCommands.DashboardModeSwitchCmdDef");
    Ku::Area *const data = area("MainDashboardPalette"), *const browser = area("BrowserPalette");
    // Makes sure that the window is too low for both panels one above the other, so that it is the
    // tabs that make the difference.
    ASSERT_TRUE(browser->collapsed());
    auto* const window = shell()->arrangement()->window();
    // As tabs the panels share one place and need the height of one, so neither has to fold for
    // the other, even in the smaller window.
    window->tabifyDockWidget(qobject_cast<QDockWidget*>(data->widget()),
                             qobject_cast<QDockWidget*>(browser->widget()));
    frame->resize(800, 450);
    Tests::waitUntil([&] { return !browser->collapsed() && !data->collapsed(); });
}

TEST_F(AssetShells, fold_a_panel_while_a_low_window_has_no_room_for_it) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->resize(1400, 450);
    frame->show();
    // The first run opens the data panel, which folds the browser. The second run closes it, and
    // the browser must open again by itself.
    for (const bool isShown : {true, false}) {
        Tests::run(L"KuCommands.DashboardModeSwitchCmdDef");
        EXPECT_EQ(area("BrowserPalette")->collapsed(), isShown);
    }
}

// Checks that the browser returns to its own width of 250 pixels, both after it was folded and
// after a wider panel had stretched its column.
TEST_F(AssetShells, bring_panels_back_as_large_as_they_were) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->resize(1400, 900);
    frame->show();
    Ku::Area* const browser = area("BrowserPalette");
    const auto width = [&] { return browser->widget()->width(); };
    Tests::waitUntil([&] { return width() == 250; });
    browser->collapsed(true);
    // A folded panel leaves a narrow strip. The width of that strip must not replace the width
    // which the panel had while it was open.
    Tests::waitUntil([&] { return width() < 40; });
    EXPECT_EQ(browser->size().width(), 250) << "the layout file must contain the width of the open panel";
    browser->collapsed(false);
    Tests::waitUntil([&] { return width() == 250; });

    Tests::run(L"KuCommands.DashboardModeSwitchCmdDef");
    // The data panel is in the same column and needs more width, so the browser is widened with
    // it. This isn't a width that the user chose, so it has to go when the data panel folds.
    Tests::waitUntil([&] { return width() > 300; });
    area("MainDashboardPalette")->collapsed(true);
    Tests::waitUntil([&] { return width() == 250; });
}

TEST_F(AssetShells, share_the_side_with_a_panel_that_had_it_alone_in_the_last_layout) {
    const auto height = [this](const char* name) { return area(name)->widget()->height(); };
    const auto show = [this] {
        auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
        frame->resize(1400, 900);
        frame->show();
    };
    newDesign(L"Part");
    show();
    // The browser must really have filled the side before the layout is stored, or the layout
    // would not give it the whole height.
    Tests::waitUntil([&] { return height("BrowserPalette") > 600; });
    Ku::WorkspaceMgr::get()->closeAll();

    // Simulates that the program ended before it could store the layout with the data panel.
    Ku::UIBaseOptionGroup::get()->wantToShowDataPanel(true);
    workspace = Ku::WorkspaceMgr::get()->create();
    newDesign(L"Other");
    show();
    // The stored layout knows nothing of the data panel's height. The panel must still get at
    // least 540 of the window's 900 pixels, and not the little that the browser would leave.
    Tests::waitUntil([&] { return height("MainDashboardPalette") >= 540; });
}

// Presses Tab in a canvas while a dialog is open, with the dialog docked, then in its own window,
// and then from a canvas that was added later. In each case the focus must arrive in the dialog.
TEST_F(AssetShells, lead_the_tab_key_from_the_toolbar_into_a_dialog) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->resize(1400, 900);
    frame->show();
    QApplication::setActiveWindow(frame);
    // Sets the focus as a click on a toolbar button does.
    frame->findChild<QWidget*>("commandToolbarArea")->setFocus(Qt::MouseFocusReason);
    Tests::run(L"Commands.Start DefineGridCmd");
    const QWidget* const dialog = area("QTCommandDialogPalette")->widget();
    // Tab skips hidden widgets, so the dialog's content has to be visible before the key is
    // pressed.
    Tests::waitUntil([&] { return dialog->findChild<QWidget*>("OK")->isVisible(); });
    QWidget* const design = Ku::GraphicsCanvas::allCanvases().front();
    design->setFocus();
    QTest::keyClick(design, Qt::Key_Tab);
    EXPECT_TRUE(dialog->isAncestorOf(QApplication::focusWidget()));

    auto* const panel = area("QTCommandDialogPalette")->widget();
    qobject_cast<Ku::PanelWindow*>(panel)->setFloating(true);
    // The floating panel may have become the active window, but the key has to start from the main
    // window.
    QApplication::setActiveWindow(frame);
    design->setFocus();
    QTest::keyClick(design, Qt::Key_Tab);
    // The focus has to move to another window here. The window system takes part in that, so it
    // may take a while.
    Tests::waitUntil([&] { return dialog->isAncestorOf(QApplication::focusWidget()); });
    EXPECT_EQ(QApplication::activeWindow(), panel) << "the Tab key must activate the panel in its own window";
    qobject_cast<Ku::PanelWindow*>(panel)->setFloating(false);
    QApplication::setActiveWindow(frame);

    // Adds a canvas while the dialog is already open, so the way into the dialog must not be set
    // up just once for the canvases that were there at its start.
    Ku::SplitViewMgr::get()->updateArrangement(L"2V");
    QWidget* const added = Ku::GraphicsCanvas::allCanvases().back();
    added->setFocus();
    QTest::keyClick(added, Qt::Key_Tab);
    EXPECT_TRUE(dialog->isAncestorOf(QApplication::focusWidget()));
    // When the dialog goes, the focus inside it would be lost. It must return to the active
    // canvas, so that keys act on the design again.
    Ku::CommandMgr::getActiveCommandManager(-1)->cancelAll();
    EXPECT_EQ(QApplication::focusWidget(), Ku::SplitViewMgr::get()->activeCanvas());
}

TEST_F(AssetShells, close_a_panel_in_its_own_window_like_any_other) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->show();
    Tests::run(L"Commands.Start DefineGridCmd");
    // Gives the panel its own window and closes that, as Alt+F4 does.
    const auto close = [&](const char* name) {
        auto* const panel = qobject_cast<Ku::PanelWindow*>(area(name)->widget());
        panel->setFloating(true);
        panel->close();
        // A window can refuse to close. It then stays visible, so this tells whether the panel
        // accepted.
        return panel->isHidden();
    };
    EXPECT_TRUE(close("BrowserPalette"));
    // The layout must learn that the panel was closed, not just the window.
    EXPECT_FALSE(area("BrowserPalette")->visible());
    EXPECT_FALSE(close("QTCommandDialogPalette")) << "the command is still running";
}

TEST_F(AssetShells, give_a_dialog_its_height_above_another_panel) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->resize(1400, 900);
    frame->show();
    Ku::UIBaseOptionGroup::get()->gettingStartedPaletteVisible(true);
    area("QuickSetupPalette")->setVisible(true);
    const auto height = [this](const char* name) { return area(name)->widget()->height(); };
    // Waits until the other panel has taken the column, so that the dialog must get its height
    // from it.
    Tests::waitUntil([&] { return height("QuickSetupPalette") > 500; });
    Tests::run(L"Commands.Start DefineGridCmd");
    Tests::waitUntil([&] { return height("QTCommandDialogPalette") == 280; });

    // The user drags the panel's lower edge.
    auto* const window = shell()->arrangement()->window();
    window->panelHeight(qobject_cast<Ku::PanelWindow*>(area("QTCommandDialogPalette")->widget()), 400);
    Tests::waitUntil([&] { return height("QTCommandDialogPalette") == 400; });
    // Stands for letting go of the mouse button at the end of the drag, after which the height
    // counts as the user's choice.
    QMouseEvent released(QEvent::MouseButtonRelease, {}, {}, Qt::LeftButton, Qt::NoButton, Qt::NoModifier);
    QApplication::sendEvent(window, &released);
    Ku::CommandDefinitionMgr::get()->executeCancelCommand();
    Tests::waitUntil([&] { return !area("QTCommandDialogPalette")->widget()->isVisible(); });
    Tests::run(L"Commands.Start DefineGridCmd");
    // The second dialog must open with the 400 pixels that the user gave the first one, and not
    // with the 280 from before.
    Tests::waitUntil([&] { return height("QTCommandDialogPalette") == 400; });
}

TEST_F(AssetShells, give_a_wide_dialog_its_width_again_after_a_reset) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->resize(1400, 900);
    frame->show();
    // The second round follows a reset of the layout. The dialog must get more than 400 pixels
    // there too, so the reset must not leave the panel at a narrower width.
    for (int time = 0; time < 2; ++time) {
        Tests::run(L"Commands.Start PreviewImageCommand");
        Tests::waitUntil([this] { return area("QTCommandDialogPalette")->widget()->width() > 400; });
        Ku::CommandDefinitionMgr::get()->executeCancelCommand();
        Tests::run(L"KuCommands.ResetToDefaultLayoutCommand");
    }
}

TEST_F(AssetShells, keep_the_heights_of_panels_when_a_dialog_has_come_and_gone) {
    // Uses the program's own style. Its dividers between panels are narrower than in the other tests, and the
    // heights have to be right with them too.
    Ku::Theme::get()->apply();
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->resize(1400, 900);
    frame->show();
    auto* const window = shell()->arrangement()->window();
    const auto panel = [this](const char* name) {
        return qobject_cast<Ku::PanelWindow*>(area(name)->widget());
    };
    Ku::UIBaseOptionGroup::get()->gettingStartedPaletteVisible(true);
    area("QuickSetupPalette")->setVisible(true);
    window->addDockWidget(Qt::RightDockWidgetArea, panel("BrowserPalette"));
    // Once the browser has joined it on the right, the other panel has to give up height. Waiting
    // for that makes sure that the next step sets the height in a finished layout.
    Tests::waitUntil([&] { return panel("QuickSetupPalette")->height() < 700; });
    window->panelHeight(panel("BrowserPalette"), 500);
    Tests::waitUntil([&] { return panel("BrowserPalette")->height() == 500; });
    Tests::run(L"Commands.Start DefineGridCmd");
    // The dialog must really have squeezed the browser, or its return to 500 pixels would prove
    // nothing.
    Tests::waitUntil([&] { return panel("BrowserPalette")->height() < 400; });
    Ku::CommandDefinitionMgr::get()->executeCancelCommand();
    // Expects the exact height, so even a small error per divider would show.
    Tests::waitUntil([&] { return panel("BrowserPalette")->height() == 500; });
}

TEST_F(AssetShells, divide_the_foot_between_its_panels) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->resize(1400, 900);
    frame->show();
    const auto width = [this](const char* name) { return area(name)->widget()->width(); };
    area("RenderingGallery")->setVisible(true);
    area("RenderingGalleryPalette")->setVisible(true);
    area("TextCommandsPalette")->setVisible(true);
    // Of 1400 pixels both panels must get more than 400, so neither may take the foot for itself
    // and leave the other a narrow rest.
    Tests::waitUntil(
        [&] { return width("TextCommandsPalette") > 400 && width("RenderingGalleryPalette") > 400; });
}

TEST_F(AssetShells, keep_notices_clear_of_the_panels) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->resize(1400, 900);
    frame->show();
    Ks::NotificationStore::get()->createNotification(
        {.type = Ks::NotificationInfo::error, .heading = L"Part", .message = L"It was not saved."});
    const auto* const notice = frame->findChild<QWidget*>("notice");
    ASSERT_TRUE(notice);
    const QWidget* const canvas = area("GraphicsCanvases")->widget();
    const auto isOnCanvas = [&](const QWidget* widget) {
        // Brings the canvas into the frame's coordinates. The geometry of a notice is relative to
        // its parent, so the comparison holds as long as that is the frame.
        return QRect(canvas->mapTo(frame, QPoint()), canvas->size()).contains(widget->geometry());
    };
    Tests::waitUntil([&] { return isOnCanvas(notice); });
    const auto left = [&] { return canvas->mapTo(frame, QPoint()).x(); };
    const int before = left();
    shell()->arrangement()->window()->addDockWidget(
        Qt::RightDockWidgetArea, qobject_cast<QDockWidget*>(area("BrowserPalette")->widget()));
    // With the browser on the other side the canvas begins further left. The notice has to follow
    // it, so both conditions must hold at the same time.
    Tests::waitUntil([&] { return left() < before && isOnCanvas(notice); });

    // A low window and messages of five lines make it hard to find room for every notice. Those
    // that don't fit may be hidden, but they must not cover a panel.
    frame->resize(900, 500);
    for (const wchar_t* const name : {L"Bolt", L"Nut", L"Washer"})
        Ks::NotificationStore::get()->createNotification(
            {.type = Ks::NotificationInfo::error,
             .heading = name,
             .message = L"It was<br>not<br>saved<br>at<br>all."});
    Tests::waitUntil([&] {
        const auto all = frame->findChildren<QWidget*>("notice");
        return std::ranges::all_of(all, [&](QWidget* each) { return each->isHidden() || isOnCanvas(each); });
    });
}

// The window shows a limited number of notices. A new one takes the place of the oldest that can
// be closed, which comes back when there is room again.
TEST_F(AssetShells, show_older_notices_again_when_newer_ones_have_gone) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->resize(1400, 900);
    frame->show();
    const auto notify = [](const wchar_t* id, bool closable = true) {
        Ks::NotificationStore::get()->createNotification({.presentation = Ks::NotificationInfo::stickyToast,
                                                          .id = id,
                                                          .message = id,
                                                          .closable = closable});
    };
    const auto shown = [frame] {
        // Qt keeps widgets that are to be deleted later as children until this event is handled.
        // Without it, notices that have gone could still be found.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        std::set<std::string> texts;
        for (const auto* const notice : frame->findChildren<QWidget*>("notice")) {
            if (notice->isVisible())
                texts.insert(notice->findChildren<QLabel*>().back()->text().toStdString());
        }
        return texts;
    };
    // This notice is the oldest but can't be closed, so it must stay when others have to make
    // room.
    notify(L"Editing", false);
    for (const wchar_t* const id : {L"Oldest", L"2", L"3", L"4"})
        notify(id);
    Tests::waitUntil([&] { return shown() == std::set<std::string>{"Editing", "Oldest", "2", "3", "4"}; });
    notify(L"Hint");
    // A sixth notice displaces Oldest, not Editing, although Editing came first.
    EXPECT_EQ(shown(), (std::set<std::string>{"Editing", "2", "3", "4", "Hint"}));
    Ks::NotificationStore::get()->deleteNotification(L"Hint");
    EXPECT_EQ(shown(), (std::set<std::string>{"Editing", "Oldest", "2", "3", "4"}));
}

// A menu of the web page would be covered by a notice. Notices are therefore held back while the
// page reports an open menu, and appear when it closes.
TEST_F(AssetShells, show_no_notice_above_the_menu_of_the_home_tab) {
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->show();
    newDesign(L"Part");
    Tests::run(L"KuCommands.ShowVeltraHomeCmd");
    Ku::JavaScriptObject page(Ks::UniqueString::find("PageWithMenu", true));
    const auto menu = [&page](const Ks::HString& isOpen) {
        Ks::HString answer;
        // Sends the message that the page would send, for example {"isOpen":true}.
        Ku::FrameworkJavaScriptHandler::get()->handle("menuShown", R"({"isOpen":)" + isOpen + "}", answer,
                                                      &page);
    };
    const auto notify = [](const wchar_t* id) {
        Ks::NotificationStore::get()->createNotification(
            {.presentation = Ks::NotificationInfo::stickyToast, .id = id, .message = id});
    };
    const auto isAnyShown = [frame] {
        return std::ranges::any_of(frame->findChildren<QWidget*>("notice"), &QWidget::isVisible);
    };
    notify(L"First");
    EXPECT_TRUE(isAnyShown());
    menu("true");
    // A notice that arrives while the menu is open must wait like the one that was there before.
    notify(L"Second");
    EXPECT_FALSE(isAnyShown());
    menu("false");
    EXPECT_TRUE(isAnyShown());
    menu("true");
    EXPECT_FALSE(isAnyShown());
    // The page goes away with its menu open and can't report that it has closed. Notices would
    // stay hidden for good if the connection's end didn't count as closing.
    page.findChild<Ku::PagePort*>()->disconnectPage();
    EXPECT_TRUE(isAnyShown()) << "a reload removes the menu";
}

TEST_F(AssetShells, show_long_names_and_the_button_that_closes_their_notice) {
    newDesign(L"Part");
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    frame->show();
    // Has no spaces at which a line could be broken, so it would push the close button out of the
    // notice if the text weren't broken elsewhere.
    const Ks::IString name = L"Halterung_fuer_lange_Rohre_Variante_B2";
    Ks::NotificationStore::get()->createNotification(
        {.type = Ks::NotificationInfo::error, .message = L"<b>" + name + name + L"&amp;" + name + L"</b>"});
    const auto* const notice = frame->findChild<QWidget*>("notice");
    const auto* const close = notice->findChild<QToolButton*>();
    const auto* const text = notice->findChildren<QLabel*>().back();
    Tests::waitUntil([&] { return notice->rect().contains(close->geometry()); });
    EXPECT_GE(close->width(), close->sizeHint().width());
    QTextDocument shown;
    shown.setHtml(text->text());
    // The label's text may contain zero-width spaces, at which long names can be broken. Without
    // them it must be the original text, with the bold tags read as markup and &amp; as a single
    // character.
    EXPECT_EQ(shown.toPlainText().remove(QChar(0x200b)).toStdWString(), name + name + L"&" + name);
    // Three names in a row need at least three lines, and the label must be high enough to show
    // them.
    EXPECT_GE(text->height(), 3 * text->fontMetrics().height());
}

TEST_F(AssetShells, go_through_the_workspaces_of_a_design_and_back) {
    newDesign(L"Part");
    const Ku::AssetSession* const session = Ku::SessionMgr::get()->activeAssetSession();
    // Asks the session at each call, because the environment changes while the session stays the
    // same.
    const auto at = [session] { return session->activeEnvironment()->id(); };
    EXPECT_EQ(at(), L"VeltraSolidEnvironment");
    // The design is still in the workspace that it began with, so there is nothing to return to.
    EXPECT_FALSE(isOffered(L"ReturnToEnvironmentCommand"));
    Tests::run(L"KuCommands.CycleWorkspacesForwardCmd");
    EXPECT_EQ(at(), L"VeltraRenderEnvironment");
    EXPECT_EQ(command(L"ReturnToEnvironmentCommand")->info()->name(), L"Return to Design Workspace");
    Tests::run(L"KuCommands.ReturnToEnvironmentCmd");
    EXPECT_EQ(at(), L"VeltraSolidEnvironment");
    // Going backward also leads to the render workspace, so the cycle goes round instead of
    // stopping at its beginning.
    Tests::run(L"KuCommands.CycleWorkspacesBackwardCmd");
    EXPECT_EQ(at(), L"VeltraRenderEnvironment");
}

TEST_F(AssetShells, show_the_design_that_a_handler_chooses_while_another_one_comes) {
    // Activates another document from within an event, either while the old one is being left or
    // while the new one arrives.
    struct Chooser : Ku::SessionEventSite {
        Chooser() { Ku::SessionEventSource::get()->subscribe(this); }
        void choose() {
            // Clears the choice before it acts on it. Activating a document raises the same events
            // again, and the handler would otherwise call itself without end.
            if (Ks::Document* const document = std::exchange(next, nullptr))
                Ku::SessionMgr::documentSession(document)->activateDocument();
        }
        void sessionDeactivateForAsset(Ku::SessionEvent&) override { onLeaving ? choose() : void(); }
        void sessionActivateForAsset(Ku::SessionEvent&) override { onLeaving ? void() : choose(); }
        Ks::Document* next = nullptr;
        bool onLeaving = true;
    } chooser;
    Ks::Document* const first = newDesign(L"First");
    Ks::Document* const second = newDesign(L"Second");
    Ks::Document* const third = newDesign(L"Third");
    for (const bool onLeaving : {true, false}) {
        // Returns to the third design while no choice is set, so the handler does nothing yet.
        // Then the second one is requested, and the handler chooses the first in the middle of
        // that change.
        Ku::SessionMgr::documentSession(third)->activateDocument();
        chooser.onLeaving = onLeaving;
        chooser.next = first;
        Ku::SessionMgr::documentSession(second)->activateDocument();
        EXPECT_EQ(shown(), first);
        const auto sessions = Ku::SessionMgr::assetSessions();
        // The interrupted change must not leave the second session active beside the first.
        EXPECT_EQ(std::ranges::count_if(sessions, [](const auto& session) { return session->isActive(); }),
                  1);
    }
}

TEST_F(AssetShells, ignore_keys_while_the_window_still_shows_a_closed_design) {
    auto* const frame = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    const Ks::Document* const first = newDesign(L"First");
    const Ks::Document* const second = newDesign(L"Second");
    newDesign(L"Third");
    // Raises the shortcut's signal directly, so the result doesn't depend on which widget has the
    // focus.
    const auto pressClose = [frame] {
        for (QShortcut* keys : frame->findChildren<QShortcut*>()) {
            if (keys->key() == QKeySequence("Ctrl+W"))
                Q_EMIT keys->activated();
        }
    };
    pressClose();
    EXPECT_EQ(shown(), second);
    // No events have been handled since the first key, so the window hasn't caught up yet. This
    // key must be ignored, or it would close a design that the user hasn't seen.
    pressClose();
    EXPECT_EQ(shown(), second);
    // Presses the key again and again until the window has caught up and accepts it. The second
    // design then closes and the first one appears, which ends the wait.
    Tests::waitUntil([&] {
        pressClose();
        return shown() == first;
    });
}

TEST_F(AssetShells, announce_no_design_that_a_handler_closes_as_it_comes) {
    // Closes a design while it is being activated, and notes the document that was announced last.
    struct Closer : Ku::SessionEventSite, Ks::DocumentEventSite {
        Closer() {
            Ku::SessionEventSource::get()->subscribe(this);
            Ks::DocumentEventSource::get()->subscribe(this);
        }
        void sessionPostActivateForAsset(Ku::SessionEvent& event) override {
            // Resets the flag before closing, because another design may be activated as a result
            // and must not be closed too.
            if (std::exchange(isClosing, false))
                event.documentSession()->document()->close();
        }
        void documentPostActivate(Ks::DocumentEvent& event) override { shown = event.document(); }
        bool isClosing = false;
        const Ks::Document* shown = nullptr;
    } closer;
    const Ks::Document* const first = newDesign(L"First");
    newDesign(L"Second");
    closer.isClosing = true;
    // Creating the designs has been announced as well, so the record is emptied before the change
    // that matters.
    closer.shown = nullptr;
    Ku::SessionMgr::documentSession(first)->activateDocument();
    // Compares addresses and nothing more, since the first design has been closed by now.
    EXPECT_NE(closer.shown, first);
}
