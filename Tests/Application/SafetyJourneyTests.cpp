/*
 * Drives the program with lists of script commands, damages or replaces parts of its data folder
 * between runs, and checks what a later run reports or restores. Tests::execute yields a status,
 * the errors and the output, and successive calls with the same path continue on the same data, so
 * the order of the runs matters. Many tests copy data/service to a backup, do further work and
 * then put the backup in its place; the rest of the data folder then remembers saves that the
 * service no longer has.
 */
#include "Platform/Base/Files.h"
#include "Tests/Application/Veltra.h"

#include <QtCore/QRegularExpression>

using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

// Collects the entries below the folder whose last path component equals the name, extension
// included. The order of a directory walk is unspecified, so a caller that takes element 0 must
// expect one match or be content with any. No match gives an empty vector, on which at(0) throws
// and fails the test; a missing folder already makes the iterator throw.
std::vector<fs::path> filesNamed(const fs::path& folder, const char* name) {
    std::vector<fs::path> found;
    for (const fs::path& file : fs::recursive_directory_iterator(folder)) {
        if (file.filename() == name)
            found.push_back(file);
    }
    return found;
}

// Saves a design while offline, overwrites an entry.json that this left behind, and expects the
// next run to name the folder data/Rescued. The whole path is compared as plain text, so the
// ampersand of "R&D" has to reach the message unescaped.
TEST(SafetyJourney, a_script_is_told_where_a_save_without_its_record_is_kept) {
    const fs::path data = Tests::newFolder() / "R&D";
    Tests::execute(
        {"KuCommands.WorkOffline 1", "Document.Create VeltraAssetType", "Dashboard.SaveCmd First Hinge"},
        data);
    Ks::FileUtil::writeFile(filesNamed(data, "entry.json").at(0), "damaged");
    EXPECT_THAT(Tests::execute({"Store.Check"}, data).errors, HasSubstr((data / "data/Rescued").string()));
}

TEST(SafetyJourney, a_script_that_signs_out_is_told_what_has_not_arrived) {
    const fs::path damaged = Tests::newFolder() / "damaged.v3d";
    Ks::FileUtil::writeFile(damaged, "damaged");
    // The import and the logout share a script, so the failed import is still known when the user
    // signs out. Status 1 alone wouldn't tell which step failed, hence the check for the file name
    // followed by a colon.
    const auto import = Tests::execute(
        {"Commands.Start UploadCommand path string::" + QString::fromStdString(damaged), "MockLogin.Logout"});
    EXPECT_EQ(import.status, 1);
    EXPECT_THAT(import.errors, HasSubstr("damaged.v3d: "));

    // The first save creates Hinge while uploads are still quick. After that an upload takes 60000
    // ms, one minute, so the second save is still under way when the colleague turns the role into
    // reader. The order matters: with the role changed before the first save there would be no
    // Hinge to report, and without the delay the second version could arrive before the change.
    const auto save = Tests::execute({"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Hinge",
                                      "AssetMgt.MarkDirty", "Store.Answers slow 60000 upload",
                                      "Dashboard.SaveCmd Second", "Store.Colleague role Hinge reader",
                                      "Store.Answers good", "Test.Answer Open", "MockLogin.Logout"});
    EXPECT_EQ(save.status, 1);
    EXPECT_THAT(save.errors, HasSubstr("\"Hinge.v3d\" has not arrived in its project"));
}

