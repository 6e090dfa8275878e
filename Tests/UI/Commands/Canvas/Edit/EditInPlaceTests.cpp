/*
 * Checks how a component is edited inside an assembly: which step Undo and Redo reach when two
 * designs and their tabs are involved, when the editing ends, and what happens to open dialogs,
 * saves and recordings meanwhile. The tests mostly drive the program with command texts and then
 * compare the saved text of both designs, count their components, or ask whether a command is
 * offered. Which tab is active matters throughout, because the same Undo can reach different steps
 * in the assembly and in the component. An edit in place starts from a selected instance and lasts
 * until the end command or until that instance no longer shows the edited component.
 */
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/Transaction.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/InputControl.h"
#include "UI/Client/Sessions/SelectionMgr.h"

#include <QtWidgets/QTreeView>

using Ks::HString;
using Ks::ToHString;
using Ks::ToIString;

namespace {

/// The assembly "Rig" with the component "Arm", a design of its own.
class EditInPlace : public Tests::DesignsInProject {
protected:
    // Compares designs by what would be stored: a copy is saved into a new folder and read back as
    // text. The cast lets callers pass a const document to saveCopyAs. A file that can't be read
    // counts as empty text.
    static std::string bytes(const Ks::Document* document) {
        Ks::Status status;
        const auto file = Tests::newFolder() / "design.v3d";
        EXPECT_TRUE(const_cast<Ks::Document*>(document)->saveCopyAs(ToIString(file), status));
        return Ks::FileUtil::readTextFile(file).value_or("");
    }
    // The assembly comes first and the component second, so `before.first` in a test is the text
    // of Rig.
    std::pair<std::string, std::string> state() const { return {bytes(rig), bytes(arm)}; }
    // The value is in the design's internal centimetres: 30 typed into the dialog is read here as
    // 3.
    double offset() const {
        return Ks::CommonData::CommonDataAssetSettings::of(rig->activeAsset())->groundPlaneOffset();
    }
    // Leaves the command running with 30 entered but not committed. The caller decides what
    // happens next: a commit, a cancel or an interruption.
    static void openDialog() {
        run("Commands.Start GroundPlaneOffsetCommand");
        run("Commands.SetInput GroundPlaneOffsetAdaptiveInput false");
        run("Commands.SetInput GroundPlaneOffsetTransformInput 30");
    }
    // There may be no active command, so the pointer is tested before its definition is read.
    static bool isDialogOpen() {
        const auto* const running = Ku::CommandMgr::getActiveCommandManager(-1)->activeCommand();
        return running && running->commandDefinition()->id() == L"GroundPlaneOffsetCommand";
    }
    // The command takes its target from the selection, so the instance is selected first. The path
    // begins in Rig, whose tab has to be the active one.
    void startEditing() const {
        Ku::SelectionMgr::activeSessionSelectionSet()->set(
            {Ks::LogicalSelection::make(Ks::ObjectPath(instance))});
        run("Commands.Start EditInPlaceCmd");
    }

