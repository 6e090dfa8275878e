/*
 * Tests how designs are saved, found, shared and edited offline in projects, by running the
 * program with lists of commands. The runs of one test share a data folder, and a later run can
 * know of an earlier one only through what was stored. Most tests save designs, look up their ids
 * by name in the output of Store.Tree, and use these in the next run. Answers to dialogs and
 * questions stand before the command that asks for them.
 */
#include "Platform/Base/Files.h"
#include "Tests/Application/Veltra.h"

#include <QtCore/QRegularExpression>

using testing::HasSubstr;

namespace {

/// Runs the program several times with designs that are stored in projects.
class CloudJourney : public testing::Test {
protected:
    /// Runs the commands. Fails the test if one fails, unless it begins with "-".
    QString run(const QStringList& lines) const {
        // Only the status is checked here, and the test goes on after a failure. Tests that look
        // at the error messages or expect another status call Tests::execute themselves.
        const auto outcome = Tests::execute(lines, data);
        EXPECT_EQ(outcome.status, 0) << outcome.errors;
        return QString::fromStdString(outcome.output);
    }
    /// Finds the item with this name in the output of Store.Tree, and returns its lineage.
    static QString lineage(const QString& tree, const QString& name) {
        // The id must stand directly before the name. The quotation marks around the name keep
        // "Pin" from matching a longer name. The name becomes part of the pattern as it is, so it
        // can't contain special characters. Without a match the result is empty, which the callers
        // check for.
        const QRegularExpression item("\"id\": \"([^\"]+)\",\\s+\"name\": \"" + name + "\"");
        return item.match(tree).captured(1);
    }

    // The test framework makes a new fixture for each test, so no test sees the designs of
    // another.
    const std::filesystem::path data = Tests::newFolder();
};

}  // namespace

TEST_F(CloudJourney, a_design_gets_versions_and_successors_and_is_found_again) {
    const QString tree = run(
        {"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Bracket", "Document.Rename \"Long arm\"",
         "AssetMgt.MarkDirty", "Dashboard.SaveCmd Second \"\" \"For review\" true",
         // Save As asks where, and what the copy is called.
         "Test.Dialog editName Holder", "Test.Dialog SaveButton click", "Commands.Start CyclonSaveAsCommand",
         "Document.SaveAs Clamp", "Document.Close", "Store.Tree"});
    // The design was first saved as Bracket but renamed before the second save, so the tree has it
    // under the new name.
    const QString bracket = lineage(tree, "Long arm");
    // The commands below are built from this id, so the test can't go on without it.
    ASSERT_FALSE(bracket.isEmpty()) << tree.toStdString();
    EXPECT_FALSE(lineage(tree, "Holder").isEmpty());
    EXPECT_FALSE(lineage(tree, "Clamp").isEmpty());
    EXPECT_TRUE(tree.contains("\"milestone\": \"For review\""));

    // Turns the id of the design into that of its first version: "lineage:abc" becomes
    // "file:vf.abc?version=1". The copy is needed because replace changes the string in place, and
    // the original id is used again below.
    const QString first = QString(bracket).replace("lineage:", "file:vf.") + "?version=1";
    const QString again =
        run({"Dashboard.OpenAttachmentCmd /o fileUri item::" + first +
                 " openVersion string::true readOnly string::true",
             "Dashboard.OpenAttachmentCmd " + bracket, "Dashboard.OpenAttachmentCmd " + bracket,
             "-Dashboard.OpenAttachmentCmd urn:varn.local:lineage:gone", "AssetMgt.MarkDirty",
             // Closing asks whether to save. The first time nobody answers, and the second time the answer is
             // Cancel. The design stays open.
             "-Document.Close", "Test.Answer Cancel", "-Document.Close", "Test.Answer Save",
             "Test.Dialog description Third", "Test.Dialog save click", "Document.Close", "Store.Tree"});
    // Of the three attempts to close, only the one answered with Save may leave a version, so the
    // description occurs exactly once.
    EXPECT_EQ(again.count("\"description\": \"Third\""), 1) << again.toStdString();
}

// The second design asks for a name that is taken. It is then saved under another name in the same
// run, which shows that it was still open and usable after the failure.
TEST_F(CloudJourney, a_save_that_fails_leaves_the_design_as_it_was_and_can_be_repeated) {
    const auto outcome =
        Tests::execute({"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Bracket",
                        "Document.Create VeltraAssetType", "-Dashboard.SaveCmd First Bracket",
                        "Dashboard.SaveCmd First Holder", "Store.Tree"},
                       data);
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_THAT(outcome.output,
                HasSubstr("There is already a design with this name in the folder: Bracket."));
    // A new run reads the tree, so Holder has to be in the store and not just in an open document.
    EXPECT_FALSE(lineage(run({"Store.Tree"}), "Holder").isEmpty()) << outcome.output;
}

