/*
 * Drives the editing commands as a user or a script would, with simulated mouse and key events on
 * the canvas and the component tree and with lines of text commands. Then it checks the selection,
 * the history, the tree, the clipboard and the design itself. The tests work on the design that
 * the fixture provides: a plate and a sketch in the root, and a knob component that stands in it
 * twice, as left and right. Points given to at() are in the units of the design, where "50 mm"
 * reads back as 5. Many tests depend on the camera looking from above, so those that turn it put
 * it back before they click again. Where events are queued, a test has to let them run before it
 * looks at the result.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/DesignStates.h"
#include "Platform/Data/Documents/Request.h"
#include "Platform/Scene/Grid.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "Tests/UI/Commands/Support/DesignOnCanvas.h"
#include "UI/Client/Browser/BrowserModel.h"
#include "UI/Client/Browser/ComponentBrowser.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"
#include "UI/Client/Canvas/SnapAndGridManager.h"
#include "UI/Client/Commands/SelectionFilterCommand.h"
#include "UI/Client/Commands/UndoRedoCommands.h"
#include "UI/Client/Framework/CommandEvents.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Framework/InputEvents.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/Layout.h"
#include "UI/Client/Sessions/Clipboard.h"
#include "UI/Client/Toolbars/Menus.h"
#include "UI/Commands/Support/CommandUtilities.h"

#include <QtCore/QPointer>
#include <QtTest/QTest>
#include <QtWidgets/QMenu>
#include <QtWidgets/QTreeView>

#include <numbers>
#include <random>

using Objects = std::vector<Ks::Entity*>;

// Adds two helpers to the canvas fixture. The left and the right instance share the knob
// component, so a click on either of them selects the same body, the one that knobBody() returns.
class Editing : public Tests::DesignOnCanvas {
protected:
    Ks::Entity* knobBody() const { return design->knob->bodies()[0]; }
    // Saves a copy of the design into a new folder and returns the text of that file, so that two
    // states can be compared by what would be stored. A failed save is reported but doesn't end
    // the test, and a file that can't be read gives an empty string.
    std::string bytes() const {
        Ks::Status status;
        const auto file = Tests::newFolder() / "design.v3d";
        EXPECT_TRUE(design->document->saveCopyAs(Ks::ToIString(file), status))
            << Ks::ToHString(status.toString());
        return Ks::FileUtil::readTextFile(file).value_or("");
    }
};

TEST_F(Editing, ClicksSelectWhatIsSeen) {
    ASSERT_EQ(runningId(), L"SelectCommand");
    click(at(7, 3));
    EXPECT_EQ(selected(), Objects{design->plate});
    // With Ctrl a click adds to the selection, and the order of the clicks is kept: first the
    // plate, then the body. The same click on something already selected takes it out, as the next
    // step shows.
    click(at(4, 0), Qt::ControlModifier);
    EXPECT_EQ(selected(), (Objects{design->plate, knobBody()}));
    click(at(7, 3), Qt::ControlModifier);
    EXPECT_EQ(selected(), Objects{knobBody()});
    // The drag starts on the plate, which isn't selected at this moment. If the press alone
    // selected, or the release counted as a click, the plate would replace the body here.
    drag(at(7, 3), at(5, 3), Qt::LeftButton);
    EXPECT_EQ(selected(), Objects{knobBody()}) << "a drag must not change the selection";
    // Moving the mouse only highlights. The highlight is kept in a set of its own, apart from the
    // selection, and is expected to hold just the one object under the mouse.
    mouse(Ku::MouseScript::move, at(-7, 3));
    const auto* const highlighted =
        Ku::SessionMgr::get()->activeAssetSession()->selectionManager()->highlightSet();
    ASSERT_EQ(highlighted->paths().size(), 1u);
    EXPECT_EQ(highlighted->paths()[0].leaf(), design->plate);
    // No further move event comes once the mouse is outside, so the canvas has to drop the
    // highlight when it gets this event. Otherwise the plate would stay lit.
    QEvent leave(QEvent::Leave);
    QApplication::sendEvent(canvas, &leave);
    EXPECT_TRUE(highlighted->paths().empty());
    // Nothing is drawn at this point. A plain click there clears the selection.
    click(at(0, 9.5));
    EXPECT_EQ(selected(), Objects{});
}

TEST_F(Editing, NamesAreTypedIntoTheTree) {
    click(at(7, 3));
    // This model is separate from the one in the window. Calling setData() with the edit role does
    // what an editor in the tree does when it hands over the typed text.
    Ku::BrowserModel tree(nullptr);
    tree.asset(design->document->activeAsset());
    EXPECT_FALSE(tree.index(0, 0).flags().testFlag(Qt::ItemIsEditable))
        << "the design's name can only be changed in its project";
    const QModelIndex plate = tree.index(Ks::ObjectPath(design->plate));
    ASSERT_TRUE(plate.flags().testFlag(Qt::ItemIsEditable));
    // A name of blanks only is refused, and the false return value tells the view so. The plate
    // keeps its name until the next line.
    EXPECT_FALSE(tree.setData(plate, " ", Qt::EditRole));
    EXPECT_TRUE(tree.setData(plate, "Cover", Qt::EditRole));
    EXPECT_EQ(design->plate->name(), L"Cover");

    const auto steps = Tests::newFolder() / "steps.txt";
    ASSERT_TRUE(Ks::TranscriptMgr::get()->startRecording(steps).isOk());
    {
        // While this object lives, the steps of the script stay out of the recording. The rename
        // inside the block is the user's, although the script has caused it, and must be recorded
        // all the same.
        const Ks::UnrecordedSteps ofScript;
        Tests::run(L"Selections.Set \"\"");
        EXPECT_TRUE(tree.setData(plate, "Lid", Qt::EditRole));
    }
    Ks::TranscriptMgr::get()->endRecording();
    EXPECT_EQ(design->plate->name(), L"Lid") << "a script has selected something else meanwhile";
    EXPECT_EQ(selected(), Objects{}) << "the script goes on with what it has selected";
    // The whole text has to match, so exactly two steps are allowed. The first must select an
    // object by its number: the empty selection made by the script has no digits and would not
    // match. Without this line, a replay would rename whatever happened to be selected.
    EXPECT_THAT(
        *Ks::FileUtil::readTextFile(steps),
        testing::MatchesRegex("Selections.Set \"[0-9]+\"\nCommands.Start \"RenameCommand\" .*Lid\"\n"))
        << "the user has typed the name, whatever has ended his input";

    // Lets queued work finish first, so that it can't interfere with the selection that the next
    // two clicks build up.
    Ks::Application::get()->runPending();
    click(at(7, 3));
    click(at(4, 0), Qt::ControlModifier);
    ASSERT_EQ(selected().size(), 2u);
    Ku::BrowserManager::renameSelected();
    EXPECT_EQ(selected().size(), 1u)
        << "the user types the new name in one row only, for all selected objects";

    // The area around the browser is closed by hand. FindInBrowser must open it again, since a row
    // that is found in a closed area could not be seen.
    std::vector<Ku::Area*> browser;
    Ku::LayoutUtil::findAreas(Ku::WorkspaceMgr::get()->activeWorkspace(),
                              Ks::UniqueString::find("BrowserWindow"), browser);
    browser.at(0)->parent()->collapsed(true);
    Tests::run(L"Commands.Start FindInBrowser");
    EXPECT_FALSE(browser[0]->parent()->collapsed());
}

TEST_F(Editing, ANameForWhatCannotBeRenamedDoesNotRunCommands) {
    // Keys only reach the tree as they do for a user if its window is shown and active and the
    // tree has the focus.
    auto* const window = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    window->show();
    QApplication::setActiveWindow(window);
    auto* const tree = window->findChild<QTreeView*>("componentBrowser");
    tree->setFocus();
    // The first row is the design itself. The other index selects nothing.
    for (const QModelIndex& selected : {tree->model()->index(0, 0), QModelIndex()}) {
        tree->selectionModel()->select(selected, QItemSelectionModel::ClearAndSelect);
        QTest::keyClick(tree, Qt::Key_F2);
        // Looks up the receiver anew for each key, because a popup can open between two letters.
        // From then on the popup gets the keys, as it would from a real keyboard.
        const auto typing = [&] {
            QWidget* const popup = QApplication::activePopupWidget();
            return popup ? popup : tree;
        };
        for (const char letter : {'M', '6', ' ', 's', 'c', 'r', 'e', 'w'})
            QTest::keyClick(typing(), letter);
        // The notice must survive the whole name. If a letter closed it, the remaining letters
        // would go to the tree, where they could start commands. Only Return puts it away.
        ASSERT_TRUE(QApplication::activePopupWidget());
        EXPECT_EQ(QApplication::activePopupWidget()->objectName(), "renameRefusal");
        QTest::keyClick(typing(), Qt::Key_Return);
        EXPECT_FALSE(QApplication::activePopupWidget());
    }
}

TEST_F(Editing, ANameCanBeTypedRightAfterAClickOnTheSelectedRow) {
    auto* const window = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    window->show();
    QApplication::setActiveWindow(window);
    auto* const tree = window->findChild<QTreeView*>("componentBrowser");
    const QModelIndex plate =
        static_cast<Ku::BrowserModel*>(tree->model())->index(Ks::ObjectPath(design->plate));
    // A row that is scrolled out of view has no place in the viewport that could be clicked, so it
    // is brought into view before its rectangle is used.
    tree->scrollTo(plate);
    for (int i = 0; i < 2; ++i)
        QTest::mouseClick(tree->viewport(), Qt::LeftButton, {}, tree->visualRect(plate).center());
    // The second click has hit a row that was already selected, which can leave the view waiting
    // to see whether a double click follows. Renaming must open the field at once even then, so
    // the field is looked for without letting any events run in between.
    Ku::BrowserManager::renameSelected();
    EXPECT_TRUE(tree->findChild<QLineEdit*>()) << "the keys would run commands";
}

TEST_F(Editing, ShortcutsWorkWhileANoticeRefusesANameButThoseForTextDoNothing) {
    // Listens to the start of commands and notes their ids in order. Subscribing in the
    // constructor means that nothing started after this point is missed.
    struct Commands : Ku::CommandEventSite {
        Commands() { Ku::CommandEventSource::get()->subscribe(this); }
        void commandDefinitionPreExecute(Ku::CommandEvent& event) override {
            started.push_back(event.commandDefinition()->id());
        }
        std::vector<Ks::IString> started;
    } commands;
    auto* const window = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    window->show();
    // Sends Ctrl with a key to the notice and returns whether the notice is still there
    // afterwards. It opens the notice only if none is open, so it can be called again both after
    // keys that leave it open and after keys that close it. Nothing is selected, which is why the
    // rename is refused.
    const auto press = [&](Qt::Key key) {
        QApplication::setActiveWindow(window);
        if (!QApplication::activePopupWidget())
            Ku::BrowserManager::renameSelected();
        // The key may close the popup and delete it. QPointer then becomes null, so the check
        // after the pending work never touches a deleted widget.
        const QPointer popup(QApplication::activePopupWidget());
        QTest::keyClick(popup, key, Qt::ControlModifier);
        Ks::Application::get()->runPending();
        return popup && popup->isVisible();
    };
    // Ctrl alone, paste, undo and select all are keys that one uses while typing a name. None of
    // them may close the notice or reach the design: an undo, for example, would change it behind
    // the notice.
    for (const auto key : {Qt::Key_Control, Qt::Key_V, Qt::Key_Z, Qt::Key_A})
        EXPECT_TRUE(press(key)) << "the user may take the notice for the field with the name";
    EXPECT_THAT(commands.started, testing::IsEmpty());
    // The window ignores shortcuts for a moment after another design was closed.
    Tests::waitUntil([&] {
        // Each try closes the notice, even if the window ignores the shortcut, and press() opens a
        // new one for the next try. The loop ends with the first command that is heard, so the
        // list below must hold exactly the one save.
        EXPECT_FALSE(press(Qt::Key_S));
        return !commands.started.empty();
    });
    EXPECT_THAT(commands.started, testing::ElementsAre(L"CyclonSaveCommand"));
}

TEST_F(Editing, AClickBesideAPopupAlsoSelectsWhatIsThere) {
    auto* const window = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    window->show();
    QApplication::setActiveWindow(window);
    auto* const tree = window->findChild<QTreeView*>("componentBrowser");
    const QModelIndex plate =
        static_cast<Ku::BrowserModel*>(tree->model())->index(Ks::ObjectPath(design->plate));
    tree->scrollTo(plate);
    // The row is given in coordinates of the window because the click below goes to the window,
    // not to the tree. Only this way does it meet the open popup first, like a click of the real
    // mouse. An event sent straight to the tree would bypass it.
    const QPoint row = tree->viewport()->mapTo(window, tree->visualRect(plate).center());
    for (const bool searches : {false, true}) {
        // Selects the design's own row, whose name can't be changed here, so that renaming opens
        // the notice. It also makes sure that the plate isn't selected yet when the click comes.
        tree->selectionModel()->select(tree->model()->index(0, 0), QItemSelectionModel::ClearAndSelect);
        if (searches)
            Tests::run(L"Commands.Start SearchCommandsCommand");
        else
            Ku::BrowserManager::renameSelected();
        ASSERT_TRUE(QApplication::activePopupWidget());
        // Moves the popup below the tree. If it covered the row, the click would land inside it.
        QApplication::activePopupWidget()->move(tree->mapToGlobal(tree->rect().bottomLeft()));
        QTest::mouseClick(window->windowHandle(), Qt::LeftButton, {}, row);
        EXPECT_FALSE(QApplication::activePopupWidget());
        EXPECT_EQ(selected(), Objects{design->plate});
    }
}

TEST_F(Editing, TheDialogOfACommandOpensAfterANameThatTheUserIsTypingIsTaken) {
    auto* const window = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    window->show();
    QApplication::setActiveWindow(window);
    auto* const tree = window->findChild<QTreeView*>("componentBrowser");
    auto* const selection = Ku::SelectionMgr::activeSessionSelectionSet();
    const auto select = [&](Ks::Entity* object) {
        selection->set({Ks::LogicalSelection::make(Ks::ObjectPath(object))});
    };
    // The user has clicked on Move, or a script has selected something else and moves that.
    for (Ks::Entity* const moved : {design->right, design->left}) {
        // Renaming works on what is selected, so each round begins with the right instance,
        // whatever the round before has left selected.
        select(design->right);
        Ku::BrowserManager::renameSelected();
        auto* const field = qobject_cast<QLineEdit*>(tree->indexWidget(tree->currentIndex()));
        ASSERT_TRUE(field);
        // With all of the old name selected, the first typed key replaces it.
        field->selectAll();
        // Each round types another name. With the same name twice, the second round would pass
        // even if its text were lost.
        const QString name = moved == design->right ? "Lid" : "Cover";
        QTest::keyClicks(field, name);
        // In the second round the selection is no longer the object being renamed. The typed name
        // must still go to the right instance, while Move takes the left one.
        select(moved);
        Tests::run(L"Commands.Start MoveCommand");
        // The typed name goes to the component, and the instance shows it with its own number:
        // "Lid" gives "Lid:2" for the right instance.
        EXPECT_EQ(design->right->name(), name.toStdWString() + L":2");
        EXPECT_EQ(runningId(), L"MoveCommand");
        EXPECT_EQ(selected(), Objects{moved});
        // The condition is never true, so this only lets events run until the time is up. Closing
        // the name field may leave work in the queue, and that work must neither end the command
        // nor change what it moves.
        Ks::waitFor([] { return false; }, 10);
        EXPECT_EQ(runningId(), L"MoveCommand");
        Tests::run(L"Commands.Start CancelCommand");
    }
}

TEST_F(Editing, TheBrowserStaysAsItIsWhenTheDesignChanges) {
    auto* const tree =
        qobject_cast<QWidget*>(Ku::qObject(workspace->window()))->findChild<QTreeView*>("componentBrowser");
    ASSERT_TRUE(tree);
    const auto select = [](const Ks::ObjectPath& path) {
        Ku::SelectionMgr::activeSessionSelectionSet()->set({Ks::LogicalSelection::make(path)});
    };
    // Looks up the branch by way of the selection each time. The tree is filled again when the
    // design changes, so an index kept from before could no longer be used.
    const auto branch = [&] { return tree->selectionModel()->selectedIndexes().at(0).parent(); };
    // The body is selected by its path through the right instance. That opens the branch, which
    // the next lines close by hand.
    select(Ks::ObjectPath(design->right).child(design->knob->bodies().front()));
    ASSERT_TRUE(tree->isExpanded(branch()));
    tree->collapse(branch());
    // The new name of the document makes the tree fill itself again. A branch that the user has
    // closed must stay closed, although the selected row is inside it.
    design->document->documentName(L"Handles");
    Ks::waitFor([] { return false; }, 10);
    EXPECT_FALSE(tree->isExpanded(branch()));

    // The same branch is still closed here. This time the selected object is new, and that is the
    // case in which the tree has to open the branch.
    select(
        Ks::ObjectPath(design->right).child(design->asset->create<Ks::Geometry::Body>(design->knob, L"New")));
    Ks::waitFor([] { return false; }, 10);
    EXPECT_TRUE(tree->isExpanded(branch())) << "the tree must expand to show a new object that is selected";

    select(Ks::ObjectPath(design->plate));
    const QString selected = tree->selectionModel()->selectedIndexes().at(0).data().toString();
    // Creating a document makes it the active one, so the session of the first is kept here to go
    // back to it later.
    auto* const session = Ku::SessionMgr::get()->activeDocumentSession();
    Tests::run(L"Document.Create VeltraAssetType");
    // Renames the new design before any events have run, while the tree may still be busy with it.
    // The first row must end up open in spite of that.
    Ku::SessionMgr::get()->activeDocumentSession()->document()->documentName(L"New");
    Ks::waitFor([] { return false; }, 10);
    EXPECT_TRUE(tree->isExpanded(tree->model()->index(0, 0))) << "a design can change while it is opened";
    session->activateDocument();
    EXPECT_EQ(tree->currentIndex().data().toString(), selected)
        << "the arrow keys must go on from the selected row after a switch of tabs";
}

TEST_F(Editing, TheBrowserIsDrawnAgainOnlyWhenAShownDesignHasANewState) {
    auto* const window = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    window->show();
    struct : QObject {
        // Remembers that a paint event has come and returns false, so the view still gets the
        // event and draws as usual. The flag stays set until the test clears it.
        bool eventFilter(QObject*, QEvent* event) override {
            isPainted |= event->type() == QEvent::Paint;
            return false;
        }
        bool isPainted = false;
    } watch;
    // An item view draws its rows in its viewport, so the filter has to sit there and not on the
    // tree itself.
    window->findChild<QTreeView*>("componentBrowser")->viewport()->installEventFilter(&watch);
    const Ks::HString shown = Ks::ToHString(design->document->lineageId());
    // Goes from the shown design to a foreign id and back. The last round shows that the tree
    // still reacts after it has ignored an event.
    for (const Ks::HString& changed : {shown, Ks::HString("urn:elsewhere"), shown}) {
        Ks::waitFor([] { return false; }, 100);
        // Cleared only after a pause, so that painting still due from the window's first display
        // or the round before isn't taken for an answer to this event.
        watch.isPainted = false;
        Ks::DesignStateEvent event({changed});
        Ks::DesignStateEventSource::get()->fireDesignStatesChanged(event);
        Ks::waitFor([] { return false; }, 100);
        EXPECT_EQ(watch.isPainted, changed == shown);
    }
}

TEST_F(Editing, TheSpaceBarHidesALineOfTheBrowserAndShowsItAgain) {
    auto* const tree =
        qobject_cast<QWidget*>(Ku::qObject(workspace->window()))->findChild<QTreeView*>("componentBrowser");
    ASSERT_TRUE(tree);
    Ku::SelectionMgr::activeSessionSelectionSet()->set(
        {Ks::LogicalSelection::make(Ks::ObjectPath(design->right))});
    // The key works on the current row, which is not the same thing as the selection. Setting the
    // selection from outside doesn't have to move the current row, so it is set here.
    tree->setCurrentIndex(tree->selectionModel()->selectedIndexes().at(0));
    // The instance is visible at first: the first press hides it, the second shows it again. The
    // second press only works if the refilled tree still has the same current row.
    for (const bool isVisible : {false, true}) {
        QTest::keyClick(tree, Qt::Key_Space);
        EXPECT_EQ(design->right->isVisible(), isVisible);
        // The tree is filled again, and must keep its current row.
        Ks::waitFor([] { return false; }, 10);
    }

    // The row below the design is a folder, which can be the current row but can't be selected.
    // The key must leave it current, so that the arrow keys go on from there.
    tree->setCurrentIndex(tree->indexBelow(tree->model()->index(0, 0)));
    const QString folder = tree->currentIndex().data().toString();
    ASSERT_FALSE(tree->currentIndex().flags().testFlag(Qt::ItemIsSelectable)) << "a folder comes first";
    QTest::keyClick(tree, Qt::Key_Space);
    Ks::waitFor([] { return false; }, 10);
    EXPECT_EQ(tree->currentIndex().data().toString(), folder);

    const QModelIndex closed = tree->currentIndex();
    tree->expand(closed);
    // Puts the current row inside the folder and then closes the folder around it. After the
    // refill the folder must be the current row: keeping the hidden row current would mean either
    // opening the folder or leaving the keyboard on a line that isn't seen.
    tree->setCurrentIndex(tree->model()->index(0, 0, closed));
    tree->collapse(closed);
    design->document->documentName(L"Handles");
    Ks::waitFor([] { return false; }, 10);
    EXPECT_EQ(tree->currentIndex().data().toString(), folder);
    EXPECT_FALSE(tree->isExpanded(tree->currentIndex()));
}

TEST_F(Editing, AnEyeHidesAllSelectedLinesOfTheBrowserInOneStep) {
    auto* const window = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    window->show();
    auto* const tree = window->findChild<QTreeView*>("componentBrowser");
    ASSERT_TRUE(tree);
    const auto visible = [&] { return std::pair(design->left->isVisible(), design->right->isVisible()); };
    // Shows the row of the path, which becomes the current one, and clicks the cell of the eye in
    // that row. The pause lets the tree fill itself again before the next step looks at it.
    const auto clickEye = [&](const Ks::ObjectPath& path) {
        Ku::BrowserManager::createAndDisplay(Ku::SessionMgr::get()->activeAssetSession(), path);
        const QModelIndex eye = tree->currentIndex().siblingAtColumn(Ku::BrowserModel::eyeColumn);
        QTest::mouseClick(tree->viewport(), Qt::LeftButton, {}, tree->visualRect(eye).center());
        Ks::waitFor([] { return false; }, 10);
    };
    const Ks::ObjectPath left(design->left), right(design->right);
    Ku::SelectionMgr::activeSessionSelectionSet()->set(
        {Ks::LogicalSelection::make(left), Ks::LogicalSelection::make(right)});
    // Both instances are selected, so the eye of one acts on both, and the click must not reduce
    // the selection to the clicked row.
    clickEye(left);
    EXPECT_EQ(visible(), std::pair(false, false));
    EXPECT_EQ(selected().size(), 2u);
    QTest::keyClick(tree, Qt::Key_Space);
    EXPECT_EQ(visible(), std::pair(true, true));
    // The first undo takes back the space bar, the second the click on the eye. Both instances
    // change together each time, which shows that each action was a single step for the two of
    // them.
    design->document->transactionMgr()->undo();
    EXPECT_EQ(visible(), std::pair(false, false));
    design->document->transactionMgr()->undo();
    EXPECT_EQ(visible(), std::pair(true, true));

    clickEye(left);
    const QPoint eye =
        tree->visualRect(tree->currentIndex().siblingAtColumn(Ku::BrowserModel::eyeColumn)).center();
    // The click in clickEye() was the first of the pair and has hidden both instances. Qt reports
    // the second press of a quick pair as a double click rather than as a press, so the tree has
    // to treat that event as another click on the eye. The release completes it, and both are
    // visible again.
    QTest::mouseDClick(tree->viewport(), Qt::LeftButton, {}, eye);
    QTest::mouseRelease(tree->viewport(), Qt::LeftButton, {}, eye);
    EXPECT_EQ(selected().size(), 2u);
    EXPECT_EQ(visible(), std::pair(true, true)) << "a quick second click must concern the same lines";

    // Here the clicked row isn't part of the selection, so only that row is hidden and the
    // selection stays on the left instance.
    Ku::SelectionMgr::activeSessionSelectionSet()->set({Ks::LogicalSelection::make(left)});
    clickEye(right);
    EXPECT_EQ(visible(), std::pair(true, false)) << "the eye of another line must not hide what is selected";
    EXPECT_EQ(selected(), Objects{design->left}) << "the next key would apply to what was just hidden";
}

TEST_F(Editing, TheFilterLeavesOutKindsOfObjects) {
    auto* filter = Ks::query<Ku::Commands::SelectionFilterCmdDef>(command(L"SelectionFilterCommand"));
    auto* menu = dynamic_cast<Ku::MenuControl*>(Ku::CmdDefUIUtility::inputControl(filter));
    ASSERT_TRUE(menu);
    // Finds an entry of the menu by its key. The result is used without a check, so the key must
    // be one that the menu has.
    const auto item = [&](const wchar_t* key) {
        return *std::find_if(menu->items().begin(), menu->items().end(),
                             [&](const Ku::MenuItem* item) { return item->key() == key; });
    };
    // Choosing an entry switches it over. All kinds are on at first, so this turns bodies off, and
    // the entry for all kinds can then no longer be marked.
    menu->choose(item(L"selectBodies"));
    EXPECT_FALSE(item(L"selectAllFilters")->selected);
    click(at(4, 0));
    EXPECT_EQ(selected(), Objects{design->right}) << "the component must be selected in place of its body";
    // The plate lies directly in the root, so there is no inserted component that could be
    // selected in its place, and the click selects nothing.
    click(at(7, 3));
    EXPECT_EQ(selected(), Objects{});
    menu->choose(item(L"selectAllFilters"));
    EXPECT_TRUE(item(L"selectBodies")->selected);
    click(at(7, 3));
    EXPECT_EQ(selected(), Objects{design->plate});
}

TEST_F(Editing, DeletingIsOneStepHoweverMuchIsSelected) {
    EXPECT_FALSE(isOffered(L"DeleteCommand"));
    click(at(7, 3));
    click(at(0, 3), Qt::ControlModifier);
    ASSERT_EQ(selected(), (Objects{design->plate, design->sketch}));
    Tests::run(L"Commands.Start DeleteCommand");
    EXPECT_TRUE(design->plate->isDeleted() && design->sketch->isDeleted());
    EXPECT_EQ(selected(), Objects{});
    // A single undo has to bring back both objects. In the same way, a single redo deletes them
    // again and leaves nothing more to redo.
    Tests::run(L"Commands.Start UndoCommand");
    EXPECT_FALSE(design->plate->isDeleted() || design->sketch->isDeleted());
    Tests::run(L"Commands.Start RedoCommand");
    EXPECT_TRUE(design->plate->isDeleted());
    EXPECT_FALSE(isOffered(L"RedoCommand"));
}

TEST_F(Editing, WhatBelongsToAnInsertedDesignIsNotDeleted) {
    const Tests::Design other;
    const auto* adapter = Ks::query<Ks::Comp::ComponentAssetAdapter>(design->asset->adapter());
    auto* inserted = adapter->insert(other.document.get(), design->root, {});
    const auto select = [](const Ks::ObjectPath& path) {
        Ku::SelectionMgr::activeSessionSelectionSet()->set({Ks::LogicalSelection::make(path)});
    };
    const Ks::ObjectPath path(inserted);
    // This path leads through the inserted instance to a body that is stored in the other design.
    // Deleting it would change that design, so the command is neither offered nor carried out for
    // a script.
    select(path.child(other.plate));
    EXPECT_FALSE(isOffered(L"DeleteCommand"));
    EXPECT_EQ(Ks::TextCommandMgr::get()->executeCommand(L"Commands.Start DeleteCommand").code, 1);
    EXPECT_FALSE(other.plate->isDeleted());
    // The instance itself belongs to this design. Deleting it removes the insertion and leaves the
    // other design as it is.
    select(path);
    Tests::run(L"Commands.Start DeleteCommand");
    EXPECT_TRUE(inserted->isDeleted());
}

TEST_F(Editing, ScriptsHearThatNothingIsSelected) {
    for (const wchar_t* line :
         {L"Commands.Start DeleteCommand", L"KuCommands.CutCmd", L"Commands.Start RemoveNamedViewCommand",
          L"KuCommands.UpdateNamedViewCameraCmd", L"Commands.Start CyclonOpenAttachmentCommand"})
        EXPECT_EQ(Ks::TextCommandMgr::get()->executeCommand(line).code, 1) << Ks::ToHString(line);
    // The same command, started by a click with nothing selected, ends without an error. Only a
    // script needs the error code, because otherwise it would go on as if something had been cut.
    const auto click = Ku::CommandContext::activeContext(Ku::CommandContext::click);
    EXPECT_TRUE(command(L"CutCommand")->executeCommand(click).isOk()) << "a user sees it without a message";
}

TEST_F(Editing, AClickOnAnInsertedDesignSelectsItsComponent) {
    const Tests::Design other;
    Ks::Status status;
    ASSERT_TRUE(other.document->saveAs(Ks::ToIString(Tests::newFolder() / "Knobs.v3d"), status));
    // The other design is put 10 higher. Seen from above, it covers the knob at the same place, so
    // the next click hits the inserted design. After it is deleted, the same click reaches the
    // knob of this design.
    const auto* adapter = Ks::query<Ks::Comp::ComponentAssetAdapter>(design->asset->adapter());
    auto* const inserted =
        adapter->insert(other.document.get(), design->root, DrGeMatrix3d::translation({0, 0, 10}));
    Ks::Application::get()->runPending();
    click(at(4, 0));
    ASSERT_EQ(selected(), Objects{inserted});
    EXPECT_TRUE(isOffered(L"MoveCommand"));
    QMenu menu;
    Ku::Menus::fillContextMenu(&menu, Ku::CommandContext::activeContext(Ku::CommandContext::contextMenu));
    const auto has = [&](const char* name) {
        return std::ranges::any_of(menu.actions(),
                                   [&](const QAction* action) { return action->text().startsWith(name); });
    };
    EXPECT_TRUE(has("Delete") && !has("Rename"))
        << "the component is a design of its own, which is renamed in its project";
    // The command turns the camera towards the clicked face. The view is put back afterwards,
    // because the clicks that follow are meant for the view from above.
    const auto above = camera().parameters();
    Tests::run(L"Commands.Start LookAtCommand");
    EXPECT_NE(runningId(), L"LookAtCommand")
        << "the clicked face is known, so the command must not ask for one";
    camera().parameters(above);
    Tests::run(L"Commands.Start DeleteCommand");
    EXPECT_TRUE(inserted->isDeleted());

    // The Move command is also offered for a body in a component, and moves that component. The plate is in
    // none.
    click(at(4, 0));
    ASSERT_EQ(selected(), Objects{knobBody()});
    click(at(7, 3));
    EXPECT_FALSE(isOffered(L"MoveCommand"));
    click(at(4, 0));
    // The body of the knob is selected here. The command replaces it with the instance through
    // which it was clicked, the right one, since a move changes the place of the whole instance.
    Tests::run(L"Commands.Start MoveCommand");
    EXPECT_EQ(selected(), Objects{design->right}) << "the user must see what will move";
    // Selecting another component while Move is running ends the command. The values in its dialog
    // still belong to the first component.
    Ku::SelectionMgr::activeSessionSelectionSet()->set(
        {Ks::LogicalSelection::make(Ks::ObjectPath(design->left))});
    EXPECT_NE(runningId(), L"MoveCommand") << "the numbers would move a component that isn't highlighted";
}

TEST_F(Editing, AnInsertedDesignIsSeenWhereverTheUserLooks) {
    const auto file = Tests::newFolder() / "plate.v3d";
    Ks::Status status;
    ASSERT_TRUE(Tests::Design().document->saveCopyAs(Ks::ToIString(file), status));
    // Each view gives the x that the camera looks at, the width and height it shows, and whether
    // an import may leave it alone. At 0 with an extent of 30 the design is in plain sight. The
    // others look 500 to the side, from so far out that it is a dot, or so closely that only a
    // spot of it fills the view.
    const struct {
        double x, extent;
        bool stays;
    } views[] = {{0, 30, true}, {500, 30, false}, {0, 1e5, false}, {3, 0.001, false}};
    for (const auto& view : views) {
        Ks::Scene::CameraParameters before = camera().parameters();
        // Position and target get the same x, so the camera is shifted sideways without being
        // turned.
        before.position.x = before.target.x = view.x;
        before.extentsWidth = before.extentsHeight = view.extent;
        camera().parameters(before);
        Tests::run(L"Commands.Start VeltraImportCommand path string::" + Ks::ToIString(file));
        EXPECT_EQ(camera().parameters() == before, view.stays) << view.x << ' ' << view.extent;
        EXPECT_NEAR(camera().target().x, 0, 1);
        // Allows a width from 5 to 35, so the untouched view with 30 passes, and so does one that
        // was fitted to the design. The three bad views are far outside this range.
        EXPECT_NEAR(camera().extentsWidth(), 20, 15);
    }
}

TEST_F(Editing, TheListOfStepsGoesAsFarAsTheChosenOne) {
    // Makes 40 steps, named from Name0 to Name39, which is more than the list shows. It holds the
    // latest 30, with the newest first.
    for (int i = 0; i < 40; ++i) {
        click(at(7, 3));
        Tests::run(L"KuCommands.RenameCommand Name" + std::to_wstring(i));
    }
    auto* list =
        dynamic_cast<Ku::ListControl*>(Ku::CmdDefUIUtility::inputControl(command(L"UndoDropDownCommand")));
    ASSERT_TRUE(list);
    EXPECT_EQ(list->items().size(), 30u);
    EXPECT_EQ(list->items().front()->name(), L"Undo Rename");
    // Choosing an entry undoes all steps down to and including it. Entry 4 is the fifth, so Name39
    // to Name35 are taken back and Name34 remains.
    list->choose(list->items()[4]);
    EXPECT_EQ(design->plate->name(), L"Name34");
    auto* redo =
        dynamic_cast<Ku::ListControl*>(Ku::CmdDefUIUtility::inputControl(command(L"RedoDropDownCommand")));
    EXPECT_EQ(redo->items().size(), 5u);
    // The list for redo starts with the step undone last. Entry 1 is its second, so Name35 and
    // Name36 come back.
    redo->choose(redo->items()[1]);
    EXPECT_EQ(design->plate->name(), L"Name36");
}

TEST_F(Editing, StepsOfAGroupStandBelowAHeading) {
    for (int i = 0; i < 3; ++i)
        Tests::run(L"KuCommands.AddNamedViewCmd");
    auto* list =
        dynamic_cast<Ku::ListControl*>(Ku::CmdDefUIUtility::inputControl(command(L"UndoDropDownCommand")));
    // Three steps make at least four entries, because the group adds its heading in front.
    ASSERT_GE(list->items().size(), 4u);
    EXPECT_EQ(list->items()[0]->name(), L"Undo Named Views");
    // Entry 0 is the heading, so entry 2 is the second step, and two steps are undone. Counting by
    // the position in the list would undo three.
    list->choose(list->items()[2]);
    EXPECT_EQ(design->document->transactionMgr()->sessionTransaction()->undoneChanges().size(), 2u)
        << "the heading of the list must not count as a step";

    const Tests::Design other;
    Ku::SessionMgr::open(other.document.get())->documentSession()->activateDocument();
    Ks::TransactionScope step(other.document->transactionMgr(), L"Paint");
    other.plate->color({1, 0, 0});
    step.commit();
    // Asking for the control fills it with the history of the design that is active now. It is the
    // same control as before, so the pointer from above shows the new entries.
    Ku::CmdDefUIUtility::inputControl(command(L"UndoDropDownCommand"));
    EXPECT_EQ(list->items()[0]->name(), L"Undo Paint") << "each design must have its own history";
}

TEST_F(Editing, AScriptThatEndsMoveKeepsWhatTheUserIsTyping) {
    // The values are 5, 6 and 7 in the three rounds. As each differs from the one before, a round
    // in which the typed value is lost can't pass with what is left of the last one.
    double typed = 5;
    for (const wchar_t* const line :
         {L"Document.PartNumber P-1", L"Selections.Set \"\"", L"Commands.Start CommitCommand"}) {
        Ku::SelectionMgr::activeSessionSelectionSet()->set(
            {Ks::LogicalSelection::make(Ks::ObjectPath(design->left))});
        Tests::run(L"Commands.Start MoveCommand");
        auto* const move = Ku::InteractiveCommandBaseUtil::activeInteractiveCommand();
        ASSERT_TRUE(move);
        auto* const y = Ks::query<Ku::RealValueCommandInput>(move->commandInputSet()->find(L"MoveY"));
        // Stands for a field whose text has not been taken over yet: the command calls this when
        // it needs the value. The lambda copies the number, so the increment at the end of the
        // round doesn't change it.
        move->getCmdUIData()->takeTyped = [=] { y->change(typed, Ku::CommandInputEvent::inDialog); };
        Tests::run(line);
        EXPECT_NE(runningId(), L"MoveCommand") << line;
        EXPECT_DOUBLE_EQ(design->left->transform().origin().y, typed++) << line;
    }
    // The script's own line must have worked too, besides ending the command.
    EXPECT_EQ(Tests::run(L"Document.PartNumber"), "P-1");
}

TEST_F(Editing, CancellingMoveLeavesTheMovementBeforeIt) {
    Ku::SelectionMgr::activeSessionSelectionSet()->set(
        {Ks::LogicalSelection::make(Ks::ObjectPath(design->left))});
    for (const wchar_t* const line : {L"Commands.Start MoveCommand", L"Commands.SetInput MoveY \"50 mm\"",
                                      L"Commands.Start MoveCommand", L"Commands.SetInput MoveX \"70 mm\""})
        Tests::run(line);
    // The second start of Move has ended the first and kept its y of 5. The inputs are positions,
    // not distances, so "70 mm" gives an x of 7 wherever the component stood.
    EXPECT_EQ(design->left->transform().origin(), DrGePoint3d(7, 5, 1));
    Tests::run(L"Commands.Start CancelCommand");
    EXPECT_DOUBLE_EQ(design->left->transform().origin().y, 5);
}

TEST_F(Editing, ADraggedComponentFollowsTheMouseOrTheGrid) {
    const auto* const adapter = Ks::query<Ks::Comp::ComponentAssetAdapter>(design->asset->adapter());
    auto* const pin = adapter->newComponent(L"Pin");
    design->asset->create<Ks::Geometry::Body>(pin, L"Pin")->mesh(Ks::Shapes::box({-1, -1, 0}, {1, 1, 9}));
    // The pin is inserted into the knob, away from its origin, so it moves inside a component that
    // has a place of its own. A drag has to be converted from the design into the space of that
    // component.
    auto* const inner = adapter->insert(pin, design->knob, DrGeMatrix3d::translation({0.3, 0.7, 0}));
    const Ks::ObjectPath path = Ks::ObjectPath(design->left).child(inner);
    // Gives the origin of the pin in the coordinates of the design. Its own transform only places
    // it within the knob, and the transform of the path adds the place of the left instance.
    const auto place = [&] { return path.transform() * inner->transform().origin(); };
    // Returns how far the pin has moved.
    const auto dragBy = [&](QPoint pixels) {
        Ku::SelectionMgr::activeSessionSelectionSet()->set({Ks::LogicalSelection::make(path)});
        Tests::run(L"Commands.Start MoveCommand");
        const DrGePoint3d before = place();
        const QPoint from = at(before.x, before.y);
        mouse(Ku::MouseScript::down, from, Qt::LeftButton);
        // The first move goes 60 pixels away in both directions, so this counts as a drag even if
        // the mouse then returns to where it began. Both moves are sent with the button held down.
        for (const QPoint to : {from + QPoint(60, 60), from + pixels})
            mouse(Ku::MouseScript::move, to, Qt::LeftButton);
        mouse(Ku::MouseScript::up, from + pixels, Qt::LeftButton);
        Tests::run(L"Commands.Start CommitCommand");
        return place() - before;
    };
    EXPECT_LT(dragBy({0, 0}).length(), 1e-6) << "the mouse is back at the beginning";

    auto& snaps = *Ku::Inference::SnapAndGridManager::get();
    snaps.gridSnappingOn(true);
    // The distance of the grid lines depends on the view and on the size of the canvas, so it is
    // read from the grid that is shown now instead of being assumed.
    const double step =
        Ks::Scene::Grid::of(*canvas->view()->modelFragment(), {canvas->width(), canvas->height()}).minor;
    for (const double angle : {0.0, 0.5}) {
        // Places the left instance off the grid, and in the second round also turned by 0.5
        // radians. Snapping must follow the grid of the design, not the axes or the origin of the
        // turned component. At angle 0 the pin starts at x = -4.34 + 0.3 = -4.04.
        design->left->transform(DrGeMatrix3d::translation({-4.34, 0.21, 1}) *
                                DrGeMatrix3d::rotation(angle, DrGeVector3d::kZAxis));
        const DrGeVector3d way = dragBy({50, 0});
        EXPECT_GT(way.x, step / 2);
        // The remainder is the signed distance to the nearest grid line, so a place slightly below
        // a line passes as well as one slightly above it.
        EXPECT_NEAR(std::remainder(place().x, step), 0, 1e-6) << "it must stand on the grid that is seen";
        // Only the direction of the drag snaps. The y of the pin must stay as it was, even if it
        // lies between two grid lines.
        EXPECT_NEAR(way.y, 0, 1e-6) << "it was only dragged to the right";
    }
    // The manager is shared and outlives this test, so snapping is turned off again for the tests
    // that follow.
    snaps.gridSnappingOn(false);
}

TEST_F(Editing, MoveShowsMetresAsExactlyAsMillimetres) {
    Ks::CommonData::CommonDataAssetSettings::of(design->asset)->activeUnitSystem(L"m");
    // The length is 12.3456 in the units of the design, which is 123.456 mm or 0.123456 m. Metres
    // need three more decimals than millimetres to show the same place, and with fewer of them the
    // field would show a rounded one.
    design->left->transform(DrGeMatrix3d::translation({12.3456, 0, 0}));
    Ku::SelectionMgr::activeSessionSelectionSet()->set(
        {Ks::LogicalSelection::make(Ks::ObjectPath(design->left))});
    Tests::run(L"Commands.Start MoveCommand");
    auto* const move = Ku::InteractiveCommandBaseUtil::activeInteractiveCommand();
    ASSERT_TRUE(move);
    const auto* const x = Ks::query<Ku::RealValueCommandInput>(move->commandInputSet()->find(L"MoveX"));
    EXPECT_EQ(x->displayText(), L"0.123456 m");
}

TEST_F(Editing, MovingIsOneStepThatIsUndoneInPartsMeanwhile) {
    // Starts Move for the left instance. The assertion only leaves this lambda, not the test, so
    // after a failure the steps that follow still run.
    const auto start = [this] {
        Ku::SelectionMgr::activeSessionSelectionSet()->set(
            {Ks::LogicalSelection::make(Ks::ObjectPath(design->left))});
        Tests::run(L"Commands.Start MoveCommand");
        ASSERT_EQ(runningId(), L"MoveCommand");
    };
    const auto place = [this] { return design->left->transform().origin(); };
    const DrGePoint3d home = place();
    // Leaves an undone rename behind, which could be redone. That makes the check below
    // meaningful: Redo has something to offer and must still be withheld while Move is running.
    click(at(7, 3));
    Tests::run(L"KuCommands.RenameCommand Cover");
    Tests::run(L"Commands.Start UndoCommand");

    EXPECT_THAT(Tests::run(L"Store.PickerAddIn /leave"), testing::HasSubstr("may be left"));
    start();
    EXPECT_FALSE(isOffered(L"UndoCommand") || isOffered(L"RedoCommand"))
        << "while the command runs, earlier steps can't be undone";
    // This input is the first step inside the command, and the drag that follows is the second.
    // Undo and Redo work on these inner steps as long as the command runs.
    Tests::run(L"Commands.SetInput MoveY \"50 mm\"");
    EXPECT_DOUBLE_EQ(place().y, 5);
    drag(at(home.x, 5), at(home.x + 2, 5), Qt::LeftButton);
    const DrGePoint3d dragged = place();
    EXPECT_NEAR(dragged.x, home.x + 2, 0.1);
    EXPECT_DOUBLE_EQ(dragged.z, home.z) << "seen from above, a drag must not change the height";
    auto* const list =
        dynamic_cast<Ku::ListControl*>(Ku::CmdDefUIUtility::inputControl(command(L"UndoDropDownCommand")));
    ASSERT_EQ(list->items().size(), 2u);
    EXPECT_EQ(list->items()[0]->name(), L"Undo Move - Step 2");
    EXPECT_EQ(Ku::Commands::CommandUtilities::makeText(true), L"Move - Step 2");
    // Takes back the drag only. The command keeps running, so the drag can be redone as well.
    Tests::run(L"Commands.Start UndoCommand");
    EXPECT_DOUBLE_EQ(place().x, home.x);
    EXPECT_EQ(Ku::Commands::CommandUtilities::makeText(false), L"Move - Step 2");
    Tests::run(L"Commands.Start RedoCommand");
    EXPECT_EQ(place(), dragged);
    EXPECT_EQ(runningId(), L"MoveCommand");
    // Cancelling takes back all inner steps at once and leaves nothing to redo, not even the
    // rename from the beginning.
    Tests::run(L"Commands.Start CancelCommand");
    EXPECT_EQ(place(), home);
    EXPECT_FALSE(isOffered(L"RedoCommand"));

    start();
    Tests::run(L"Commands.SetInput MoveY \"50 mm\"");
    Tests::run(L"Commands.SetInput MoveY \"60 mm\"");
    // Marks the design as saved while the command is still running. When the command then ends,
    // its two inputs are joined into one step, and this must not count as a new change.
    design->document->clearChange();
    Tests::run(L"Commands.Start DefineGridCmd");
    EXPECT_FALSE(design->document->isDirty()) << "the design was just saved";
    EXPECT_DOUBLE_EQ(place().y, 6) << "another command must end the movement without undoing it";
    EXPECT_EQ(Ku::Commands::CommandUtilities::makeText(true), L"Move");
    // One undo goes back from 6 past 5 to the start, because both inputs now belong to the same
    // step.
    Tests::run(L"Commands.Start UndoCommand");
    EXPECT_EQ(place(), home);

    start();
    Tests::run(L"Commands.SetInput MoveY \"50 mm\"");
    Tests::run(L"Commands.Start ActivateEnvironmentCommand Environment string::VeltraRenderEnvironment");
    Tests::run(L"Commands.Start ActivateEnvironmentCommand Environment string::VeltraSolidEnvironment");
    EXPECT_DOUBLE_EQ(place().y, 5) << "another workspace must end the movement without undoing it";
    start();
    Tests::run(L"Commands.SetInput MoveY \"60 mm\"");
    Tests::run(L"Commands.SetInput MoveY \"70 mm\"");
    // Deleting ends the command first and keeps its place, which makes two steps. The first undo
    // brings the component back at 7, the second takes back the movement from 5 to 6 and 7 as a
    // whole.
    Tests::run(L"Commands.Start DeleteCommand");
    EXPECT_NE(runningId(), L"MoveCommand");
    Tests::run(L"Commands.Start UndoCommand");
    EXPECT_DOUBLE_EQ(place().y, 7) << "the deletion must be a separate step";
    Tests::run(L"Commands.Start UndoCommand");
    EXPECT_DOUBLE_EQ(place().y, 5) << "the whole movement must be one step";

    start();
    Tests::run(L"Commands.SetInput MoveY 1e300");
    EXPECT_DOUBLE_EQ(place().y, 5) << "a position that could not be saved must be refused";
    const auto above = camera().parameters();
    // A camera in perspective, low behind the component and aimed at it, so that the component is
    // at the centre of the canvas and the horizon is in reach of the mouse.
    auto low = above;
    low.position = {place().x, -25, 20};
    low.target = place();
    low.up = {0, 0, 1};
    camera().parameters(low.in(Ks::Scene::EProjection::perspective));
    const QPoint centre = canvas->rect().center();
    // Drags upwards by twice the height of the canvas. Up there the line of sight no longer meets
    // the plane of the movement in front of the camera but behind it, so taking that point would
    // send the component backwards and give a y below 5.
    drag(centre, centre - QPoint(0, 2 * canvas->height()), Qt::LeftButton);
    EXPECT_GT(place().y, 5) << "a drag above the horizon must not move the component behind the camera";
    // The camera is put back before at() is used again for the drag in the recording.
    camera().parameters(above);
    Tests::run(L"Commands.Start CancelCommand");

    const auto recording = Tests::newFolder() / "move.txt";
    ASSERT_TRUE(Ks::TranscriptMgr::get()->startRecording(recording).isOk());
    start();
    drag(at(home.x, 5), at(home.x + 2, 3), Qt::LeftButton);
    Tests::run(L"Commands.Start CommitCommand");
    Ks::TranscriptMgr::get()->endRecording();
    const DrGePoint3d recorded = place();
    EXPECT_NEAR(recorded.y, 3, 0.1);
    // Goes back to the state in which the recording began, so that the replay has to make the same
    // movement again.
    Tests::run(L"Commands.Start UndoCommand");
    Ks::Status status;
    Ks::TranscriptMgr::get()->replay(recording, status);
    // The mouse reaches its aim only to about a pixel, hence the 0.1 above. The recording must
    // give the very place that was reached, so the tolerance here is much smaller.
    EXPECT_LT(place().distanceTo(recorded), 1e-6) << Ks::ToHString(status.toString());
}

TEST_F(Editing, UndoingAllSinceTheSaveLeavesTheDesignUnchanged) {
    Ks::Document& document = *design->document;
    Ks::TransactionMgr& history = *document.transactionMgr();
    const auto rename = [this](const Ks::IString& name) {
        click(at(7, 3));
        Tests::run(L"KuCommands.RenameCommand " + name);
    };
    rename(L"Saved");
    // Marks the present state as saved. From here on, the design counts as changed whenever its
    // history stands at another step, whether earlier or later.
    document.clearChange();
    rename(L"Later");
    ASSERT_TRUE(document.isDirty());
    history.undo();
    EXPECT_FALSE(document.isDirty());
    history.undo();
    EXPECT_TRUE(document.isDirty()) << "undoing a step from before the save must count as a change";
    history.redo();
    EXPECT_FALSE(document.isDirty());

    rename(L"Again");
    // Sets the name directly, without a step. The undo then leads back to the step of the save,
    // but the design is no longer what it was when it was saved.
    design->plate->name(L"Outside");
    history.undo();
    EXPECT_TRUE(document.isDirty())
        << "the change was made outside the history, so undoing a step can't remove it";
}

TEST_F(Editing, TheRightButtonSelectsAndEscapeDeselects) {
    // Sends press and release through the event source, each with the point in screen and in
    // canvas coordinates. The canvas is looked up each time, since it must be the active one.
    const auto rightClick = [](QPoint point) {
        for (const auto fire : {&Ku::MouseEventSource::fireMouseDown, &Ku::MouseEventSource::fireMouseUp}) {
            auto* const canvas = Ku::SceneUtilities::getActiveGraphicsCanvas();
            Ku::MouseEvent event(canvas, canvas->mapToGlobal(point), point, Qt::RightButton, 0);
            (Ku::MouseEventSource::get()->*fire)(event);
        }
    };
    // In some navigation modes the right button also turns the view.
    auto& habits = Ku::UIBaseOptionGroup::get()->mouseNavigationMode;
    for (const auto mode : {Ku::UIBaseOptionGroup::buildlet, Ku::UIBaseOptionGroup::veltra}) {
        habits(mode);
        // The plate is still selected from the first round and has to go, or the second mode would
        // pass without selecting anything.
        Ku::SelectionMgr::activeSessionSelectionSet()->clear();
        rightClick(at(7, 3));
        EXPECT_EQ(selected(), Objects{design->plate});
    }
    // The option is shared by the whole application, so it gets its default back before anything
    // else is tested.
    habits.reset();
    click(at(4, 0), Qt::ControlModifier);
    rightClick(at(7, 3));
    EXPECT_EQ(selected().size(), 2u) << "a right click on a selected object must keep the whole selection";
    Ku::KeyEvent escape(Qt::Key_Escape, 0);
    Ku::KeyEventSource::get()->fireKeyPress(escape);
    EXPECT_EQ(selected(), Objects{});
}

TEST_F(Editing, WhatWasCutIsPastedIntoTheSelectedComponent) {
    EXPECT_FALSE(isOffered(L"PasteCommand"));
    click(at(7, 3));
    Tests::run(L"KuCommands.CutCmd");
    // Turns the target by a quarter, so that the plate only stays in its place if the paste
    // converts it into the space of the knob. A quarter turn also keeps the bounding boxes exact.
    // At another angle the transformed box would be larger than the plate.
    design->left->transform(DrGeMatrix3d::translation({-4, 0, 1}) *
                            DrGeMatrix3d::rotation(std::numbers::pi / 2, DrGeVector3d::kZAxis));
    const Ks::BBox before = design->plate->bounds();
    auto* const selection = Ku::SelectionMgr::activeSessionSelectionSet();
    // An instance is selected, but what is pasted goes into the component it shows. The plate
    // therefore ends up in the knob.
    selection->set({Ks::LogicalSelection::make(Ks::ObjectPath({Ks::StrongRef<Ks::Entity>(design->left)}))});
    Tests::run(L"Commands.Start PasteCommand");
    EXPECT_EQ(design->plate->parent(), design->knob);
    const Ks::BBox after = design->plate->bounds().transformedBy(design->left->transform());
    EXPECT_LT((after.minPt() - before.minPt()).length(), 1e-5) << "it must stay in its place";
    EXPECT_LT((after.maxPt() - before.maxPt()).length(), 1e-5);
    EXPECT_FALSE(isOffered(L"PasteCommand")) << "after a cut and a paste, there is nothing left to paste";
    Tests::run(L"Commands.Start UndoCommand");
    EXPECT_EQ(design->plate->parent(), design->root);

    // Before a component is pasted, a search makes sure that it doesn't contain the target. This search must
    // also end when two designs contain each other.
    const Tests::Design other;
    const auto adapterOf = [](const Tests::Design& each) {
        return Ks::query<Ks::Comp::ComponentAssetAdapter>(each.asset->adapter());
    };
    auto* const inserted = adapterOf(*design)->insert(other.document.get(), design->root, {});
    // Closes the circle: each design now holds an instance of the other, so a search that follows
    // instances without remembering where it has been would never come to an end.
    adapterOf(other)->insert(design->document.get(), other.root, {});
    auto* const holder = adapterOf(*design)->newComponent(L"Holder");
    Ks::Status status;
    Ks::PasteRequest(design->asset, holder, {Ks::ObjectPath(inserted)}, true).execute(status);
    EXPECT_EQ(inserted->parent(), holder);
    // Another instance of the same design in the root gets the name that the first had before it
    // moved to the holder. Pasted into the same holder, the two would have equal names, so the
    // second must take the next number.
    auto* const second = adapterOf(*design)->insert(other.document.get(), design->root, {});
    ASSERT_EQ(second->name(), inserted->name());
    Ks::PasteRequest(design->asset, holder, {Ks::ObjectPath(second)}, true).execute(status);
    EXPECT_TRUE(second->name().ends_with(L":2")) << Ks::ToHString(second->name());
}

TEST_F(Editing, WhatWasCutStandsWhereItStoodAfterThePaste) {
    using Ks::Comp::Component;
    // Makes a new component with one box in it and inserts it. The sides 1, 2 and 3 put the centre
    // at (0.5, 1, 1.5), away from the origin on each axis, so a wrong turn or shift shows in the
    // position of the centre.
    const auto add = [this](const wchar_t* name, Component* into, const DrGeVector3d& place) {
        auto* const adapter = Ks::query<Ks::Comp::ComponentAssetAdapter>(design->asset->adapter());
        Component* const component = adapter->newComponent(name);
        design->asset->create<Ks::Geometry::Body>(component, name)
            ->mesh(Ks::Shapes::box({0, 0, 0}, {1, 2, 3}));
        return adapter->insert(component, into, DrGeMatrix3d::translation(place));
    };
    const auto* const box = add(L"Box", design->root, {20, 0, 0});
    const auto* const tray = add(L"Tray", design->root, {0, 0, 5});
    const auto* const cup = add(L"Cup", tray->targetComponent(), {0, 3, 0});
    const auto* const spoon = add(L"Spoon", cup->targetComponent(), {0.5, 0, 0});
    const auto* const pin = add(L"Pin", design->knob, {0, 0, 4});
    // Writes a path as the selection command takes it, with the ids from the outside to the
    // inside: the ids 12 and 15 become "12/15".
    const auto path = [](std::initializer_list<const Ks::Entity*> way) {
        Ks::IString ids;
        for (const Ks::Entity* entity : way)
            ids += (ids.empty() ? L"" : L"/") + std::to_wstring(entity->id());
        return ids;
    };
    using Places = std::multiset<std::array<long, 3>>;
    // Collects the centres of all bodies as they stand in the design, going down through the
    // instances. The centre of the spoon's body is at (0.5, 1, 1.5) in its component. With the
    // shifts of the spoon, the cup and the tray it becomes (1, 4, 6.5), which is stored as {1000,
    // 4000, 6500}. Rounding to thousandths absorbs small errors, and a multiset still counts
    // bodies that share a centre.
    const std::function<void(const Component&, const DrGeMatrix3d&, Places&)> collect =
        [&](const Component& component, const DrGeMatrix3d& space, Places& places) {
            for (const auto* body : component.bodies()) {
                const DrGePoint3d at = space * body->bounds().midPt();
                places.insert({std::lround(at.x * 1000), std::lround(at.y * 1000), std::lround(at.z * 1000)});
            }
            for (const auto* instance : component.instances())
                collect(*instance->targetComponent(), space * instance->transform(), places);
        };
    const auto places = [&] {
        Places all;
        collect(*design->root, {}, all);
        return all;
    };

    const Ks::IString select = L"Selections.Set ", cut = L"KuCommands.CutCmd",
                      undo = L"Commands.Start UndoCommand", paste = L"Commands.Start PasteCommand",
                      remove = L"Commands.Start DeleteCommand";
    const Ks::IString inTray = path({tray, cup}), inCup = path({tray, cup, spoon});
    // There is one pin in the knob, but it is seen twice, through the left and the right instance.
    // As all places must be the same after the paste, the pin has to stand in the box at both of
    // them. Two paths need quotes because a space separates them.
    const Ks::IString bothPins = L'"' + path({design->left, pin}) + L' ' + path({design->right, pin}) + L'"';
    // The cup is inside the tray, so it is named twice here: on its own and as a part of the tray.
    // It must stay in the tray and move along with it, not be taken out beside it.
    const Ks::IString trayAndCup = L'"' + path({tray}) + L' ' + inTray + L'"';
    const struct {
        const char* what;
        // The steps before the paste. Some of them leave the cut object elsewhere than it was when
        // it was cut: the cup is cut from the box, for instance, and then Undo takes it back to
        // the tray. The paste has to find it where it is now.
        std::vector<Ks::IString> lines;
        // The path to select before the paste. An empty one selects nothing, and the paste then
        // goes into the root.
        Ks::IString target;
        const Ks::Entity *moved, *holder;
    } cases[] = {
        {"one", {select + inTray, cut}, path({box}), cup, box->targetComponent()},
        {"nested two deep", {select + inCup, cut}, L"", spoon, design->root},
        {"from two instances of its component",
         {select + bothPins, cut},
         path({box}),
         pin,
         box->targetComponent()},
        {"with the component around it",
         {select + trayAndCup, cut},
         path({box}),
         cup,
         tray->targetComponent()},
        {"after Undo has taken it to another component",
         {select + inTray, cut, select + path({box}), paste, select + path({box, cup}), cut, undo},
         L"",
         cup,
         design->root},
        {"after the component around it was put into another one",
         {select + path({tray}), cut, select + path({box}), paste, select + path({box, tray, cup}), cut,
          undo},
         path({box}),
         cup,
         box->targetComponent()},
        {"after the component around it was moved",
         {select + inTray, cut, select + path({tray}), L"Commands.Start MoveCommand",
          L"Commands.SetInput MoveX \"70 mm\"", L"Commands.Start CommitCommand"},
         path({box}),
         cup,
         box->targetComponent()},
        {"after another part was deleted",
         {select + L'"' + inCup + L' ' + path({design->right}) + L'"', cut, select + path({design->right}),
          remove},
         path({box}),
         spoon,
         box->targetComponent()},
    };
    const Places untouched = places();
    Ks::TransactionMgr& history = *design->document->transactionMgr();
    // Forgets the steps that built the parts. The undo at the end of each case then goes back
    // exactly to this state and not beyond it.
    history.trimUndo();
    for (const auto& [what, lines, target, moved, holder] : cases) {
        SCOPED_TRACE(what);
        for (const Ks::IString& line : lines)
            Tests::run(line);
        // Taken after the steps of the case, not before them, because some of these move or delete
        // something themselves. Only the paste must leave the places alone.
        const Places before = places();
        Tests::run(select + target);
        Tests::run(paste);
        EXPECT_EQ(moved->parent(), holder);
        EXPECT_EQ(places(), before);
        // Undoes as many steps as the case has made. The next case relies on the untouched design,
        // so a difference here ends the test.
        history.undo(int(history.sessionTransaction()->doneChanges().size()));
        ASSERT_EQ(places(), untouched);
    }
}

TEST_F(Editing, WhatIsSelectedStaysSelectedInAnotherComponent) {
    const auto select = [](const Ks::ObjectPath& path) {
        Ku::SelectionMgr::activeSessionSelectionSet()->set({Ks::LogicalSelection::make(path)});
    };
    select(Ks::ObjectPath(design->plate));
    Tests::run(L"KuCommands.CutCmd");
    select(Ks::ObjectPath(design->left));
    Tests::run(L"Commands.Start PasteCommand");
    // The plate is now selected by its path through the left instance. The undo moves it back to
    // the root, where this path leads nowhere, so the selection has to change to the new one.
    select(Ks::ObjectPath(design->left).child(design->plate));
    Tests::run(L"Commands.Start UndoCommand");
    EXPECT_EQ(Ku::SelectionMgr::activeSessionSelectionSet()->paths(),
              std::vector{Ks::ObjectPath(design->plate)});
}

TEST_F(Editing, WhatWasCutAndIsStillSelectedIsPastedBesideItsPlace) {
    const Tests::Design other;
    const auto insert = [&](Ks::Comp::Component* into) {
        return Ks::query<Ks::Comp::ComponentAssetAdapter>(design->asset->adapter())
            ->insert(other.document.get(), into, {});
    };
    // Two instances of the other design stand in the root and a third in the knob. None of them
    // can take in a pasted object, since what they show belongs to the other design. Selecting one
    // must lead to the component around it.
    const Ks::ObjectPath part(insert(design->root)), neighbour(insert(design->root));
    const Ks::ObjectPath inner = Ks::ObjectPath(design->left).child(insert(design->knob));
    const struct {
        Ks::ObjectPath cut, selected;
        // The component that must hold the object after the paste. If the selection is what was
        // cut or lies inside it, this is the place it came from, as nothing can be pasted into
        // itself. Otherwise it is the nearest component of this design around the selection.
        Ks::Entity* holder;
    } cases[] = {
        {part, part, design->root},
        {inner, inner, design->knob},
        {Ks::ObjectPath(design->left), Ks::ObjectPath(design->left), design->root},
        {Ks::ObjectPath(design->left), inner, design->root},
        {part, inner, design->knob},
        {part, neighbour, design->root},
        {inner, neighbour.child(other.plate), design->root},
    };
    auto* const selection = Ku::SelectionMgr::activeSessionSelectionSet();
    // Nothing is undone between the rounds, so they build on each other: the fifth moves the part
    // into the knob, and the sixth has to bring it back to the root.
    for (const auto& [cut, selected, holder] : cases) {
        Ks::Entity* const moved = cut.leaf();
        selection->set({Ks::LogicalSelection::make(cut)});
        Tests::run(L"KuCommands.CutCmd");
        selection->set({Ks::LogicalSelection::make(selected)});
        Tests::run(L"Commands.Start PasteCommand");
        EXPECT_EQ(moved->parent(), holder);
    }
}

TEST_F(Editing, CutPutsWhatCanBeMovedOnTheClipboard) {
    click(at(7, 3));
    Tests::run(L"KuCommands.CutCmd");
    // A reference to the clipboard's own list, not a copy, so the check at the end sees what the
    // second cut has done to it.
    const auto& entries = Ku::SessionMgr::globalClipboard()->entries();
    ASSERT_EQ(entries.size(), 1u);
    EXPECT_EQ(entries[0].path.leaf(), design->plate);
    EXPECT_TRUE(entries[0].cut);
    // A cut only marks the object. It stays in the design until it is pasted, so a cut without a
    // paste loses nothing.
    EXPECT_FALSE(design->plate->isDeleted());

    // The root is itself shown by an instance at the top level, which has no parent. It is found
    // by its type among the objects there.
    const auto top = design->asset->children(nullptr);
    const auto root = std::ranges::find_if(
        top, [](Ks::Entity* each) { return Ks::query<Ks::Comp::ComponentInstance>(each) != nullptr; });
    ASSERT_NE(root, top.end());
    Ku::SelectionMgr::activeSessionSelectionSet()->set({Ks::LogicalSelection::make(Ks::ObjectPath(*root))});
    EXPECT_NE(Ks::TextCommandMgr::get()->executeCommand(L"KuCommands.CutCmd").code, 0);
    // The failed cut also empties the clipboard. If the plate were still on it, the next paste
    // would move something other than what the user has just tried to cut.
    EXPECT_TRUE(entries.empty()) << "the root component can't be cut";
}

TEST_F(Editing, RecordedClicksSelectTheSameAgain) {
    const auto recording = Tests::newFolder() / "clicks.txt";
    ASSERT_TRUE(Ks::TranscriptMgr::get()->startRecording(recording).isOk());
    Tests::run(L"Transcripting.RecordSelectMouseEvent /on");
    click(at(7, 3));
    click(at(-4, 0), Qt::ControlModifier);
    Tests::run(L"Transcripting.RecordSelectMouseEvent /off");
    Ks::TranscriptMgr::get()->endRecording();
    const auto picked = selected();
    ASSERT_EQ(picked.size(), 2u);
    // Clears the selection, so that the comparison below can't succeed with what the clicks
    // themselves have left behind.
    Tests::run(L"Selections.Set");
    Ks::Status status;
    Ks::TranscriptMgr::get()->replay(recording, status);
    EXPECT_EQ(selected(), picked) << *Ks::FileUtil::readTextFile(recording);
}

TEST_F(Editing, RepeatIsCalledAfterTheLastCommand) {
    // A click on the button doesn't make Fit the command to repeat, while the text command further
    // down does.
    command(L"FitCommand")->onClicked();
    EXPECT_FALSE(isOffered(L"RepeatCommand"))
        << "Fit only changes the view, so it must not be offered for repetition after a click";
    Tests::run(L"Commands.Start FitCommand");
    // Zooms in, so that the view is narrower than the fitted one. The repeated Fit then has to
    // make it wider, which shows that the command has really run.
    camera().zoom(0.2);
    const double width = camera().extentsWidth();
    // The mouse is over the canvas but not over the design. The component browser can float at this place, so
    // its menu is tested here too.
    camera().dolly({100, 0, 0});
    QCursor::setPos(canvas->mapToGlobal(canvas->rect().center()));
    auto context = Ku::CommandContext::activeContext(Ku::CommandContext::contextMenu);
    QMenu onCanvas, inBrowser;
    Ku::Menus::fillContextMenu(&onCanvas, context);
    // This argument marks the menu as that of the browser. Commands for the view are left out
    // there, even though the mouse is at the same place.
    context.addArgument(Ku::BrowserManager::DISABLE_FINDINBROWSER_FLAG, 1);
    Ku::Menus::fillContextMenu(&inBrowser, context);
    auto* const repeat = onCanvas.findChild<QAction*>("RepeatCommand");
    ASSERT_TRUE(repeat);
    EXPECT_EQ(repeat->text(), "Repeat Fit");
    repeat->trigger();
    EXPECT_GT(camera().extentsWidth(), width);

    for (const char* id : {"RepeatCommand", "PanCommand", "ZoomCommand", "SetOrbitCenterCommand"}) {
        EXPECT_TRUE(onCanvas.findChild<QAction*>(id)) << id;
        EXPECT_FALSE(inBrowser.findChild<QAction*>(id)) << id;
    }
}

// After random edits, undoing all steps must restore the same file.
TEST_F(Editing, AnyEditsUndoneGiveTheSameFile) {
    // The fixed seed gives the same edits in each run, so a failure can be repeated. The numbers
    // are used directly with a remainder, because the results of the standard distributions can
    // differ between libraries.
    std::mt19937 random(11);
    auto* history = design->document->transactionMgr();
    // Forgets the steps from before, so that the first file belongs to a history of zero steps.
    history->trimUndo();
    // Entry n is the file as it was after n steps, so there is always one entry more than there
    // are steps.
    std::vector<std::string> files{bytes()};
    design->document->clearChange();
    // The file as it was when the design last counted as saved. It is compared whenever the design
    // claims to be unchanged.
    std::string saved = files.front();
    const std::pair<double, double> places[] = {{7, 3}, {-4, 0}, {4, 0}, {0, 3}};
    const auto steps = [&] { return history->sessionTransaction()->doneChanges().size(); };
    // These commands fail if the click has left nothing selected.
    const auto attempt = [](const wchar_t* line) { Ks::TextCommandMgr::get()->executeCommand(line); };
    for (int i = 0; i < 40; ++i) {
        const auto [x, y] = places[random() % std::size(places)];
        // With Ctrl the click adds to or takes from the selection, so the commands below meet
        // none, one or several selected objects.
        click(at(x, y), random() % 2 ? int(Qt::ControlModifier) : 0);
        const auto before = steps();
        switch (random() % 9) {
            case 0:
                attempt(L"Commands.Start DeleteCommand");
                break;
            case 1:
                Tests::run(L"KuCommands.RenameCommand Part" + std::to_wstring(i));
                break;
            case 2:
                Tests::run(L"Commands.Start UndoCommand");
                break;
            case 3:
                Tests::run(L"Commands.Start RedoCommand");
                break;
            case 4:
                attempt(L"KuCommands.CutCmd");
                attempt(L"Commands.Start PasteCommand");
                break;
            case 5: {
                // Makes a step of its own around a direct change, so that the history also holds
                // one that no command has made.
                Ks::TransactionScope step(history, L"Hide");
                design->left->isVisible(!design->left->isVisible());
                step.commit();
                break;
            }
            case 6:
                Tests::run(L"KuCommands.AddNamedViewCmd");
                break;
            case 7:
                // Undo, Redo and the deletion can remove the left instance at any time, and Move
                // needs it in the design. The round then passes without an edit.
                if (design->left->isDeleted())
                    break;
                Ku::SelectionMgr::activeSessionSelectionSet()->set(
                    {Ks::LogicalSelection::make(Ks::ObjectPath(design->left))});
                Tests::run(L"Commands.Start MoveCommand");
                Tests::run(L"Commands.SetInput MoveZ " + std::to_wstring(i));
                Tests::run(random() % 2 ? L"Commands.Start CommitCommand" : L"Commands.Start CancelCommand");
                break;
            default:
                // Plays the part of a save: the present state counts as unchanged from here on,
                // and its file is kept for the comparison.
                design->document->clearChange();
                saved = bytes();
                break;
        }
        // Undo or Redo can bring the design back to the saved step, and then its file must equal
        // the saved one. The reverse isn't asked for: a design may count as changed although its
        // file is the same.
        if (!design->document->isDirty())
            EXPECT_TRUE(bytes() == saved) << "step " << i << " can't be saved";
        // After an undo, the files of the steps that are gone are dropped. A new edit or a redo
        // adds the present one. If the number of steps is the same, as after a cancelled Move,
        // nothing is kept.
        if (steps() < before)
            files.resize(steps() + 1);
        else if (steps() > before)
            files.push_back(bytes());
        // Also finds a command that makes two steps at once, because only one file would have been
        // added for them.
        ASSERT_EQ(files.size(), steps() + 1);
    }
    // Compares the present file, then undoes one step and goes on with the entry before it. With 3
    // steps there are 4 files: the loop checks those after 3, 2 and 1 steps, and the last line
    // checks the file of the beginning. On a failure only the number of steps is printed instead
    // of two whole files.
    while (files.size() > 1) {
        EXPECT_TRUE(bytes() == files.back()) << steps();
        files.pop_back();
        Tests::run(L"Commands.Start UndoCommand");
    }
    EXPECT_TRUE(bytes() == files.back());
}
