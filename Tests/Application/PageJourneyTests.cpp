/*
 * Drives the whole program through its pages and panels with command lines that click, type and
 * check as a user would. Two tests hand their lines to replay, which stores them as a script file,
 * lets the program run it and returns status, output and errors. The third passes its lines
 * directly and keeps one data folder over three runs, so that each run finds what the one before
 * has left. The order of the lines matters, since later ones use folders and designs that earlier
 * ones have made.
 */
#include "Platform/Base/Files.h"
#include "Tests/Application/Veltra.h"

using testing::HasSubstr;

namespace {

/// Runs the lines from a script file. Baselines are stored beside it.
Tests::Outcome replay(const std::string& lines, const QStringList& afterwards = {}) {
    const auto script = Tests::newFolder() / "journey.txt";
    EXPECT_TRUE(Ks::FileUtil::writeFile(script, lines).isOk());
    // The script counts as a single command here. The lines in `afterwards` run behind it in the
    // same execution but stand outside the script file.
    return Tests::execute(QStringList{"Transcripting.Replay " + QString::fromStdString(script.string())} +
                          afterwards);
}

}  // namespace

TEST(PageJourney, leads_through_the_home_tab_and_the_data_panel) {
    const auto outcome = replay(R"~(
Test.Mode testing on
Dashboard.InitOnlineAutomations /Default
Test.Mode testing off
Test.Page veltra-home-tab "When I click '#Projects'; And I double-click 'Automations_1'"
Test.Validate HomeTabValidator visible true
Test.Validate AppHomeTest veltra-home-tab new-folder-button-text value "New Folder"
Commands.Start HomeTabCommand action string::click locator string::new-folder-button
Test.Validate HomeTabValidator "When I type 'Shafts <b>' into 'Name'; And I press 'Enter'; Then the items should be 'Shafts <b>'"
Test.Validate HomeTabValidator "When I click '#Samples'; And I double-click 'Samples'; And I double-click 'Wall Bracket'; And I wait for the page"
Test.Validate HomeTabValidator visible false

Commands.Start DashboardModeOpenCommand
Transcripting.WaitDataPanel
Dashboard.ActivateProject Automations_1
Test.Validate DataPanelValidator "When I double-click 'Shafts <b>'; Then the location should be 'All Projects, Automations_1, Shafts <b>'"
Test.Validate DataPanelValidator "When I click 'Save Here'; And I type 'Axle' into 'dialog-field'; And I click 'Save'; Then the items should be 'Axle'"
Dashboard.SimulateUploadProgressTo 0.5 "" sim
Test.Validate DataPanelValidator "Then I should see 'Simulation progress'"
Dashboard.SimulateOfflineMode
Test.Validate DataPanelValidator "Then 'new-folder-button' should be disabled"
Dashboard.SimulateOfflineMode false
Test.AcceptResult /on
Test.Validate DataPanelBulkQuery folder items
Test.AcceptResult /off
DataPanel.reload
Test.Validate DataPanelBulkQuery folder items
Test.Validate DataPanelValidator "When I right-click 'Axle'; And I click 'Rename'; And I type 'Spindle' into 'dialog-field'; And I press 'Enter'; Then the items should be 'Spindle'"
Test.Validate DataPanelBulkQuery folder items
)~");
    // Only the last line fails, and its message names the difference.
    EXPECT_EQ(outcome.status, 1);
    // The baseline is accepted while the folder holds Axle, has to match again after the reload,
    // and differs only after the rename to Spindle. An earlier failure could give status 1 too, so
    // this text is what ties the failure to the rename.
    EXPECT_THAT(outcome.errors, HasSubstr(R"(is "Spindle", it was "Axle")"));
}

// The raw string needs its `~` delimiter, because the pattern in the script contains a bracket
// followed by a quote, which would end a plain raw string.
TEST(PageJourney, reaches_both_panels_of_the_home_tab_and_the_pages_beside_a_design) {
    const auto outcome =
        replay(R"~(
Test.OverrideLaunchParameters HomeEnabledInSingleBrowser off
CDE.udahometab reload
Test.Page veltra-side-panel "Then I should see '#Projects'"
Commands.Start SidePanelCommand action string::click locator string::#Projects
Test.Validate ContentPanelValidator "When I double-click 'Workshop'; Then the items should be 'Fixtures, Tools'"
Test.Validate AppHomeTest veltra-side-panel current-pivot value Projects

Debug.PersonalizationDialog /on
Test.Page first-launch-personalize "When I choose 'in' in 'Units'"
Test.Validate PersonalizationScreenValidator "When I click 'Get started'"

Document.Create VeltraAssetType
Dashboard.SaveCmd "First draft" Axle
Commands.Start GuideOpenCommand
Test.Page guide "Then I should see 'Take a Tour'"
Service.Insight "Fillets 12" "Round the edges last."
Test.Page guide "Then I should see 'Fillets 12'"
Test.Validate veltraGuideHtmlContentValidator tip "Fillets (\\d+)" 12 /useRegex /waitForContent
Commands.Start ShowHistoryCmd
Test.Page history-v2 "Then I should see 'First draft'"
)~",
               {R"~(-Test.Validate veltraGuideHtmlContentValidator tip "Fillets (\\d+)" 13 /useRegex)~"});
    // The extra line looks for 13 where the tip says 12, so it misses. With the minus in front of
    // it, the miss must be reported without changing the status.
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_THAT(outcome.output + outcome.errors, HasSubstr("Failed to find '13' in matches"));
}

TEST(PageJourney, keeps_a_comment_until_it_is_posted_even_if_the_program_ends_at_that_moment) {
    const auto data = Tests::newFolder();
    // These lines open the design that the first run has saved and show its comments again.
    const QStringList panel{
        R"(Commands.Start CyclonOpenAttachmentCommand fileUri "item::CBNP:1:L=My First Project/Axle")",
        "KuCommands.ShowActivityFeedCommand"};
    const auto run = [&](const QStringList& lines) {
        const auto outcome = Tests::execute(lines, data);
        EXPECT_EQ(outcome.status, 0) << outcome.errors;
    };
    run({"Document.Create VeltraAssetType", "Dashboard.SaveCmd First Axle",
         "KuCommands.ShowActivityFeedCommand",
         "Test.Page comments \"When I type 'Too thin' into 'Comment here...'\""});
    // The text typed in the first run must still be there. The comments service is then slowed, so
    // that the run ends while the post is still without an answer.
    run(panel + QStringList{"Test.Page comments \"Then 'Comment here...' should show 'Too thin'\"",
                            "Store.Answers slow 60000 comments",
                            "Test.Page comments \"When I click 'Post'; And I wait for the page\""});
    // The comment must exist exactly once, and the field must be empty. Text left there could be
    // posted a second time.
    run(panel + QStringList{"Test.Page comments \"Then I should see 'Comments (1)'; And 'Comment here...' "
                            "should show ''\""});
}