// The designs are opened by a path that contains the project, so a design saved in the wrong
// project makes the run fail. The projects shared meanwhile come first in the alphabet, which
// would expose a program that just takes the first one by name.
TEST_F(CloudJourney, the_next_design_goes_to_the_same_project_even_if_the_service_is_slow) {
    run({"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Bracket"});
    run({"Store.Colleague share Alpha", "Store.Answers slow 500", "Document.Create VeltraAssetType",
         "Dashboard.SaveCmd First Holder", "Store.Tree", "Document.Close",
         "Commands.Start CyclonOpenAttachmentCommand fileUri \"item::CBNP:1:L=My First Project/Holder\""});

    // Each team has its own last project.
    run({"Store.PersonalHub 1"});
    // Each team is paired with the project where its designs are expected. The personal team comes
    // first, so the second round also shows that its project isn't carried over to the other team.
    const std::pair<QString, QString> teams[] = {{"personal", "Project 1"}, {"my-team", "My First Project"}};
    for (const auto& [team, project] : teams) {
        run({"Commands.Start UserHubsCommand hub string::" + team, "Document.Create VeltraAssetType",
             "Dashboard.SaveCmd First Pin", "Store.Colleague share Aardvark",
             "Document.Create VeltraAssetType", "Dashboard.SaveCmd First Bolt", "Store.Tree"});
        run({"Commands.Start CyclonOpenAttachmentCommand fileUri \"item::CBNP:1:L=" + project + "/Bolt\""});
    }
}

// The frame stays readable while its bolt does not, so the opening can fail only because of the
// component.
TEST_F(CloudJourney, a_design_with_parts_out_of_reach_is_explained_not_opened_without_them) {
    const QString tree = run(
        {"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Start",
         // Saves a bolt in another project, and a frame with the bolt as a component.
         "Test.Dialog ExpandButton click", "Test.Dialog projectTree Workshop", "Test.Dialog editName Bolt",
         "Test.Dialog SaveButton click", "Commands.Start CyclonSaveAsCommand",
         "Document.Create VeltraAssetType", "Dashboard.SaveCmd First Frame",
         "Test.Dialog projectTree Workshop", "Test.Dialog folderTable Bolt", "Test.Dialog SaveButton click",
         "Commands.Start VeltraImportCommand", "Dashboard.SaveCmd Second", "Store.Tree"});
    const QString frame = lineage(tree, "Frame");
    // The commands below open the frame by this id.
    ASSERT_FALSE(frame.isEmpty()) << tree.toStdString();

    // Deletes the cache, as on another computer.
    std::filesystem::remove_all(data / "cloud");
    // The role is taken away before the opening, and the click that cancels the dialog is prepared
    // before it too. The opening is expected to fail, hence the "-".
    const auto refused = Tests::execute({"Store.Colleague role Bolt none", "Test.Dialog cancelBtn click",
                                         "-Dashboard.OpenAttachmentCmd " + frame, "Document.Path"},
                                        data);
    // The message may be in either stream.
    EXPECT_THAT(refused.output + refused.errors, HasSubstr("Failed to open a design."));
    // Emptied again, so that nothing kept from the refused attempt can help. With the role
    // restored, the same frame has to open.
    std::filesystem::remove_all(data / "cloud");
    run({"Store.Colleague role Bolt administrator", "Dashboard.OpenAttachmentCmd " + frame});
}

TEST_F(CloudJourney, a_reservation_is_still_known_after_a_restart_offline) {
    // The colleague releases the design only after the program has gone offline, so the program
    // can't have heard of it. The last run doesn't switch to offline itself and must still report
    // the reservation it knew.
    const QString bolt = lineage(
        run({"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Bolt", "Store.Tree"}), "Bolt");
    run({"Store.Colleague reserve Bolt", "KuCommands.WorkOffline 1", "Store.Colleague release Bolt"});
    const auto again = Tests::execute(
        {"Dashboard.OpenAttachmentCmd " + bolt, "AssetMgt.MarkDirty", "Dashboard.SaveCmd Second"}, data);
    EXPECT_THAT(again.errors, HasSubstr("Robin Berg is editing it."));
}

