/*
 * Drives the tips panel of the running program through its commands, its web page and its text
 * commands, and checks what becomes visible. A test starts a command, waits until the page exists,
 * clicks elements by CSS selector and compares the texts that the page then shows. State that
 * outlives a page, such as options, counters and the stored user profile, is read directly from
 * the program's singletons. Much of the reaction comes with a delay, so checks follow a wait or a
 * short settling time. That order matters, above all where a test expects that nothing has
 * changed.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/VDPWrapper.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/Support/PageDriver.h"
#include "Tests/UI/Commands/Help/HelpSession.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Layout/LayoutWindow.h"
#include "UI/Client/Support/UIApplication.h"
#include "UI/Commands/Help/Guide/GuideWindows.h"
#include "UI/Commands/Help/Guide/VeltraGuideController.h"

#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QDialog>

namespace {

using Ku::InsightsManager;
using Ku::Commands::FeedbackSurvey;
using Ku::Commands::VeltraGuideController;
using testing::ElementsAre;
using testing::HasSubstr;
using Tests::run;

// Adds shortcuts for the guide to the signed-in session with a design that the base class sets up.
// The helpers are static, as they act on the program's one controller, so the captureless lambdas
// given to waitUntil can call them too.
class Guide : public Tests::HelpSession {
protected:
    static VeltraGuideController& guide() { return *VeltraGuideController::get(); }
    // The browser comes into being some time after the command, hence the wait. A test that needs
    // the server to answer in a special way must arrange that before this call, since the page
    // loads here.
    static Ku::WebBrowser* open() {
        start(L"GuideOpenCommand");
        Tests::waitUntil([] { return guide().webBrowser(); });
        return guide().webBrowser();
    }
    // Hands a message to the controller as the page would, but without a page, so it also works
    // while the guide is closed. The answer stays empty if the message yields none.
    static std::string say(const char* message, const std::string& arguments = "{}") {
        Ks::HString answer;
        guide().handle(message, arguments, answer, nullptr);
        return answer;
    }
    static std::vector<std::string> matched() {
        std::vector<std::string> ids;
        for (const Ku::Insight& insight :
             InsightsManager::get()->getInsightsByStatus(Ku::InsightStatus::matched))
            ids.push_back(insight.getId());
        return ids;
    }
    static void repeat(const std::wstring& command, int times) {
        while (times-- > 0)
            start(command);
    }
    static void switchTo(const std::wstring& environment) {
        Ku::SessionMgr::get()->activeAssetSession()->activateEnvironment(
            Ku::EnvironmentDefinitionMgr::get()->find(environment));
        settle();
    }
    // Unlike run, this returns the whole result, so a test can look at the code and message of a
    // command that is meant to be refused.
    static Ks::TextCommandResult tryLine(const std::wstring& line) {
        return Ks::TextCommandMgr::get()->executeCommand(line);
    }
};

TEST_F(Guide, shows_fitting_tips_and_keeps_what_became_of_them_over_a_sign_out) {
    EXPECT_FALSE(guide().webBrowser());
    {
        const Tests::PageDriver page(open());
        page.expect("texts('h1, article h2')", "Tips for Alex|Find your way around");

        VeltraGuideController::palette()->collapsed(true);
        settle();
        // The guide is folded at this point, so the new tip can be noticed only by the strip,
        // whose text changes from its usual "Guide". Clicking the strip unfolds the guide again,
        // which the following clicks on the page need.
        repeat(L"FitCommand", 4);
        Tests::waitUntil([] {
            return widget<QAbstractButton>("panelStrip") &&
                   widget<QAbstractButton>("panelStrip")->text() != "Guide";
        });
        widget<QAbstractButton>("panelStrip")->click();
        page.click("[data-insight=named-views] [data-element=learnMore]");
        Tests::waitUntil([this] { return !opened.empty(); });
        EXPECT_THAT(opened, ElementsAre(testing::EndsWith("?guid=views")));

        page.click("[data-insight=named-views] [data-element=unlike]");
        Tests::waitUntil([] { return FeedbackSurvey::get()->browser(); });
        const Tests::PageDriver survey(FeedbackSurvey::get()->browser());
        survey.see("p", "Keep a view that you like");
        survey.click("input[type=radio]");
        settle();
        // The choice made in the survey must be in the user's profile after the survey closes.
        // That is why the profile is read only once the container has gone.
        FeedbackSurvey::get()->surveyContainer()->close();
        Tests::waitUntil([] { return !FeedbackSurvey::get()->surveyContainer()->isVisible(); });
        EXPECT_THAT(run(L"VeltraGuide.UserProfile key /get"), HasSubstr("I knew it already"));

        page.click("[data-insight=named-views] [data-element=snooze]");
        page.click("[data-insight=tour] [data-element=close]");
        // The title carries tags on purpose: the page must show them as plain text. If it took
        // them as markup, the heading would read "News" and the comparison would fail.
        run(L"Service.Insight \"<b>News</b>\" Text");
        page.expect("texts('article h2')", "<b>News</b>");
    }
    start(L"ResetToDefaultLayoutCommand");
    settle();
    EXPECT_TRUE(guide().visible());

    signOut();
    EXPECT_FALSE(guide().webBrowser());
    ASSERT_TRUE(Ku::CloudSessionManager::get()->startSession());
    newDesign(L"Second");
    Tests::waitUntil([] { return guide().webBrowser(); });
    ASSERT_TRUE(guide().webBrowser());
    const Tests::PageDriver page(guide().webBrowser());
    // Another use of the command that brought up the tip on views must not bring it back after the
    // new sign-in. The snoozed tip and the closed one stay away, and just the delivered one is
    // left.
    start(L"FitCommand");
    page.expect("texts('article h2')", "<b>News</b>");
}

TEST_F(Guide, folds_when_the_user_has_left_nothing_to_read) {
    const Tests::PageDriver page(open());
    page.click("input[type=checkbox]");
    page.click("[data-insight=tour] [data-element=close]");
    // Gives the guide time to fold wrongly. Without this pause the next check could pass before a
    // late reaction arrives.
    settle();
    EXPECT_FALSE(VeltraGuideController::palette()->collapsed())
        << "the guide must stay open, since it now lists all tips";
    page.click("input[type=checkbox]");
    repeat(L"FitCommand", 4);
    page.click("[data-insight=named-views] [data-element=snooze]");
    Tests::waitUntil([] { return VeltraGuideController::palette()->collapsed(); });
}

TEST_F(Guide, stays_open_for_the_tour_that_points_at_it) {
    const Tests::PageDriver page(open());
    page.click("[data-insight=tour] [data-element=tour]");
    page.expect("all('article').length", "0");
    settle();
    EXPECT_FALSE(VeltraGuideController::palette()->collapsed());
    widget<QDialog>("coachMarks")->reject();
}

TEST_F(Guide, shows_its_error_and_offline_pages_and_finds_back) {
    // Has to come before the page is opened, so that the very first load meets the error. The
    // later steps then go through retrying, going offline, coming back and an address that cannot
    // be loaded.
    run(L"Store.Answers 503 0 guide");
    const Tests::PageDriver page(open());
    page.see("h2", "Something went wrong on our end.");
    run(L"Store.Answers good");
    page.click("button", "Try again");
    page.see("article");
    workOffline(true);
    page.see("h2", "Looks like you're offline.");
    workOffline(false);
    page.see("article");
    run(L"VeltraGuide.LoadUrl http://127.0.0.1:1/");
    page.see("h2", "Something went wrong on our end.");
}

TEST_F(Guide, opens_for_a_new_user_in_the_design_workspace_and_stays_closed_once_closed) {
    Ks::OS::platformSetEnvironmentVariable("KORVANE_OFFSCREEN_MODE", L"OSMESA");
    auto& options = *Ku::UIBaseOptionGroup::get();
    Ku::Utility::UI::topLevelWidget()->resize(1400, 800);
    options.wantToShowDataPanel(true);
    Ku::UIApplication::firstLaunch(true);
    switchTo(L"VeltraRenderEnvironment");
    EXPECT_FALSE(guide().visible());
    start(L"GuideOpenCommand");
    EXPECT_THAT(boxes, ElementsAre(testing::StartsWith(L"Currently, the Guide is only available")));

    switchTo(L"VeltraSolidEnvironment");
    EXPECT_TRUE(guide().visible());
    // Opening by itself on the first launch must leave the data panel as the user set it. The
    // explicit command below may switch that panel off, because at a width of 1400 there is no
    // room for both.
    EXPECT_TRUE(options.wantToShowDataPanel()) << "the user hasn't asked for the guide";
    start(L"GuideOpenCommand");
    EXPECT_FALSE(options.wantToShowDataPanel())
        << "the window is too narrow for the guide and the data panel";
    switchTo(L"VeltraRenderEnvironment");
    EXPECT_FALSE(guide().visible());
    switchTo(L"VeltraSolidEnvironment");
    ASSERT_TRUE(guide().visible());

    // With two designs in different workspaces, the guide follows the active one.
    auto* const first = Ku::SessionMgr::get()->activeDocumentSession();
    switchTo(L"VeltraRenderEnvironment");
    run(L"Document.Create VeltraAssetType");
    settle();
    EXPECT_TRUE(guide().visible());
    first->activateDocument();
    settle();
    EXPECT_FALSE(guide().visible());
    switchTo(L"VeltraSolidEnvironment");

    // After a wide dialog on the same side was closed, the guide has its former width again.
    const auto width = [] { return VeltraGuideController::palette()->size().width(); };
    Tests::waitUntil([&] { return width() == 320; });
    start(L"PreviewImageCommand");
    Tests::waitUntil([&] { return width() > 400; });
    // A message from the page arrives while the dialog keeps the guide wider than 400. The
    // enlarged width must not be taken for the user's own, so 320 has to return after the dialog
    // closes.
    say("newInsight");
    start(L"CancelCommand");
    Tests::waitUntil([&] { return width() == 320; });

    Ku::WorkspaceWindow::activeArrangement()->window()->closePanel(
        widget<Ku::PanelWindow>("VeltraGuidePanelPalette"));
    ASSERT_TRUE(guide().firstCloseNotificationVisible());
    widget<QAbstractButton>("DoneButton")->click();
    EXPECT_FALSE(options.showGuideFirstCloseNotification());
    // Leaving the workspace and returning reopened the guide earlier in this test. Now that the
    // user has closed it, the same round trip must leave it closed.
    switchTo(L"VeltraRenderEnvironment");
    switchTo(L"VeltraSolidEnvironment");
    EXPECT_FALSE(guide().visible());
}

TEST_F(Guide, a_tip_comes_with_use_and_goes_when_the_user_knows_it) {
    Ks::ProductUsageDataGroup::get()->dapEnabled(false);
    repeat(L"ShowTextCommandsCommand", 2);
    EXPECT_THAT(matched(), testing::Not(testing::Contains("scripts")));
    Ks::ProductUsageDataGroup::get()->dapEnabled(true);
    // Panning and zooming count together: two pans are not enough for the "fit" tip, but the zoom
    // that follows is the third such step and brings it. Using the suggested command then removes
    // the tip.
    repeat(L"PanCommand", 2);
    EXPECT_THAT(matched(), ElementsAre("tour"));
    start(L"ZoomCommand");
    EXPECT_THAT(matched(), ElementsAre("tour", "fit"));
    start(L"FitCommand");
    EXPECT_THAT(matched(), ElementsAre("tour"));
    EXPECT_EQ(say("insightStatus", R"({"insightId":"fit"})"),
              R"({"insightId":"fit","useful":false,"matched":true,"disabled":true})");
    run(L"VeltraGuide.UserProfile key /clear");
    EXPECT_EQ(Ku::LocalRulesEngine::get()->getVocabularyCount(), 0);
}

TEST_F(Guide, counts_insights_while_closed_and_tells_of_them_once) {
    auto& waiting = Ku::UIBaseOptionGroup::get()->guideNotificationCount;
    auto* const notices = Ks::NotificationStore::get();
    const auto deliver = [](const std::string& records) {
        return guide().tips().insightCallbackFuntion(
            ("{\"" + Ks::VDPWrapper::get()->sessionId() + "\":" + records + "}").c_str());
    };
    waiting(0);
    run(L"Service.Insight News Text");
    EXPECT_EQ(waiting(), 1) << "the panel was never open, so the tip must be counted as unread";
    waiting(0);
    // A null text, broken JSON and records under another session's key are each refused as a whole
    // with -1, and must not add to the count checked below.
    for (const char* unreadable : {static_cast<const char*>(nullptr), "{", R"({"other":[]})"})
        EXPECT_EQ(guide().tips().insightCallbackFuntion(unreadable), -1);
    // The result is not the number of tips. It is 1 for a batch that has records without a text id
    // (7 and the bare 3), and 0 for the next, where both have one. The counter rises by 4 over
    // both batches, as many as there are records with a text id: a, a, b and c.
    EXPECT_EQ(deliver(R"([{"id":"a"},{"id":"a"},{"id":7},3])"), 1);
    EXPECT_EQ(deliver(R"([{"id":"b","jsonPayload":{}},{"id":"c"}])"), 0);
    EXPECT_EQ(waiting(), 4);
    // Deleting doubles as a query: false means that no such notice was in the list. Where it
    // returns true, it has also removed the notice, which the next check relies on.
    EXPECT_FALSE(notices->deleteNotification(L"NewInsights"));
    run(L"VeltraGuide.MockInsight");
    EXPECT_EQ(waiting(), 0);
    EXPECT_TRUE(notices->deleteNotification(L"NewInsights"));
    run(L"VeltraGuide.MockInsight /many");
    EXPECT_FALSE(notices->deleteNotification(L"NewInsights"));
    // The second notice is shown even if the first one is still in the list.
    const auto takeShown = [] { return std::unique_ptr<QFrame>(widget<QFrame>("notice")) != nullptr; };
    while (takeShown()) {
    }
    for (int i = 0; i < 2; ++i) {
        run(L"VeltraGuide.ResetUI");
        run(L"VeltraGuide.MockInsight /many");
        EXPECT_TRUE(takeShown());
    }

    // The guide also receives tips in the session of the next user.
    signOut();
    ASSERT_TRUE(Ku::CloudSessionManager::get()->startSession());
    Tests::waitUntil([] { return Ks::OnlineStatusController::get()->isOnline(); });
    waiting(0);
    run(L"Service.Insight News Text");
    EXPECT_EQ(waiting(), 1);
}

TEST_F(Guide, answers_its_page_and_its_text_commands) {
    say("storeData", R"({"data":"a\"b&c"})");
    // What comes back is a quoted text in which & serves as the escape character: a quote inside
    // becomes &" and a single & becomes &&.
    EXPECT_EQ(Ks::JSONNode(say("loadData"))["data"].asHString(), R"("a&"b&&c")");
    // Without a userInsightId the update leaves no status behind, so the query answers with
    // nothing. The second update has the id and is kept, but its "shown" is a text instead of a
    // boolean and is missing from the answer.
    say("updateInsightStatus", R"({"insightId":"new","useful":true})");
    EXPECT_EQ(say("insightStatus", R"({"insightId":"new"})"), "");
    say("updateInsightStatus", R"({"insightId":"new","userInsightId":"1","useful":true,"shown":"yes"})");
    EXPECT_EQ(say("insightStatus", R"({"insightId":"new"})"), R"({"insightId":"new","useful":true})");
    say("openUrl", R"({"url":"file:///bin/sh"})");
    EXPECT_THAT(opened, testing::IsEmpty());
    // The folders of a local file are replaced by a placeholder, so that they don't reach the
    // analytics. File name and query remain.
    EXPECT_EQ(Ku::Commands::GuideLoader::sanitizeUrlToAnalytics(L"file:///home/me/a.html?b"),
              L"$LOCAL_PATH$/a.html?b");

    const auto folder =
        Ks::FileUtil::makePrivateFolder(Ks::PathInfo::userDataDirectory() / "Varnholt/VDPSDK");
    EXPECT_EQ(tryLine(L"VeltraGuide.SetVDPIPMEnv").code, 1);
    // One file cannot be parsed and the other can. The command must leave the first as it is, and
    // add its address to the second without losing the entry that was there.
    Ks::FileUtil::writeFile(folder / "vdpdesktopsdk.env", "not JSON");
    Ks::FileUtil::writeFile(folder / "VdpSDKGlobal.config", R"({"kept":1})");
    EXPECT_THAT(run(L"VeltraGuide.SetVDPIPMEnv"), HasSubstr("set to stg. Following paths are missing"));
    EXPECT_EQ(Ks::FileUtil::readTextFile(folder / "vdpdesktopsdk.env"), "not JSON");
    EXPECT_THAT(*Ks::FileUtil::readTextFile(folder / "VdpSDKGlobal.config"),
                testing::AllOf(HasSubstr("kept"), HasSubstr("-stg.veltra.local/config/v1")));

    Ks::FlagsManager::get()->set(Ku::guideFeatureFlag, false);
    const std::pair<const wchar_t*, const wchar_t*> refusals[] = {
        {L"clickOn a b", L"Available only in KTests"},
        {L"DevMode 1", L"Feature flag disabled"},
        {L"UserProfile /get", L"No API Key provided for UUP"},
        {L"WaitVeltraGuide 0", L"Veltra Guide is not ready!"}};
    for (const auto& [line, message] : refusals)
        EXPECT_EQ(tryLine(L"VeltraGuide." + std::wstring(line)).message, message);
    EXPECT_THAT(run(L"VeltraGuide.Info"), HasSubstr("Feature Flag enabled: false\nFeature Enabled: false\n"));
}

TEST_F(Guide, passes_its_built_in_tests) {
    EXPECT_THAT(run(L"Test.Run VeltraGuide"), HasSubstr("TestFeedbackSurvey"));
    // The built-in tests run inside this same program, so they must leave it as they found it:
    // online and with the guide closed.
    EXPECT_TRUE(Ks::OnlineStatusController::get()->isOnline());
    EXPECT_FALSE(guide().visible());
}

}  // namespace
