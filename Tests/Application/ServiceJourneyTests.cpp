/*
 * Checks which files the program keeps, downloads or collects when it is started with special
 * switches or gets an update. Each test works in a data folder of its own, runs scripts there and
 * then looks at the folder itself, mostly by counting files.
 */
#include "Tests/Application/Veltra.h"

using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

// Counts regular files at any depth and leaves out folders. With the error code, a folder that
// doesn't exist yields an end iterator and so 0 instead of an exception, which lets a test expect
// 0 before anything was downloaded.
int filesIn(const fs::path& folder) {
    std::error_code none;
    return int(std::ranges::count_if(fs::recursive_directory_iterator(folder, none),
                                     [](const auto& entry) { return entry.is_regular_file(); }));
}

TEST(ServiceJourney, clearing_the_cache_keeps_designs_waiting_uploads_and_recovery_copies) {
    const fs::path data = Tests::newFolder();
    Tests::execute({"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Lever", "Store.Tree"}, data);
    Tests::execute(
        {"KuCommands.WorkOffline 1", "Document.Create VeltraAssetType", "Dashboard.SaveCmd First Hinge"},
        data);
    fs::create_directories(data / "local/web/stale");
    // Takes the first entry of "recovery", so the runs above must have created one there;
    // dereferencing the iterator of an empty folder is undefined. The README merely serves as
    // content, since the test asks whether the file survives.
    const fs::path backup = fs::directory_iterator(data / "recovery")->path() / "kept.v3d";
    fs::copy_file(Tests::sourceFolder() / "README.md", backup);

    const auto outcome =
        Tests::execute({"KuCommands.WorkOffline 0", "Store.Tree", "Test.Run CloudSession.SessionStartUp",
                        "-PerformanceFeedback.start"},
                       data, {"-ClearUserCache"});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_THAT(outcome.output, HasSubstr("\"Hinge\""));
    EXPECT_THAT(outcome.output, HasSubstr("agent is not installed"));
    EXPECT_FALSE(fs::exists(data / "local/web/stale"));
    EXPECT_TRUE(fs::exists(backup));
    // Lever was uploaded before the cache is cleared, whereas Hinge was still waiting, so the two
    // checks cover both kinds of design.
    EXPECT_TRUE(std::ranges::any_of(fs::recursive_directory_iterator(data / "cloud"), [](const auto& entry) {
        return entry.path().filename() == "Lever.v3d";
    }));
}

TEST(ServiceJourney, an_update_chosen_for_the_next_session_is_downloaded_then) {
    const fs::path data = Tests::newFolder();
    Tests::execute(
        {"Service.Update minor", "Test.Answer \"Update Next Session\"", "KuCommands.ExitApplicationCmd"},
        data);
    EXPECT_EQ(filesIn(data / "local/updates"), 0);
    const auto outcome = Tests::execute({"Service.Update minor"}, data);
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_EQ(filesIn(data / "local/updates"), 1);
}

TEST(ServiceJourney, the_service_utility_gathers_logs_and_leaves_the_data_alone) {
    const fs::path data = Tests::newFolder();
    const auto outcome =
        Tests::execute({"Test.Dialog gather click", "Test.Dialog close click"}, data, {"-serviceUtil"});
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_EQ(filesIn(data / "local/reports"), 1);
    EXPECT_EQ(filesIn(data / "data"), 0);
}

}  // namespace