    // Members are initialized in the order of their declaration, so this order must stay: Rig is
    // built from Arm, and `instance` is read from Rig. Nut belongs to neither of them at first.
    Ks::Document* const nut = design("Nut");
    Ks::Document* const arm = design("Arm");
    Ks::Document* const rig = design("Rig", {arm});
    Ks::Comp::ComponentInstance* const instance = root(rig)->instances().front();
};

// Steps of the assembly and steps made in place are mixed on purpose, so that a history kept for
// one design alone would undo them in the wrong order.
TEST_F(EditInPlace, UndoAndRedoGoThroughTheChangesOfBothDesignsInTheirOrder) {
    // The path is captured by value, because the returned function runs long after the argument is
    // gone.
    const auto show = [](const Ks::ObjectPath& path) {
        return [path] { run("Transcripting.Show false " + path.toString()); };
    };
    // Goes the way of a user through the menu: the drop-down is started before its items are
    // searched. The key must be among them, as the result of the search is dereferenced at once.
    const auto hideKind = [] {
        auto* const kinds = dynamic_cast<Ku::MenuControl*>(
            Ku::CmdDefUIUtility::inputControl(command(L"VisibilityOverrideCommand")));
        kinds->handler()->onDropDownStart();
        kinds->choose(*std::ranges::find(kinds->items(), L"allWorkfeatures", &Ku::Info::key));
    };
    // Only the pointer is captured, which is enough for string literals, as they live as long as
    // the program.
    const auto line = [](const char* text) { return [text] { run(text); }; };
    const HString insertNut =
        "Commands.Start VeltraImportCommand DashboardImportFile string::" + Ks::ToHString(nut->lineageId());
    // The order of the entries counts: the last one renames the component that the one before it
    // has made, and those in place need the editing to be still on.
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"a named view of the assembly", line("KuCommands.AddNamedViewCmd")},
        {"a component inserted in place", [&] { run(insertNut); }},
        {"the assembly's ground",
         [] {
             // Without the commit the dialog would only hold the value, and there would be no step
             // to undo.
             openDialog();
             run("Commands.Start CommitCommand");
         }},
        {"a body hidden in place", show(Ks::ObjectPath(instance).child(root(arm)->bodies().front()))},
        {"a component of the assembly hidden", show(Ks::ObjectPath(instance))},
        {"the assembly's units",
         line("Commands.Start VeltraChangeActiveUnitsInternalCommand Units string::InchImperial")},
        {"another component inserted in place", [&] { run(insertNut); }},
        {"kinds of objects hidden in the assembly", hideKind},
        {"a new component made in place", line("Document.NewComponentInPlace Peg")},
        {"the new component renamed",
         [&] {
             // Evaluated when the change runs, not when the table is built. Arm then holds two
             // Nuts and the new Peg, so back() is Peg; at the start Arm has no instances at all.
             Ku::SelectionMgr::activeSessionSelectionSet()->set(
                 {Ks::LogicalSelection::make(Ks::ObjectPath(instance).child(root(arm)->instances().back()))});
             run("KuCommands.RenameCommand Dowel");
         }},
    };
    startEditing();
    // There is one state more than there are changes: states[i] is the one before change i and
    // states[i + 1] the one after it.
    std::vector states{state()};
    for (const auto& [name, change] : changes) {
        change();
        states.push_back(state());
        // A change that left both texts alone would make the comparisons after Undo and Redo
        // meaningless. For the first change this compares states[1] with states[0].
        EXPECT_TRUE(states.back() != states[states.size() - 2]) << name;
    }
    // The same history is walked twice, first during the editing and then after its end. The first
    // pass redoes everything, so the second starts from the last state again.
    for (const bool isEnded : {false, true}) {
        if (isEnded)
            run("Commands.Start EndEditInPlaceCmd");
        // The decrement happens in the condition, so the body sees 9 down to 0 for the ten
        // changes. Undoing change 9 must give states[9], the state before it.
        for (std::size_t i = std::size(changes); i-- > 0;) {
            run("Commands.Start UndoCommand");
            EXPECT_TRUE(state() == states[i]) << "undoing " << changes[i].first;
        }
        // Redoing change 0 must give states[1], and so on up to states[10].
        for (std::size_t i = 0; i < std::size(changes); ++i) {
            run("Commands.Start RedoCommand");
            EXPECT_TRUE(state() == states[i + 1]) << "redoing " << changes[i].first;
        }
    }
    // A new step, in whichever design, replaces those that were undone.
    run("Commands.Start UndoCommand");
    run("Commands.Start UndoCommand");
    // The two steps undone just before, the renaming and the new component, were made in place,
    // while this one belongs to the assembly. Still nothing may be left to redo.
    run("KuCommands.AddNamedViewCmd");
    EXPECT_FALSE(isOffered(L"RedoCommand"));
}

