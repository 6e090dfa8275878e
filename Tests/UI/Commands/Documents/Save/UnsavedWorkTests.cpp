/*
 * Makes changes to designs without saving them, then closes tabs, exits, switches teams, signs out
 * or replays scripts, and compares what the project holds with what is still open. The fixture
 * supplies a table of unsaved states, and many tests run each state through several actions.
 * Message boxes and dialogs are answered in advance: answers go into ScriptedAnswers, DialogScript
 * or the text command Test.Answer before the action runs. These queues are shared, so loops clear
 * what an action has not used. Lineage ids are read before closing, because they still find a
 * design after its document is gone.
 */
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/StoredDesign.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "Platform/Data/Session/JobManager.h"
#include "Tests/Support/ChangedFile.h"
#include "Tests/UI/Commands/Support/DesignsInProject.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Sessions/SelectionMgr.h"
#include "UI/Commands/Application/Exit/ExitApplicationCommand.h"
#include "UI/Commands/Window/Tabs/DocumentTabEventHandler.h"

#include <QtGui/QKeyEvent>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLineEdit>

using namespace Ks;

namespace {

/// Each test makes a change in one of these states, does something that needs the last work, and looks for
/// the change in the project.
class UnsavedWorkTest : public Tests::DesignsInProject {
protected:
    // What a state hands back. The design is the one that holds the change, which need not be the
    // one shown: in the component states it is the pin, while the rack is in front.
    struct Changed {
        const Document* design;
        /// Whether another assembly still has the change after the active one was closed.
        bool isKeptOpen = false;
    };
    // The name completes a trace such as "Close when the design was changed". Nothing is built
    // until make is called, and each call builds new designs, so a state can be used for many
    // rounds.
    struct State {
        const char* name;
        std::function<Changed()> make;
    };

    /// Those about changes that would be discarded.
    struct Questions : Ku::MessageBoxEventSite {
        // Subscribes on construction, so a test decides by the place of the declaration from when
        // on questions are recorded.
        Questions() { Ku::MessageBoxEventSource::get()->subscribe(this); }
        void messageBoxShown(Ku::MessageBoxEvent& event) override {
            // An event also has a timing. Taking one timing keeps a box from being counted twice,
            // and the word in the text leaves out unrelated message boxes.
            if (event.timing() == Event::before && event.box->text().find(L"discarded") != IString::npos)
                all.push_back(ToHString(event.box->text()));
        }
        // In the order of asking, so index 0 is the first question. Tests with several rounds
        // clear it before they close anything.
        std::vector<HString> all;
    };

    // Takes the number of the latest part without raising it: after "Pin 1" the assembly becomes
    // "Rack 1". Two assemblies made after the same part therefore need different names.
    Document* assembly(const char* name, Document* component) { return design(name + next(), {component}); }
    // Raises the number first, so the assemblies made after this part share its number and differ
    // from those of earlier rounds.
    Document* part() {
        ++number_;
        return design("Pin" + next());
    }
    // Adds a second body to the component behind the first instance in the assembly, and returns
    // the component's document, not the assembly's. The assembly must have at least one instance,
    // or at(0) throws. Without ends, the edit in place is still running on return.
    static Document* changeInside(Document* assembly, bool ends) {
        activate(assembly);
        Status status;
        auto* const instance = root(assembly)->instances().at(0);
        Document* const edited = instance->targetComponent()->asset()->document();
        EIPMgr::get()->startEditInPlace(assembly, ObjectPath(instance), status);
        EXPECT_TRUE(status.isOk());
        // The transaction belongs to the component's document, since that is where the body is
        // added, even though the assembly is the active design.
        edited->transactionMgr()->start(L"Add Rod", L"AddRod");
        addBody(edited, L"Rod", 2);
        edited->transactionMgr()->commit();
        if (ends)
            EIPMgr::get()->endEditInPlace(assembly);
        return edited;
    }
    /// An assembly with a component that has no tab of its own.
    Document* rack() {
        // The pin has to exist before an assembly can be built from it, so its tab is closed last.
        // After that the rack is what shows it.
        Document* const pin = part();
        Document* const made = assembly("Rack", pin);
        pin->close();
        return made;
    }

    // The size is written out because a member array can't deduce it from its initializer. If an
    // entry is removed without lowering the size, the last State has an empty function, and
    // calling make throws std::bad_function_call.
    const State states[5] = {
        {"the design was changed",
         [this]() -> Changed {
             // The local variable hides the member function of the same name, hence the explicit
             // this.
             Document* const rack = this->rack();
             addBody(rack, L"Rod", 2);
             return {rack};
         }},
        {"a component is still being edited in place",
         [this]() -> Changed { return {changeInside(rack(), false)}; }},
        {"a component was edited in place", [this]() -> Changed { return {changeInside(rack(), true)}; }},
        {"a component was edited inside another assembly",
         [this]() -> Changed {
             // One pin is used by two assemblies. The change is made inside the shelf, then the
             // rack is activated, so a command that closes the active design hits the assembly in
             // which nothing was edited. The shelf keeps the pin, which is why isKeptOpen is true.
             Document* const pin = part();
             Document* const rack = assembly("Rack", pin);
             Document* const shelf = assembly("Shelf", pin);
             pin->close();
             changeInside(shelf, true);
             activate(rack);
             return {pin, true};
         }},
        {"a changed component was removed",
         [this]() -> Changed {
             // The edit comes before the removal, since changeInside needs the instance at index
             // 0. Afterwards the rack has no instance left, but the change is still in the pin
             // that is returned.
             Document* const rack = this->rack();
             const Document* const pin = changeInside(rack, true);
             rack->activeAsset()->remove(root(rack)->instances().at(0));
             return {pin};
         }},
    };

