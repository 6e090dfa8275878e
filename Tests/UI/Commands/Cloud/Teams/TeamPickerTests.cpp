/*
 * Runs the team picker, the team switcher and the notices about a personal hub against a local
 * service, and checks which team the user ends up in and what happens to open designs, uploads and
 * projects. Most tests script the service and the answers to message boxes first, then start a
 * command, act in its web page through a page driver and wait for the resulting state. Answers
 * have to be scripted before the command that asks for them. Pages, jobs and team changes arrive
 * later than the call that causes them, hence the many waits.
 */
#include "Platform/Base/Flags.h"
#include "Platform/Base/Http.h"
#include "Platform/Data/Service/ProjectTransfers.h"
#include "Platform/Data/Service/Retirement.h"
#include "Platform/Data/Session/JobManager.h"
#include "Tests/Support/PageDriver.h"
#include "Tests/UI/Commands/Dashboard/PanelSession.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/Cloud/Teams/PersonalHubRetirementNotifController.h"
#include "UI/Commands/Cloud/Teams/Picker/TeamPickerWebController.h"
#include "UI/Commands/Cloud/Teams/TeamHubService.h"
#include "UI/Commands/Cloud/Teams/TeamPickerMgr.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"

#include <QtWidgets/QApplication>
#include <QtWidgets/QToolButton>

using namespace Ks;
using namespace Ku;
using testing::HasSubstr;
using testing::Not;
using Tests::run;
using Tests::waitUntil;

namespace {

// Adds access to the web pages of the team windows to the panel session.
class Teams : public Tests::PanelSession {
protected:
    /// The page in the window with this name, or null if there is none whose address contains the text.
    static WebBrowser* browserIn(const QString& name, std::wstring_view address = {}) {
        // An empty address is found at position 0 of any text, so without the second argument the
        // window's name alone decides.
        for (WebBrowser* browser : WebBrowser::all()) {
            if (browser->visible() && browser->getQWidget()->window()->objectName() == name &&
                browser->currentUrl().find(address) != IString::npos)
                return browser;
        }
        return nullptr;
    }
    // Drops the former driver, waits for the page and builds a new driver for it. The returned
    // reference and the page member are the same object, so a reference kept from an earlier call
    // is invalid after the next one.
    Tests::PageDriver& pageIn(const QString& name, std::wstring_view address = {}) {
        page.reset();
        waitUntil([&] { return browserIn(name, address); });
        return page.emplace(browserIn(name, address));
    }
    // Waits for the change of team, then checks that no picker window is left over.
    static void expectHub(const HString& id) {
        waitUntil([&] { return CloudBrowser::Browser::get()->currentHubId() == id; });
        EXPECT_FALSE(browserIn("TeamPicker"));
    }