// Three rounds with the same insertion in place: followed by a step in Arm's tab that can be
// undone, by an update there that ends its undoing, and by a step there that the update then makes
// final.
TEST_F(EditInPlace, WhatWasChangedInAnotherTabIsUndoneThere) {
    const HString insertNut =
        "Commands.Start VeltraImportCommand DashboardImportFile string::" + Ks::ToHString(nut->lineageId());
    const auto parts = [this] { return root(arm)->instances().size(); };
    // The lineage is copied into the function, which looks up the open document anew on each try.
    // The wait ends when that document is no longer the newest version, so that the update that
    // follows has something to fetch.
    const auto saveNutAsColleague = [lineage = nut->lineageId()] {
        run("Store.Colleague save Nut");
        Tests::waitUntil([&] {
            return !Ks::DocumentMgr::get()->documentsByLineage(lineage).front()->isCloudTipVersion();
        });
    };
    const auto* const browser = qobject_cast<QWidget*>(Ku::qObject(workspace->window()))
                                    ->findChild<QTreeView*>("componentBrowser")
                                    ->model();
    // Counts the rows below the first entry whose text starts with "Arm", at whatever depth. One
    // row is there without any component: one inserted Nut gives 2, none gives 1. A missing entry
    // gives 0.
    const auto rowsInArm = [browser] {
        const auto found = browser->match(browser->index(0, 0), Qt::DisplayRole, "Arm", 1,
                                          Qt::MatchStartsWith | Qt::MatchRecursive);
        return found.isEmpty() ? 0 : browser->rowCount(found.front());
    };
    startEditing();
    run(insertNut);
    run("Commands.Start EndEditInPlaceCmd");
    const auto before = state();
    // The browser may follow the design with a delay, so its rows are waited for instead of being
    // checked at once.
    Tests::waitUntil([&] { return rowsInArm() == 2; });
    run("KuCommands.AddNamedViewCmd");
    activate(arm);
    run(insertNut);
    activate(rig);
    run("Commands.Start UndoCommand");
    EXPECT_EQ(bytes(rig), before.first) << "the last change in this tab was the named view";
    // Arm holds the Nut inserted in place and the one from its own tab. Undo in Rig's tab has
    // touched neither.
    EXPECT_EQ(parts(), 2u);
    activate(arm);
    // Takes the later Nut out of Arm, from 2 to 1. Only then is the insertion in place the last
    // step in Arm, so that Undo in Rig's tab can bring the count to 0.
    run("Commands.Start UndoCommand");
    activate(rig);
    run("Commands.Start UndoCommand");
    EXPECT_EQ(parts(), 0u) << "what was inserted in place can be undone here again";
    Tests::waitUntil([&] { return rowsInArm() == 1; });

    run("KuCommands.AddNamedViewCmd");
    startEditing();
    run(insertNut);
    run("Commands.Start EndEditInPlaceCmd");
    activate(arm);
    saveNutAsColleague();
    // The update leaves nothing to undo in Arm's tab. The insertion in place must nevertheless
    // remain undoable from Rig.
    run("Commands.Start XRefsBUComputeCmd");
    EXPECT_FALSE(isOffered(L"UndoCommand"));
    activate(rig);
    run("Commands.Start UndoCommand");
    EXPECT_EQ(parts(), 0u) << "the update in the other tab hasn't ended what can be undone here";

    startEditing();
    run(insertNut);
    run("Commands.Start EndEditInPlaceCmd");
    activate(arm);
    // This step in Arm comes after the insertion in place, and the update then puts it out of
    // reach of Undo. The insertion therefore stays, and the count remains 1.
    run("KuCommands.AddNamedViewCmd");
    saveNutAsColleague();
    run("Commands.Start XRefsBUComputeCmd");
    activate(rig);
    run("Commands.Start UndoCommand");
    EXPECT_EQ(parts(), 1u) << "nobody can undo the later step in the other tab, so the user isn't sent there";
}

// Nut goes into Arm and is taken out again, then Arm goes into Nut. Redoing the first insertion
// would now make Nut contain Arm, which contains Nut.
TEST_F(EditInPlace, RedoNeverPutsAComponentIntoItselfWhateverWasDoneInTheAssembly) {
    const auto insert = [](const Ks::Document* part) {
        run("Commands.Start VeltraImportCommand DashboardImportFile string::" + ToHString(part->lineageId()));
    };
    startEditing();
    insert(nut);
    run("Commands.Start EndEditInPlaceCmd");
    run("KuCommands.AddNamedViewCmd");
    activate(arm);
    run("Commands.Start UndoCommand");
    activate(nut);
    insert(arm);
    activate(rig);
    // The command is expected to fail, so its result is taken and examined. The checks after it
    // make sure that the refusal left Arm empty.
    EXPECT_NE(attempt("Commands.Start RedoCommand").code, 0);
    EXPECT_TRUE(root(arm)->instances().empty());
    EXPECT_FALSE(Ks::Utility::containsItself(nut));
}

TEST_F(EditInPlace, UndoAndRedoFirstReverseWhatWasDoneLastInWhicheverTab) {
    startEditing();
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + ToHString(nut->lineageId()));
    run("Commands.Start EndEditInPlaceCmd");
    run("KuCommands.AddNamedViewCmd");
    // The state with both the Nut in Arm and the named view in Rig, which the second Redo has to
    // restore.
    const auto whole = state();
    activate(arm);
    run("Commands.Start UndoCommand");
    activate(rig);
    // Nut has been removed in Arm's tab, while the named view is still there. Undo and Redo of the
    // view must lead back to exactly this state.
    const auto before = state();
    run("Commands.Start UndoCommand");
    EXPECT_TRUE(state() != before);
    run("Commands.Start RedoCommand");
    EXPECT_TRUE(state() == before) << "the named view";
    run("Commands.Start RedoCommand");
    EXPECT_TRUE(state() == whole) << "the component that was removed in the other tab";
    // The Nut was redone after the named view, so it goes first although it was originally
    // inserted earlier.
    run("Commands.Start UndoCommand");
    EXPECT_TRUE(state() == before) << "what was redone last";
}

