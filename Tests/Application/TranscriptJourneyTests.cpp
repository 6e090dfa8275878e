/*
 * Records scripts while the program works, replays them in another run and compares the outcome. A
 * recording is started by preparing the script's path as an answer and then starting the command
 * that asks for it; what follows in the same run goes into that script. Unless a data folder is
 * passed on, the script file is all that links the two runs, so the second one must first make the
 * designs that the recording expects. Several tests also give the user similar designs or
 * components, which a replay must not mistake for its own.
 */
#include "Platform/Base/Files.h"
#include "Tests/Application/Veltra.h"

#include <QtCore/QRegularExpression>

using testing::HasSubstr;

namespace {

QString textOf(const std::filesystem::path& path) {
    return QString::fromStdString(path.string());
}

/// The last output of Store.Tree, without ids and times.
QStringList namesAndVersions(const std::string& output) {
    // Starts after the last "Sleep 0 ms.", which the callers let the program print right before
    // the tree, so earlier output can't interfere. Of the rest it keeps the lines with a name,
    // number, description or milestone, as these must agree between two data folders.
    return QString::fromStdString(output)
        .section("Sleep 0 ms.", -1)
        .split('\n')
        .filter(QRegularExpression("\"(name|number|description|milestone)\":"));
}

// Adds a bracket to the component with the number 6, and not to the assembly that is open. A later
// save thus concerns both the assembly and that component.
const QStringList changeInPlace{
    "Selections.Set 6", "Commands.Start EditInPlaceCmd",
    "Commands.Start VeltraImportCommand path \"item::CBNP:1:L=Samples/Wall Bracket\"",
    "Commands.Start EndEditInPlaceCmd"};

// The clicks for the dialog come before the command that opens it, as answers are prepared in
// advance. A list with this block twice therefore makes two assemblies.
const QStringList newAssembly{
    "Test.Dialog DynamicButton_2 click", "Test.Dialog OkButton click",
    "Commands.Start NewDocumentCommand delayExecution int::1 fromPlusButton int::1"};

// Some tests derive the command for another design by replacing the word Bolt or Rack in these
// texts, so each word must occur just once in its text.
const QString
    startRecording = "Commands.Start StartTranscriptingCommand",
    remove = "Commands.Start DeleteCommand",
    insertBolt = R"(Commands.Start VeltraImportCommand path "item::CBNP:1:L=My First Project/Bolt")",
    openRack = R"(Commands.Start CyclonOpenAttachmentCommand fileUri "item::CBNP:1:L=My First Project/Rack")";
// Both designs are closed at the end, so the tests that use this list have to open Rack themselves
// and thereby record its opening as well.
const QStringList boltAndRack{"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Bolt",
                              "Document.Create VeltraAssetType", "Dashboard.SaveCmd First Rack",
                              "Document.CloseAll"};

TEST(TranscriptJourney, a_recording_brings_the_same_designs_and_view_into_another_data_folder) {
    const auto folder = Tests::newFolder();
    const QString script = textOf(folder / "journey.txt");
    const auto save = [](const QString& name) {
        return QStringList{"Test.Dialog editName " + name, "Test.Dialog SaveButton click",
                           "Commands.Start CyclonSaveCommand"};
    };
    // The steps stand between double quotes, so the names within them need single ones.
    const auto page = [](const QString& steps) { return "Test.Page veltra-home-tab \"" + steps + "\""; };
    // Changes projects and folders through the home page: Tools becomes Jigs, Pin is saved,
    // trashed and restored, then moved to Workshop, while Worms ends in the trash. Answers to a
    // question stand directly before the step that raises it.
    const QStringList tidyProjects{
        "Commands.Start CloseAllDocumentsCommand",
        page("When I click 'Projects'; And I click 'new-project-button'; And I type 'Gears' into "
             "'dialog-field'; And I press 'Enter'; Then I should see 'Gears'"),
        page("When I double-click 'Workshop'; And I right-click 'Tools'; And I click 'Rename'; And I type "
             "'Jigs' into 'dialog-field'; And I press 'Enter'; Then I should see 'Jigs'"),
        "Document.Create VeltraAssetType",
        "Dashboard.SaveCmd First Pin",
        "Commands.Start CloseAllDocumentsCommand",
        page("When I click 'Projects'; And I double-click 'Gears'; And I click 'new-folder-button'; And I "
             "type 'Worms' into 'dialog-field'; And I press 'Enter'; Then I should see 'Worms'"),
        "Test.Answer \"Move to Trash\"",
        page(
            "When I right-click 'Pin'; And I click 'Move to Trash'; Then the items should be 'Worms'; When I "
            "click 'Undo'; Then I should see 'Pin'"),
        "Test.Answer \"Move to Trash\"",
        page("When I right-click 'Worms'; And I click 'Move to Trash'; Then the items should be 'Pin'"),
        "Test.Dialog projectTree Workshop",
        "Test.Dialog SaveButton click",
        page("When I right-click 'Pin'; And I click 'Move'; Then I should not see 'Pin'")};
    // The two sleeps serve as separators in the output. Cut at "Sleep 0 ms.", part 0 is everything
    // earlier, part 1 the camera and part 2 the tree; the comparisons below rely on this order.
    const QStringList look{"Sleeper.Sleep 0", "Camera.Dump", "Sleeper.Sleep 0", "Store.Tree"};
    const auto recorded = Tests::execute(
        QStringList{"Test.Answer " + script, "Commands.Start StartTranscriptingCommand"} + tidyProjects +
        QStringList{"Test.Answer " + textOf(Tests::sourceFolder() / "Tests/Files/Wedge.stl"),
                    "Commands.Start NewFromLocalCommand"} +
        save("Wedge") +
        // The first command asks a question and gets no answer, so it isn't recorded. Below it is cancelled.
        QStringList{
            "-Commands.Start CyclonSaveAsCommand", "Selections.Set 6", "KuCommands.RenameCommand Block",
            "Test.Answer Save", "Test.Dialog description Renamed", "Test.Dialog milestone true",
            "Test.Dialog save click", "Commands.Start CloseDocumentCommand",
            // waits until the save has arrived
            "Store.Tree",
            "Commands.Start CyclonOpenAttachmentCommand fileUri \"item::CBNP:1:V=Gears/Wedge?1\"",
            "Test.Dialog description Again", "Test.Dialog save click",
            "Commands.Start CyclonSaveAsLatestCommand", "Commands.Start ShowHistoryCmd",
            "Test.Page history-v2 \"When I right-click 'Again'; And I click 'Edit Description'; And I "
            "type 'Restored' into 'dialog-field'; And I press 'Enter'; Then I should see 'Restored'\"",
            "Commands.Start CloseDocumentCommand"} +
        newAssembly + newAssembly +
        QStringList{"Commands.Start VeltraImportCommand path \"item::CBNP:1:L=Gears/Wedge\""} + save("Rig") +
        // Only the assembly gets the name of the version, and not the component that is saved with it.
        changeInPlace +
        QStringList{"Test.Dialog milestone true", "Test.Dialog milestoneName R1", "Test.Dialog save click",
                    "Commands.Start CyclonSaveCommand"} +
        changeInPlace +
        QStringList{"Test.Answer Cancel", "-Commands.Start CyclonSaveAsCommand",
                    "Commands.Start AddNamedViewCommand", "Test.Answer Save", "Test.Dialog milestone true",
                    "Test.Dialog milestoneName R2", "Test.Dialog save click",
                    "Commands.Start CloseAllDocumentsCommand",
                    "Commands.Start CyclonOpenAttachmentCommand fileUri \"item::CBNP:1:L=Gears/Rig\"",
                    "Commands.Start FreeOrbitCommand", "Canvas.Mouse down 200 200 1",
                    "Canvas.Mouse move 230 210", "Canvas.Mouse move 280 240", "Canvas.Mouse up 280 240 1"} +
        look);
    ASSERT_EQ(recorded.status, 0) << recorded.errors;
    const std::string lines = *Ks::FileUtil::readTextFile(folder / "journey.txt");
    // The script must work in a folder where the designs have other ids, so it may not contain any
    // "urn:". Save As was attempted twice, once without an answer and once cancelled, and neither
    // attempt may be recorded.
    EXPECT_THAT(lines,
                testing::AllOf(HasSubstr("Camera.Set"), testing::Not(HasSubstr("urn:")),
                               testing::Not(HasSubstr("SaveAsCommand")), testing::Not(HasSubstr("Exit"))));

    const auto replayed = Tests::execute(QStringList{"Transcripting.Replay " + script} + look);
    ASSERT_EQ(replayed.status, 0) << replayed.errors << lines;
    // Makes sure that the recorded tree has the expected content. Without this, two empty lists
    // would also pass the comparison that follows.
    EXPECT_THAT(recorded.output,
                testing::AllOf(HasSubstr("\"Rig\""), HasSubstr("\"Renamed\""), HasSubstr("\"Restored\"")));
    EXPECT_EQ(namesAndVersions(replayed.output), namesAndVersions(recorded.output)) << lines;
    // Returns what lies between the first and the second separator, which is the output of
    // Camera.Dump.
    const auto camera = [](const std::string& output) {
        return QString::fromStdString(output).section("Sleep 0 ms.", 1, 1).toStdString();
    };
    // Guards the next comparison, since two empty texts would be equal as well.
    EXPECT_GT(camera(recorded.output).size(), 20u);
    EXPECT_EQ(camera(replayed.output), camera(recorded.output));
}

TEST(TranscriptJourney, a_replay_changes_the_recorded_designs_and_not_those_that_the_user_has_open) {
    const QString wedge =
        "Document.newDesignFromLocal " + textOf(Tests::sourceFolder() / "Tests/Files/Wedge.stl");
    const QStringList base{wedge, "Dashboard.SaveCmd First Base"};
    // The steps run while recording, with Base and a new assembly already open, and kind is what
    // the design that is active after the replay must report. The cases reach that design by
    // cycling through tabs, by closing a tab, and by closing designs until a new one is needed.
    struct {
        QStringList steps;
        const char* kind;
    } const cases[]{{newAssembly + QStringList{"Commands.Start CycleTabsForwardCommand",
                                               "Commands.Start CycleTabsForwardCommand",
                                               "Dashboard.SaveCmd Recorded Pair"},
                     "Assembly Design"},
                    {{"Commands.Start CloseDocumentTabCommand", "Commands.Start AddNamedViewCommand",
                      "Dashboard.SaveCmd Recorded"},
                     "UnknownIntent Design"},
                    {QStringList{"Commands.Start CloseDocumentCommand", "Commands.Start CloseDocumentCommand",
                                 "Commands.Start UndoCommand", "Commands.Start CloseDocumentCommand"} +
                         newAssembly + QStringList{"Dashboard.SaveCmd Recorded Pair"},
                     "Assembly Design"}};
    for (const auto& [steps, kind] : cases) {
        const QString script = textOf(Tests::newFolder() / "steps.txt");
        const auto recorded = Tests::execute(
            base + newAssembly +
            QStringList{"Test.Answer " + script, "Commands.Start StartTranscriptingCommand"} + steps);
        ASSERT_EQ(recorded.status, 0) << recorded.errors;
        // The user has a second wedge here, named Mine, with an unsaved part number. After the
        // replay it is activated and closed without an answer, and the refusal that mentions its
        // unsaved changes proves that the replay has neither saved nor closed it.
        const auto replayed = Tests::execute(
            base + QStringList{wedge, "Dashboard.SaveCmd First Mine", "Document.PartNumber mine",
                               "Transcripting.Replay " + script, "Document.DesignIntentType", "Store.Tree",
                               "Document.Activate Mine", "-Document.Close"});
        EXPECT_THAT(replayed.output, testing::AllOf(HasSubstr(kind), HasSubstr("\"Recorded\""),
                                                    HasSubstr("your unsaved changes to Mine")))
            << replayed.errors << *Ks::FileUtil::readTextFile(script.toStdString());
    }
}

TEST(TranscriptJourney, a_replay_leaves_folders_alone_that_have_the_name_of_its_own) {
    // The placeholder is filled with a different folder each time.
    const QString script = textOf(Tests::newFolder() / "set.txt"),
                  create = "Transcripting.CreateFolder \"CBNP:1:F=%1\"";
    const auto page = [](const QString& steps) { return "Test.Page veltra-home-tab \"" + steps + "\""; };
    const auto box = Tests::newFolder() / "Box";
    std::filesystem::create_directory(box);
    Ks::FileUtil::writeFile(box / "Plan.txt", "plan");
    // Prepares the choice of a file or folder and the click on the upload button, then starts the
    // upload on the data panel. The steps that lead to the target folder come first, so they must
    // end with a separator.
    const auto upload = [](const std::filesystem::path& what, const QString& steps) {
        return QStringList{
            "Test.Dialog selectButton click", "Test.Answer " + textOf(what), "Test.Dialog uploadButton click",
            "Test.Page data-panel \"" + steps + "And I click 'Upload'; And I wait for the page\""};
    };
    // Set is created before the recording starts and copied during it, so the copy in Workshop
    // belongs to the recording and may be trashed by it. The folder Box is uploaded with its file,
    // and the same file is then added once more.
    const auto recorded = Tests::execute(
        QStringList{create.arg("My First Project/Set"), "Test.Answer " + script, startRecording,
                    page("When I click 'Projects'; And I double-click 'My First Project'"),
                    "Test.Dialog projectTree Workshop", "Test.Dialog SaveButton click",
                    page("When I right-click 'Set'; And I click 'Copy'; And I wait for the page"),
                    page("When I click 'Projects'; And I double-click 'Workshop'; Then I should see 'Set'"),
                    "Test.Answer \"Move to Trash\"",
                    page("When I right-click 'Set'; And I click 'Move to Trash'; And I wait for the page")} +
        upload(box, "When I double-click 'My First Project'; ") +
        upload(box / "Plan.txt", "When I double-click 'Box'; And I wait for the page; "));
    ASSERT_EQ(recorded.status, 0) << recorded.errors;
    // Here Workshop already has a folder Set, with the user's "Own work" inside. The attempt to
    // create it again after both replays has to fail with "already a folder", which shows that the
    // replays have trashed their own copy and not this one.
    const auto replayed =
        Tests::execute({create.arg("My First Project/Set"), create.arg("Workshop/Set"),
                        create.arg("Workshop/Set/Own work"), "Transcripting.Replay " + script,
                        "Transcripting.Replay " + script, "-" + create.arg("Workshop/Set"), "Store.Tree"});
    EXPECT_EQ(replayed.status, 0) << replayed.errors;
    // Each replay adds two files to the same folder.
    EXPECT_THAT(
        replayed.output,
        testing::AllOf(HasSubstr("already a folder"), HasSubstr("\"Own work\""), HasSubstr("\"Plan (4)\""),
                       testing::Not(HasSubstr("\"Set (2)\"")), testing::Not(HasSubstr("\"Box (2)\""))))
        << *Ks::FileUtil::readTextFile(script.toStdString());
}

TEST(TranscriptJourney, a_replay_copies_the_design_that_the_recording_has_moved_or_restored) {
    const auto page = [](const QString& steps) { return "Test.Page veltra-home-tab \"" + steps + "\""; };
    const QString open = "When I click 'Projects'; And I double-click '%1'; ";
    // Each case names the project in which Pin lies after its steps: Workshop after the move, and
    // still My First Project after the deletion was undone. The copy is then made from that place.
    const std::pair<const char*, QStringList> cases[]{
        {"Workshop",
         {"Test.Dialog projectTree Workshop", "Test.Dialog SaveButton click",
          page(open.arg("My First Project") +
               "And I right-click 'Pin'; And I click 'Move'; Then I should not see 'Pin'")}},
        {"My First Project",
         {"Test.Answer \"Move to Trash\"",
          page(open.arg("My First Project") + "And I right-click 'Pin'; And I click 'Move to Trash'; And I "
                                              "click 'Undo'; And I wait for the page")}}};
    for (const auto& [place, steps] : cases) {
        const QString script = textOf(Tests::newFolder() / "copy.txt");
        const QStringList pin{"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Pin",
                              "Document.CloseAll"};
        const auto recorded = Tests::execute(
            pin + QStringList{"Test.Answer " + script, startRecording} + steps +
            QStringList{"Test.Dialog okButton click",
                        page(open.arg(place) +
                             "And I right-click 'Pin'; And I click 'Copy'; And I wait for the page")});
        ASSERT_EQ(recorded.status, 0) << recorded.errors;
        // The same Pin is made again before the replay, which moves or restores it and then copies
        // it. The name "Pin (2)" appears if the copy lands beside the original, so it shows that
        // the replay found Pin in its new place.
        const auto replayed =
            Tests::execute(pin + QStringList{"Transcripting.Replay " + script, "Store.Tree"});
        EXPECT_EQ(replayed.status, 0) << replayed.errors;
        EXPECT_THAT(replayed.output, HasSubstr("\"Pin (2)\""))
            << *Ks::FileUtil::readTextFile(script.toStdString());
    }
}

TEST(TranscriptJourney, a_replay_closes_nothing_after_a_cancelled_close_all_and_goes_on_in_the_same_design) {
    const QString wedge =
        "Document.newDesignFromLocal " + textOf(Tests::sourceFolder() / "Tests/Files/Wedge.stl");
    // Saves a new design and renames its object 6, which leaves it with unsaved changes. This
    // makes the later attempt to close all designs ask a question.
    const auto change = [&wedge](const QString& design) {
        return QStringList{wedge, "Dashboard.SaveCmd First " + design, "Selections.Set 6",
                           "KuCommands.RenameCommand Block"};
    };
    // In the first case both designs are saved and changed during the recording. In the second
    // they are open before it and were never saved, so the replay has to deal with designs that it
    // didn't open itself; there the save also gives Pin its name in the project.
    const struct {
        QStringList before, steps;
        QString save;
    } cases[]{
        {{}, change("Pin") + change("Rod"), "Dashboard.SaveCmd Second"},
        {{wedge, "Document.Rename Pin", wedge, "Document.Rename Rod"}, {}, "Dashboard.SaveCmd First Pin"}};
    for (const auto& [before, steps, save] : cases) {
        const QString script = textOf(Tests::newFolder() / "steps.txt");
        // Rod is made last, but the cancelled command leaves Pin active. The save behind it goes
        // to the active design, so afterwards Pin must be clean and Rod still changed. The minus
        // sign lets the script continue after the cancelled command.
        const auto recorded =
            Tests::execute(before + QStringList{"Test.Answer " + script, startRecording} + steps +
                           QStringList{"Test.Answer Cancel", "-Commands.Start CloseAllDocumentTabsCommand",
                                       save, "Asset.List"});
        ASSERT_EQ(recorded.status, 0) << recorded.errors;
        const auto replayed =
            Tests::execute(before + QStringList{"Transcripting.Replay " + script, "Asset.List"});
        EXPECT_EQ(replayed.status, 0) << replayed.errors;
        // Recording and replay must pass the same check. The part "[^\n]*" keeps a match within
        // one line, as otherwise the mark of Rod could be attributed to Pin.
        for (const auto& output : {recorded.output, replayed.output})
            EXPECT_THAT(output, testing::AllOf(testing::ContainsRegex("name: Rod,[^\n]*Dirty"),
                                               HasSubstr("name: Pin,"),
                                               testing::Not(testing::ContainsRegex("name: Pin,[^\n]*Dirty"))))
                << *Ks::FileUtil::readTextFile(script.toStdString());
    }
}

TEST(TranscriptJourney, a_replay_opens_a_design_whose_tab_was_open_before_the_recording) {
    const auto script = Tests::newFolder() / "tabs.txt";
    // Written by hand, so the script consists of nothing but the activation of a tab. In the run
    // below no such tab is open, and the replay has to open the design by its place in the
    // project.
    Ks::FileUtil::writeFile(script,
                            "Transcripting.Activate \"DocumentSession::CBNP:1:L=Samples/Wall Bracket\"\n");
    const auto outcome = Tests::execute({"Transcripting.Replay " + textOf(script), "Asset.List"});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_THAT(outcome.output, HasSubstr("Document name: Wall Bracket"));

    // A design that was never saved can't be opened, and the user's own one must not be taken for it.
    const QString create = "Document.Create VeltraAssetType";
    const auto recorded = Tests::execute(
        {create, "KuCommands.ShowVeltraHomeCmd", "Test.Answer " + textOf(script), startRecording,
         "Commands.Start CycleTabsForwardCommand", "Dashboard.SaveCmd First Pin"});
    ASSERT_EQ(recorded.status, 0) << recorded.errors;
    // This replay must fail, hence the minus sign. The user's new design resembles the recorded
    // one, but must stay Untitled and not be saved as Pin.
    const auto replayed = Tests::execute({create, "-Transcripting.Replay " + textOf(script), "Asset.List"});
    EXPECT_THAT(replayed.output, HasSubstr("Document name: Untitled")) << *Ks::FileUtil::readTextFile(script);
}

TEST(TranscriptJourney, a_replay_finds_a_design_that_was_on_its_way_among_others_of_its_name) {
    const QString script = textOf(Tests::newFolder() / "steps.txt");
    const auto data = Tests::newFolder();
    const QString other =
        R"(Commands.Start CyclonOpenAttachmentCommand fileUri "item::CBNP:1:L=Samples/Wall Bracket")";
    // Two designs are called Wall Bracket: the one in Samples, and a wedge saved offline in My
    // First Project. The wedge is saved again, closed and reopened while it still waits for its
    // upload, and all this is recorded. Its part number is printed at the very end, after the
    // connection is back.
    const auto recorded = Tests::execute(
        {other, "Document.newDesignFromLocal " + textOf(Tests::sourceFolder() / "Tests/Files/Wedge.stl"),
         "KuCommands.WorkOffline 1", R"(Dashboard.SaveCmd First "Wall Bracket")", "Test.Answer " + script,
         "Commands.Start StartTranscriptingCommand", "Dashboard.SaveCmd Second",
         "Commands.Start CloseDocumentCommand",
         R"(Commands.Start CyclonOpenAttachmentCommand fileUri "item::CBNP:1:L=My First Project/Wall Bracket")",
         "Commands.Start StopTranscriptingCommand", "KuCommands.WorkOffline 0", "Document.PartNumber"},
        data);
    ASSERT_EQ(recorded.status, 0) << recorded.errors;
    // Uses the same data folder, where the wedge has arrived by now, and opens the bracket from
    // Samples first. A replay that took the design by its name alone could end in that one.
    const auto replayed =
        Tests::execute({other, "Transcripting.Replay " + script, "Document.PartNumber"}, data);
    EXPECT_EQ(replayed.status, 0) << replayed.errors;
    // The part number is the last line of the recorded run. The replay prints "Pass!" followed by
    // the number of the design that is then active, so the two are compared across that line
    // break.
    const std::string number =
        QString::fromStdString(recorded.output).trimmed().section('\n', -1).toStdString();
    EXPECT_THAT(replayed.output, HasSubstr("Pass! \n" + number)) << recorded.output;
}

TEST(TranscriptJourney, a_replay_opens_the_recorded_version_or_configuration_of_a_design) {
    const auto data = Tests::newFolder();
    const QString wedge =
        "Document.newDesignFromLocal " + textOf(Tests::sourceFolder() / "Tests/Files/Wedge.stl");
    // The place carries its own prefix: "L=" with a path leads to the newest state, while "V="
    // with "?1" at the end leads to version 1.
    const auto open = [](const char* place) {
        return QString("Commands.Start CyclonOpenAttachmentCommand fileUri \"item::CBNP:1:%1\"").arg(place);
    };
    const char* const newest = "L=My First Project/Pin";
    // Leaves Pin with the part number One in version 1 and Two in version 2, and Rod with the
    // configurations Short and Long. The part numbers later tell which version is on the screen.
    ASSERT_EQ(
        Tests::execute({wedge, "Document.PartNumber One", "Dashboard.SaveCmd First Pin",
                        "Document.PartNumber Two", "Dashboard.SaveCmd Second", "Document.CloseAll", wedge,
                        "Dashboard.SaveCmd First Rod", "Configurations.Add Short", "Configurations.Add Long",
                        "Configurations.Show Short Wedge off", "Test.Answer OK", "Dashboard.SaveCmd Second"},
                       data)
            .status,
        0);
    const QStringList earlier{open("V=My First Project/Pin?1")};
    // The steps run before the recording, and "before" runs ahead of the replay. The file's
    // extension selects the kind of script, look prints what is active at the end, and shown is
    // how the output must end. In the first case the user also has the newest Pin open with the
    // number Mine, so One proves that neither Mine nor version 2 was taken.
    const struct {
        QStringList steps, before;
        const char *file, *look, *shown;
    } cases[]{
        {earlier, earlier + QStringList{open(newest), "Document.PartNumber Mine"}, "version.txt",
         "Document.PartNumber", "Pass! \nOne\n"},
        {{open("L=My First Project/Rod"), "Configurations.Open Short"},
         {},
         "row.py",
         "Configurations.List",
         "Pass! \nA configuration\n"},
    };
    for (const auto& [steps, before, file, look, shown] : cases) {
        const QString script = textOf(data / file);
        // The recorded version or configuration is open before the recording starts. Opening the
        // newest Pin and cycling back makes it active again, so the script has to describe a tab
        // whose opening it never saw.
        const auto recorded = Tests::execute(
            steps + QStringList{"Test.Answer " + script, "Commands.Start StartTranscriptingCommand",
                                open(newest), "Commands.Start CycleTabsBackwardCommand"},
            data);
        ASSERT_EQ(recorded.status, 0) << recorded.errors;
        const auto replayed =
            Tests::execute(before + QStringList{"Transcripting.Replay " + script, look}, data);
        EXPECT_THAT(replayed.output, testing::EndsWith(shown))
            << replayed.errors << *Ks::FileUtil::readTextFile(data / file);
    }
}

TEST(TranscriptJourney, a_replay_never_acts_on_another_component_than_the_recorded_one) {
    const auto insert = [](const char* part) {
        return QString("Commands.Start VeltraImportCommand path \"item::CBNP:1:L=My First Project/%1\"")
            .arg(part);
    };
    // Makes six designs, of which Rack comes last and is therefore active when the part is
    // inserted. A null part leaves Rack in its first version and without components. The names
    // have quotes because some contain spaces.
    const auto rackWith = [&](const char* part) {
        QStringList steps;
        for (const char* name : {"Left Rib", "Rib (1)", "Rib (2)", "Knob", "Post", "Rack"})
            steps += {"Document.Create VeltraAssetType", QString("Dashboard.SaveCmd First \"%1\"").arg(name)};
        return steps + (part ? QStringList{insert(part), "Dashboard.SaveCmd Second"} : QStringList());
    };
    // After Save As, the copy is closed and opened again.
    const QStringList makeAndDelete{openRack,
                                    insert("Left Rib"),
                                    insert("Knob"),
                                    "Test.Dialog editName Frame",
                                    "Test.Dialog SaveButton click",
                                    "Commands.Start CyclonSaveAsCommand",
                                    "Selections.Set 6",
                                    remove,
                                    "Dashboard.SaveCmd Third",
                                    "Commands.Start CloseDocumentCommand",
                                    QString(openRack).replace("Rack", "Frame"),
                                    "Selections.Set 7",
                                    "Commands.Start EditInPlaceCmd",
                                    insert("Left Rib"),
                                    "Commands.Start EndEditInPlaceCmd",
                                    "Selections.Set 7",
                                    remove};
    // Rack has the component "recorded" when the script is made and "present" when it is replayed.
    // In the first two cases it is empty while recording, so Left Rib becomes 6 and Knob 7. In the
    // replay Post already has 6, which shifts them to 7 and 8; deleting by the recorded numbers
    // would hit Post, so Post must be the one component left in Frame.
    const struct {
        const char *recorded, *present, *file;
        QStringList before, steps;
        const char *replay, *outcome;
    } cases[]{
        {nullptr,
         "Post",
         "made.txt",
         {},
         makeAndDelete,
         "Transcripting.Replay ",
         "name: Frame,[^\n]* 1 refdAssets: [^\n]*: Post]"},
        {nullptr,
         "Post",
         "made.py",
         {},
         makeAndDelete,
         "KuCommands.RunScriptCmd ",
         "name: Frame,[^\n]* 1 refdAssets: [^\n]*: Post]"},
        {"Rib (1)",
         "Rib (2)",
         "numbered.txt",
         {},
         {openRack, "Selections.Set 6", remove},
         "-Transcripting.Replay ",
         "6 is Rib_.2. now, not Rib_.1.."},
        {"Left Rib",
         "Post",
         "selected.txt",
         {},
         {openRack, "Selections.Set 6", remove},
         "-Transcripting.Replay ",
         "6 is Post now, not Left_Rib."},
        {"Left Rib",
         "Post",
         "edited.py",
         {openRack, "Selections.Set 6", "Commands.Start EditInPlaceCmd"},
         {insert("Knob")},
         "-Transcripting.Replay ",
         "6 is Post now, not Left_Rib."},
    };
    // In the last three cases object 6 exists during the replay, but is another part than before.
    // The replay must stop and name both, and the minus sign keeps the status at 0. The outcome is
    // a regular expression, in which the dots of "Rib_.1." stand for the parentheses of the name.
    for (const auto& [recorded, present, file, before, steps, replay, outcome] : cases) {
        const auto script = Tests::newFolder() / file;
        const auto recording = Tests::execute(
            rackWith(recorded) + QStringList{"Document.CloseAll"} + before +
            QStringList{"Test.Answer " + textOf(script), "Commands.Start StartTranscriptingCommand"} + steps);
        ASSERT_EQ(recording.status, 0) << recording.errors;
        // What the user makes here before the replay takes the numbers of the recorded components.
        const auto replayed =
            Tests::execute(rackWith(present) + QStringList{replay + textOf(script), "Asset.List"});
        EXPECT_EQ(replayed.status, 0) << replayed.errors;
        EXPECT_THAT(replayed.output, testing::ContainsRegex(outcome)) << *Ks::FileUtil::readTextFile(script);
    }
}

TEST(TranscriptJourney, a_script_inside_a_recording_or_replay_acts_on_its_own_components) {
    // Covers a text script within a text script, and a Python script within either kind.
    for (const auto& [innerName, run, outerName] :
         {std::tuple("inner.txt", "Commands.Start ReplayTranscriptCommand", "outer.txt"),
          {"inner.py", "Commands.Start RunScriptCommand", "outer.txt"},
          {"inner.py", "Commands.Start RunScriptCommand", "outer.py"}}) {
        const auto folder = Tests::newFolder();
        const QString inner = textOf(folder / innerName), outer = textOf(folder / outerName);
        // The component of the outer script has the number 6, and that of the inner one 7.
        const QString look = "Selections.Set 6";
        // The three runs depend on each other through the files in the folder. The first records
        // the inner script, which inserts a bolt as 6 and deletes it. The second records the outer
        // one: its bolt is 6, the inner script makes and deletes 7, and 6 can still be selected.
        // The third replays the outer script and expects the same.
        for (const QStringList& steps :
             {QStringList{"Test.Answer " + inner, startRecording, openRack, insertBolt, look, remove},
              QStringList{"Test.Answer " + outer, startRecording, openRack, insertBolt,
                          "Test.Answer " + inner, run, look},
              QStringList{"Transcripting.Replay " + outer, look, "-Selections.Set 7"}}) {
            const auto outcome = Tests::execute(boltAndRack + steps);
            EXPECT_EQ(outcome.status, 0) << outcome.errors << *Ks::FileUtil::readTextFile(folder / innerName);
            // True for the last of the three runs alone, whose final command tries to select 7. If
            // the inner script had deleted 6 instead, the selection of 6 before it would already
            // have failed.
            if (steps.back().endsWith('7'))
                EXPECT_THAT(outcome.output, HasSubstr("no object \"7\""));
        }
    }
}

TEST(TranscriptJourney, a_script_that_starts_a_recording_still_finds_its_own_components) {
    const auto folder = Tests::newFolder();
    // Writes the lines to a file and returns the command that replays it, so the call can stand
    // directly within a list of steps.
    const auto write = [&](const char* name, const QStringList& lines) {
        Ks::FileUtil::writeFile(folder / name, lines.join('\n').toStdString());
        return "Transcripting.Replay " + textOf(folder / name);
    };
    const QString starts = write("starts.txt", {"Test.Answer " + textOf(folder / "new.txt"), startRecording});
    // The outer script makes bolt 6, starts a recording through another script and makes bolt 7.
    // For the outer script "made1" is still its first component, 6, although the new recording
    // begins its own count after that. So the deletion must remove 6 and leave 7.
    const auto outcome = Tests::execute(
        boltAndRack + QStringList{write("outer.txt", {openRack, insertBolt, "Selections.Set 6", starts,
                                                      insertBolt, "Selections.Set made1=Bolt", remove}),
                                  "Selections.Set 7", "-Selections.Set 6"});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_THAT(outcome.output, HasSubstr("no object \"6\""));
    // A replay of the new recording hasn't made the component that was selected at its beginning.
    EXPECT_THAT(*Ks::FileUtil::readTextFile(folder / "new.txt"), HasSubstr(R"(Restore "" "6=Bolt")"));
}

TEST(TranscriptJourney, a_recording_counts_new_components_also_after_one_got_another_file) {
    const auto script = Tests::newFolder() / "steps.txt";
    // Before the first insertion "made1" must be unknown. Then Bolt becomes 6 and is changed in
    // place while offline, and a colleague's conversion makes the waiting change end up in a new
    // file, Bolt (2). After Rack is opened again, object 6 has this other document.
    const auto outcome = Tests::execute(
        QStringList{"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Pin"} + boltAndRack +
        QStringList{"Test.Answer " + textOf(script), startRecording, "KuCommands.WorkOffline 1", openRack,
                    "-Selections.Set made1", insertBolt, "Selections.Set 6", "Commands.Start EditInPlaceCmd",
                    QString(insertBolt).replace("Bolt", "Pin"), "Commands.Start EndEditInPlaceCmd",
                    "Dashboard.SaveCmd Second", "Commands.Start CloseAllDocumentsCommand",
                    "Store.Colleague convert Bolt", "Test.Dialog OKButton click", "KuCommands.WorkOffline 0",
                    openRack, "Asset.List", "Selections.Set 6", remove});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_THAT(outcome.output,
                testing::AllOf(HasSubstr("no object \"made1\""), HasSubstr("Document: Bolt (2)")));
    // Despite the new file, the selection of 6 has to be recorded as the first component made,
    // under the name that it had when it was inserted.
    EXPECT_THAT(*Ks::FileUtil::readTextFile(script),
                HasSubstr("Selections.Set \"made1=Bolt\"\nCommands.Start \"DeleteCommand\""));
}

TEST(TranscriptJourney, a_replay_tells_the_new_components_of_two_versions_apart) {
    const QString script = textOf(Tests::newFolder() / "versions.txt"),
                  insert = "Commands.Start VeltraImportCommand path \"item::CBNP:1:L=My First Project/Bolt\"",
                  open = "Commands.Start CyclonOpenAttachmentCommand fileUri \"item::CBNP:1:%1\"";
    // Rack has no component in version 1 and one bolt, number 6, in version 2.
    const QStringList rack{"Document.Create VeltraAssetType",
                           "Dashboard.SaveCmd First Bolt",
                           "Document.Create VeltraAssetType",
                           "Dashboard.SaveCmd First Rack",
                           insert,
                           "Dashboard.SaveCmd Second"};
    // The recording inserts a bolt into version 1, where it becomes 6, and one into version 2,
    // where it becomes 7. After saving and reopening it deletes 7. The script must therefore
    // remember for each version which component it made there.
    const auto recording = Tests::execute(
        rack + QStringList{"Document.CloseAll", "Test.Answer " + script,
                           "Commands.Start StartTranscriptingCommand", open.arg("V=My First Project/Rack?1"),
                           insert, open.arg("L=My First Project/Rack"), insert, "Dashboard.SaveCmd Third",
                           "Commands.Start CloseDocumentCommand", open.arg("L=My First Project/Rack"),
                           "Selections.Set 7", "Commands.Start DeleteCommand"});
    ASSERT_EQ(recording.status, 0) << recording.errors;
    // Here the newest version already has a component with the number 7.
    const auto replayed = Tests::execute(
        rack + QStringList{insert, "Dashboard.SaveCmd Third", "Document.CloseAll",
                           "Transcripting.Replay " + script, "Selections.Set 7", "-Selections.Set 8"});
    EXPECT_EQ(replayed.status, 0) << replayed.errors;
    EXPECT_THAT(replayed.output, HasSubstr("no object \"8\""))
        << *Ks::FileUtil::readTextFile(script.toStdString());
}

TEST(TranscriptJourney, a_test_signs_out_and_in_and_mocks_an_account) {
    const auto script = Tests::newFolder() / "data.txt";
    // In the second folder's name "%2F" stands for a slash that belongs to the name and doesn't
    // separate folders, while "%20" stays as it is. The tree must therefore show "Inner/One%20".
    Ks::FileUtil::writeFile(script,
                            "Transcripting.CreateFolder CBNP:1:F=Mocked\n"
                            "Transcripting.CreateFolder CBNP:1:F=Mocked/Inner%2FOne%20\n");
    const auto outcome = Tests::execute(
        {"MockLogin.WaitForGetOnline", "MockLogin.Logout", "MockLogin.WaitForLogout", "MockLogin.Logout",
         "-Transcripting.WaitLogin 0", "MockLogin.UserSignIn", "Transcripting.WaitLogin",
         "KuCommands.MockLoginCmd /on /customized \"\" " + textOf(script), "MockLogin.isLogged",
         "-MockLogin.Logout", "KuCommands.MockLoginCmd /on /off", "MockLogin.isLogged",
         "Document.Create VeltraAssetType", "Commands.Start DashboardModeOpenCommand",
         "Transcripting.WaitDataPanel", "Store.Tree"});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    // The output must start with these lines in this order, one for each step. The second logout
    // is skipped because nobody is signed in, and waiting with 0 fails for the same reason. The
    // mock account refuses to sign out, so it has to be switched off by its own command. Both
    // failing commands have a minus sign, which keeps the status at 0.
    EXPECT_THAT(
        outcome.output,
        testing::StartsWith("Online\nLogout started\nLogout completed\nLogout skipped, it should be ok\n"
                            "Transcripting.WaitLogin 0: Account is not login!\nSignIn completed\n"
                            "Account login is reday!\nCustomizedLogged\n"
                            "MockLogin.Logout: Mock user does not support logout\nNot Logged\n"));
    EXPECT_THAT(outcome.output,
                testing::AllOf(HasSubstr("Data panel is ready!"), HasSubstr("\"Inner/One%20\"")));
}

TEST(TranscriptJourney, the_program_ends_well_while_demos_and_a_replay_are_at_work) {
    const QString design = "Document.Create VeltraAssetType";
    const auto script = Tests::newFolder() / "exit.txt";
    // The second line would create a design after the first has asked the program to exit. It has
    // to be refused with its file name and line number.
    Ks::FileUtil::writeFile(script, "KuCommands.ExitApplicationCmd\n" + design.toStdString());
    // Several demos and a dialog are still open when the replay asks for the exit, so the program
    // has to end with status 0 in the middle of their work.
    const auto outcome = Tests::execute(
        {design, "Commands.Start TestTabBarCommand", "Commands.SetInput infoButtonStart", design,
         "Commands.Start TestOptionGroupCommand", design, "Commands.Start TestToolkitCommand", design,
         "Debug.ShowDebugDialog", "Commands.Start DemoControls2Command", "Test.Answer Yes",
         "Commands.SetInput FutureString", "-Transcripting.Replay " + textOf(script)});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_THAT(outcome.output, HasSubstr("exit.txt:2: The program is being closed."));
}

}  // namespace