// Three runs share a data folder whose name, like that of the design, has letters outside ASCII.
// The cached file is damaged after the first run, and the later runs still open the design through
// the path of that file. The rename by a colleague happens in the second run, so the third one
// uses a path with the old name and has to report the new one.
TEST(SafetyJourney, a_renamed_design_keeps_its_name_and_outlives_its_cached_copy) {
    const fs::path data = Tests::newFolder() / "Größe";
    const auto first = Tests::execute({"Document.Create VeltraAssetType", "Test.Dialog editName Gehäuse",
                                       "Test.Dialog SaveButton click", "Commands.Start CyclonSaveCommand"},
                                      data);
    EXPECT_EQ(first.errors, "");
    const fs::path cached = filesNamed(data / "cloud", "Gehäuse.v3d").at(0);
    Ks::FileUtil::writeFile(cached, "damaged");

    const auto second = Tests::execute(
        {"Document.Open " + QString::fromStdString(cached), "Store.Colleague rename Gehäuse Other",
         "AssetMgt.MarkDirty", "Dashboard.SaveCmd Second"},
        data);
    EXPECT_EQ(second.status, 0) << second.errors;

    // Store.Tree stands before the third save, so its output shows the state that the previous run
    // left: the description "Second" proves that this save arrived despite the damaged copy and
    // the rename. The third save is then held up for a minute and loses its right to write, which
    // gives status 1 and an error with the name Other.
    const auto third =
        Tests::execute({"Store.Tree", "Document.Open " + QString::fromStdString(cached), "AssetMgt.MarkDirty",
                        "Store.Answers slow 60000 upload", "Dashboard.SaveCmd Third",
                        "Store.Colleague role Other reader", "Store.Answers good"},
                       data);
    EXPECT_THAT(third.output, HasSubstr("\"description\": \"Second\""));
    EXPECT_EQ(third.status, 1);
    EXPECT_THAT(third.errors, HasSubstr("\"Other.v3d\" has not arrived in its project"));
}