TEST_F(EditInPlace, IsUndoneInTheTabThatTheUserSeesWhateverElseWasOpened) {
    const HString file = (Tests::newFolder() / "read.v3d").string();
    Ks::Status status;
    // Both passes of the loop need this file, so the test stops here if it could not be written.
    ASSERT_TRUE(nut->saveCopyAs(ToIString(file), status));
    activate(rig);
    // After the file was closed, there is no current document, as after an opening that has failed.
    for (const HString& line : {"Document.Open \"" + file + "\" /NoUI", HString("Document.Close")}) {
        // Gives Rig a step of its own that is already part of `before`. An Undo that went one step
        // too far, or hit this step instead, would fail the comparison.
        run("KuCommands.AddNamedViewCmd");
        // The first pass opens the copy without a window, the second closes it. In both, Rig's tab
        // remains the one in which the editing takes place.
        run(line);
        const auto before = state();
        startEditing();
        run("Commands.Start VeltraImportCommand DashboardImportFile string::" +
            Ks::ToHString(nut->lineageId()));
        run("Commands.Start EndEditInPlaceCmd");
        EXPECT_TRUE(state() != before) << line;
        run("Commands.Start UndoCommand");
        EXPECT_TRUE(state() == before) << line;
    }
}

// Counts are written as (components in Rig, components in Arm) and start at (1, 0). A step in
// place is held back while Arm has a later step of its own; the first Undo or Redo only reports
// this, and a repeated one passes over the step.
TEST_F(EditInPlace, AStepThatIsHeldBackByAnotherTabIsLeftOutOnlyOnceTheUserKnows) {
    const HString insertNut =
        "Commands.Start VeltraImportCommand DashboardImportFile string::" + Ks::ToHString(nut->lineageId());
    const auto parts = [this] {
        return std::pair(root(rig)->instances().size(), root(arm)->instances().size());
    };
    using Parts = decltype(parts());
    const auto insertInPlace = [&] {
        startEditing();
        run(insertNut);
        run("Commands.Start EndEditInPlaceCmd");
    };
    // This really issues the command, so it counts as the first try, and the next run of the same
    // command acts as the repeated one.
    const auto says = [](const char* command, const char* text) {
        EXPECT_THAT(ToHString(attempt(command).message),
                    testing::AllOf(testing::HasSubstr("Open Arm"), testing::HasSubstr(text)));
    };
    activate(arm);
    // The four insertions lead to (1, 1), (2, 1), (2, 2) in place, and (2, 3). The last one, made
    // in Arm's tab, holds back the one in place.
    run(insertNut);
    activate(rig);
    run(insertNut);
    insertInPlace();
    activate(arm);
    run(insertNut);
    activate(rig);
    says("Commands.Start UndoCommand", "the next one to be undone is \"Insert Nut\" in Rig");
    EXPECT_EQ(parts(), Parts(2, 3)) << "nothing is undone unasked";
    run("Commands.Start UndoCommand");
    EXPECT_EQ(parts(), Parts(1, 3)) << "the older step of this tab";
    // Makes the insertion in Rig the most recent action here, so it is the first to be undone
    // below, before the one in place.
    run("Commands.Start RedoCommand");
    EXPECT_EQ(parts(), Parts(2, 3));

    activate(arm);
    // Removes the step that held back the insertion in place, giving (2, 2). The next two Undos in
    // Rig then reach (1, 2) and (1, 1).
    run("Commands.Start UndoCommand");
    activate(rig);
    run("Commands.Start UndoCommand");
    EXPECT_EQ(parts(), Parts(1, 2)) << "what was redone last";
    run("Commands.Start UndoCommand");
    EXPECT_EQ(parts(), Parts(1, 1)) << "no longer held back";
    activate(arm);
    // Arm is now empty, at (1, 0). The insertion in place was made on top of the Nut just removed,
    // so its Redo is held back, and the repeated Redo restores the one in Rig: (2, 0).
    run("Commands.Start UndoCommand");
    activate(rig);
    says("Commands.Start RedoCommand", "the next one to be redone is \"Insert Nut\" in Rig");
    run("Commands.Start RedoCommand");
    EXPECT_EQ(parts(), Parts(2, 0));
    EXPECT_FALSE(isOffered(L"RedoCommand")) << "nothing else was undone here";

    // The same situation, but without an undone step of Rig itself, so the message has no other
    // step to name.
    activate(arm);
    run(insertNut);
    activate(rig);
    insertInPlace();
    run("Commands.Start UndoCommand");
    activate(arm);
    run("Commands.Start UndoCommand");
    activate(rig);
    says("Commands.Start RedoCommand", "nothing can be redone here");

    // Starts over after the earlier messages: a repeated Undo may pass over a held-back step only
    // if the user was told about that very situation.
    insertInPlace();
    activate(arm);
    run(insertNut);
    activate(rig);
    says("Commands.Start UndoCommand", "Insert Nut");  // after a new step, the user is told again
}