    /// Whether the newest version in the project has the body that was added.
    bool isStored(const HString& lineage) const {
        // A save that is still being uploaded would otherwise look as if it had not happened.
        waitForUploads();
        StoredDesign stored;
        // A design starts with one body and the tests add another, so two or more mean that the
        // change has arrived. A design that can't be loaded also counts as not stored, so a false
        // result alone doesn't tell which of the two happened.
        return stored.load(lineage).isOk() && root(&stored.document())->bodies().size() > 1;
    }
    // Several documents can be open for one lineage, and one unsaved among them is enough. If none
    // is open, the result is false.
    bool isOpenAndUnsaved(const HString& lineage) const {
        const auto open = documents->documentsByLineage(ToIString(lineage));
        return std::ranges::any_of(open, &Document::isDirty);
    }

private:
    HString next() const { return " " + std::to_string(number_); }
    // Counts parts, not designs: part() raises it, assembly() just reads it.
    int number_ = 0;
};

// Runs 4 acts on 5 states, each with and without automatic saving, which makes 40 rounds. In a
// round without it, the user's answer is "Save", so the change must survive in all of them.
TEST_F(UnsavedWorkTest, IsSavedOrStaysOpenWhateverClosesTheDesign) {
    Store::Hub team;
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    // Remembered because "Switch Team" leaves this hub, and the next round has to build its
    // designs here again.
    const HString own = ownProject().hubId;
    // closesAll tells whether the act takes the other tabs along. It is false for "Close" alone,
    // which leaves the shelf open when the rack is closed.
    struct Act {
        const char* name;
        std::function<void()> run;
        bool closesAll = true;
    };
    // Lets pending work run before returning, so that callers look at the hub after the switch and
    // not in the middle of it.
    const auto switchTo = [](const HString& hub) {
        run("Commands.Start UserHubsCommand hub string::" + hub);
        Application::get()->runPending();
    };
    const Act acts[] = {
        {"Close", [] { run("KuClientCommands.CloseDocumentCmd"); }, false},
        {"Close All", [] { run("KuCommands.CloseAllDocumentsCmd"); }},
        {"exit", [] { EXPECT_FALSE(Ku::Commands::ExitApplicationCmdDef::shouldCancelExitApplication()); }},
        {"Switch Team", [&] { switchTo(team.id); }},
    };
    // A reference to the shared option itself, not a copy. It is set back to false in each round,
    // because other tests rely on questions being asked.
    auto& automatic = AutoSaveOptionsGroup::get()->performAutoSaveOnClose;
    for (const Act& act : acts) {
        for (const State& state : states) {
            for (const bool isAutomatic : {false, true}) {
                SCOPED_TRACE(HString(act.name) + " when " + state.name +
                             (isAutomatic ? ", saved automatically" : ""));
                const auto [design, isKeptOpen] = state.make();
                // Read now, since the act may close the design and the pointer must not be used
                // after that.
                const HString lineage = ToHString(design->lineageId());
                automatic(isAutomatic);
                // With automatic saving no "Save" is prepared, so a round that still asks whether
                // to save finds no such answer.
                if (!isAutomatic) {
                    Ku::ScriptedAnswers::get()->add(L"Save");
                    click({L"save"});
                }
                // Prepared for up to two dialogs with this button. How many appear depends on the
                // act and the state.
                click({L"goOnButton", L"goOnButton"});
                act.run();
                // Answers that were not needed would otherwise reply to a question of the next
                // round.
                Ku::ScriptedAnswers::get()->clear();
                Ku::DialogScript::get()->clear();
                automatic(false);
                // True for one pairing: "Close" when the component was edited inside another
                // assembly. There the shelf still shows the pin, so the change may stay unsaved as
                // long as it stays open. In the other 19 pairings it must be in the project.
                if (isKeptOpen && !act.closesAll)
                    EXPECT_TRUE(isOpenAndUnsaved(lineage));
                else
                    EXPECT_TRUE(isStored(lineage));
                closeAll();
                // After a switch the other team is current, and designs of the next state would be
                // created there.
                if (CloudBrowser::Browser::get()->currentHubId() != own)
                    switchTo(own);
            }
        }
    }
}

// Tries 3 places of the change, 5 ways to close and 3 answers, so 45 rounds. However the tabs are
// closed, there must be exactly one question, and its answer decides about the arm.
TEST_F(UnsavedWorkTest, InAComponentIsAskedAboutOnceWhenTheTabClosesInWhichItWasMade) {
    Questions questions;
    // The arm is a part with its own tab, and both machine and hall contain it. A change to it is
    // thus visible in three tabs.
    struct Tabs {
        Document *arm, *machine, *hall;
    };
    const std::pair<const char*, std::function<void(const Tabs&)>> changes[] = {
        {"in its own tab", [](const Tabs& tabs) { addBody(tabs.arm, L"Rod", 2); }},
        {"in place", [](const Tabs& tabs) { changeInside(tabs.machine, true); }},
        {"in place, and in another assembly, where that was undone",
         [](const Tabs& tabs) {
             // Both edits add a body to the same arm, which then has three. The hall is active
             // after the second edit, so the undo takes back the hall's body and leaves two, with
             // the machine's change still unsaved.
             changeInside(tabs.machine, true);
             changeInside(tabs.hall, true);
             run("Commands.Start UndoCommand");
         }},
    };
    using Order = std::vector<Document * Tabs::*>;
    // Builds a function that closes the tabs in the given order. The order is captured by value
    // because the argument is a temporary that is gone when the function runs, while questions
    // must be the shared object and is captured by reference.
    const auto closeInOrder = [&questions](const Order& order) {
        return [&questions, order](const Tabs& tabs) {
            for (Document* const Tabs::*const tab : order) {
                // Until the question is asked, nobody has agreed to lose anything, so the arm must
                // still have its two bodies. After an answer such as "Don't Save" this no longer
                // holds, so the check stops.
                if (questions.all.empty())
                    EXPECT_EQ(root(tabs.arm)->bodies().size(), 2u) << "another tab has discarded the change";
                activate(tabs.*tab);
                // The result is ignored, as closing may fail when the answer is "Cancel". The
                // remaining tabs are tried all the same.
                attempt("KuClientCommands.CloseDocumentCmd");
            }
        };
    };
    const std::pair<const char*, std::function<void(const Tabs&)>> ends[] = {
        {"its own tab last", closeInOrder({&Tabs::machine, &Tabs::hall, &Tabs::arm})},
        {"Machine last", closeInOrder({&Tabs::arm, &Tabs::hall, &Tabs::machine})},
        {"Hall last", closeInOrder({&Tabs::arm, &Tabs::machine, &Tabs::hall})},
        {"Close All", [](const Tabs&) { attempt("KuCommands.CloseAllDocumentsCmd"); }},
        {"exit", [](const Tabs&) { Ku::Commands::ExitApplicationCmdDef::shouldCancelExitApplication(); }},
    };
    for (const auto& [where, change] : changes) {
        for (const auto& [how, close] : ends) {
            for (const wchar_t* const answer : {L"Save", L"Don't Save", L"Cancel"}) {
                SCOPED_TRACE(HString("changed ") + where + ", " + how + ", " + ToHString(answer));
                // The arm is set first because both assemblies are built from it. The other two
                // pointers are null until the next lines fill them.
                Tabs tabs{.arm = part()};
                tabs.machine = assembly("Machine", tabs.arm);
                tabs.hall = assembly("Hall", tabs.arm);
                // Keeps the document alive when its tab closes first, since closeInOrder still
                // reads the bodies of tabs.arm after that.
                const StrongRef<Document> arm = tabs.arm;
                const HString lineage = ToHString(arm->lineageId());
                change(tabs);
                // Drops what earlier rounds have recorded, so that the count below belongs to this
                // round.
                questions.all.clear();
                Ku::ScriptedAnswers::get()->add(answer);
                click({L"save", L"goOnButton", L"goOnButton"});
                close(tabs);
                Ku::ScriptedAnswers::get()->clear();
                Ku::DialogScript::get()->clear();
                EXPECT_EQ(questions.all.size(), 1u);
                // The three answers have three outcomes: "Cancel" leaves the arm open and unsaved,
                // "Save" closes and stores it, and "Don't Save" closes it without storing.
                const bool isCancelled = IString(answer) == L"Cancel";
                EXPECT_EQ(documents->documents() > 0, isCancelled);
                EXPECT_EQ(isOpenAndUnsaved(lineage), isCancelled);
                EXPECT_EQ(isStored(lineage), IString(answer) == L"Save");
                closeAll();
            }
        }
    }
}

// Runs 6 changes with 3 pairs of answers, so 18 rounds. Two questions get different answers, and a
// design that was given up must not reach the project through the save of the other one.
TEST_F(UnsavedWorkTest, GivenUpInOneDesignIsNotSavedWithTheNextOne) {
    struct Tabs {
        Document *arm, *machine, *hall;
    };
    // The function gets the tabs by plain reference, because one case closes the arm, opens it
    // again and has to replace the pointer.
    struct Case {
        const char* changed;
        std::function<void(Tabs&)> change;
        bool exits = false;  // or else closes all designs
    };
    const Case cases[] = {
        {"in its own tab", [](Tabs& tabs) { addBody(tabs.arm, L"Rod", 2); }},
        {"in its own tab, which is the last one",
         [](Tabs& tabs) {
             // Closing and opening again moves the arm behind the two assemblies. Its lineage has
             // to be read first, as the old document is closed by then.
             const HString lineage = ToHString(tabs.arm->lineageId());
             tabs.arm->close();
             tabs.arm = open(lineage);
             addBody(tabs.arm, L"Rod", 2);
         },
         true},
        {"in place in the assembly", [](Tabs& tabs) { changeInside(tabs.machine, true); }},
        {"in place in another assembly", [](Tabs& tabs) { changeInside(tabs.hall, true); }, true},
        {"in its own tab and in place",
         [](Tabs& tabs) {
             addBody(tabs.arm, L"Rod", 2);
             changeInside(tabs.machine, true);
         },
         true},
        {"in place, without a tab of its own",
         [](Tabs& tabs) {
             // With its tab gone, the arm is reached through the assemblies. The hall gets a
             // change of its own, so together with the machine's roof three designs are unsaved.
             tabs.arm->close();
             changeInside(tabs.machine, true);
             addBody(tabs.hall, L"Roof", 2);
         }},
    };
    using Answers = std::vector<IString>;
    Questions questions;
    for (const auto& [changed, change, exits] : cases) {
        for (const Answers& answers :
             {Answers{L"Don't Save", L"Save"}, {L"Save", L"Don't Save"}, {L"Don't Save", L"Cancel"}}) {
            SCOPED_TRACE(HString("changed ") + changed + ", " + ToHString(answers[0] + L", " + answers[1]));
            Tabs tabs{.arm = part()};
            tabs.machine = assembly("Machine", tabs.arm);
            tabs.hall = assembly("Hall", tabs.arm);
            // Read before the change, since some cases close the arm or replace its document.
            const HString arm = ToHString(tabs.arm->lineageId()),
                          machine = ToHString(tabs.machine->lineageId());
            change(tabs);
            // The machine is changed in all cases, so there is more than the arm to decide about.
            addBody(tabs.machine, L"Roof", 2);
            // Holds each name with its bold tags, the form in which the questions are searched for
            // it. Because of the closing tag, "Pin 1" is not found in a text about "Pin 10".
            std::map<HString, HString> names;  // by the lineages of the changed designs
            for (const Document* each : documents->dirtyDocuments())
                names[ToHString(each->lineageId())] = "<b>" + ToHString(each->displayName()) + "</b>";
            questions.all.clear();
            for (const IString& answer : answers)
                Ku::ScriptedAnswers::get()->add(answer);
            click({L"save", L"goOnButton", L"goOnButton"});
            if (exits)
                Ku::Commands::ExitApplicationCmdDef::shouldCancelExitApplication();
            else
                attempt("KuCommands.CloseAllDocumentsCmd");
            Ku::ScriptedAnswers::get()->clear();
            Ku::DialogScript::get()->clear();
            // The "Cancel" comes after a "Don't Save" and takes that back too: all designs that
            // were unsaved before must still be open, unsaved and absent from the project.
            if (answers[1] == L"Cancel") {
                for (const auto& [lineage, name] : names)
                    EXPECT_TRUE(isOpenAndUnsaved(lineage) && !isStored(lineage)) << name;
                // Saving the machine has to store the arm along with it, which would fail if the
                // withdrawn "Don't Save" were still remembered.
                save(documents->documentsByLineage(ToIString(machine)).at(0));
                EXPECT_TRUE(isStored(arm)) << "the design is still open with this change";
            } else {
                EXPECT_EQ(documents->documents(), 0);
                // The second question isn't asked if the first save has stored the component too.
                questions.all.resize(2);
                // Picks the question that was answered with "Don't Save": the comparison gives 1
                // if the first answer was "Save", else 0. If that question was never asked, resize
                // has added an empty text, no name is found in it, and all designs are expected to
                // be stored.
                const HString& givenUp = questions.all[answers[0] == L"Save"];
                for (const auto& [lineage, name] : names)
                    EXPECT_EQ(isStored(lineage), givenUp.find(name) == HString::npos) << name;
                // The machine as stored must agree with the arm as stored: the component has its
                // extra body in both or in neither.
                const auto* const shown = root(open(machine))->instances().at(0)->targetComponent();
                EXPECT_EQ(shown->bodies().size() > 1, isStored(arm));
            }
            closeAll();
        }
    }
}

// The nut has no file yet and was shown by the arm alone, so giving up the arm's change gives up
// the nut as well. The leg is given up too, but the table refers to it and its file has vanished,
// so it must be written again.
TEST_F(UnsavedWorkTest, GivenUpInAComponentWithoutAFileIsOnlySavedIfTheAssemblyNeedsIt) {
    // The answers are used in the order of the questions: the first design asked about is given
    // up, the second one is saved.
    const auto closeAndSaveOnlyAssembly = [] {
        run("Test.Answer \"Don't Save\"");
        run("Test.Answer Save");
        run("KuCommands.CloseAllDocumentsCmd");
    };
    Document* const arm = part();
    Document* const machine = assembly("Machine", arm);
    activate(arm);
    // The arm is active here, so the new component is created inside it and not in the machine.
    run("Document.NewComponentInPlace Nut");
    addBody(machine, L"Roof", 2);
    click({L"save"});
    closeAndSaveOnlyAssembly();
    waitForUploads();
    EXPECT_EQ(std::ranges::count(names(home), "Nut"), 0) << "only the arm has shown it";

    const auto folder = Tests::newFolder(), leg = folder / "Leg.v3d", table = folder / "Table.v3d";
    newDesign(L"Table");
    run("Document.NewComponentInPlace Leg");
    // Writes the new component next to the table as well. The loop below opens Leg.v3d from the
    // same folder.
    run("Document.Save \"" + table.string() + '"');
    closeAll();
    // Both designs are opened from their files and changed, so that each has something to ask
    // about. shown() is the one just opened.
    for (const auto& file : {leg, table}) {
        run("Document.Open \"" + file.string() + '"');
        addBody(shown(), L"Rod", 2);
    }
    // The leg is still open with its change, but a saved table would now point to a file that
    // doesn't exist.
    std::filesystem::remove(leg);
    closeAndSaveOnlyAssembly();
    EXPECT_TRUE(std::filesystem::exists(leg)) << "the table would have lost the whole component";
}

TEST_F(UnsavedWorkTest, ThatCannotBeSavedInANewComponentIsKeptWithTheReason) {
    newDesign(L"Table");
    // The table gets a file first, so the name of the new component is what the next save fails
    // on.
    run("Document.Save \"" + (Tests::newFolder() / "Table.v3d").string() + '"');
    run("Document.NewComponentInPlace " + HString(300, 'x'));  // too long for a file
    Status status;
    EXPECT_FALSE(shown()->save(status));
    ASSERT_TRUE(status.isError());
    EXPECT_THAT(ToHString(status.codes().back().message()), testing::HasSubstr("can't be written"))
        << "the question at closing shows only this one";
}

// Puts an arm that never reached a project into a machine that is in one. Even if the user gives
// up the arm, the machine's new version can't be opened by others without it.
TEST_F(UnsavedWorkTest, GivenUpInAComponentThatIsInNoProjectIsSavedWithAnAssemblyThere) {
    auto* const store = CloudService::CloudFileStore::get();
    // With the threads stopped, the save stays in the queue, where its job can be cancelled before
    // anything is uploaded. They must run again before the closing below, or the machine's version
    // would never arrive.
    store->stopUploadThreads();
    Document* const arm = newDesign(L"Arm");
    addBody(arm, L"Block", 1);
    run("Dashboard.SaveCmd Saved Arm");
    for (const auto& save : store->getAllQueuedFiles())
        EXPECT_TRUE(JobManager::Manager::get()->cancelJob(ToIString(save.id)));
    store->startUploadThreads();
    Document* const machine = design("Machine");
    const HString lineage = ToHString(machine->lineageId());
    query<Comp::ComponentAssetAdapter>(machine->activeAsset()->adapter())->insert(arm, root(machine), {});
    run("Test.Answer \"Don't Save\"");
    run("Test.Answer Save");
    click({L"save"});
    run("KuCommands.CloseAllDocumentsCmd");
    waitForUploads();
    // Version 1 comes from creating the machine, so 2 means that closing has stored exactly one
    // more.
    EXPECT_EQ(service.item(lineage)->tipVersion, 2);
    StoredDesign stored;
    EXPECT_TRUE(stored.load(lineage).isOk()) << "others would miss the component";
}

// Closes the arm's tab while the machine still shows the arm with its change. Nothing is lost by
// that, so the recovery copy must stay, and the change must still be there to undo.
TEST_F(UnsavedWorkTest, InAComponentCanBeUndoneAndRecoveredInATabThatStays) {
    Document* const arm = part();
    Document* const machine = assembly("Machine", arm);
    changeInside(machine, true);
    auto* const recovery = AutoSaveController::get();
    EXPECT_TRUE(recovery->backUpAll());
    // Read before the tab is closed, to tell afterwards whether the copy is still the same one.
    const IString copy = recovery->getAutoSavedFile(arm);
    activate(arm);
    run("KuClientCommands.CloseDocumentCmd");
    EXPECT_TRUE(std::filesystem::exists(toPath(copy))) << "the program could crash now";
    EXPECT_EQ(recovery->getAutoSavedFile(arm), copy);
    activate(machine);
    EXPECT_EQ(root(arm)->bodies().size(), 2u);
    // The edit was made in the machine, so its tab is where undo takes it back: from two bodies to
    // one. After that, closing the machine would lose nothing.
    run("Commands.Start UndoCommand");
    EXPECT_EQ(root(arm)->bodies().size(), 1u);
    EXPECT_TRUE(Utility::lostWith(machine).empty());
}

// The arm was saved, but its upload was cancelled. Closing the hall must not name it, since the
// machine still holds it; closing the machine after that must.
TEST_F(UnsavedWorkTest, InASaveThatNeverArrivedIsNamedOnlyIfItIsLostWithTheTab) {
    auto* const store = CloudService::CloudFileStore::get();
    Document* const arm = part();
    Document* const machine = assembly("Machine", arm);
    Document* const hall = assembly("Hall", arm);
    arm->close();
    changeInside(machine, true);
    // Stops the uploads so that the save can be cancelled while it is queued, which leaves the arm
    // without its change in the project.
    store->stopUploadThreads();
    run("Dashboard.SaveCmd Saved");
    for (const auto& save : store->getAllQueuedFiles())
        EXPECT_TRUE(JobManager::Manager::get()->cancelJob(ToIString(save.id)));
    store->startUploadThreads();
    // Gives the hall something unsaved, so that closing it asks a question that can be compared
    // with the machine's.
    addBody(hall, L"Roof", 1);
    // The closing tag is left out, so the text matches whatever follows the name.
    const HString saved = "everything in <b>" + ToHString(arm->displayName());
    // Declared after the preparations, so the list holds just the questions of the two closings.
    const Questions questions;
    const auto closeWithoutSaving = [] {
        run("Test.Answer \"Don't Save\"");
        run("KuClientCommands.CloseDocumentCmd");
    };
    activate(hall);
    closeWithoutSaving();
    EXPECT_FALSE(CloudService::isGivenUp(toPath(arm->path()))) << "the other assembly keeps it";
    activate(machine);
    closeWithoutSaving();
    EXPECT_THAT(questions.all,
                testing::ElementsAre(testing::Not(testing::HasSubstr(saved)), testing::HasSubstr(saved)));
}

// The pin is removed from the rack in both rounds, but the change was made once in the rack and
// once in the shelf. A save takes the pin along if the change was made in the design being saved
// or in one that it contains.
TEST_F(UnsavedWorkTest, OfARemovedComponentIsSavedWithTheDesignInsideWhichItWasMade) {
    for (const bool isOwn : {true, false}) {
        SCOPED_TRACE(isOwn ? "changed in the rack" : "changed in the shelf");
        Document* const pin = part();
        Document* const rack = assembly("Rack", pin);
        Document* const shelf = assembly("Shelf", pin);
        Document* const frame = assembly("Frame", rack);
        pin->close();
        changeInside(isOwn ? rack : shelf, true);
        rack->activeAsset()->remove(root(rack)->instances().at(0));
        // Asks which documents a save of the design would include, and looks for the pin among
        // them.
        const auto saves = [pin](Document* design) {
            return std::ranges::count(Utility::getSavableDocuments(design), pin) > 0;
        };
        EXPECT_EQ(saves(rack), isOwn);
        EXPECT_EQ(saves(frame), isOwn) << "which contains the rack";
        EXPECT_TRUE(saves(shelf)) << "which still shows the pin";
        // Saves the outermost assembly. The pin becomes clean when its change was made in the
        // rack, and stays unsaved when it was made in the shelf, which the frame doesn't contain.
        save(frame);
        EXPECT_EQ(pin->isDirty(), !isOwn);
        closeAll();
    }
}

TEST_F(UnsavedWorkTest, GetsTheNameOfANewVersionOrTheReasonWhyNot) {
    const HString answers = " isAccepted int::1 milestoneName string::Released";
    // Looks through all versions of the lineage, not just the newest, for one with this milestone.
    const auto isNamed = [this](const HString& lineage) {
        return std::ranges::count(service.versions(lineage), "Released", &Store::Version::milestone) > 0;
    };
    for (const State& state : states) {
        for (const bool ofAssembly : {true, false}) {
            SCOPED_TRACE(HString(ofAssembly ? "the assembly" : "the changed design") + " when " + state.name);
            // The order matters: make() builds the state, and shown() then reads the design in
            // front. The initializers of one declaration run from left to right.
            const HString changed = ToHString(state.make().design->lineageId()),
                          shown = ToHString(this->shown()->lineageId()), named = ofAssembly ? shown : changed;
            // Without further arguments the command works on the shown design. For a component,
            // its lineage is passed explicitly.
            const auto result = attempt(
                "Commands.Start CreateVersionCommand" + answers +
                (ofAssembly ? HString()
                            : " name string::Pin extUrn string::" + named + " fileUri string::" + named));
            waitForUploads();
            // The name can arrive later than the upload, so this waits for it, unless the command
            // has already failed and no name will come.
            Tests::waitUntil([&] { return result.code != 0 || isNamed(named); });
            // Either outcome is accepted, as long as it is consistent: a name requires that the
            // change is stored, and a refusal must tell the user what to do.
            if (result.code == 0)
                EXPECT_TRUE(isStored(changed)) << "the name must not go to an older state";
            else
                EXPECT_THAT(ToHString(result.message), testing::HasSubstr("Save the design first"));
            closeAll();
        }
    }
}

// The command is offered for a component without changes and hidden for one with changes. In the
// first state the rack itself was changed and its pin was not, so the command is offered there.
TEST_F(UnsavedWorkTest, OfAComponentHidesCreateVersionInTheBrowserTree) {
    for (const State& state : states) {
        SCOPED_TRACE(state.name);
        state.make();
        const auto components = root(shown())->instances();
        // Empty when the changed component was removed, as it was the rack's sole instance. There
        // is nothing to select then.
        if (!components.empty()) {
            Ku::SelectionMgr::activeSessionSelectionSet()->set(
                {LogicalSelection::make(ObjectPath(components.at(0)))});
            const bool isChanged = components.at(0)->targetComponent()->asset()->document()->isDirty();
            EXPECT_EQ(isOffered(L"CreateVersionCommandFromCtxMenu"), !isChanged);
        }
        closeAll();
    }
}

// Opens the stored version next to the changed design, which is still open. The version must show
// its own contents and not borrow the changed component from memory.
TEST_F(UnsavedWorkTest, IsNotShownWhenExactlyOneVersionIsOpened) {
    for (const State& state : states) {
        SCOPED_TRACE(state.name);
        state.make();
        const HString assembly = ToHString(shown()->lineageId());
        Document* const opened = open(Store::versionId(assembly, service.item(assembly)->tipVersion));
        ASSERT_TRUE(opened);
        auto designs = Utility::getTopologicallySortedChildren(opened);
        // The pin is found even in the state in which it was removed, because that removal was
        // never saved.
        EXPECT_EQ(designs.size(), 1u);
        designs.push_back(opened);
        for (const Document* const design : designs)
            EXPECT_EQ(root(design)->bodies().size(), 1u) << ToHString(design->documentName());
        closeAll();
    }
}

// Relies on automatic saving, so no answer is prepared for a question about saving. The change
// must be uploaded while the user is still signed in.
TEST_F(UnsavedWorkTest, IsSavedOrStaysOpenWhenTheUserSignsOut) {
    AutoSaveOptionsGroup::get()->performAutoSaveOnClose(true);
    for (const State& state : states) {
        SCOPED_TRACE(state.name);
        const HString lineage = ToHString(state.make().design->lineageId());
        click({L"goOnButton"});
        run("KuCommands.LoquoLogoutCmd");
        // Signing out is not finished when the command returns. Logging in before it is done would
        // not test a complete sign-out.
        Tests::waitUntil([] { return !BaseAuth::isGlobalInstanceAuthenticated(); });
        Ku::DialogScript::get()->clear();
        // isStored needs a session again to load from the project, and the cache is switched back
        // to online for the same reason.
        BaseAuth::globalInstance()->login(false);
        OfflineFileCache::get()->offlineStatus(OfflineFileCache::online);
        EXPECT_TRUE(isStored(lineage));
    }
    AutoSaveOptionsGroup::get()->performAutoSaveOnClose(false);
}

// A colleague either locks the rack, which stays at version 1, or saves it, which makes version 2.
// The pin's change must be stored in both cases without adding a version to the rack.
TEST_F(UnsavedWorkTest, InAComponentIsSavedWithoutAnAssemblyThatCannotOrNeedNotBeSaved) {
    struct Assembly {
        const char* colleague;
        int version;
    };
    for (const auto& [colleague, version] : {Assembly{"lock", 1}, Assembly{"save", 2}}) {
        for (const bool closes : {false, true}) {
            SCOPED_TRACE(HString(colleague) + (closes ? ", close" : ", Save"));
            Document* const rack = this->rack();
            const HString assembly = ToHString(rack->lineageId());
            const HString component = ToHString(changeInside(rack, true)->lineageId());
            run(HString("Store.Colleague ") + colleague + " \"" + ToHString(rack->documentName()) + '"');
            // The client learns of the colleague's action with a delay: a lock shows as read-only,
            // a save as no longer being the tip version.
            Tests::waitUntil([&] { return rack->isReadOnly() || !rack->isCloudTipVersion(); });
            // Save must stay available although the rack can't be saved, because the component
            // inside it can.
            EXPECT_TRUE(isOffered(L"CyclonSaveCommand"));
            Ku::ScriptedAnswers::get()->add(L"Save");
            click({L"save"});
            run(closes ? "KuClientCommands.CloseDocumentCmd" : "Commands.Start CyclonSaveCommand");
            Ku::ScriptedAnswers::get()->clear();
            Ku::DialogScript::get()->clear();
            EXPECT_TRUE(isStored(component));
            EXPECT_EQ(service.item(assembly)->tipVersion, version);
            closeAll();
        }
    }
}

// A value entered in a command that is still open belongs to the work too. In the rounds without
// isChanged it is the one thing to save, so closing must notice it before deciding that the design
// is unchanged.
TEST_F(UnsavedWorkTest, ContainsWhatWasEnteredIntoAnOpenDialog) {
    auto& automatic = AutoSaveOptionsGroup::get()->performAutoSaveOnClose;
    for (const bool isAutomatic : {false, true}) {
        for (const bool isChanged : {false, true}) {
            for (const char* act : {"KuClientCommands.CloseDocumentCmd", "KuCommands.CloseAllDocumentsCmd"}) {
                SCOPED_TRACE(HString(act) + (isAutomatic ? ", automatic" : "") +
                             (isChanged ? ", changed" : ""));
                Document* const pin = part();
                const HString lineage = ToHString(pin->lineageId());
                if (isChanged)
                    addBody(pin, L"Rod", 2);
                // The command is left open on purpose: nothing here confirms it before the design
                // is closed.
                run("Commands.Start GroundPlaneOffsetCommand");
                run("Commands.SetInput GroundPlaneOffsetAdaptiveInput false");
                run("Commands.SetInput GroundPlaneOffsetTransformInput 30");
                automatic(isAutomatic);
                Ku::ScriptedAnswers::get()->add(L"Save");
                click({L"save"});
                run(act);
                Ku::ScriptedAnswers::get()->clear();
                Ku::DialogScript::get()->clear();
                automatic(false);
                waitForUploads();
                StoredDesign stored;
                ASSERT_TRUE(stored.load(lineage).isOk());
                // The entered 30 is read back as 3, since the input uses a unit ten times smaller
                // than the stored value.
                EXPECT_DOUBLE_EQ(CommonData::CommonDataAssetSettings::of(stored.document().activeAsset())
                                     ->groundPlaneOffset(),
                                 3);
            }
        }
    }
}

// A file that was just opened can be closed without a question unless something would be lost: a
// value in an open dialog, or the contents read from a file that has since vanished or changed.
TEST_F(UnsavedWorkTest, IsAskedAboutIfAFileThatWasOnlyLookedAtHasChanged) {
    const auto file = Tests::newFolder() / "Wedge.stl";
    // Declared as std::function, not as auto, because all pairs in the list below must have the
    // same type and each lambda has its own.
    const std::function<void()> nothing = [] {};
    // A committed step that is undone leaves nothing to save, so closing must not ask.
    const std::function<void()> renameAndUndo = [&] {
        TransactionScope step(shown()->transactionMgr(), L"Rename");
        root(shown())->bodies().at(0)->name(L"Block");
        step.commit();
        run("Commands.Start UndoCommand");
    };
    const std::function<void()> enter = [&] {
        run("Commands.Start GroundPlaneOffsetCommand");
        run("Commands.SetInput GroundPlaneOffsetAdaptiveInput false");
        run("Commands.SetInput GroundPlaneOffsetTransformInput 30");
    };
    const std::function<void()> remove = [&] { std::filesystem::remove(file); };
    // Changes the time stamp and not the contents. A whole hour is far beyond the resolution of
    // file times, so the difference is certain to show.
    const std::function<void()> replace = [&] {
        std::filesystem::last_write_time(
            file, std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
    };
    for (const auto& [change, asks] :
         {std::pair(nothing, false), std::pair(renameAndUndo, false), std::pair(enter, true),
          std::pair(remove, true), std::pair(replace, true)}) {
        // Each round needs a fresh file, as the last ones remove it or move its time. Overwriting
        // is allowed because the other rounds leave it in place.
        std::filesystem::copy_file(Tests::sourceFolder() / "Tests/Files/Wedge.stl", file,
                                   std::filesystem::copy_options::overwrite_existing);
        run("Document.Open \"" + file.string() + "\"");
        change();
        // "Cancel" makes a question visible in the count: if it is asked, the design stays open,
        // and if not, the tab closes and the answer remains unused.
        Ku::ScriptedAnswers::get()->add(L"Cancel");
        attempt("KuClientCommands.CloseDocumentCmd");
        EXPECT_EQ(documents->documents(), asks ? 1 : 0);
        Ku::ScriptedAnswers::get()->clear();
        closeAll();
    }
}

TEST_F(UnsavedWorkTest, IsAskedAboutIfTheFileHasChangedWhileItWasRead) {
    const auto file = Tests::newFolder() / "Wedge.stl";
    std::filesystem::copy_file(Tests::sourceFolder() / "Tests/Files/Wedge.stl", file);
    {
        // Lives in its own block, so that it ends after the opening and before the tab is closed.
        const Tests::ChangedFile rewritten(file);
        ASSERT_TRUE(rewritten.isHeld());
        EXPECT_THAT(
            ToHString(attempt("Commands.Start OpenDocumentCommand path string::" + file.string()).message),
            testing::HasSubstr("changed this file while it was being read"));
    }
    // As the design was never edited, one that is still open after "Cancel" shows that the
    // question was asked.
    Ku::ScriptedAnswers::get()->add(L"Cancel");
    attempt("KuClientCommands.CloseDocumentCmd");
    EXPECT_EQ(documents->documents(), 1);
    Ku::ScriptedAnswers::get()->clear();
}

// In the first round the user has added the rod, so the script must fail at closing, even though
// it brings its own "Don't Save". In the second the change comes from the script itself, which may
// discard it without a question.
TEST_F(UnsavedWorkTest, OfTheUserIsNotGivenUpByAReplay) {
    const auto script = Tests::newFolder() / "close.txt";
    for (const bool isOwn : {true, false}) {
        Document* const bracket = part();
        if (isOwn)
            addBody(bracket, L"Rod", 2);
        FileUtil::writeFile(
            script, HString(isOwn ? "Transcripting.Answer \"Don't Save\"\n" : "Document.PartNumber P-7\n") +
                        "KuClientCommands.CloseDocumentCmd");
        Status status;
        TranscriptMgr::get()->replay(script, status);
        EXPECT_EQ(status.isError(), isOwn) << ToHString(status.toString());
        EXPECT_EQ(documents->documents(), isOwn ? 1 : 0);
        closeAll();
    }
}

// The script prepares "Don't Save" but closes a design with nothing but its own change, so the
// answer is left over. It must not be used when the user closes a design later.
TEST_F(UnsavedWorkTest, OfTheUserIsNotGivenUpByAnAnswerThatAReplayHasNotNeeded) {
    part();
    const auto script = Tests::newFolder() / "close.txt";
    FileUtil::writeFile(script,
                        "Document.PartNumber P-7\nTranscripting.Answer \"Don't Save\"\n"
                        "KuClientCommands.CloseDocumentCmd");
    Status status;
    TranscriptMgr::get()->replay(script, status);
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
    addBody(part(), L"Rod", 2);
    // No answer is prepared here, so closing has to fail. Success would mean that the script's
    // leftover answer was taken.
    EXPECT_NE(attempt("KuClientCommands.CloseDocumentCmd").code, 0);
    EXPECT_EQ(documents->documents(), 1);
}

// A change made by an earlier replay still doesn't count as the user's, so a later one may close
// the design. A rod added by the user in between must stop it.
TEST_F(UnsavedWorkTest, OfTheUserIsNotGivenUpByAReplayAfterAnotherOne) {
    const auto replay = [](const HString& line) {
        const auto script = Tests::newFolder() / "steps.txt";
        FileUtil::writeFile(script, line);
        Status status;
        TranscriptMgr::get()->replay(script, status);
        return status;
    };
    for (const bool isOwn : {true, false}) {
        Document* const bracket = part();
        EXPECT_TRUE(replay("Document.PartNumber P-7").isOk());
        if (isOwn)
            addBody(bracket, L"Rod", 2);
        EXPECT_EQ(replay("KuClientCommands.CloseDocumentCmd").isError(), isOwn);
        EXPECT_EQ(documents->documents(), isOwn ? 1 : 0);
        closeAll();
    }
}

// A replay may undo and redo its own steps, but not go back beyond the point where it started.
TEST_F(UnsavedWorkTest, OfTheUserIsNeitherUndoneNorRedoneByAReplay) {
    const auto script = Tests::newFolder() / "steps.txt";
    // The lines end with a line break so that they can be joined into one script.
    const HString change = "Document.PartNumber P-7\n", undo = "Commands.Start UndoCommand\n",
                  redo = "Commands.Start RedoCommand\n";
    // hasUndone means that the user undoes "Mine" before the replay, which leaves "First" and
    // something to redo. The number is the one expected after the replay. With change, undo and
    // undo, the first undo takes back P-7 and the second would reach the user's step, so it fails
    // and "Mine" stays.
    struct {
        HString lines;
        bool hasUndone, isError;
        const char* number;
    } const cases[]{
        {undo, false, true, "Mine"},
        {redo, true, true, "First"},
        {redo, false, true, "Mine"},
        {change + undo, false, false, "Mine"},
        {change + undo + redo, false, false, "P-7"},
        {change + undo + undo, false, true, "Mine"},
        {change + "Commands.Start UndoDropDownCommand TransactionIndex int::1", false, true, "P-7"}};
    for (const auto& [lines, hasUndone, isError, number] : cases) {
        part();
        run("Document.PartNumber First");
        run("Document.PartNumber Mine");
        if (hasUndone)
            run("Commands.Start UndoCommand");
        FileUtil::writeFile(script, lines);
        Status status;
        TranscriptMgr::get()->replay(script, status);
        EXPECT_EQ(status.isError(), isError) << lines << ToHString(status.toString());
        EXPECT_EQ(run("Document.PartNumber"), number) << lines;
        // The refused steps must not have harmed the undo list: one more undo by the user still
        // changes the number.
        run("Commands.Start UndoCommand");
        EXPECT_NE(run("Document.PartNumber"), number) << "the user can still undo all steps";
        closeAll();
    }
}

// Follows one dialog through three owners: opened by the user, opened by a replay and continued by
// the user, and opened by a replay and left alone. Just the last one may be discarded by another
// replay.
TEST_F(UnsavedWorkTest, InADialogIsOfTheUserUnlessAReplayHasLeftItOpen) {
    const HString entered[]{"Commands.Start GroundPlaneOffsetCommand",
                            "Commands.SetInput GroundPlaneOffsetAdaptiveInput false",
                            "Commands.SetInput GroundPlaneOffsetTransformInput 30"};
    const auto replay = [](const HString& lines) {
        const auto script = Tests::newFolder() / "steps.txt";
        FileUtil::writeFile(script, lines);
        Status status;
        return TranscriptMgr::get()->replay(script, status);
    };
    const Document* const pin = part();
    // Reads the value from the design, where an entered 30 becomes 3 and 50 becomes 5.
    const auto offset = [pin] {
        return CommonData::CommonDataAssetSettings::of(pin->activeAsset())->groundPlaneOffset();
    };
    for (const HString& line : entered)
        run(line);
    EXPECT_TRUE(replay("Commands.Start UndoCommand").isError());
    EXPECT_DOUBLE_EQ(offset(), 3);
    run("Commands.Start UndoCommand");
    EXPECT_DOUBLE_EQ(offset(), 0);

    // The last line fails on purpose, so the replay stops with its dialog still open.
    const HString failing = entered[0] + "\n" + entered[1] + "\n" + entered[2] + "\nDocument.Open nowhere";
    EXPECT_TRUE(replay(failing).isError());
    // Entering a value makes the dialog the user's, although a replay has started it. The next
    // replay must neither cancel nor undo it.
    run("Commands.SetInput GroundPlaneOffsetTransformInput 50");
    EXPECT_TRUE(replay("Commands.Start CancelCommand\nCommands.Start UndoCommand").isError());
    EXPECT_DOUBLE_EQ(offset(), 5) << "the user has continued in the dialog of the replay";
    run("Commands.Start UndoCommand");

    // Leaves the dialog open again, this time without any input from the user, so the following
    // replay may close the design together with it.
    EXPECT_TRUE(replay(failing).isError());
    EXPECT_TRUE(replay("KuClientCommands.CloseDocumentCmd").isOk());
    EXPECT_EQ(documents->documents(), 0);
}

// The text field stands for any input that is written to the transcript when editing finishes.
// Switching tabs must finish it first, or its line would be recorded after the switch and replayed
// in the wrong design.
TEST_F(UnsavedWorkTest, ThatIsBeingTypedIsRecordedInTheDesignThatTheUserLeaves) {
    Document* const other = part();
    // Made second, so this part is active and the other one can be switched to.
    part();
    const auto steps = Tests::newFolder() / "steps.txt";
    // Answers the question for the file in which the transcript is stored.
    Ku::ScriptedAnswers::get()->add(ToIString(steps));
    run("Commands.Start StartTranscriptingCommand");
    QLineEdit field;
    QObject::connect(&field, &QLineEdit::editingFinished, [] { Ku::CommandTranscript::write(L"typed"); });
    field.show();
    // A widget gets the keyboard focus in an active window, and without focus there is no editing
    // to finish when the tab changes.
    QApplication::setActiveWindow(&field);
    field.setFocus();
    QKeyEvent key(QEvent::KeyPress, Qt::Key_5, Qt::NoModifier, "5");
    QApplication::sendEvent(&field, &key);
    Ku::Commands::DocumentTabEventHandler(other, 0).onActivate();
    run("Commands.Start StopTranscriptingCommand");
    EXPECT_THAT(*FileUtil::readTextFile(steps), testing::HasSubstr("typed\nTranscripting.Activate"));
}

// Once a replay has saved the user's rod, it may close the design, even offline. If the upload is
// cancelled in the middle of the script, the rod is unsaved work of the user again and closing
// must fail.
TEST_F(UnsavedWorkTest, OfTheUserIsHisUntilTheReplayHasSavedIt) {
    // Adds a text command for as long as this object lives, so that the script can cancel the
    // uploads between its own lines.
    const TextCommandFunction cancel("WorkTest", "CancelUploads", "Cancels all uploads", "", [](const auto&) {
        for (const auto& job : CloudService::CloudFileStore::get()->getRunningUploadJobs())
            EXPECT_TRUE(JobManager::Manager::get()->cancelJob(job->persistentId()));
        return TextCommandResult();
    });
    const auto script = Tests::newFolder() / "steps.txt";
    for (const bool isCancelled : {false, true}) {
        Document* const bracket = part();
        addBody(bracket, L"Rod", 2);
        // Offline, the save can't reach the project at once, which leaves an upload job for the
        // script to cancel.
        run("KuCommands.WorkOffline 1");
        FileUtil::writeFile(script, HString("Dashboard.SaveCmd Replayed\n") +
                                        (isCancelled ? "WorkTest.CancelUploads\n" : "") +
                                        "Document.PartNumber P-7\nKuClientCommands.CloseDocumentCmd");
        Status status;
        TranscriptMgr::get()->replay(script, status);
        EXPECT_EQ(status.isError(), isCancelled) << ToHString(status.toString());
        EXPECT_EQ(documents->documents(), isCancelled ? 1 : 0);
        // Goes online again before waiting, since the pending upload of the first round can't
        // finish otherwise.
        run("KuCommands.WorkOffline 0");
        waitForUploads();
        closeAll();
    }
}

// The design lies in the trash, so saving it needs a further consent that is not prepared. The
// save is cancelled after the name was already entered, and that name must not stick to the
// design.
TEST_F(UnsavedWorkTest, LeavesNoNameForALaterVersionWhenItsSaveIsCancelled) {
    Document* const made = design("Bracket");
    const HString lineage = ToHString(made->lineageId());
    addBody(made, L"Rod", 2);
    ASSERT_TRUE(service.trashItem(lineage).isOk());
    Ku::ScriptedAnswers::get()->add(L"Save");
    auto& dialog = *Ku::DialogScript::get();
    // The steps follow the order of the dialog: the milestone is switched on before its name is
    // filled in, and the save button comes last.
    dialog.add(L"milestone", L"click");
    dialog.add(L"milestoneName", L"Released");
    dialog.add(L"save", L"click");
    attempt("KuClientCommands.CloseDocumentCmd");
    ASSERT_TRUE(made->isOpen() && made->isDirty()) << "nobody has agreed to restore the design";
    EXPECT_TRUE(made->milestone().empty() && made->description().empty());
}

// The pin has no tab of its own, so a copy of it alone would not be enough. The rack must be
// backed up with it, although it has no change itself, as the last check confirms.
TEST_F(UnsavedWorkTest, OfAComponentIsRecoveredWithItsAssembly) {
    Document* const rack = this->rack();
    const Document* const pin = changeInside(rack, true);
    auto* const recovery = AutoSaveController::get();
    EXPECT_TRUE(recovery->backUpAll());
    EXPECT_FALSE(recovery->getAutoSavedFile(pin).empty());
    EXPECT_FALSE(recovery->getAutoSavedFile(rack).empty())
        << "without its copy, nobody is told of the component's";
    EXPECT_FALSE(rack->isDirty());
}

}  // namespace
