/*
 * Runs the started program against a local service and checks signing in and out, going online and
 * offline, changing hubs and leaving with unsaved or unsent work. Text commands make the service
 * slow, faulty or unreachable, and queued answers take the place of the user in message boxes and
 * dialogs. The fixture waits until the program is online, and records the events of the session
 * start and the latest status icon. Much of the work happens in queued tasks, so tests wait for a
 * condition or for an empty queue before they check. Settings of the service and leftover answers
 * outlast a single step and are taken back by the tests.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/LocalSite.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Python.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/AutoSave.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/Accounts.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/CloudNotifications.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "Tests/UI/Commands/Support/OpenWindow.h"
#include "UI/Client/Cloud/OnlineStatusUIEvents.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Commands/Application/Exit/Exit.h"
#include "UI/Commands/Application/Exit/ExitApplicationCommand.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/Collaboration/Presence/CollaborationUtil.h"
#include "UI/Commands/Documents/Close/CloseAllDocumentsCommand.h"
#include "UI/Commands/Documents/New/NewDocumentCommand.h"

#include <QtTest/QTest>
#include <QtWidgets/QApplication>
#include <QtWidgets/QMenu>

namespace {

using Ks::BaseAuth;
using Ks::OnlineState;
using Icon = Ku::StatusIconChangeEvent;

/// The started program, with a signed-in user and online.
class Session : public Tests::OpenWindow,
                protected Ks::CloudFileStoreEventSite,
                protected Ku::OnlineStatusUIEventSite {
protected:
    // Subscribes before it waits, so that events on the way to the online state are already
    // recorded. A test begins only when the program is online.
    void SetUp() override {
        Ku::OnlineStatusUIEventSource::get()->subscribe(this);
        Ks::CloudFileStoreEventSource::get()->subscribe(this);
        Tests::waitUntil([] { return state() == OnlineState::eOnline; });
    }
    // Ends the session that a test has left open, so that the next test doesn't inherit its user.
    void TearDown() override { session->logOut(false); }

    static OnlineState state() { return Ks::OnlineStatusController::get()->onlineState(); }
    static bool isSignedIn() { return BaseAuth::isGlobalInstanceAuthenticated(); }
    // Queues a button for a message box that appears later. The answers are used in the order of
    // the calls, and a box for which none is left counts as closed without a button.
    static void answer(const wchar_t* button) { Ku::ScriptedAnswers::get()->add(button); }
    static void finishTasks() {
        Tests::waitUntil([] { return Ks::Application::get()->tasks()->empty(); });
    }

    /// Saves a design whose upload waits until the service answers normally again. Returns the design's
    /// folder.
    static Ks::HString beginUpload() {
        auto* const store = Ks::CloudService::CloudFileStore::get();
        const auto project = Ks::CloudBrowser::Browser::get()->getLastUsedProjectId();
        const auto folder = Ks::LocalService::get()->project(project)->rootFolderId;
        // The service has to be slow before the file is queued, or the upload could be over before
        // the test looks at it.
        Tests::run(L"Store.Answers slow 60000 upload");
        Ks::Status status;
        const auto file =
            store->createItem("VeltraDocType", L"Bracket", folder, "", Ks::JSONNode(), {}, status);
        EXPECT_TRUE(Ks::FileUtil::writeFile(file, "content").isOk());
        EXPECT_TRUE(store->queueUpload(file).isOk());
        return folder;
    }

    void hubReady(Ks::CloudFileStoreEvent&) override {
        heard.emplace_back("hub");
        // Tried only at the first of these events: a second start from within the running one must
        // be refused.
        if (std::ranges::count(heard, "hub") == 1)
            EXPECT_FALSE(session->startSessionUntilHubReady()) << "the session is already starting";
        // Signs the user out in the middle of the start, when the hub is known but the start
        // hasn't returned yet.
        if (leavesAtOnce)
            BaseAuth::globalInstance()->logOut();
    }
    void sessionReady(Ks::CloudFileStoreEvent&) override { heard.emplace_back("session"); }
    void iconStatusChanged(Ku::StatusIconChangeEvent& event) override { icon = event.iconStatus(); }

    Ku::CloudSessionManager* session = Ku::CloudSessionManager::get();
    // The events in the order of their arrival, so that a test can check that the hub comes before
    // the session.
    std::vector<std::string> heard;
    // Set by a test that wants the user to be gone again as soon as the hub is ready.
    bool leavesAtOnce = false;
    // The icon reported last, which is 0 until the first event arrives.
    int icon = 0;
};

TEST_F(Session, SignsInFindsTheHubAndEndsCleanly) {
    EXPECT_TRUE(session->logOut(false));
    EXPECT_FALSE(isSignedIn());
    EXPECT_TRUE(Ku::WorkspaceMgr::get()->activeWorkspace()->shellManager()->activeShell())
        << "the start page must be shown in place of the home tab";
    EXPECT_FALSE(Ks::OperationContext::isOperationActive(Ks::OperationContext::eUserLoggingOut));
    finishTasks();
    // The events of the fixture's own start are dropped, because the order of the second start is
    // compared below.
    heard.clear();
    // Counts the error notices of the file store. The failed opening below leaves one, and signing
    // in again has to remove it.
    const auto errors = [] {
        std::vector<Ks::Notification*> notices;
        Ks::OldNotificationCenter::get()->notificationsByClientID(
            Ks::CloudService::CloudFileStore::notificationErrorClientID(), notices);
        return notices.size();
    };
    Ks::TextCommandMgr::get()->executeCommand(L"Dashboard.OpenAttachmentCmd urn:varn.local:lineage:any");
    EXPECT_EQ(errors(), 1u) << "nobody is signed in, so the design can't be opened";

    Tests::run(L"Service.Cable out");
    answer(L"OK");
    Ku::CommandDefinitionMgr::get()->findCommandDefinitionById(L"ShareCommand")->onClicked();
    // An answer that could still be taken here would mean that no message box had used it.
    Ks::IString left;
    EXPECT_FALSE(Ku::ScriptedAnswers::get()->take(left))
        << "Sign In must show the message about the missing connection";
    Tests::run(L"Service.Cable in");

    // The connection is back, so this start must succeed, tell of the hub before the session and
    // remember the hub's address for the next time.
    ASSERT_TRUE(session->startSessionUntilHubReady());
    ASSERT_TRUE(isSignedIn());
    finishTasks();
    EXPECT_EQ(errors(), 0u);
    EXPECT_EQ(heard, (std::vector<std::string>{"hub", "session"}));
    EXPECT_TRUE(Ks::OfflineFileCache::get()->hasTeamHub());
    const auto hub = Ks::CloudBrowser::Browser::get()->currentTenant();
    ASSERT_TRUE(hub);
    EXPECT_EQ(Ku::UserMachineSpecificOptionGroup::get()->lastUserHubUrl(), Ks::ToIString(hub->hubUrl()));
}

TEST_F(Session, TroubleShowsItsIconAndPassesByItself) {
    // Each row has the command that begins a trouble, the one that ends it and the icon expected
    // in between. Nothing else is run after the trouble has ended, so the program has to get
    // online again without being asked.
    const struct {
        const wchar_t* begin;
        const wchar_t* end;
        int icon;
    } troubles[] = {
        {L"Service.Cable out", L"Service.Cable in", Icon::offlineConnectivity},
        {L"Service.Health outage", L"Service.Health good", Icon::offlineOutage},
        {L"Service.Health maintenance", L"Service.Health good", Icon::offlineMaintenance},
        {L"KuCommands.WorkOffline 1", L"KuCommands.WorkOffline 0", Icon::offlineManual},
    };
    for (const auto& trouble : troubles) {
        Tests::run(trouble.begin);
        Tests::waitUntil([&] { return icon == trouble.icon; });
        EXPECT_EQ(state(), OnlineState::eOffline) << Ks::ToHString(trouble.begin);
        Tests::run(trouble.end);
        Tests::waitUntil([&] { return icon == Icon::online; });
        EXPECT_EQ(state(), OnlineState::eOnline) << Ks::ToHString(trouble.end);
    }
    // This one isn't in the table, because a degraded service has an icon for being online and not
    // one for being offline.
    Tests::run(L"Service.Health degraded");
    Tests::waitUntil([&] { return icon == Icon::onlineDegraded; });
    Tests::run(L"Service.Health good");
}

TEST_F(Session, TheIconSaysThatAStartHasNotConnected) {
    // The name in this object changes with the state, so the same pointer is read at each stage
    // below.
    const auto* const shown =
        Ku::CommandDefinitionMgr::get()->findCommandDefinitionById(L"CloudStatusCommand")->info();
    // The state of the cache is reset so that the start has to decide anew. Until the health is
    // set without /wait, the attempt gets no further: the name goes from Connecting to one that
    // begins with Offline.
    Ks::OfflineFileCache::get()->offlineStatus(Ks::OfflineFileCache::undecided);
    Tests::run(L"Service.Health good /wait");
    Ks::OnlineStatusController::get()->goOnlineAsync(Ks::OnlineStateChangeReason::eStartup, {});
    EXPECT_EQ(shown->name(), L"Connecting");
    Tests::waitUntil([&] { return icon == Icon::offlineAtStart; });
    EXPECT_TRUE(shown->name().starts_with(L"Offline"));
    Tests::run(L"Service.Health good");
    Tests::waitUntil([&] { return icon == Icon::online; });
    EXPECT_EQ(shown->name(), L"Online");
}

TEST_F(Session, GoingOnlineWithoutAConnectionIsPromisedForLater) {
    Tests::run(L"KuCommands.WorkOffline 1");
    Tests::run(L"Service.Cable out");
    // Clicking the status command opens a menu that has to be answered while it is open, so the
    // timer is set up before the click. It chooses the last entry and confirms it with Return.
    QTimer::singleShot(0, [] {
        auto* const menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
        // A failed assertion leaves only this function, so a missing menu is reported without
        // using the null pointer.
        ASSERT_TRUE(menu);
        menu->setActiveAction(menu->actions().last());
        QTest::keyClick(menu, Qt::Key_Return);
    });
    Ku::CommandDefinitionMgr::get()->findCommandDefinitionById(L"CloudStatusCommand")->onClicked();
    // Looks for a part of the text among all notices, since the store may hold others as well.
    const auto isTold = [] {
        return std::ranges::any_of(Ks::NotificationStore::get()->getNotifications(), [](const auto& notice) {
            return notice.message.find(L"no connection. The program goes online by itself") !=
                   Ks::IString::npos;
        });
    };
    Tests::waitUntil(isTold);
    EXPECT_TRUE(isTold());
    EXPECT_EQ(state(), OnlineState::eOffline);
    // Only the connection comes back here. The user doesn't ask a second time, so the program has
    // to keep the promise made in the notice.
    Tests::run(L"Service.Cable in");
    Tests::waitUntil([] { return state() == OnlineState::eOnline; });
    EXPECT_EQ(state(), OnlineState::eOnline);
}

TEST_F(Session, AServiceThatFailsTooOftenIsLeftAloneUntilItAnswers) {
    Tests::run(L"Service.Breaker VeltraDM open");
    Tests::waitUntil([&] { return icon == Icon::storeImpaired; });
    EXPECT_EQ(state(), OnlineState::eOnline) << "the program can work online without this service";
    // The first service is back before the second one fails, so that each icon has a single cause.
    // Unlike VeltraDM, Wip is needed for working online, and its failure takes the program
    // offline.
    Tests::run(L"Service.Breaker VeltraDM closed");
    Tests::run(L"Service.Breaker Wip open");
    Tests::waitUntil([&] { return icon == Icon::offlineCircuitBreaker; });
    Tests::run(L"Service.Breaker Wip closed");
    Tests::waitUntil([&] { return icon == Icon::online; });
}

TEST_F(Session, AServiceThatFailsWhileOfflineDoesNotKeepTheProgramOffline) {
    Tests::run(L"Service.Breaker Wip open");
    Tests::waitUntil([&] { return icon == Icon::offlineCircuitBreaker; });
    // This service fails only after the program has gone offline. Neither of the two is declared
    // good again, so the command below has to get the program online while both are still marked
    // as failing.
    Tests::run(L"Service.Breaker Auth open");
    finishTasks();
    Tests::run(L"KuCommands.WorkOffline 0");
    Tests::waitUntil([&] { return icon == Icon::online; });
}

TEST_F(Session, AServiceThatTheProgramCanDoWithoutDoesNotKeepItOffline) {
    // This failure lasts until the end of the test. Coming back online must therefore depend on
    // Wip alone, and not on each service being available.
    Tests::run(L"Service.Breaker PIM open");
    finishTasks();
    EXPECT_EQ(state(), OnlineState::eOnline);
    Tests::run(L"Service.Breaker Wip open");
    Tests::waitUntil([&] { return icon == Icon::offlineCircuitBreaker; });
    Tests::run(L"Service.Breaker Wip closed");
    Tests::waitUntil([&] { return icon == Icon::online; });
}

TEST_F(Session, TheWishToWorkOfflineOutlastsOtherReasons) {
    Tests::run(L"KuCommands.WorkOffline 1");
    Ks::OptionMgr::get()->load();  // as the next start does, even after a crash
    // A second reason to be offline comes and goes while the user's wish still holds. Its end must
    // not be taken for the end of the wish.
    Tests::run(L"Service.Cable out");
    finishTasks();
    Tests::run(L"Service.Cable in");
    finishTasks();
    // Gives a mistaken return to the online state some time to happen. In the expected case this
    // wait simply runs out.
    Ks::waitFor([] { return state() == OnlineState::eOnline; }, 300);
    EXPECT_EQ(state(), OnlineState::eOffline);
    EXPECT_EQ(icon, Icon::offlineManual);
    Tests::run(L"KuCommands.WorkOffline 0");
    // The option has to be reset along with the state, since it is loaded at the next start and
    // would take the program offline again.
    EXPECT_FALSE(Ks::NetworkOptionGroup::get()->workInManualOfflineMode());
}

TEST_F(Session, GoingOfflineNeverWaitsForTheService) {
    Tests::run(L"Service.MigrationNotice Moving Soon");
    // A request about the migration would now stay unanswered for so long that waiting for it at
    // one of the three changes would hold up the test noticeably.
    Tests::run(L"Store.Answers slow 600000 migration");
    for (const wchar_t* const change : {L"1", L"0", L"1"})
        Tests::run(Ks::IString(L"KuCommands.WorkOffline ") + change);
    EXPECT_EQ(state(), OnlineState::eOffline);
    Tests::run(L"Store.Answers good");
}

TEST_F(Session, SigningInAgainNeverWaitsForAnAnswerOfTheFormerSession) {
    Tests::run(L"Store.Answers slow 600000 hubs");
    // Offline, a sign-in goes on without the list of hubs, so the request for this list is still running at
    // the next sign-in.
    Ks::NetworkOptionGroup::get()->workInManualOfflineMode(true);
    // Two rounds are needed: the first leaves a request for the hubs unanswered, and the second
    // signs out and in again while this request is still running.
    for (int time = 0; time < 2; ++time) {
        session->logOut(false);
        EXPECT_TRUE(session->startSession());
    }
    Ks::NetworkOptionGroup::get()->workInManualOfflineMode(false);
    Tests::run(L"Store.Answers good");
}

TEST_F(Session, AServiceThatIsAwayAtTheStartLeavesAUsableProgram) {
    // The service refuses with two different status codes and then gives an answer that can't be
    // read. None of this says anything about the user, so the sign-in must succeed with the hub
    // that is already known.
    for (const wchar_t* trouble :
         {L"Store.Answers 503 0 hubs", L"Store.Answers 429 0 hubs", L"Store.Answers nonsense 0 hubs"}) {
        // The sign-out comes before the trouble, so that only the start meets it.
        session->logOut(false);
        Tests::run(trouble);
        EXPECT_TRUE(session->startSessionUntilHubReady()) << Ks::ToHString(trouble);
        EXPECT_TRUE(isSignedIn()) << Ks::ToHString(trouble);
        EXPECT_TRUE(Ks::CloudBrowser::Browser::get()->currentTenant()) << Ks::ToHString(trouble);
        EXPECT_TRUE(Ks::OfflineFileCache::get()->hasTeamHub())
            << "what was known about the hubs must be kept";
        Tests::run(L"Store.Answers good");
    }
    auto* const jobs = Ks::JobManager::Manager::get();
    // The job is finished and marked as not to be shown, and even so it must not remain for the
    // next user.
    jobs->add(std::make_shared<Ks::JobManager::Job>(
        Ks::JobManager::Job::upload, "earlier", Ks::JSONNode(R"({"status":"complete","suppressUI":true})")));
    session->logOut(false);
    // In contrast to the troubles above, this status is an answer about the user, so the start has
    // to fail and leave nobody signed in.
    Tests::run(L"Store.Answers 401 0 hubs");
    EXPECT_FALSE(session->startSession()) << "the service doesn't know the user any more";
    EXPECT_FALSE(isSignedIn());
    EXPECT_TRUE(jobs->jobs().empty()) << "the next user must not see these jobs";
    Tests::run(L"Store.Answers good");
    // The service answers normally now. It is hubReady() that signs the user out during the start,
    // and the start must report this as a failure.
    leavesAtOnce = true;
    EXPECT_FALSE(session->startSession()) << "the user has signed out while the session was starting";
}

TEST_F(Session, ASignOutFromElsewhereLeavesRecoveryCopies) {
    // The design needs a change, as the test expects a recovery copy of it in the end.
    change(newDesign(L"Bracket"));
    QDialog wizard;
    wizard.setModal(true);
    Tests::run(L"Commands.Start ReportProblemCmd");
    // Opens a page as My Profile does on a computer without a web browser.
    Ks::LocalSite::show(QUrl("about:blank"), Ks::LocalSite::withoutBrowser);
    const auto isShown = [](const char* name) {
        return std::ranges::any_of(QApplication::topLevelWidgets(), [name](const QWidget* window) {
            return window->isVisible() && window->objectName() == name;
        });
    };
    Tests::waitUntil([&] { return isShown("ReportProblemDialog") && isShown("webWindow"); });
    // The modal dialog is shown only after the other two windows are there, so that all three are
    // open at the sign-out.
    wizard.show();
    // Signs out at the authentication itself and not through the session manager. No answer is
    // queued, so the windows and the design have to close without one, and the change has to go
    // into a copy.
    EXPECT_TRUE(BaseAuth::globalInstance()->logOut());
    EXPECT_FALSE(wizard.isVisible() || isShown("ReportProblemDialog") || isShown("webWindow"))
        << "the next user must not see the previous user's windows";
    EXPECT_EQ(documents->documents(), 0);
    finishTasks();
    ASSERT_TRUE(session->startSessionUntilHubReady());
    // The copies are counted only after the next sign-in, which must neither remove the copy nor
    // add another one.
    const auto copies = Ks::AutoSaveController::get()->getAllRecoverFiles();
    ASSERT_EQ(copies.size(), 1u);
    EXPECT_TRUE(std::filesystem::exists(Ks::toPath(copies[0].autoSavedFile)));
}

TEST_F(Session, TheNextUserIsntAskedForADesignInPlaceOfTheClosedOnes) {
    newDesign(L"Bracket");
    // The scripted answers are off only during the sign-out, so that it runs as it does with a
    // person at the screen.
    Ku::ScriptedAnswers::get()->automated(false);
    EXPECT_TRUE(BaseAuth::globalInstance()->logOut());
    Ku::ScriptedAnswers::get()->automated(true);
    EXPECT_EQ(documents->documents(), 0);
    // As while the sign-in page is open, which the main queue waits for.
    bool isIdle = false;
    // The marker shows when the idle tasks have had their turn. They are run one at a time by
    // hand, so that the main queue stays as it is and can be examined for a task that creates a
    // document.
    Ks::Application::get()->idleTasks()->add([&] { isIdle = true; }, "idle");
    while (!isIdle)
        Ks::Application::get()->idleTasks()->executeOne();
    EXPECT_FALSE(Ku::Commands::NewDocumentCmd::isCreateNewDocTaskInQueue());
    finishTasks();
}

TEST_F(Session, WhatIsChangedWhileASignOutWaitsForUploadsIsAskedAbout) {
    beginUpload();
    // Starts as true, so that the check below also fails if the queued task never ran.
    bool isClosed = true;
    // The sign-out waits for the slow upload, and this task runs during that wait. It changes a
    // design, tries to close everything and only then lets the upload finish, so the sign-out
    // can't be over before.
    Ks::Application::get()->tasks()->add([&] {
        change(newDesign(L"Lever"));
        isClosed = Ku::Commands::CloseAllDocumentsCmdDef::closeAll();
        Tests::run(L"Store.Answers good");
    });
    EXPECT_TRUE(BaseAuth::globalInstance()->logOut());
    EXPECT_FALSE(isClosed) << "a message box that was closed without a button must not count as consent";
    EXPECT_EQ(documents->documents(), 0);
    // The mark is set for the duration of such a sign-out and must be gone afterwards.
    EXPECT_FALSE(Ks::OperationContext::isOperationActive(Ks::OperationContext::eUserLoggedOutElsewhere));
    ASSERT_TRUE(session->startSessionUntilHubReady());
    // The change to Lever was neither saved nor given up by the user, so a recovery copy has to
    // exist.
    EXPECT_EQ(Ks::AutoSaveController::get()->getAllRecoverFiles().size(), 1u);
}

TEST_F(Session, ASignOutThatStillWaitsForUploadsLeavesTheNextSessionAlone) {
    beginUpload();
    // Runs while the outer sign-out waits for the upload. It completes another sign-out and begins
    // a new session with a design of its own, before the service answers normally.
    Ks::Application::get()->tasks()->add([&] {
        EXPECT_TRUE(session->logOut(false));
        EXPECT_TRUE(session->startSession());
        newDesign(L"Lever");
        Tests::run(L"Store.Answers good");
    });
    // When its wait is over, this call finds a session that it wasn't started for. It has to leave
    // both the new user and the open design alone.
    EXPECT_TRUE(BaseAuth::globalInstance()->logOut());
    EXPECT_TRUE(isSignedIn());
    EXPECT_EQ(documents->documents(), 1);
}

TEST_F(Session, AProgramThatLeavesByItselfKeepsUnsavedWork) {
    Ks::Document* const bracket = newDesign(L"Bracket");
    change(bracket);
    // The program goes without asking, so this call has to write the copy itself. The design is
    // then closed directly, and the copy must outlast that.
    Ku::Commands::leaveApplication();
    bracket->close();
    EXPECT_EQ(Ks::AutoSaveController::get()->getAllRecoverFiles().size(), 1u);
}

TEST_F(Session, AProgramThatLeavesByItselfAsksAboutWhatItCantKeep) {
    auto* const backups = Ks::AutoSaveController::get();
    Ks::Document* const bracket = newDesign(L"Bracket");
    change(bracket);
    // The first backup settles where the copy is, and this path is needed to make the next backup
    // fail.
    ASSERT_TRUE(backups->forceCrashRecoveryBackup(bracket));
    const auto copy = Ks::toPath(backups->getAutoSavedFile(bracket));
    std::filesystem::remove(copy);
    // A folder that isn't empty takes the place of the copy. No file can be written there, and the
    // folder can't be removed like a file either.
    std::filesystem::create_directories(copy / "full");
    answer(L"Cancel");
    Ku::Commands::leaveApplication();
    // After Cancel the program goes on, so the mark for leaving must be gone, and the design must
    // be open with its changes.
    EXPECT_FALSE(Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationExit));
    ASSERT_TRUE(documents->isValid(bracket));
    EXPECT_TRUE(bracket->isDirty());
}

TEST_F(Session, ADesignThatStaysOpenAtASignOutStillHasItsChanges) {
    namespace fs = std::filesystem;
    auto* const backups = Ks::AutoSaveController::get();
    Ks::Document *const lever = newDesign(L"Lever"), *const bracket = newDesign(L"Bracket");
    change(lever);
    change(bracket);
    ASSERT_TRUE(backups->forceCrashRecoveryBackup(bracket));
    // A folder in place of the copy makes the next backup of this design fail.
    const fs::path copy = Ks::toPath(backups->getAutoSavedFile(bracket));
    fs::remove(copy);
    fs::create_directories(copy / "full");
    // Two questions are expected: the first is agreed to and the second cancelled, which keeps
    // both designs open.
    answer(L"OK");
    answer(L"Cancel");
    EXPECT_TRUE(BaseAuth::globalInstance()->logOut());
    ASSERT_TRUE(documents->isValid(lever) && documents->isValid(bracket));
    // Nothing stands in the way of a copy of Lever, unlike that of Bracket. Having a copy must not
    // make the design count as unchanged when it stays open after all.
    EXPECT_TRUE(lever->isDirty())
        << "the design must remain changed, so that the user is asked before it closes";
}

TEST_F(Session, AnotherHubIsUsedFromNowOnAndLocalDesignsStayOpen) {
    auto* browser = Ks::CloudBrowser::Browser::get();
    const auto former = browser->currentTenant();
    Ks::Store::Hub team;
    // The new hub is made known to the service first, because the command finds it by its address.
    ASSERT_TRUE(Ks::LocalService::get()->createHub("Other Team", "business", team).isOk());
    newDesign(L"Local");
    Tests::run(L"Commands.Start UserHubsCommand hub string::" + Ks::ToIString(team.url()));
    finishTasks();
    EXPECT_EQ(browser->currentHubId(), team.id);
    // The design belongs to no hub yet, so changing the hub must not close it.
    EXPECT_EQ(documents->documents(), 1);
    EXPECT_EQ(Ku::UserMachineSpecificOptionGroup::get()->lastUserHubUrl(), Ks::ToIString(team.url()));
    EXPECT_TRUE(workspace->window()->mainWindow1()->windowTitle().startsWith("Local"));

    Tests::run(L"Commands.Start UserHubsCommand hub string::https://elsewhere name string::<b>Elsewhere</b>");
    finishTasks();
    EXPECT_EQ(browser->currentHubId(), team.id)
        << "the user has no access to the other hub, so the current one must stay";
    // Goes back to the first hub, this time with the instruction about open documents given in the
    // command.
    Tests::run(L"Commands.Start UserHubsCommand closeDocuments string::no hub string::" +
               Ks::ToIString(former->hubUrl()));
    finishTasks();
    EXPECT_EQ(browser->currentHubId(), former->id());
}

TEST_F(Session, TheLastTeamIsUsedAgainEvenWhileTheServiceIsAway) {
    Ks::Store::Hub team;
    ASSERT_TRUE(Ks::LocalService::get()->createHub("Other Team", "business", team).isOk());
    Tests::run(L"Commands.Start UserHubsCommand hub string::" + Ks::ToIString(team.url()));
    finishTasks();
    for (const wchar_t* trouble : {L"Store.Answers 503 0 hubs", L"Store.Answers nonsense 0 hubs"}) {
        session->logOut(false);
        // Takes the current hub away from the browser. Otherwise it could simply still be there,
        // and the test wouldn't show that the start finds the last team again without the
        // service's list.
        Ks::CloudBrowser::Browser::get()->switchHub(nullptr);
        Tests::run(trouble);
        ASSERT_TRUE(session->startSession()) << Ks::ToHString(trouble);
        EXPECT_EQ(Ks::CloudBrowser::Browser::get()->currentHubId(), team.id) << Ks::ToHString(trouble);
        Tests::run(L"Store.Answers good");
    }
}

TEST_F(Session, ANewTeamDoesNotTakeThePlaceOfTheCurrentOne) {
    auto* browser = Ks::CloudBrowser::Browser::get();
    const auto current = browser->currentHubId();
    Ks::Store::Hub team;
    ASSERT_TRUE(Ks::LocalService::get()->createHub("A Team", "business", team).isOk());
    EXPECT_EQ(browser->currentHubId(), current);
}

TEST_F(Session, AReservationIsAboutToEndOnceTheWorkHasArrived) {
    using Ku::Commands::CollaborationUtil::isUnreservePending;
    const Ks::HString design = "urn:varn.local:lineage:bracket";
    // Only announces that the design was uploaded, which is all that the reservation listens for
    // here. No file is sent.
    const auto arrive = [&design] {
        Ks::CloudFileStoreEvent event;
        event.lineageUri = Ks::ToIString(design);
        Ks::CloudFileStoreEventSource::get()->fireFileUploaded(event);
    };
    arrive();
    EXPECT_FALSE(isUnreservePending(design))
        << "nobody has reserved the design, so there is nothing to release";
    Tests::run(L"Collaboration.mockService true");
    Tests::run(L"Collaboration.reserveLineageMock " + Ks::ToIString(design));
    EXPECT_FALSE(isUnreservePending(design))
        << "nothing was saved since the reservation, so there is nothing to release";
    // The same announcement had no effect before the reservation. Now it means that the reserved
    // work has arrived, so the release becomes pending until the design is released.
    arrive();
    EXPECT_TRUE(isUnreservePending(design));
    Tests::run(L"Collaboration.unreserveLineageMock " + Ks::ToIString(design));
    EXPECT_FALSE(isUnreservePending(design));
}

TEST_F(Session, MessagesOfTheCloudStandAmongTheNotices) {
    Tests::run(L"Service.Notice modal \"Import <1>\" \"It failed.\"");
    const auto notices = Ks::NotificationStore::get()->getNotifications();
    const auto found = std::find_if(notices.begin(), notices.end(), [](const Ks::NotificationInfo& notice) {
        return notice.id == L"CloudNotificationMessage";
    });
    // The iterator is used below, so the test has to stop here if the message isn't among the
    // notices.
    ASSERT_NE(found, notices.end());
    // The angle brackets of the title must be stored escaped, so that they appear as text and
    // aren't taken for markup.
    EXPECT_EQ(found->heading, L"Import &lt;1&gt;");
    // Collecting begins just before the deletion, so the line that is looked for can't stem from
    // an earlier notice.
    const Tests::LoggedLines log;
    Ks::NotificationStore::get()->deleteNotification(found->id);
    EXPECT_THAT(log.lines(), testing::HasSubstr("Notification is Closed."));
}

TEST_F(Session, UploadsAreAskedAboutAndArriveInTheEnd) {
    const Ks::HString folder = beginUpload();
    using Exit = Ku::Commands::ExitApplicationCmdDef;
    // No answer is queued for this first attempt, and the upload is still waiting because the
    // service is slow.
    EXPECT_TRUE(Exit::shouldCancelExitApplication())
        << "a message box that was closed without a button must keep the program open";
    Ku::DialogScript::get()->add(L"stayButton", L"click");
    EXPECT_TRUE(Exit::shouldCancelExitApplication());
    // Two questions have to be agreed to in turn before the program may close, whereas a single
    // click on the other button was enough to keep it open.
    for (int question = 0; question < 2; ++question)
        Ku::DialogScript::get()->add(L"goOnButton", L"click");
    EXPECT_FALSE(Exit::shouldCancelExitApplication());
    // Steps that were not used would otherwise act on the dialogs that follow.
    Ku::DialogScript::get()->clear();

    for (const wchar_t* stay : {L"", L"No"}) {
        // A button is queued only if the round has one. A box without an answer must keep the user
        // signed in just as No does, and the command has to report both with code 1.
        if (*stay)
            answer(stay);
        EXPECT_EQ(Ks::TextCommandMgr::get()->executeCommand(L"KuCommands.LoquoLogoutCmd").code, 1);
        finishTasks();
        EXPECT_TRUE(isSignedIn()) << Ks::ToHString(stay);
    }
    answer(L"Yes");
    Tests::run(L"KuCommands.LoquoLogoutCmd");
    finishTasks();
    EXPECT_FALSE(isSignedIn());
    // The file was still waiting when the user signed out. With the service answering again, the
    // next session has to send it, and it must arrive in the folder it was meant for.
    Tests::run(L"Store.Answers good");
    ASSERT_TRUE(session->startSession());
    Tests::waitUntil([] { return Ks::CloudService::CloudFileStore::get()->numQueuedFiles() == 0; });
    EXPECT_TRUE(Ks::LocalService::get()->itemByName(folder, "Bracket", "v3d"));
}

/// Closing the program and signing out ask the same questions about changed designs.
TEST_F(Session, GoingKeepsOrEndsExactlyWhatTheUserSays) {
    // Signs out by command and returns whether the user is gone. The result code is compared with
    // the actual state, so a wrong code is noticed whichever way the questions were answered.
    const auto signOut = [] {
        const auto result = Ks::TextCommandMgr::get()->executeCommand(L"KuCommands.LoquoLogoutCmd");
        finishTasks();
        EXPECT_EQ(result.code, isSignedIn() ? 1 : 0) << "a script must know whether the user has stayed";
        return !isSignedIn();
    };
    // Asks the questions of a closing program without ending it. Agreeing to them does close the
    // documents, which is what the checks below rely on.
    const auto leave = [] { return !Ku::Commands::ExitApplicationCmdDef::shouldCancelExitApplication(); };
    // Closing comes first because it leaves the user signed in, and the second round needs a user
    // who can sign out.
    for (const std::function<bool()>& go : {std::function<bool()>(leave), std::function<bool()>(signOut)}) {
        change(newDesign(L"Bracket"));
        EXPECT_FALSE(go()) << "a message box that was closed without a button must not count as consent";
        answer(L"Cancel");
        EXPECT_FALSE(go());
        ASSERT_EQ(documents->documents(), 1);
        EXPECT_TRUE(documents->document(0)->isDirty());
        EXPECT_TRUE(isSignedIn());
        // A cancelled attempt must take back its mark, or the program would go on as if it were
        // still closing or signing out.
        for (const int mark : {Ks::OperationContext::eApplicationExit, Ks::OperationContext::eUserLoggingOut})
            EXPECT_FALSE(Ks::OperationContext::isOperationActive(mark));

        // A running job adds a question of its own to the one about the changed design, and
        // agreeing to it has to cancel the job.
        const auto job = std::make_shared<Ks::JobManager::Job>(Ks::JobManager::Job::fileExport, "export",
                                                               Ks::JSONNode(R"({"status":"running"})"));
        job->onCancel = [] { return Ks::Status(); };
        Ks::JobManager::Manager::get()->add(job);
        // Buttons for message boxes and clicks for dialogs are queued separately, so only the
        // order within each kind matters. What a round doesn't use is cleared at its end and can't
        // answer a question of the next one.
        answer(L"Don't Save");
        Ku::DialogScript::get()->add(L"goOnButton", L"click");
        answer(L"Don't Save");
        EXPECT_TRUE(go());
        EXPECT_EQ(job->status(), "cancelled");
        EXPECT_EQ(documents->documents(), 0);
        Ku::ScriptedAnswers::get()->clear();
        Ku::DialogScript::get()->clear();
        // The next round adds a job with the same id, so the cancelled one has to go first.
        Ks::JobManager::Manager::get()->remove(L"export");
    }
}

TEST_F(Session, ACancelledExitClosesNothingAndForgetsTheAnswers) {
    const auto file = Tests::newFolder() / "steps.txt";
    // Counts how often the transcript mentions the command for closing a document; the count must
    // stay 0 even after the designs were closed by the exit.
    const auto closings = [&file] {
        return QString::fromStdString(*Ks::FileUtil::readTextFile(file)).count("CloseDocumentCommand");
    };
    newDesign(L"Unchanged");
    change(newDesign(L"Bracket"));
    change(newDesign(L"Lever"));
    ASSERT_TRUE(Ks::TranscriptMgr::get()->startRecording(file).isOk());
    // The second attempt must ask about both changed designs again. If the first Don't Save were
    // remembered, the two answers would no longer meet the questions they are meant for.
    for (int attempt = 0; attempt < 2; ++attempt) {
        answer(L"Don't Save");
        answer(L"Cancel");
        EXPECT_TRUE(Ku::Commands::ExitApplicationCmdDef::shouldCancelExitApplication());
        // All three designs must still be open, including the first one, whose answer was Don't
        // Save, and the unchanged one, which needs no question.
        EXPECT_EQ(documents->documents(), 3);
    }
    EXPECT_THAT(*Ks::FileUtil::readTextFile(file),
                testing::MatchesRegex("(Commands.Start \"CurrentlyOpenDocumentsCommand\"[^\n]*\n"
                                      "Transcripting.Restore[^\n]*\n)+"))
        << "a replay must show each design before it restores its state";
    // Two answers are enough for three designs, since only two of them have changes.
    for (int design = 0; design < 2; ++design)
        answer(L"Don't Save");
    EXPECT_FALSE(Ku::Commands::ExitApplicationCmdDef::shouldCancelExitApplication());
    EXPECT_EQ(documents->documents(), 0);
    EXPECT_EQ(closings(), 0) << "a replay must not close the designs";
    Ks::TranscriptMgr::get()->endRecording();
}

TEST_F(Session, ADesignThatChangesDuringTheQuestionAboutAnotherIsAskedAboutToo) {
    // Changes its design whenever a message box is shown. Lever has no changes when the closing
    // begins and gets them only while the question about Bracket is on the screen.
    struct ChangeMeanwhile : Ku::MessageBoxEventSite {
        explicit ChangeMeanwhile(Ks::Document* document) : document(document) {
            Ku::MessageBoxEventSource::get()->subscribe(this);
        }
        void messageBoxShown(Ku::MessageBoxEvent&) override { change(document); }
        Ks::Document* const document;
    };
    const ChangeMeanwhile meanwhile(newDesign(L"Lever"));
    change(newDesign(L"Bracket"));
    // This answers the question about Bracket only. The box about Lever finds no answer and counts
    // as closed without a button, so the program stays and neither design is closed.
    answer(L"Don't Save");
    EXPECT_TRUE(Ku::Commands::ExitApplicationCmdDef::shouldCancelExitApplication());
    EXPECT_EQ(documents->documents(), 2);
}

TEST_F(Session, AScriptThatKeepsTheProgramOpenKeepsItsDesignsToo) {
    Ks::Status status;
    // The list holds a single False. The first attempt to close takes it and is refused; after
    // that the list is empty, the function returns None and the second attempt goes through.
    Ks::PythonManager::get()->runScript(
        "import kvn\nanswers = [False]\n"
        "kvn.Scripts.OnClosing(lambda: answers.pop() if answers else None)",
        status);
    ASSERT_TRUE(status.isOk()) << Ks::ToHString(status.toString());
    newDesign(L"Bracket");
    EXPECT_NE(Ks::TextCommandMgr::get()->executeCommand(L"KuCommands.ExitApplicationCmd").code, 0);
    EXPECT_EQ(documents->documents(), 1);
    EXPECT_FALSE(Ku::Commands::ExitApplicationCmdDef::shouldCancelExitApplication());
    EXPECT_EQ(documents->documents(), 0);
}

TEST_F(Session, GoingOnlineHeedsWhatHappensWhileTheServiceIsAsked) {
    auto* const controller = Ks::OnlineStatusController::get();
    // Atomic, so that the log listener may count on another thread than the one that waits here.
    std::atomic<int> questions{0};
    // The line in the log shows that the service is being asked at this moment, which is when the
    // tests below interfere.
    Ks::AppLogMgr::get()->listener([&](Ks::LogType, const std::string& line) {
        questions += line.find("Checking Veltra hub status") != std::string::npos;
    });
    bool ended = false;
    // Starts going online and returns while the question to the service is still open. The service
    // is made slow first, and the count is compared with the one from before, so an earlier
    // question can't end the wait too soon.
    const auto begin = [&] {
        const int before = questions;
        ended = false;
        Tests::run(L"Store.Answers slow 60000 hubs");
        controller->goOnlineAsync(Ks::OnlineStateChangeReason::eManual, [&](const auto&) { ended = true; });
        Tests::waitUntil([&] { return questions > before; });
        EXPECT_FALSE(ended);
    };
    Tests::run(L"KuCommands.WorkOffline 1");
    begin();
    // The connection is lost before the service answers. The answer that follows is good, but it
    // is out of date and must not take the program online.
    Tests::run(L"Service.Cable out");
    Tests::run(L"Store.Answers good");
    Tests::waitUntil([&] { return ended; });
    EXPECT_EQ(state(), OnlineState::eOffline)
        << "the connection was lost again, so the program must stay offline";

    Tests::run(L"Service.Cable in");
    Tests::waitUntil([] { return state() == OnlineState::eOnline; });
    Tests::run(L"KuCommands.WorkOffline 1");
    begin();
    // Now the user changes the decision twice while the service is asked: first to offline, then
    // to online again. The last wish has to win once the answer arrives.
    Tests::run(L"KuCommands.WorkOffline 1");
    controller->goOnlineAsync(Ks::OnlineStateChangeReason::eManual, {});
    Tests::run(L"Store.Answers good");
    Tests::waitUntil([] { return state() == OnlineState::eOnline; });
    // The listener refers to a local variable, so it has to be removed before the test returns.
    Ks::AppLogMgr::get()->listener({});
}

TEST_F(Session, AConnectionThatComesBackLeavesTheOpenSignInPageAlone) {
    session->logOut(false);
    finishTasks();
    auto* const auth = BaseAuth::globalInstance();
    Ks::Test::TestMgr::get()->setInTestingLogout(true);
    int pages = 0;
    // This function plays the part of the open sign-in page. The connection goes and comes back
    // before it signs in, and if that began another sign-in, the page would be counted twice.
    auth->setUp(BaseAuth::Form::page, auth->configuration(), [&pages] {
        ++pages;
        Tests::run(L"Service.Cable out");
        Tests::run(L"Service.Cable in");
        return Ks::Accounts::get()->signInLocally();
    });
    EXPECT_TRUE(session->startSession());
    EXPECT_EQ(pages, 1);
    // The test manager is shared by the whole program, so the flag has to be taken back here.
    Ks::Test::TestMgr::get()->setInTestingLogout(false);
}

TEST_F(Session, NewMakesOneDesignAlsoIfTheUserHasToSignInFirst) {
    session->logOut(false);
    finishTasks();
    auto* const auth = BaseAuth::globalInstance();
    Ks::Test::TestMgr::get()->setInTestingLogout(true);
    // The page signs in at once, so the command below can go on to the design without a further
    // step by the user.
    auth->setUp(BaseAuth::Form::page, auth->configuration(),
                [] { return Ks::Accounts::get()->signInLocally(); });
    Tests::run(L"Test.OverrideLaunchParameters HomeAvailable off");
    Ku::DialogScript::get()->add(L"OkButton", L"click");
    Tests::run(L"Commands.Start NewDocumentCommand delayExecution int::1 fromPlusButton int::1");
    finishTasks();
    // The sign-in on the way starts a session of its own, and this must not add a second design to
    // the one that was asked for.
    EXPECT_EQ(documents->documents(), 1);
    Ku::DialogScript::get()->clear();
    Tests::run(L"Test.OverrideLaunchParameters HomeAvailable reset");
    Ks::Test::TestMgr::get()->setInTestingLogout(false);
}

}  // namespace