// The editing goes two levels deep, from Hall through Rig to Arm, and the step undone is the
// insertion of Rig, which takes the whole path away.
TEST_F(EditInPlace, LastsAsLongAsTheAssemblyShowsTheComponentInItsPlace) {
    const auto insert = [](const Ks::Document* part) {
        run("Commands.Start VeltraImportCommand DashboardImportFile string::" + ToHString(part->lineageId()));
    };
    Ks::Document* const hall = design("Hall");
    insert(rig);
    const Ks::ObjectPath place(root(hall)->instances().front());
    // The path joins Hall's instance of Rig with Rig's instance of Arm, so that Arm is edited in
    // the place it has in Hall.
    Ku::SelectionMgr::activeSessionSelectionSet()->set({Ks::LogicalSelection::make(place.child(instance))});
    run("Commands.Start EditInPlaceCmd");
    run("Commands.Start UndoCommand");
    EXPECT_FALSE(isOffered(L"EndEditInPlaceCmd"));
    run("Commands.Start RedoCommand");
    EXPECT_FALSE(isOffered(L"EndEditInPlaceCmd"))
        << "the component is back, but the user has left its editing";
    // With the editing over, Nut must land in Hall, next to Rig, which makes 2 there and leaves
    // Arm empty.
    insert(nut);
    EXPECT_EQ(root(arm)->instances().size(), 0u);
    EXPECT_EQ(root(hall)->instances().size(), 2u);
}

TEST_F(EditInPlace, EndsWhenAnotherComponentTakesThePlaceOfTheEditedOne) {
    Ks::Document* const pin = design("Pin");
    Ks::Document* const hall = design("Hall", {rig});
    // Exchanges the component behind the instance and keeps the instance itself, so a check of the
    // instance alone would not notice that something else is now edited.
    const auto replaceByNut = [this] {
        activate(rig);
        Ku::SelectionMgr::activeSessionSelectionSet()->set(
            {Ks::LogicalSelection::make(Ks::ObjectPath(instance))});
        run("Commands.Start ReplaceComponentCommand path string::" + ToHString(nut->lineageId()));
    };
    const auto parts = [](const Ks::Document* document) { return root(document)->instances().size(); };
    // Pin is neither of the two exchanged components, so it may go into either of them. The sum is
    // 0 only if both are still empty, which means that the insertion went to the tab's own design.
    const auto insertsIntoTab = [&](const Ks::Document* tab) {
        const auto before = parts(tab);
        run("Commands.Start VeltraImportCommand DashboardImportFile string::" + ToHString(pin->lineageId()));
        EXPECT_EQ(parts(tab), before + 1);
        EXPECT_EQ(parts(arm) + parts(nut), 0u);
    };
    replaceByNut();
    startEditing();
    // Nut was being edited, and Undo puts Arm in its place. Redo brings Nut back but must not
    // resume the editing.
    run("Commands.Start UndoCommand");
    EXPECT_EQ(instance->targetComponent(), root(arm));
    EXPECT_FALSE(isOffered(L"EndEditInPlaceCmd"));
    run("Commands.Start RedoCommand");
    EXPECT_FALSE(isOffered(L"EndEditInPlaceCmd")) << "the user has left its editing";
    run("Commands.Start UndoCommand");
    insertsIntoTab(rig);

    // The same from one level higher: the replacement happens in Rig's own tab while Hall is
    // editing the component inside Rig.
    activate(hall);
    Ku::SelectionMgr::activeSessionSelectionSet()->set(
        {Ks::LogicalSelection::make(Ks::ObjectPath(root(hall)->instances().front()).child(instance))});
    run("Commands.Start EditInPlaceCmd");
    // If the editing had not begun, the insertion into Hall below would prove nothing, so the test
    // stops here.
    ASSERT_TRUE(isOffered(L"EndEditInPlaceCmd"));
    replaceByNut();
    activate(hall);
    insertsIntoTab(hall);
}

// Both instances in Hall show the same component, and the second is edited. A new link name
// changes neither the instance nor its target, so the editing has to go on.
TEST_F(EditInPlace, GoesOnInTheSecondInstanceWhenItsLinkGetsAnotherName) {
    Ks::Document* const hall = design("Hall", {arm, arm});
    activate(hall);
    Ku::SelectionMgr::activeSessionSelectionSet()->set(
        {Ks::LogicalSelection::make(Ks::ObjectPath(root(hall)->instances().back()))});
    run("Commands.Start EditInPlaceCmd");
    hall->linkMgr()->updateLinkName(hall->linkMgr()->allLinkInfos().begin()->second, L"other");
    EXPECT_TRUE(isOffered(L"EndEditInPlaceCmd"));
}