    // The driver made by the last pageIn call. Tests go on with it through page-> as long as they
    // stay on that page.
    std::optional<Tests::PageDriver> page;
};

TEST_F(Teams, ANewUserMakesATeamOrJoinsOne) {
    // Runs one picker from start to close and returns the address of the chosen team, which is
    // empty if the user leaves by signing out.
    const auto choose = [](const std::function<void(Tests::PageDriver&)>& steps) {
        TeamPickerWebController picker(TeamWorkflow::newUserToTeam, "TeamOnboarding_NewUser");
        picker.fillParent = false;
        picker.start();
        Tests::PageDriver page(picker.webBrowser());
        steps(page);
        waitUntil([&] { return picker.isClosed(); });
        return picker.newTeamUrl();
    };
    // Collects the log during all three runs below, so the last check covers the addresses that
    // each of them handled.
    const Tests::LoggedLines log;
    EXPECT_EQ(choose([](auto& page) {
                  // The first click comes with an empty name and must show an error without
                  // closing the picker. The second sends "Müller & Söhne", which becomes
                  // "muller-sohne": the umlauts lose their dots and " & " shrinks to one hyphen.
                  page.click("button", "Create Team");
                  page.see("#error", "Enter a name.");
                  page.value("document.getElementById('name').value = 'Müller & Söhne'");
                  page.click("button", "Create Team");
              }),
              "https://muller-sohne.varn.local");
    EXPECT_EQ(service.projects("muller-sohne").size(), 2u);
    run(L"Store.Colleague invite");
    EXPECT_EQ(choose([](auto& page) { page.click("li button", "Join"); }), "https://berg-design.varn.local");
    EXPECT_EQ(choose([](auto& page) { page.click("#leave", "Sign Out"); }), "");
    EXPECT_THAT(log.lines(), Not(HasSubstr("key=")));
}

TEST_F(Teams, OnlyTheTeamSiteIsObeyedAndHubsAreMatchedWhole) {
    const HString own = project.hubId;
    const HString event = "/g?vt.event_id=join_team&vt.team_id=" + own;
    const HString local = ServiceServer::get()->address();
    // Each address is paired with the team id it must yield, where empty means that the picker
    // ignores it and stays open. A join event counts from the https team site or the local
    // service, but not from another port, over http, from a longer host name or with the site's
    // name in the path. The event's name is case-sensitive. The host made of the own id plus "2"
    // shows that a matching beginning is not enough.
    const std::pair<HString, HString> cases[] = {
        {"https://" + own + ".varn.local/g/all_projects", own},
        {"https://" + own + "2.varn.local/g/all_projects", ""},
        {"https://teams.varn.local" + event, own},
        {local + "/site/teams" + event, own},
        {"http://127.0.0.1:1/site/teams" + event, ""},
        {"http://teams.varn.local" + event, ""},
        {"https://teams.varn.local.example.org" + event, ""},
        {"https://example.org/teams.varn.local" + event, ""},
        {"https://teams.varn.local/g?vt.event_id=JOIN_TEAM&vt.team_id=" + own, ""},
    };
    for (const auto& [address, team] : cases) {
        TeamPickerWebController picker(TeamWorkflow::joinTeam, "TeamOnboarding_Default");
        picker.urlChanged(ToIString(address));
        EXPECT_EQ(picker.newTeamId(), team) << address;
        EXPECT_EQ(picker.isClosed(), !team.empty()) << address;
    }
    TeamPickerWebController picker(TeamWorkflow::oldUserToTeamFromInvite, "TeamOnboarding_Default");
    EXPECT_FALSE(picker.bypassHubInviteEmail("a", "https://example.org"));
    // The id "a" is just the beginning of the host "ab", so this is another hub and must be
    // refused like the foreign site above.
    EXPECT_FALSE(picker.bypassHubInviteEmail("a", "https://ab.varn.local"));
    // True means that the click has been dealt with. Together with the empty list below it shows
    // that the file link was swallowed, not passed on to be opened.
    EXPECT_TRUE(picker.linkClicked(L"file:///etc/passwd"));
    EXPECT_TRUE(opened.empty());
    EXPECT_THAT(run(L"Test.Run TeamOnboarding"), HasSubstr("OldUser_HandleCreateTeamUrl"));
}

TEST_F(Teams, TheSwitcherFollowsAnInvitationAndLeadsBack) {
    run(L"Store.Colleague invite");
    Document* const design = open(bracket);
    // The unsaved change makes the switch ask about the design, which is where the scripted Cancel
    // takes effect.
    design->markChange();
    run(L"KuCommands.TeamSwitcherCmd");
    run(L"Test.Answer Cancel");
    pageIn("CDETeamSwitcherViewer").click(".hub", "Berg Design");
    expectBox(L"Bracket");
    EXPECT_TRUE(documents->isValid(design)) << "after Cancel the design must stay open";
    EXPECT_FALSE(browserIn("TeamPicker"));
    EXPECT_EQ(notices(L"HUB-INVITATION-").size(), 1u);
    // Holds back the hub list, so that the four requests below are all still open when the other
    // task gets its turn.
    run(L"Store.Answers slow 600000 hubs");
    int answers = 0;
    bool othersGoOn = false;
    for (int time = 0; time < 4; ++time)
        TeamHubService::get()->getRecommendedHubsAsync("Test", [&](const auto&) { ++answers; });
    // The pool thread hands a task back to the application's queue. If a request blocked that
    // queue, the task would run after the answers or not at all, and othersGoOn would stay false.
    ThreadPool::sharedThreadPool()->push(
        [&] { Application::get()->tasks()->add([&] { othersGoOn = answers == 0; }); });
    waitUntil([&] { return othersGoOn || answers > 0; });
    EXPECT_TRUE(othersGoOn) << "a slow service must not stop other tasks";
    // The refusal ends the slow answers. All four callbacks must still be called, since a caller
    // would otherwise wait for ever.
    run(L"Store.Answers 503 0 hubs");
    waitUntil([&] { return answers == 4; });
    // Optional, so that "not answered yet" can be told from an answer with no hubs.
    std::optional<qsizetype> known;
    TeamHubService::get()->getRecommendedHubsAsync("Test", [&](const auto& hubs) { known = hubs.size(); });
    waitUntil([&] { return known.has_value(); });
    EXPECT_EQ(known, 1) << "the invitation must still be listed while the service doesn't answer";
    run(L"Store.Answers good");

    run(L"Test.Answer \"Don't Save\"");
    run(L"Commands.Start TeamSwitcherCommand");
    pageIn("CDETeamSwitcherViewer").click(".hub", "Berg Design");
    expectHub("berg-design");
    EXPECT_TRUE(documents->documentsByLineage(ToIString(bracket)).empty());
    waitUntil([] { return notices(L"HUB-INVITATION-").empty(); });

    // Opens the switcher again to see that the new team is marked as the current one, then goes
    // back to the first team through the same page.
    run(L"Commands.Start TeamSwitcherCommand");
    pageIn("CDETeamSwitcherViewer")
        .expect("texts('h2, [aria-current=true] div.clipped:first-child')", "Teams|Berg Design");
    page->click(".hub", service.hub(project.hubId)->name);
    expectHub(project.hubId);

    Document* const again = open(bracket);
    again->markChange();
    goOnline(false);
    // With this answer a question about the design would close it without saving. The design can
    // survive only if the command fails before it asks.
    run(L"Test.Answer \"Don't Save\"");
    EXPECT_TRUE(CommandMgr::get()->executeCommand(L"JoinTeamCommand", CommandContext()).isError());
    EXPECT_TRUE(documents->isValid(again))
        << "offline the page can't be shown, so no design may be closed for it";
}

TEST_F(Teams, ASwitchSavesChangesAndLetsUploadsArrive) {
    Store::Hub team;
    ASSERT_TRUE(service.createHub("Team", "business", team).isOk());
    // The first command below relies on this hub being the current one, as it must find that there
    // is nothing to switch.
    CloudBrowser::Browser::get()->switchHub(CloudBrowser::Browser::get()->getTenantByHubId(project.hubId));
    Document* const design = open(bracket);
    // Keeps the upload of "First" in the queue while the teams are switched.
    run(L"Store.Answers slow 60000 upload");
    design->markChange();
    run(L"Dashboard.SaveCmd First");
    // A second change after the save, so that the switch meets both a pending upload and unsaved
    // work.
    design->markChange();
    run(L"Commands.Start UserHubsCommand hub string::" + ToIString(project.hubId));
    EXPECT_EQ(boxes, L"") << "the user is in this team already";
    EXPECT_TRUE(documents->isValid(design));
    const IString switchTeam = L"Commands.Start UserHubsCommand hub string::" + ToIString(team.id);
    run(L"Test.Answer Cancel");
    run(switchTeam);
    EXPECT_THAT(ToHString(boxes), HasSubstr("will go on after you switch"));
    EXPECT_TRUE(documents->isValid(design));
    // The answers are used in turn: first for the question about uploads, then for the one about
    // unsaved changes. The save dialog after them is confirmed by its own script.
    run(L"Test.Answer \"Switch Anyway\"");
    run(L"Test.Answer Save");
    run(L"Test.Dialog save click");
    run(switchTeam);
    expectHub(team.id);
    EXPECT_TRUE(documents->documentsByLineage(ToIString(bracket)).empty());
    // The text of earlier boxes is still in here, and the check after the way back would find the
    // old question.
    boxes.clear();
    run(L"Commands.Start UserHubsCommand hub string::" + ToIString(project.hubId));
    expectHub(project.hubId);
    EXPECT_THAT(ToHString(boxes), Not(HasSubstr("will go on after you switch")))
        << "the uploads are to this team";
    run(L"Test.Answer \"Switch Anyway\"");
    run(switchTeam);
    expectHub(team.id);
    run(L"Store.Answers good");
    waitUntil([&] { return store.numQueuedFiles() == 0; });
    // The three versions are the original, "First" and the one saved during the switch. The late
    // uploads must reach the old team and leave the user in the new one.
    EXPECT_EQ(service.versions(bracket).size(), 3u);
    EXPECT_EQ(CloudBrowser::Browser::get()->currentHubId(), team.id);
}

TEST_F(Teams, WhoHasLostTheTeamIsNotAskedAboutUploadsToIt) {
    Document* const design = open(bracket);
    // The upload must still be pending when the command runs, or there would be nothing to ask
    // about and the test would prove nothing.
    run(L"Store.Answers slow 60000 upload");
    design->markChange();
    run(L"Dashboard.SaveCmd First");
    ASSERT_TRUE(store.isUploading());
    run(L"Commands.Start UserHubsCommand hub string::any");
    EXPECT_THAT(ToHString(boxes), Not(HasSubstr("File uploads in progress")));
    run(L"Store.Answers good");
    // The design closes without a question, and the queue still has to run empty once the service
    // answers again.
    waitUntil([&] { return store.numQueuedFiles() == 0 && !documents->isValid(design); });
}

TEST_F(Teams, APageThatDoesNotLoadCanBeLeftOrTriedAgain) {
    run(L"Store.Colleague invite");
    run(L"Store.Answers slow 60000 teamPicker");
    run(L"Commands.Start JoinTeamCommand");
    pageIn("TeamPicker", L"LoadingPage").see(".state", "Connecting to server");
    // The click takes the page away, so it is put off by 100 ms. The script has then returned
    // before the page it runs in is gone.
    page->value("void setTimeout(() => document.getElementById('exit').click(), 100)");
    waitUntil([] { return !browserIn("TeamPicker"); });

    run(L"Store.Answers 503 0 teamPicker");
    run(L"Commands.Start JoinTeamCommand");
    pageIn("TeamPicker", L"ErrorPage").see("h2", "Unable to load data");
    // The picker with the error page is still open at this point and blocks the second wizard.
    EXPECT_FALSE(TeamPickerMgr::get()->startPersonalHubRetirement())
        << "only one of these wizards can run at a time";
    run(L"Store.Answers good");
    page->value("void setTimeout(() => find('button', 'Retry').click(), 100)");
    // The window's name is the same for the error page and the real one. The address makes the
    // driver wait until Retry has loaded the real page.
    pageIn("TeamPicker", L"/teampicker").click("li button", "Join");
    expectHub("berg-design");
}

TEST_F(Teams, TheRetirementNoticeLeadsToATeamWithAllProjects) {
    // Clears the store before it checks, so the result counts what this one check has raised and
    // not what was left from before.
    const auto notice = [] {
        NotificationStore::get()->clearNotifications();
        PersonalHubRetirementNotifController::get()->checkAndNotify();
        return notices(TeamPickerMgr::retirementNoticeId).size();
    };
    EXPECT_EQ(notice(), 0u);
    run(L"Store.PersonalHub 2 3");
    // The client knows its teams from an earlier fetch. It must fetch them again before it can see
    // the personal hub that was just added.
    Commands::HomeTabSelectionUtility::resetParsingCheck();
    CloudBrowser::Browser::get()->getLatestTenants();
    ASSERT_EQ(notice(), 1u);
    EXPECT_EQ(NotificationStore::get()->getNotifications().at(0).linkText, L"Start")
        << "in the last week the notice must offer to start";

    NotificationStore::get()->activate(TeamPickerMgr::retirementNoticeId);
    pageIn("TeamPicker").click("#leave", "Remind Me Later");
    waitUntil([] { return !browserIn("TeamPicker"); });
    // Leaving the picker postpones the matter: the service now holds a time in the future until
    // which it is skipped.
    EXPECT_GT(Store::retirementOf("personal")->skipUntil, Store::now());

    const auto personal = service.projects("personal");
    // An archived project must be offered and moved like the others, marked as such in the list.
    ASSERT_TRUE(service.archiveProject(personal.back().id).isOk());
    NotificationStore::get()->activate(TeamPickerMgr::retirementNoticeId);
    // The comma expression sets the name and then yields true, which is what expect needs to
    // succeed.
    pageIn("TeamPicker").expect("(document.getElementById('name').value = 'Workshop', true)");
    page->click("button", "Create Team");
    page->expect("texts('li')", "Project 1|Project 2 (archived)");
    page->see("header", "Projects that you don't select stay in your personal hub");
    // The focus is on a check box, so that a second Enter doesn't move the projects.
    page->expect("document.activeElement.type", "checkbox");
    page->click("button", "Continue");
    expectHub("workshop");
    // Four projects are the two moved ones and the two that a new team starts with.
    waitUntil([&] { return service.projects("workshop").size() == 4; });
    waitUntil([] {
        const auto jobs = JobManager::Manager::get()->jobsOfType(JobManager::Job::ProjectTransfer);
        return std::ranges::count(jobs, "complete", &JobManager::Job::status) == 2;
    });
    EXPECT_EQ(service.hub("personal")->status, "READ_ONLY");
    waitUntil([] { return notices(TeamPickerMgr::retirementNoticeId).empty(); });
    EXPECT_EQ(notice(), 0u);

    auto* const browser = CloudBrowser::Browser::get();
    Document* const design = open(bracket);
    // Goes back to the retired hub, whose projects can't be listed any more, while the open design
    // belongs to a different team. Saving must go by the design's team and not by the current one.
    browser->switchHub(browser->getTenantByHubId("personal"));
    ASSERT_TRUE(browser->areProjectsAvailable().isError());
    design->markChange();
    run(L"Test.Dialog save click");
    run(L"Commands.Start CyclonSaveCommand");
    waitUntil([&] { return service.versions(bracket).size() == 2; });
    EXPECT_FALSE(design->isDirty()) << "the design's own team accepts changes, so the save must succeed";
}

TEST_F(Teams, TransfersThatAreStartedDuringTheSignInAreListedToo) {
    run(L"Store.PersonalHub 1 3");
    run(L"Store.FailTransfer \"Project 1\"");
    run(L"Service.Flag vt-retire-personal-hubs-enforce-on-login true");
    CloudSessionManager::get()->logOut(false);
    // Queued before the sign-in, which doesn't return until a hub is ready. The task returns
    // false, and so is run again, until the picker is there. It then makes the choice that lets
    // the sign-in go on.
    Application::get()->tasks()->add(LambdaTask::make([&] {
        if (!browserIn("TeamPicker"))
            return false;
        pageIn("TeamPicker").click("li button", "Choose");
        page->click("button", "Continue");
        return true;
    }));
    ScriptedAnswers::get()->automated(false);
    EXPECT_TRUE(CloudSessionManager::get()->startSessionUntilHubReady());
    ScriptedAnswers::get()->automated(true);
    // The flag is kept by the service and would force the picker on later sign-ins too.
    run(L"Service.Flag vt-retire-personal-hubs-enforce-on-login false");
    waitUntil([] {
        const auto jobs = JobManager::Manager::get()->jobsOfType(JobManager::Job::ProjectTransfer);
        return jobs.size() == 1 && jobs.front()->status() == "failed";
    });
    // Nothing here opens the job list. It must appear by itself to show the transfer that was
    // begun before the main window was in use.
    waitUntil([] {
        const auto* const list = QTJobManagerDlg::get();
        return list && list->isVisible();
    });
}

TEST_F(Teams, TheRetirementNoticeIsThereWhileThereAreProjectsToMove) {
    // Does not clear the store, so the check itself has to withdraw a notice that no longer
    // applies as well as raise one that does.
    const auto expectNotice = [](std::size_t count) {
        PersonalHubRetirementNotifController::get()->checkAndNotify();
        waitUntil([&] { return notices(TeamPickerMgr::retirementNoticeId).size() == count; });
    };
    run(L"Store.PersonalHub 0");
    Commands::HomeTabSelectionUtility::resetParsingCheck();
    CloudBrowser::Browser::get()->getLatestTenants();
    expectNotice(0);
    run(L"Store.PersonalHub 1");
    expectNotice(1);
    Store::Hub hub = *service.hub("personal");
    for (const auto& [status, count] : {std::pair("READ_ONLY", 0u), std::pair("Active", 1u)}) {
        hub.status = status;
        ASSERT_TRUE(service.saveHub(hub).isOk());
        expectNotice(count);
    }
    run(L"Store.Colleague share Plans");
    ASSERT_TRUE(service.setMember("personal", {"robin", Store::Role::administrator}).isOk());
    const HString project = service.projects("personal").at(0).id;
    // Acts as robin, who was made an administrator above, so the change doesn't depend on the role
    // that the local user has at that moment.
    const auto setRole = [&](const HString& place, Store::Role role) {
        const LocalServiceActor otherAdministrator("robin");
        ASSERT_TRUE(service.setMember(place, {service.localUserId(), role}).isOk());
    };
    setRole("personal", Store::Role::editor);
    // The user stays an editor of the hub in both rounds. Administering the project is enough for
    // the notice, as it is the project's role that changes the count from 0 to 1.
    for (const auto& [role, count] :
         {std::pair(Store::Role::editor, 0u), std::pair(Store::Role::administrator, 1u)}) {
        setRole(project, role);
        expectNotice(count);
    }
    setRole("personal", Store::Role::administrator);
    // The last project is gone, so there is nothing left to move, although the hub is still there
    // and the user administers it again.
    ASSERT_TRUE(service.deleteProject(project).isOk());
    expectNotice(0);
}

TEST_F(Teams, ADismissedRetirementNoticeStaysAwayAndMigrationNoticesArrive) {
    run(L"Store.PersonalHub 1");
    Commands::HomeTabSelectionUtility::resetParsingCheck();
    CloudBrowser::Browser::get()->getLatestTenants();
    auto* const window = qobject_cast<QWidget*>(Ku::qObject(workspace->window()));
    window->show();
    PersonalHubRetirementNotifController::get()->checkAndNotify();
    const auto buttons = window->findChild<QWidget*>("notice")->findChildren<QToolButton*>();
    const auto close = std::ranges::find(buttons, "Close", &QWidget::accessibleName);
    ASSERT_NE(close, buttons.end());
    (*close)->click();
    ASSERT_TRUE(notices(TeamPickerMgr::retirementNoticeId).empty());
    // The check runs again under unchanged conditions and must remember that the user has closed
    // the notice.
    PersonalHubRetirementNotifController::get()->checkAndNotify();
    EXPECT_TRUE(notices(TeamPickerMgr::retirementNoticeId).empty());

    run(L"Service.Hubs migrating");
    run(L"Service.MigrationNotice \"Moving <now>\" Tonight");
    // The title is expected in escaped form, so "<now>" is shown as text and not taken for markup.
    waitUntil([] { return std::ranges::count(notices(L""), L"Moving &lt;now&gt;") == 1; });
    // The polling thread sleeps for a minute. Going offline must not wait for it.
    const Ks::Utility::timer clock;
    goOnline(false);
    EXPECT_LT(clock.elapsed(), 30);
}

TEST_F(Teams, AccountPagesShowTheUserAndOpenNothingElse) {
    const auto fetch = [](const HString& address) {
        HTTPRequest request;
        request.setURL(std::string_view(address));
        return HTTPClient().Execute(request);
    };
    run(L"Commands.Start GoToMyAccountCommand");
    run(L"Commands.Start GoToMyProfileCommand");
    ASSERT_EQ(opened.size(), 2u);
    // Cuts the query with the sign-in key off the account address, to try it on another one.
    const HString key = opened[0].substr(opened[0].find('?'));
    // The key opens the account page and not the service's API. This refused try doesn't use it
    // up, since the next fetch with it succeeds.
    EXPECT_EQ(fetch(ServiceServer::get()->address() + "/api/hubs" + key).getCode(), 401);
    EXPECT_THAT(fetch(opened[0]).getData(), HasSubstr(service.user(service.currentUserId())->email));
    EXPECT_THAT(fetch(opened[1]).getData(), HasSubstr("Gearbox &lt;b&gt;"));
    // The same address was fetched a moment ago with success. The second fetch is refused, so a
    // key works once.
    EXPECT_EQ(fetch(opened[1]).getCode(), 401);
}

}  // namespace