TEST_F(CloudJourney, a_script_is_told_what_others_have_done_before_its_offline_saves_arrive) {
    // Takes three runs: one stores the design, one saves it offline before the colleague acts on
    // it, and one goes online again. The errors of the last run are returned, since that is when
    // the saves arrive and the conflict is found.
    const auto errorsAfter = [this](const QString& name, const QString& act) {
        const QString design = lineage(
            run({"Document.Create VeltraAssetType", "Dashboard.SaveCmd First " + name, "Store.Tree"}), name);
        run({"Dashboard.OpenAttachmentCmd " + design, "KuCommands.WorkOffline 1", "AssetMgt.MarkDirty",
             "Dashboard.SaveCmd Second", "Store.Colleague " + act + " " + name});
        return Tests::execute({"KuCommands.WorkOffline 0"}, data).errors;
    };
    EXPECT_THAT(errorsAfter("Bolt", "save"), HasSubstr("that you changed while offline: Bolt"));
    // If the program had ended before, the user would read this in its window. Other scripts don't fail.
    for (const auto& jobs : std::filesystem::directory_iterator(data / "local/jobs")) {
        const QString told = QString::fromStdString(*Ks::FileUtil::readTextFile(jobs));
        Ks::FileUtil::writeFile(jobs, QString(told).replace("\"told\"", "\"former\"").toStdString());
    }
    // This run fails the test if the messages left from before are counted as errors of a script
    // that has nothing to do with them.
    run({"Document.Create VeltraAssetType"});
    EXPECT_THAT(errorsAfter("Nut", "trash"), HasSubstr("Nut: This design was deleted from its project"));
}

TEST_F(CloudJourney, a_script_is_told_of_no_missing_save_if_a_later_one_contains_it) {
    const QString pin =
        lineage(run({"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Pin", "Store.Tree"}), "Pin");
    // Pin is imported into Rig by its id, so a later change to Pin also changes what Rig contains.
    const QString rig = lineage(run({"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Rig",
                                     "Commands.Start VeltraImportCommand DashboardImportFile string::" + pin,
                                     "Dashboard.SaveCmd Second", "Store.Tree"}),
                                "Rig");
    // The first save of Rig has only a change to its component, so it isn't needed after the colleague's.
    run({"Dashboard.OpenAttachmentCmd " + pin, "KuCommands.WorkOffline 1", "AssetMgt.MarkDirty",
         "Dashboard.OpenAttachmentCmd " + rig, "Dashboard.SaveCmd Third", "AssetMgt.MarkDirty",
         "Dashboard.SaveCmd Fourth", "Store.Colleague save Rig"});
    // Rig is saved twice offline and once by the colleague. The conflict has to be reported, but
    // the third version must not be called missing, because the fourth contains it.
    const auto errors = Tests::execute({"KuCommands.WorkOffline 0"}, data).errors;
    EXPECT_THAT(errors, HasSubstr("that you changed while offline: Rig"));
    EXPECT_THAT(errors, testing::Not(HasSubstr("not in its history")));
}

TEST_F(CloudJourney, an_upload_that_is_not_allowed_any_more_is_saved_elsewhere) {
    const QString tree = run({"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Start",
                              "Test.Dialog ExpandButton click", "Test.Dialog projectTree Workshop",
                              "Test.Dialog editName Bolt", "Test.Dialog SaveButton click",
                              "Commands.Start CyclonSaveAsCommand", "Store.Tree"});
    const QString bolt = lineage(tree, "Bolt");
    // The groups are joined in an order that matters. The save happens offline while the role
    // still allows it, then the role is reduced, and the upload is refused only when the program
    // goes online. The answers have to be waiting by then.
    const QStringList change{"Dashboard.OpenAttachmentCmd " + bolt, "KuCommands.WorkOffline 1",
                             "-Document.Rename Longer", "AssetMgt.MarkDirty", "Dashboard.SaveCmd Second"},
        refuse{"Store.Colleague role Bolt reader"},
        answer{"Test.Answer \"Save As\"", "Test.Dialog editName Longer", "Test.Dialog SaveButton click"};
    run(change + refuse + answer + QStringList{"KuCommands.WorkOffline 0"});
    // The refused change must have arrived as a design of its own.
    EXPECT_FALSE(lineage(run({"Store.Tree"}), "Longer").isEmpty());

    // The next start asks again, before the first line. Only a script that does nothing else answers.
    run({"Store.Colleague role Bolt administrator", "Store.Colleague rename Longer Former"});
    // The same steps without the answers leave the question open for the next start. The outcome
    // isn't checked here.
    Tests::execute(change + refuse + QStringList{"KuCommands.WorkOffline 0"}, data);
    const auto other = Tests::execute(
        {"-Test.Answer Open", "Document.Create VeltraAssetType", "Dashboard.SaveCmd First Other"}, data);
    // The open question alone makes this run fail. Its commands are still carried out, as the last
    // check shows.
    EXPECT_EQ(other.status, 1);
    EXPECT_THAT(other.errors, HasSubstr("Start-up: Nobody has answered"));
    EXPECT_THAT(other.errors, HasSubstr("Nothing has asked for the answer \"Open\""));
    // This run consists of nothing but answers, so they go to the question at the start.
    run(answer);
    const QString answered = run({"Store.Tree"});
    // The earlier copy was renamed to Former, so a design called Longer can only come from this
    // second round.
    EXPECT_FALSE(lineage(answered, "Longer").isEmpty());
    EXPECT_FALSE(lineage(answered, "Other").isEmpty());
}