TEST_F(EditInPlace, TheBrowserRenamesANewComponentUntilItIsSaved) {
    auto* const browser = qobject_cast<QWidget*>(Ku::qObject(workspace->window()))
                              ->findChild<QTreeView*>("componentBrowser")
                              ->model();
    // Gives an invalid index if no row starts with the name.
    const auto row = [browser](const char* name) {
        const auto found = browser->match(browser->index(0, 0), Qt::DisplayRole, name, 1,
                                          Qt::MatchStartsWith | Qt::MatchRecursive);
        return found.isEmpty() ? QModelIndex() : found.front();
    };
    run("Document.NewComponentInPlace Peg");
    // An invalid index has no flags, so the row has to exist before its flags can tell anything.
    Tests::waitUntil([&] { return row("Peg").isValid(); });
    EXPECT_FALSE(row("Arm").flags().testFlag(Qt::ItemIsEditable)) << "it has the name of its file";
    EXPECT_TRUE(row("Peg").flags().testFlag(Qt::ItemIsEditable));
    // The search accepts further text after the name, but the text offered for editing must be the
    // name alone.
    EXPECT_EQ(row("Peg").data(Qt::EditRole).toString(), "Peg");
    run("Dashboard.SaveCmd Saved");
    EXPECT_FALSE(row("Peg").flags().testFlag(Qt::ItemIsEditable));
}

TEST_F(EditInPlace, UndoChangesNoComponentAfterSaveAs) {
    startEditing();
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + ToHString(nut->lineageId()));
    run("Commands.Start EndEditInPlaceCmd");
    run("Selections.Set " + Ks::ObjectPath(instance).toString());
    // Removes Arm from Rig after Nut was inserted into it in place, so the design saved below has
    // a step in its history that concerns a component it no longer shows.
    run("Commands.Start DeleteCommand");
    run("Dashboard.SaveCmd Saved \"Another Rig\"");
    EXPECT_FALSE(isOffered(L"UndoCommand")) << "the copy doesn't show the component";
    activate(arm);
    // The insertion is still a step of Arm, and its own tab keeps offering it.
    EXPECT_TRUE(isOffered(L"UndoCommand"));
}

TEST_F(EditInPlace, WhatIsDerivedGoesIntoTheEditedComponent) {
    const auto parts = [this] {
        return std::pair(root(rig)->instances().size(), root(arm)->instances().size());
    };
    startEditing();
    run("Document.Derive Nut");
    // Rig still has only Arm, and the derived part is in Arm. Undo leads from (1, 1) to (1, 0).
    EXPECT_EQ(parts(), std::pair(std::size_t(1), std::size_t(1)));
    run("Commands.Start UndoCommand");
    EXPECT_EQ(parts(), std::pair(std::size_t(1), std::size_t(0)));
}

TEST_F(EditInPlace, WhateverInterruptsADialogKeepsItsValueOrLeavesItOpen) {
    // `offset` is the expected stored value in millimetres: 30 where the interruption commits the
    // dialog, 0 where the dialog stays open with its value pending or is given up.
    const struct {
        const char* interruption;
        std::function<void()> interrupt;
        bool staysOpen;
        double offset;
    } cases[] = {
        {"another dialog", [] { run("KuCommands.DefineGridCmd"); }, false, 30},
        {"a command that changes the design", [] { run("KuCommands.AddNamedViewCmd"); }, false, 30},
        {"a camera command", [] { run("Commands.Start FitCommand"); }, true, 0},
        {"a save", [this] { save(rig); }, false, 30},
        {"Save As", [] { run("Dashboard.SaveCmd Saved \"Another Rig\""); }, false, 30},
        {"an automatic backup", [] { Ks::AutoSaveController::get()->backUpAll(); }, true, 0},
        {"Undo", [] { run("Commands.Start UndoCommand"); }, false, 0},
        {"Cancel", [] { run("Commands.Start CancelCommand"); }, false, 0},
    };
    const double unit = 0.1;  // the design's millimetres in centimetres
    for (const auto& each : cases) {
        SCOPED_TRACE(each.interruption);
        // Puts a step before the dialog, so that an Undo which reached past the dialog would be
        // noticed in the number of steps.
        run("KuCommands.AddNamedViewCmd");
        const auto steps = rig->transactionMgr()->sessionTransaction()->doneChanges().size();
        openDialog();
        each.interrupt();
        EXPECT_EQ(isDialogOpen(), each.staysOpen);
        EXPECT_NEAR(offset(), each.offset * unit, 1e-6);
        // Converted to a string so that the texts are compared; two plain character pointers would
        // be compared by address.
        if (HString(each.interruption) == "Undo")
            EXPECT_EQ(rig->transactionMgr()->sessionTransaction()->doneChanges().size(), steps)
                << "the step before must stay";
        // Some cases leave a command running, and some have stored 3. Both are cleared, or the
        // next case would start with a foreign dialog or find the old value where it expects 0.
        Ku::CommandMgr::getActiveCommandManager(-1)->cancelAll();
        Ks::CommonData::CommonDataAssetSettings::of(rig->activeAsset())->groundPlaneOffset(0);
    }
}

