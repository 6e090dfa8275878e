#include "Platform/Base/Files.h"
#include "Tests/Application/Veltra.h"

#include <QtCore/QRegularExpression>

using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

std::vector<fs::path> filesNamed(const fs::path& folder, const char* name) {
    std::vector<fs::path> found;
    for (const fs::path& file : fs::recursive_directory_iterator(folder)) {
        if (file.filename() == name)
            found.push_back(file);
    }
    return found;
}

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
    const auto import = Tests::execute(
        {"Commands.Start UploadCommand path string::" + QString::fromStdString(damaged), "MockLogin.Logout"});
    EXPECT_EQ(import.status, 1);
    EXPECT_THAT(import.errors, HasSubstr("damaged.v3d: "));

    const auto save = Tests::execute({"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Hinge",
                                      "AssetMgt.MarkDirty", "Store.Answers slow 60000 upload",
                                      "Dashboard.SaveCmd Second", "Store.Colleague role Hinge reader",
                                      "Store.Answers good", "Test.Answer Open", "MockLogin.Logout"});
    EXPECT_EQ(save.status, 1);
    EXPECT_THAT(save.errors, HasSubstr("\"Hinge\" has not arrived in its project"));
}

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

    const auto third = Tests::execute(
        {"Store.Tree", "Document.Open " + QString::fromStdString(cached), "AssetMgt.MarkDirty",
         "Store.Answers slow 1000 upload", "Dashboard.SaveCmd Third", "Store.Colleague role Other reader"},
        data);
    EXPECT_THAT(third.output, HasSubstr("\"description\": \"Second\""));
    EXPECT_EQ(third.status, 1);
    EXPECT_THAT(third.errors, HasSubstr("\"Other\" has not arrived in its project"));
}

TEST(SafetyJourney, designs_that_a_backup_lacks_come_back_with_the_latest_of_their_components) {
    const fs::path data = Tests::newFolder(), service = data / "data/service";
    const fs::path backup = Tests::newFolder() / "service";
    Tests::execute({"Store.Check"}, data);
    fs::copy(service, backup, fs::copy_options::recursive);
    const auto lineage = [&](const QString& name) {
        return QRegularExpression(R"re("id": "([^"]+)",\s+"name": ")re" + name + '"')
            .match(QString::fromStdString(Tests::execute({"Store.Tree"}, data).output))
            .captured(1);
    };
    Tests::execute({"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Pin"}, data);
    const QString pin = lineage("Pin");
    Tests::execute({"Document.Create VeltraAssetType",
                    "Commands.Start VeltraImportCommand DashboardImportFile string::" + pin,
                    "Dashboard.SaveCmd First Holder"},
                   data);
    // The holder uses the first version of the pin, so this version is downloaded beside the second one.
    Tests::execute(
        {"Dashboard.OpenAttachmentCmd " + pin, "Document.PartNumber Second", "Dashboard.SaveCmd Second"},
        data);
    Tests::execute({"Dashboard.OpenAttachmentCmd " + lineage("Holder")}, data);

    fs::remove_all(service);
    fs::copy(backup, service, fs::copy_options::recursive);
    const auto recovered = Tests::execute({"AutoSave.Recovery", "Asset.List"}, data);
    EXPECT_THAT(recovered.errors, HasSubstr("Pin v1"));
    EXPECT_THAT(recovered.output, HasSubstr("[Asset: Design, Document: Pin]"));
}

TEST(SafetyJourney, an_assembly_follows_the_configurations_that_a_backup_lacks_whatever_is_recovered_first) {
    const auto at = [](const char* command, const char* argument, const char* name) {
        return QString("Commands.Start %1 %2 \"item::CBNP:1:L=My First Project/%3\"")
            .arg(command, argument, name);
    };
    const auto open = [&](const char* name) { return at("CyclonOpenAttachmentCommand", "fileUri", name); };
    const auto insert = [&](const char* name) { return at("VeltraImportCommand", "path", name); };
    const QString create = "Document.Create VeltraAssetType";
    const fs::path data = Tests::newFolder() / "data", latest = Tests::newFolder() / "latest",
                   backups = Tests::newFolder();
    const auto replace = [](const fs::path& folder, const fs::path& by) {
        fs::remove_all(folder);
        fs::copy(by, folder, fs::copy_options::recursive);
    };
    const std::pair<const char*, QStringList> work[] = {
        {"",
         {create, "Dashboard.SaveCmd First Bolt", create, "Dashboard.SaveCmd First Pin", create,
          insert("Pin"), "Dashboard.SaveCmd First Arm", create, insert("Arm"),
          "Dashboard.SaveCmd First Crane"}},
        {"without configurations",
         {open("Arm"), "Configurations.Add Short", "Configurations.Show Short Pin:1 off", "Test.Answer OK",
          "Dashboard.SaveCmd Second", "Store.Tree"}},
        {"without one of them",
         {open("Arm"), "Configurations.Add Long", "Configurations.Activate Long", "Dashboard.SaveCmd Third",
          "Store.Tree", open("Crane"), insert("Arm"), "Dashboard.SaveCmd Second"}}};
    for (const auto& [backup, step] : work) {
        if (*backup)
            replace(backups / backup, data / "data/service");
        Tests::execute(step, data);
    }
    replace(latest, data);
    const struct {
        const char* backup;
        std::vector<QStringList> recovered;
    } cases[] = {
        {"without one of them", {{"Test.Answer Yes", open("Arm")}, {"Test.Answer Yes", open("Crane")}}},
        {"without one of them", {{"Test.Answer Yes", open("Crane")}}},
        {"without configurations", {{"AutoSave.Recovery", "Document.Activate Crane"}}},
    };
    for (const auto& [backup, recovered] : cases) {
        SCOPED_TRACE(backup);
        replace(data, latest);
        replace(data / "data/service", backups / backup);
        for (const QStringList& design : recovered) {
            const auto saved = Tests::execute(design + QStringList("Dashboard.SaveCmd Recovered"), data);
            EXPECT_EQ(saved.status, 0) << saved.errors;
        }
        fs::remove_all(data / "cloud");
        Tests::execute({open("Arm"), insert("Bolt"), "Dashboard.SaveCmd Bolted"}, data);
        const auto crane = Tests::execute({open("Crane"), "Asset.List"}, data).output;
        for (const char* component : {"Short", "Long", "Bolt"})
            EXPECT_THAT(crane, HasSubstr("[Asset: Design, Document: " + std::string(component) + "]"));
    }
}

TEST(SafetyJourney, a_lost_service_is_told_and_its_designs_come_back_once_also_without_an_account) {
    const fs::path data = Tests::newFolder();
    Tests::execute({"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Pin", "Store.Tree",
                    "Document.PartNumber P-2", "Commands.Start AutoSaveFilesCommand"},
                   data);
    fs::remove_all(data / "data/service");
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
    fs::copy(data, moved, fs::copy_options::recursive);
    const auto next = Tests::execute(
        {"KuCommands.WorkOffline 0", "AutoSave.RecoveryByName Pin", "Dashboard.SaveCmd Second"}, moved);
    EXPECT_EQ(next.status, 0) << next.errors;
    EXPECT_THAT(Tests::execute({"Store.Tree"}, moved).output, HasSubstr("\"description\": \"Second\""));
}

TEST(SafetyJourney, files_of_other_programs_open_without_a_tab_and_say_what_they_lack) {
    const fs::path half = Tests::newFolder() / "Hälfte.stl";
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