TEST(SafetyJourney, designs_that_a_backup_lacks_come_back_with_the_latest_of_their_components) {
    const fs::path data = Tests::newFolder(), service = data / "data/service";
    const fs::path backup = Tests::newFolder() / "service";
    // The service folder has to exist before it is copied, since fs::copy throws for a missing
    // source. At this point no design has been saved, so the backup lacks the pin, the holder and
    // the sheet.
    Tests::execute({"Store.Check"}, data);
    fs::copy(service, backup, fs::copy_options::recursive);
    // Runs Store.Tree and returns the id that stands directly before the given name. The raw
    // string needs the delimiter "re", because the pattern itself contains a parenthesis followed
    // by a quote. The quote after the name keeps "Pin" from matching a longer name, the name is
    // inserted unescaped and so must not contain regex characters, and a name that isn't found
    // gives an empty string.
    const auto lineage = [&](const QString& name) {
        return QRegularExpression(R"re("id": "([^"]+)",\s+"name": ")re" + name + '"')
            .match(QString::fromStdString(Tests::execute({"Store.Tree"}, data).output))
            .captured(1);
    };
    const QString wedge = QString::fromStdString((Tests::sourceFolder() / "Tests/Files/Wedge.stl").string());
    Tests::execute({"Document.newDesignFromLocal " + wedge, "Dashboard.SaveCmd First Pin"}, data);
    const QString pin = lineage("Pin");
    Tests::execute({"Document.Create VeltraAssetType",
                    "Commands.Start VeltraImportCommand DashboardImportFile string::" + pin,
                    "Dashboard.SaveCmd First Holder"},
                   data);
    // The holder uses the first version of the pin, so this version is downloaded beside the second one.
    Tests::execute(
        {"Dashboard.OpenAttachmentCmd " + pin, "Document.PartNumber Second", "Dashboard.SaveCmd Second"},
        data);
    Tests::execute({"Dashboard.OpenAttachmentCmd " + lineage("Holder"), "KuCommands.NewDrawingFromDesignCmd",
                    "Dashboard.SaveCmd First Sheet"},
                   data);
    // Copied while the data folder still matches its service. This second folder therefore knows
    // the lost holder, but nothing of the recovery that follows in the first one.
    const fs::path otherComputer = Tests::newFolder() / "data";
    fs::copy(data, otherComputer, fs::copy_options::recursive);

    // The old service is removed first, because fs::copy without an overwrite option fails on
    // files that exist, and because files newer than the backup would otherwise remain. The same
    // pair of steps restores the backup in the tests below.
    fs::remove_all(service);
    fs::copy(backup, service, fs::copy_options::recursive);
    const auto recovered = Tests::execute(
        {"AutoSave.Recovery", "Asset.List", "Document.Activate Holder", "Dashboard.SaveCmd Recovered Holder",
         "Document.Activate Sheet", "Dashboard.SaveCmd Recovered Sheet", "Document.DumpOODReferences"},
        data);
    EXPECT_THAT(recovered.errors, HasSubstr("Pin v1"));
    EXPECT_THAT(recovered.output, HasSubstr("[Asset: Design, Document: Pin]"));
    // Saving the drawing doesn't save the holder, so the holder needs a tab of its own.
    EXPECT_THAT(recovered.output, testing::ContainsRegex("Document name: Holder, [^\n]*\\[Visible\\]"));
    // The new first version of the holder can differ from the lost one that the drawing shows.
    EXPECT_THAT(recovered.output, HasSubstr("[Sheet >> Holder]"));
    // The id was read before the loss. The comparison fails if Pin is missing, which gives an
    // empty string, and also if the first Pin in the tree has another id.
    EXPECT_EQ(lineage("Pin"), pin) << "saved with the holder, though it has a tab of its own";

    // The other folder gets the service that already contains the recovered holder. Its own copy
    // of the holder is older than that, so saving it late has to be reported instead of replacing
    // the newer state silently.
    fs::remove_all(otherComputer / "data/service");
    fs::copy(service, otherComputer / "data/service", fs::copy_options::recursive);
    const auto late =
        Tests::execute({"AutoSave.RecoveryByName Holder", "Dashboard.SaveCmd Late"}, otherComputer);
    EXPECT_THAT(late.errors, HasSubstr("There are newer changes to Holder"));
}

// Builds a command that names a design by its place in the project. For example,
// at("VeltraImportCommand", "path", "Pin") gives: Commands.Start VeltraImportCommand path
// "item::CBNP:1:L=My First Project/Pin". The quotes are needed for the spaces in the project's
// name. The three values are filled in by a single call of arg, so a percent sign in one of them
// isn't taken for a placeholder.
QString at(const char* command, const char* argument, const char* name) {
    return QString("Commands.Start %1 %2 \"item::CBNP:1:L=My First Project/%3\"")
        .arg(command, argument, name);
}
QString open(const char* name) {
    return at("CyclonOpenAttachmentCommand", "fileUri", name);
}
// Names no target design, so callers create or open the assembly directly before it.
QString insert(const char* name) {
    return at("VeltraImportCommand", "path", name);
}

struct LostConfigurations {
    bool hasTable;  // whether the backup has the configured design with its first configuration
    // Runs before the final "Asset.List" and "Dashboard.SaveCmd Recovered", which name no design.
    // Each list must therefore end with Crane as the active one.
    QStringList recovery;
};
class ABackupWithoutConfigurations : public testing::TestWithParam<LostConfigurations> {};

TEST_P(ABackupWithoutConfigurations, is_no_reason_for_an_assembly_to_stop_following_them) {
    const fs::path data = Tests::newFolder(), service = data / "data/service";
    const fs::path backup = Tests::newFolder() / "service";
    const QString create = "Document.Create VeltraAssetType";
    // Builds from the bottom up: Bolt and Pin, then Arm with Pin, then Crane with Arm. A part must
    // be saved before it is inserted, since the insertion looks it up by its place in the project.
    QStringList before{create,
                       "Dashboard.SaveCmd First Bolt",
                       create,
                       "Dashboard.SaveCmd First Pin",
                       create,
                       insert("Pin"),
                       "Dashboard.SaveCmd First Arm",
                       create,
                       insert("Arm"),
                       "Dashboard.SaveCmd First Crane"};
    // Store.Tree at the end waits until the save has arrived. Without it, the copy of the service
    // could be made too early to contain the configuration Short.
    const QStringList table{
        open("Arm"),      "Configurations.Add Short", "Configurations.Show Short Pin:1 off",
        "Test.Answer OK", "Dashboard.SaveCmd Second", "Store.Tree"};
    QStringList after{open("Arm"),
                      "Configurations.Add Long",
                      "Configurations.Activate Long",
                      "Dashboard.SaveCmd Third",
                      "Store.Tree",
                      open("Crane"),
                      insert("Arm"),
                      "Dashboard.SaveCmd Second"};
    // Either way the data folder goes through the same steps, and just the moment of the backup
    // differs. With hasTable the configuration Short is made before the copy, so the backup lacks
    // Long alone. Otherwise both configurations are made after it, and the backup has Arm as a
    // plain design.
    if (GetParam().hasTable)
        before += table;
    else
        after = table + after;
    Tests::execute(before, data);
    fs::copy(service, backup, fs::copy_options::recursive);
    Tests::execute(after, data);
    fs::remove_all(service);
    fs::copy(backup, service, fs::copy_options::recursive);

    const auto saved =
        Tests::execute(GetParam().recovery + QStringList{"Asset.List", "Dashboard.SaveCmd Recovered"}, data);
    EXPECT_EQ(saved.status, 0) << saved.errors;
    EXPECT_THAT(saved.output, HasSubstr("[Asset: Design, Document: Long]"));
    // Removes the cached designs, so the runs below have to get Arm and Crane from the service.
    // Bolt is then added to Arm, and finding it in Crane shows that the assembly still follows its
    // component after the recovery.
    fs::remove_all(data / "cloud");
    Tests::execute({open("Arm"), insert("Bolt"), "Dashboard.SaveCmd Bolted"}, data);
    const auto crane = Tests::execute({open("Crane"), "Asset.List"}, data).output;
    for (const char* component : {"Short", "Long", "Bolt"})
        EXPECT_THAT(crane, HasSubstr("[Asset: Design, Document: " + std::string(component) + "]"));
}

// The five values cover different orders of recovery: Crane at once, Arm before Crane with slow
// uploads, Arm continued from its older state, everything together, and Arm by its name. The first
// three start from a backup with the configuration Short, the last two from one without
// configurations.
INSTANTIATE_TEST_SUITE_P(
    SafetyJourney, ABackupWithoutConfigurations,
    testing::Values(LostConfigurations{true, {"Test.Answer Yes", open("Crane")}},
                    LostConfigurations{true,
                                       {"Store.Answers slow 1000 upload", "Test.Answer Yes", open("Arm"),
                                        "Dashboard.SaveCmd Recovered", "Test.Answer Yes", open("Crane")}},
                    // The user goes on with the older state, which lacks a configuration.
                    LostConfigurations{true,
                                       {"Test.Answer No", open("Arm"), "Document.PartNumber A-2",
                                        "Commands.Start AutoSaveFilesCommand", "Dashboard.SaveCmd Recovered",
                                        "Test.Answer Yes", open("Crane")}},
                    LostConfigurations{false, {"AutoSave.Recovery", "Document.Activate Crane"}},
                    // Changes the configured design before it takes the place of the standard one again.
                    LostConfigurations{
                        false,
                        {"AutoSave.RecoveryByName Arm", "Document.PartNumber A-2",
                         "Commands.Start AutoSaveFilesCommand", "Dashboard.SaveCmd Recovered Arm",
                         "Store.Tree", "Test.Answer Yes", open("Crane")}}));

TEST(SafetyJourney, a_lost_configured_design_whose_name_is_taken_comes_back_under_another_one) {
    const fs::path data = Tests::newFolder(), service = data / "data/service";
    const fs::path backup = Tests::newFolder() / "service";
    const QString create = "Document.Create VeltraAssetType";
    Tests::execute({"Store.Check"}, data);
    fs::copy(service, backup, fs::copy_options::recursive);
    Tests::execute(
        {create, "Dashboard.SaveCmd First Pin", create, insert("Pin"), "Dashboard.SaveCmd First Arm",
         "Configurations.Add Short", "Configurations.Show Short Pin:1 off", "Test.Answer OK",
         "Dashboard.SaveCmd Second", "Store.Tree", create, insert("Arm"), "Dashboard.SaveCmd First Crane"},
        data);
    fs::remove_all(service);
    fs::copy(backup, service, fs::copy_options::recursive);
    const QStringList recovery{"AutoSave.Recovery", "Asset.List"};
    // A new Arm is saved into the restored service before the recovery, so the lost Arm can't
    // return under its name. No answer is prepared for this, which leaves Arm unsaved, and Crane
    // has to wait because it contains Arm.
    EXPECT_THAT(Tests::execute(QStringList{create, "Dashboard.SaveCmd First Arm"} + recovery, data).errors,
                HasSubstr("Crane was not recovered, since Arm was not saved."));
    // Repeats the recovery with the name Lever prepared for the save dialog. This also shows that
    // the failed attempt has discarded nothing: Crane and the configuration Short must still be
    // there to come back.
    const auto renamed = Tests::execute(
        QStringList{"Test.Dialog editName Lever", "Test.Dialog SaveButton click"} + recovery, data);
    EXPECT_EQ(renamed.status, 0) << renamed.errors;
    EXPECT_THAT(renamed.output, HasSubstr("Document name: Lever"));
    EXPECT_THAT(renamed.output, HasSubstr("Document name: Crane"));
    EXPECT_THAT(renamed.output, HasSubstr("[Asset: Design, Document: Short]"));
}

TEST(SafetyJourney, unsaved_changes_come_back_with_all_that_a_backup_lacks) {
    // The folder "data" must not exist yet, because the whole former folder is later renamed to
    // it.
    const fs::path former = Tests::newFolder(), data = Tests::newFolder() / "data";
    const fs::path service = data / "data/service";
    const fs::path backup = Tests::newFolder() / "service";
    const QString create = "Document.Create VeltraAssetType";
    Tests::execute({create, "Dashboard.SaveCmd First Bolt", "Store.Tree"}, former);
    fs::copy(former / "data/service", backup, fs::copy_options::recursive);
    const QStringList saved{create,       "Dashboard.SaveCmd First Nut",   create,      insert("Nut"),
                            "Store.Tree", "Dashboard.SaveCmd First Crane", "Store.Tree"};
    // Changes Crane and, through object 6, the Nut inside it, but saves neither. The last command
    // stores both changes for recovery, so they exist outside the service, whose backup has
    // nothing but Bolt.
    const QStringList unsaved{"Document.PartNumber C-2",          "Selections.Set 6",
                              "Commands.Start EditInPlaceCmd",    insert("Bolt"),
                              "Commands.Start EndEditInPlaceCmd", "Commands.Start AutoSaveFilesCommand"};
    Tests::execute(saved + unsaved, former);
    // The data folder is moved, but a copy with the files to which its links lead stays in the former place.
    fs::rename(former, data);
    fs::copy(data, former, fs::copy_options::recursive);
    fs::remove_all(service);
    fs::copy(backup, service, fs::copy_options::recursive);
    const auto recovered = Tests::execute({"AutoSave.Recovery", "Asset.List", "Document.Activate Crane",
                                           "Dashboard.SaveCmd Recovered Crane", "Store.Tree"},
                                          data);
    EXPECT_EQ(recovered.status, 0) << recovered.errors;
    // Nut could come back as a lost design and again as a changed component of Crane. The count of
    // 1 requires that both lead to a single document.
    EXPECT_EQ(QString::fromStdString(recovered.output).count("Document name: Nut"), 1);
    // Nothing offers the lost versions any more, since the recovered designs contain them.
    const auto next = Tests::execute({open("Nut"), "Asset.List", open("Crane"), "Document.PartNumber"}, data);
    EXPECT_EQ(next.status, 0) << next.errors;
    EXPECT_THAT(next.output, testing::AllOf(HasSubstr("Document: Bolt]"), HasSubstr("C-2")));
}

TEST(SafetyJourney, a_copy_says_what_a_backup_lacks_and_a_recovered_drawing_is_not_updated_to_that_state) {
    const fs::path data = Tests::newFolder(), service = data / "data/service";
    const fs::path backup = Tests::newFolder() / "service";
    const QString wedge = QString::fromStdString((Tests::sourceFolder() / "Tests/Files/Wedge.stl").string());
    Tests::execute({"Document.newDesignFromLocal " + wedge, "Dashboard.SaveCmd First Pin", "Store.Tree",
                    "KuCommands.NewDrawingFromDesignCmd", "Dashboard.SaveCmd First Sheet"},
                   data);
    fs::copy(service, backup, fs::copy_options::recursive);
    // Both designs get a second version after the backup was made, and the sheet is updated to the
    // second Pin. The restored service thus has the first version of each, while the data folder
    // remembers the second.
    Tests::execute({open("Pin"), "Document.PartNumber Second", "Dashboard.SaveCmd Second", open("Sheet"),
                    "Commands.Start XRefsBUComputeCmd", "Dashboard.SaveCmd Second"},
                   data);
    fs::remove_all(service);
    fs::copy(backup, service, fs::copy_options::recursive);

    const auto copied = Tests::execute({"Transcripting.CopyTo \"CBNP:1:F=My First Project\"",
                                        "Test.CopyUI \"CBNP:1:L=My First Project/Pin\" /okButton"},
                                       data);
    EXPECT_THAT(copied.errors, testing::ContainsRegex("Copied without the last changes.*Pin"));
    const QString update = "Commands.Start XRefsBUComputeCmd", list = "Document.DumpOODReferences";
    // The update is started on purpose before the save: Pin in the project is older than what the
    // recovered sheet shows, so the sheet must keep its state and the list must explain the
    // difference.
    const auto drawing =
        Tests::execute({"Test.Answer Yes", open("Sheet"), update, "Dashboard.SaveCmd Recovered", list}, data);
    EXPECT_THAT(drawing.output, HasSubstr("[Sheet >> Pin]\t\tIts project has lost the last save"));
    const auto both = Tests::execute(
        {"Test.Answer Yes", open("Pin"), "Dashboard.SaveCmd Recovered", "Store.Tree", open("Sheet"), list},
        data);
    // After Pin is recovered too, its row must carry no remark. A substring would also match a row
    // with one, so the pattern allows nothing but blanks and tabs up to the line break.
    EXPECT_THAT(both.output, testing::ContainsRegex("\\[Sheet >> Pin\\][ \t]*\n"));
}

TEST(SafetyJourney, a_derived_design_follows_one_whose_folder_a_backup_lacks) {
    const fs::path data = Tests::newFolder(), service = data / "data/service";
    const fs::path backup = Tests::newFolder() / "service";
    const QString wedge = QString::fromStdString((Tests::sourceFolder() / "Tests/Files/Wedge.stl").string());
    Tests::execute({"Store.Tree"}, data);
    fs::copy(service, backup, fs::copy_options::recursive);
    // The backup knows neither the designs nor the folder Racks to which Pin is moved. The second
    // versions of Mould and Pin are saved offline, so they are still waiting when the service is
    // replaced.
    Tests::execute({"Document.newDesignFromLocal " + wedge, "Dashboard.SaveCmd First Pin", "Store.Tree",
                    "Store.Colleague move Pin Racks", "Document.Create VeltraAssetType",
                    "Document.Derive Pin", "Dashboard.SaveCmd First Mould", "Store.Tree",
                    "KuCommands.WorkOffline 1", "Dashboard.SaveCmd Second", "Document.Activate Pin",
                    "Document.PartNumber P-2", "Dashboard.SaveCmd Second"},
                   data);
    fs::remove_all(service);
    fs::copy(backup, service, fs::copy_options::recursive);
    EXPECT_THAT(Tests::execute({"KuCommands.WorkOffline 0"}, data).errors,
                HasSubstr("The folder was deleted"));
    // The answers belong to the question about the deleted folder, which comes up again in this
    // run. Pin has to be saved anew before Mould can be opened and updated from it in the next
    // run.
    Tests::execute({"Test.Answer \"Save As\"", "Test.Dialog SaveButton click"}, data);
    const auto updated = Tests::execute({open("Mould"), "Commands.Start XRefsBUComputeCmd"}, data);
    EXPECT_EQ(updated.status, 0) << updated.errors;
}

TEST(SafetyJourney, a_waiting_assembly_shows_a_chosen_version_that_a_backup_lacks) {
    const fs::path data = Tests::newFolder(), service = data / "data/service";
    const fs::path backup = Tests::newFolder() / "service";
    const QString create = "Document.Create VeltraAssetType";
    Tests::execute({create, "Dashboard.SaveCmd First Pin", create, insert("Pin"),
                    "Dashboard.SaveCmd First Crane", "Store.Tree"},
                   data);
    fs::copy(service, backup, fs::copy_options::recursive);
    // Pin gets the versions 2 and 3, and Crane is set to 2, which is neither the newest nor the
    // one in the backup. An assembly that fell back to either of them would show another number
    // than the expected "Pin v2". Crane itself is saved offline and so waits for its upload.
    Tests::execute(
        {open("Pin"), "Document.PartNumber P-2", "Dashboard.SaveCmd Second", "Document.PartNumber P-3",
         "Dashboard.SaveCmd Third", "Document.Close", open("Crane"), "Store.Tree", "Selections.Set 6",
         "Commands.Start ChooseVersionCmd", "Commands.SetInput ChosenVersion 2",
         "Commands.Start CommitCommand", "KuCommands.WorkOffline 1", "Dashboard.SaveCmd Chosen"},
        data);
    fs::remove_all(service);
    fs::copy(backup, service, fs::copy_options::recursive);
    const auto next = Tests::execute({"KuCommands.WorkOffline 0", "Store.Tree", "AutoSave.Recovery",
                                      open("Crane"), "Dashboard.SaveCmd Recovered", "Asset.List"},
                                     data);
    EXPECT_EQ(next.status, 0) << next.errors;
    EXPECT_THAT(next.output, HasSubstr("Document: Pin v2]"));
}

TEST(SafetyJourney, a_lost_service_is_told_and_its_designs_come_back_once_also_without_an_account) {
    const fs::path data = Tests::newFolder();
    Tests::execute({"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Pin", "Store.Tree",
                    "Document.PartNumber P-2", "Commands.Start AutoSaveFilesCommand"},
                   data);
    fs::remove_all(data / "data/service");
    // There is no backup here, so the whole service is gone. The run must tell this in its errors
    // and still end with status 0. The part number P-2 was never saved, just kept for recovery,
    // and the count of 1 rules out that the saved and the unsaved state come back as two
    // documents.
    const auto next = Tests::execute({"AutoSave.Recovery", "Document.PartNumber", "Asset.List"}, data);
    EXPECT_EQ(next.status, 0) << next.errors;
    EXPECT_THAT(next.errors, HasSubstr("The folder with your projects and designs is missing"));
    EXPECT_THAT(next.output, HasSubstr("P-2"));
    EXPECT_EQ(QString::fromStdString(next.output).count("Document name: Pin"), 1);
}

TEST(SafetyJourney, work_in_a_moved_data_folder_goes_on_in_its_design) {
    const fs::path data = Tests::newFolder() / "old", moved = Tests::newFolder() / "new";
    Tests::execute(
        {"KuCommands.WorkOffline 1", "Document.Create VeltraAssetType", "Dashboard.SaveCmd First Pin",
         "Document.PartNumber P-2", "Commands.Start AutoSaveFilesCommand"},
        data);
    // Copied rather than renamed, so the old folder still exists with the same design. The
    // following runs get the new path, and the second save has to appear in the service below it.
    fs::copy(data, moved, fs::copy_options::recursive);
    const auto next = Tests::execute(
        {"KuCommands.WorkOffline 0", "AutoSave.RecoveryByName Pin", "Dashboard.SaveCmd Second"}, moved);
    EXPECT_EQ(next.status, 0) << next.errors;
    EXPECT_THAT(Tests::execute({"Store.Tree"}, moved).output, HasSubstr("\"description\": \"Second\""));
}

TEST(SafetyJourney, files_of_other_programs_open_without_a_tab_and_say_what_they_lack) {
    const fs::path half = Tests::newFolder() / "Hälfte.stl";
    // Keeps the first 300 characters of the wedge, so the file ends in the middle of its data. The
    // result of readTextFile is dereferenced unchecked, which requires that the sample exists.
    Ks::FileUtil::writeFile(
        half, Ks::FileUtil::readTextFile(Tests::sourceFolder() / "Tests/Files/Wedge.stl")->substr(0, 300));
    const QString open = "Document.Open " + QString::fromStdString(half);
    // The "-" lets the script continue after the first command has failed, with the incomplete design.
    const auto outcome = Tests::execute({"-" + open + " /NoUI", "Asset.List", open});
    EXPECT_EQ(outcome.status, 1);
    EXPECT_THAT(outcome.output, testing::AllOf(HasSubstr("The file ends too early"), HasSubstr("Hälfte")));
    EXPECT_THAT(outcome.errors, HasSubstr("The file ends too early"));
}

}  // namespace