// The move is still open in Arm's tab when saving Rig stores Arm along with it. Cancelling
// afterwards must not take the part back from the stored position.
TEST_F(EditInPlace, AMoveThatWasSavedWithAnAssemblyCanNotBeCancelled) {
    activate(arm);
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + Ks::ToHString(nut->lineageId()));
    auto* const moved = root(arm)->instances().front();
    Ku::SelectionMgr::activeSessionSelectionSet()->set({Ks::LogicalSelection::make(Ks::ObjectPath(moved))});
    run("Commands.Start MoveCommand");
    run("Commands.SetInput MoveX 500");
    activate(rig);
    run("KuCommands.AddNamedViewCmd");
    save(rig);
    EXPECT_FALSE(arm->isDirty());
    activate(arm);
    // Whether the command succeeds is left open; what counts is that the position and the saved
    // state remain.
    attempt("Commands.Start CancelCommand");
    // 500 millimetres are 50 centimetres, measured from a start at 0.
    EXPECT_DOUBLE_EQ(moved->transform().origin().x, 50);
    EXPECT_FALSE(arm->isDirty());
}

TEST_F(EditInPlace, AScriptCanNotChangeTheOuterDesignEither) {
    const Ks::ObjectPath edited(instance), inside = edited.child(root(arm)->bodies().front());
    run("Selections.Set " + edited.toString());
    // Done before the editing starts, so that PasteCommand has something to paste and is refused
    // because of the editing.
    run("KuCommands.CutCmd");
    startEditing();
    // The move is tried on a body inside the edited component, the other commands on the component
    // itself, which belongs to Rig.
    for (const auto& [command, selected] : {std::pair("MoveCommand", inside),
                                            {"DeleteCommand", edited},
                                            {"CutCommand", edited},
                                            {"PasteCommand", edited},
                                            {"SaveAsAndReplaceCommand", edited}}) {
        run("Selections.Set " + selected.toString());
        EXPECT_THAT(ToHString(attempt(HString("Commands.Start ") + command).message),
                    testing::HasSubstr("Finish Edit in Place first"))
            << command;
    }
    // Neither a deletion nor a paste got through: Rig still has just Arm.
    EXPECT_EQ(root(rig)->instances().size(), 1u);
}

// Records the insertion of Peg once into Rig and once in place into Arm, then replays it while
// Arm, Nut or nothing is being edited. The target must be the recorded one in each case.
TEST_F(EditInPlace, ARecordingChangesTheSameDesignWhateverTheUserIsEditingAtTheReplay) {
    const auto insert = [](const Ks::Document* part) {
        run("Commands.Start VeltraImportCommand DashboardImportFile string::" + ToHString(part->lineageId()));
    };
    Ks::Document* const peg = design("Peg");
    activate(rig);
    insert(nut);
    const auto edit = [&](std::size_t component) {
        Ku::SelectionMgr::activeSessionSelectionSet()->set(
            {Ks::LogicalSelection::make(Ks::ObjectPath(root(rig)->instances()[component]))});
        run("Commands.Start EditInPlaceCmd");
    };
    for (const bool isInPlace : {false, true}) {
        const auto steps = Tests::newFolder() / "steps.txt";
        if (isInPlace)
            edit(0);
        // The command asks for a file, so the answer has to be waiting before it runs.
        Ku::ScriptedAnswers::get()->add(ToIString(steps));
        run("Commands.Start StartTranscriptingCommand");
        insert(peg);
        run("Commands.Start StopTranscriptingCommand");
        // Removes the Peg inserted during the recording, so that the counts below come from the
        // replay alone.
        run("Commands.Start UndoCommand");
        run("Commands.Start EndEditInPlaceCmd");
        for (const std::size_t edited : {0, 1, 2}) {
            // Rig has two components, Arm at 0 and Nut at 1. For 2 no editing is started.
            if (edited < root(rig)->instances().size())
                edit(edited);
            // A third tab is active at the replay, so the recording has to find its own way to
            // Rig.
            activate(peg);
            run("Transcripting.Replay " + steps.string());
            // Recorded in Rig, Peg makes 3 there and leaves Arm at 0; recorded in place, Rig stays
            // at 2 and Arm gets 1.
            EXPECT_EQ(root(rig)->instances().size(), isInPlace ? 2 : 3) << edited;
            EXPECT_EQ(root(arm)->instances().size(), isInPlace ? 1 : 0) << edited;
            EXPECT_EQ(root(nut)->instances().size(), 0) << edited;
            run("Commands.Start UndoCommand");
            run("Commands.Start EndEditInPlaceCmd");
        }
    }
    const auto steps = Tests::newFolder() / "steps.txt";
    // Written by hand, with only the activation and the insertion. Although Arm is being edited,
    // Peg is expected in Rig, as its third component.
    Ks::FileUtil::writeFile(steps,
                            "Document.Activate Rig\nCommands.Start VeltraImportCommand "
                            "DashboardImportFile string::" +
                                ToHString(peg->lineageId()));
    edit(0);
    Ku::ScriptedAnswers::get()->add(ToIString(steps));
    run("Commands.Start ReplayTranscriptCommand");
    // The replay may go on after the command has returned, so the result is waited for.
    Tests::waitUntil([&] { return root(rig)->instances().size() == 3; });
    EXPECT_EQ(root(arm)->instances().size(), 0) << "a script may lack the line with the state of the design";
}

TEST_F(EditInPlace, ARecordingDeletesWhatWasSelectedWhenItBegan) {
    run("Commands.Start VeltraImportCommand DashboardImportFile string::" + ToHString(nut->lineageId()));
    auto* const selected = Ku::SelectionMgr::activeSessionSelectionSet();
    const auto select = [&](const auto& component) {
        selected->set({Ks::LogicalSelection::make(Ks::ObjectPath(component))});
    };
    // The last component is Nut, since it was inserted after Arm.
    select(root(rig)->instances().back());
    const auto steps = Tests::newFolder() / "steps.txt";
    Ku::ScriptedAnswers::get()->add(ToIString(steps));
    run("Commands.Start StartTranscriptingCommand");
    run("Commands.Start DeleteCommand");
    run("Commands.Start StopTranscriptingCommand");
    run("Commands.Start UndoCommand");
    // Selects Arm instead, so a replay that used the current selection would delete the wrong
    // component.
    select(instance);
    run("Transcripting.Replay " + steps.string());
    ASSERT_EQ(root(rig)->instances().size(), 1u);
    EXPECT_EQ(root(rig)->instances().front(), instance);
    // Nut is gone by now, so the second replay finds nothing to delete. Arm is selected and must
    // survive.
    select(instance);
    EXPECT_THAT(ToHString(attempt("Transcripting.Replay " + steps.string()).message),
                testing::HasSubstr("Nothing is selected"))
        << "only the step that needs the missing object may fail";
    EXPECT_EQ(root(rig)->instances().size(), 1u);
}

TEST_F(EditInPlace, WhatIsOnlyHiddenIsNotSavedByItself) {
    // A reference to the program's shared option, so it has to be switched off again for whatever
    // runs later.
    auto& automatic = Ks::AutoSaveOptionsGroup::get()->performAutoSaveOnClose;
    automatic(true);
    run("Transcripting.Show false " + Ks::ObjectPath(instance).toString());
    // Taken before closing, because the document can't be asked afterwards.
    const HString lineage = Ks::ToHString(rig->lineageId());
    Ku::ScriptedAnswers::get()->add(L"Don't Save");
    run("Commands.Start CloseDocumentCommand");
    automatic(false);
    // A version still on its way would be missed by the count. Only the version from before the
    // hiding may exist.
    waitForUploads();
    EXPECT_EQ(service.versions(lineage).size(), 1u);
}

TEST_F(EditInPlace, ASaveAndTheQuestionAtClosingStoreTheValueOfADialog) {
    const HString lineage = Ks::ToHString(rig->lineageId());
    for (const bool isClosing : {false, true}) {
        // The qualified name is required: the variable `open` already hides the inherited function
        // within its own initializer.
        Ks::Document* const open = Tests::DesignsInProject::open(lineage);
        activate(open);
        run("KuCommands.AddNamedViewCmd");
        openDialog();
        if (isClosing) {
            Ku::ScriptedAnswers::get()->add(L"Save");
            click({L"save"});
            run("Commands.Start CloseDocumentCommand");
            // Drops what is left of the scripted clicks, so that they can't act on later dialogs.
            Ku::DialogScript::get()->clear();
        } else {
            run("Dashboard.SaveCmd Saved");
        }
        waitForUploads();
        // Closes everything so that the value checked below is read from the stored design and not
        // from a document that is still open.
        closeAll();
        Ks::Document* const stored = Tests::DesignsInProject::open(lineage);
        auto* const settings = Ks::CommonData::CommonDataAssetSettings::of(stored->activeAsset());
        // 30 millimetres from the dialog are stored as 3 centimetres.
        EXPECT_NEAR(settings->groundPlaneOffset(), 3, 1e-6) << isClosing;
        // Stores 0 again, or the second pass would find the 3 of the first even if closing had
        // lost the value.
        settings->groundPlaneOffset(0);
        save(stored);
    }
}

}  // namespace
