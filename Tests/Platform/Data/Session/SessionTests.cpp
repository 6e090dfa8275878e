/*
 * Checks how accounts, sessions, circuit breakers, the online state, notices and jobs behave
 * through their process-wide singletons. In the sign-in tests, Accounts hands out a token, setUp
 * tells BaseAuth how to get one, login begins the session and logOut ends it, while the fixture
 * records the events. Several of them close the service, change its folder and open it again, to
 * see what an account survives. The other tests mostly register a local listener or fire a timer
 * by hand, and then compare what was announced with the state.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/Accounts.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/CircuitBreakers.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/Notifications.h"
#include "Tests/Support/FullDisk.h"
#include "Tests/Support/TestSupport.h"

#include <QtCore/QCoreApplication>
#include <QtCore/QTimer>

namespace {

using Ks::BaseAuth;
using Ks::HString;
using Ks::IString;

class SignIn : public testing::Test, protected Ks::PulsaroEventSite {
protected:
    SignIn() { Ks::PulsaroEventSource::get()->subscribe(this); }
    // Reads the state during the event, so that a test can check whether an event comes before or
    // after the change it belongs to.
    void onPulsaroNotificationEvent(Ks::PulsaroEvent& event) override {
        heard.emplace_back(event.messageType(), BaseAuth::isGlobalInstanceAuthenticated());
    }

    BaseAuth* auth = BaseAuth::globalInstance();
    Ks::Accounts* accounts = Ks::Accounts::get();
    std::vector<std::pair<int, bool>> heard;
};

TEST_F(SignIn, AsksOnceAndThenGoesOnByItself) {
    EXPECT_FALSE(accounts->any());
    int asked = 0;
    // The callback takes the place of the sign-in page: it creates the account and returns its
    // token. The counter shows at the end that it was called just once.
    auth->setUp(BaseAuth::Form::page, {}, [&] {
        HString token;
        ++asked;
        EXPECT_TRUE(accounts->create(L"Ada", L"Miller", L"ada@example.com", L"long enough", token).isOk());
        return token;
    });
    EXPECT_FALSE(auth->hasSession());
    auth->login(true);
    ASSERT_TRUE(BaseAuth::isGlobalInstanceAuthenticated());
    IString name;
    EXPECT_TRUE(auth->getUserName(name));
    EXPECT_EQ(name, L"Ada Miller");
    const Ks::Store::Hub team = Ks::LocalService::get()->hubs().at(0);
    EXPECT_EQ(team.name, "Ada's Team");
    EXPECT_EQ(team.id, "my-team");
    // The comma expression first overwrites name with the user's id and then yields it. The kept
    // token must belong to this very user, or the next start could not continue the session.
    EXPECT_EQ(accounts->userOf(accounts->keptToken()), Ks::ToHString((auth->getUserId(name), name)));

    auth->logOut();
    // Events 0 and 1 arrive while the user counts as signed in, event 2 when he no longer does.
    EXPECT_EQ(heard, (std::vector<std::pair<int, bool>>{{0, true}, {1, true}, {2, false}}));
    EXPECT_FALSE(auth->hasSession()) << "after signing out, the next start must not continue the session";

    HString token;
    // A wrong password and an unknown name give the same error, so the answer does not tell which
    // accounts exist. Neither writes a token.
    EXPECT_TRUE(accounts->signIn(L"ada@example.com", L"wrong", token).matchingError("WRONG_PASSWORD"));
    EXPECT_TRUE(accounts->signIn(L"nobody", L"long enough", token).matchingError("WRONG_PASSWORD"));
    EXPECT_TRUE(token.empty());
    // The full name works in place of the e-mail address, and in lower case too.
    EXPECT_TRUE(accounts->signIn(L"ada miller", L"long enough", token).isOk());
    auth->setUp(BaseAuth::Form::token, {}, {}, token);
    EXPECT_TRUE(auth->hasSession()) << "a given token continues its session";
    // A second account is refused, even with another name and address.
    EXPECT_TRUE(
        accounts->create(L"Eve", L"", L"eve@example.com", L"takes it over", token).matchingError("EXISTS"));
    EXPECT_EQ(asked, 1);
}

TEST_F(SignIn, AClosedPageLeavesNobodySignedInAndIsNotShownAgainUnasked) {
    // An empty token means that the page was closed without signing in.
    auth->setUp(BaseAuth::Form::page, {}, [] { return HString(); });
    auth->login(true);
    EXPECT_FALSE(BaseAuth::isGlobalInstanceAuthenticated());
    EXPECT_TRUE(auth->isLoginCancelled());
    EXPECT_FALSE(auth->canShowLoginPage());
}

TEST_F(SignIn, BeginsAndEndsOnAFullDiskToo) {
    const HString token = accounts->signInLocally(), user = accounts->userOf(token);
    ASSERT_TRUE(accounts->keepToken(token).isOk());
    // Held in an optional so that the disk can be released before the expectations, while both
    // calls that must cope with it run in between.
    std::optional<Tests::FullDisk> disk(0);
    const HString another = accounts->newToken(user);
    // Keeping an empty token forgets the kept one. If this failed on a full disk, the user could
    // not sign out for good.
    const bool forgotten = accounts->keepToken({}).isOk();
    disk.reset();
    // The token made while the disk was full must be valid afterwards as well.
    EXPECT_EQ(accounts->userOf(another), user);
    EXPECT_TRUE(forgotten);
    EXPECT_TRUE(accounts->keptToken().empty());
}

TEST_F(SignIn, AnAccountThatAFullDiskHasPreventedCanBeMadeAfterwards) {
    HString token;
    const auto create = [&] {
        return accounts->create(L"Ada", L"Miller", L"ada@example.com", L"long enough", token);
    };
    ASSERT_TRUE(Ks::LocalService::get()->disk("full").isOk());
    // The failed attempt must leave nothing behind, or the second one would end with EXISTS
    // instead of success.
    EXPECT_TRUE(create().matchingError("DISK_FULL"));
    ASSERT_TRUE(Ks::LocalService::get()->disk("good").isOk());
    EXPECT_TRUE(create().isOk());
    EXPECT_TRUE(accounts->signIn(L"ada@example.com", L"long enough", token).isOk());
}

TEST_F(SignIn, ANewPasswordReplacesTheForgottenOneAndItsSessions) {
    HString former, token;
    ASSERT_TRUE(accounts->create(L"Ada", L"", L"ada@example.com", L"long forgotten", former).isOk());
    // A refused password changes nothing: the former session is still valid on the next line.
    EXPECT_TRUE(accounts->replacePassword(L"short", token).matchingError("PASSWORD"));
    EXPECT_FALSE(accounts->userOf(former).empty());
    // The account stays with the same local user, but gets a new token, and the tokens from before
    // stop working.
    ASSERT_TRUE(accounts->replacePassword(L"well remembered", token).isOk());
    EXPECT_EQ(accounts->userOf(token), Ks::LocalService::get()->localUserId());
    EXPECT_TRUE(accounts->userOf(former).empty());
    // Without a last name, the first name alone is the full name to sign in with.
    EXPECT_TRUE(accounts->signIn(L"Ada", L"long forgotten", token).isError());
    EXPECT_TRUE(accounts->signIn(L"Ada", L"well remembered", token).isOk());
}

TEST_F(SignIn, CancelLeavesAccountAndSessionsAsTheyWere) {
    HString former, token;
    ASSERT_TRUE(accounts->create(L"Ada", L"", L"ada@example.com", L"long enough", former).isOk());
    {
        // Ends with the block, so that the sign-in after it is no longer taken as cancelled.
        const Ks::LongWork::Series series(L"Signing in");
        // This step cancels itself. As the following calls belong to the same series, they must
        // report the cancellation instead of doing their work.
        Ks::LongWork::run({}, [](Ks::Progress& progress) { progress.cancel(); });
        EXPECT_TRUE(Ks::LongWork::wasCancelled(accounts->signIn(L"Ada", L"long enough", token)));
        EXPECT_TRUE(Ks::LongWork::wasCancelled(accounts->replacePassword(L"another one", token)));
    }
    // Neither of the cancelled calls may have handed out a token, and the session from before must
    // still be valid.
    EXPECT_TRUE(token.empty());
    EXPECT_FALSE(accounts->userOf(former).empty());
    EXPECT_TRUE(accounts->signIn(L"Ada", L"long enough", token).isOk());
}

/// The user has moved a damaged database elsewhere, as the message about it advises, or has lost the whole
/// folder, or has copied the data of another computer.
TEST_F(SignIn, GoesOnAfterTheDataOfTheServiceWasLostOrReplaced) {
    namespace fs = std::filesystem;
    const fs::path folder = Ks::PathInfo::userDataDirectory() / "service", another = Tests::newFolder();
    auto* const service = Ks::LocalService::get();
    // Gives the other folder data of its own before the account exists. At the end it plays the
    // part of the data copied from another computer.
    ASSERT_TRUE(service->open(another).isOk());
    ASSERT_TRUE(service->open().isOk());
    HString token;
    ASSERT_TRUE(accounts->create(L"Ada", L"Miller", L"ada@example.com", L"long enough", token).isOk());
    ASSERT_TRUE(accounts->keepToken(token).isOk());
    const HString user = service->localUserId();
    // The first session creates this folder. Without it, the service would take the loss of all data for a
    // first start, and not warn the user.
    fs::create_directories(Ks::PathInfo::uploadsDirectory() / user);

    // Loses only the database at first, then the whole folder, which the first round has filled
    // again.
    for (const fs::path& lost : {folder / "service.db", folder}) {
        SCOPED_TRACE(lost);
        // Closes the service first, so that it does not hold the database open while the files are
        // removed.
        service->close();
        fs::remove_all(lost);
        const Ks::Status told = service->open();
        // A warning, not an error: the service opens and can be used, but the user must learn that
        // his designs are missing.
        EXPECT_TRUE(told.isWarning());
        EXPECT_THAT(Ks::ToHString(told.toString()), testing::HasSubstr("To get your designs back"));
        EXPECT_EQ(service->localUserId(), user)
            << "the user must keep his id, or the queued files on this computer would be lost for him";
        EXPECT_EQ(service->user(user)->name(), "Ada Miller");
        const Ks::LocalServiceActor ada(user);
        EXPECT_EQ(service->hubs().at(0).name, "Ada's Team");
        // The kept token and the password still work, although everything in the service's folder
        // was removed.
        EXPECT_EQ(accounts->userOf(accounts->keptToken()), user);
        EXPECT_TRUE(accounts->signIn(L"ada@example.com", L"long enough", token).isOk());
    }

    ASSERT_TRUE(service->open(another).isOk());
    // The other data has its own local user. Without this difference, the checks below would prove
    // nothing.
    ASSERT_NE(service->localUserId(), user);
    EXPECT_TRUE(accounts->userOf(token).empty()) << "the service's data doesn't contain this user";
    EXPECT_FALSE(accounts->any()) << "without a usable account, the page must not ask for a password";
    // The same address is accepted again here, since the former account does not count for this
    // data. The new account takes the id of the user found there.
    ASSERT_TRUE(accounts->create(L"Ada", L"", L"ada@example.com", L"long enough", token).isOk());
    EXPECT_EQ(accounts->userOf(token), service->localUserId());
}

TEST_F(SignIn, KeepsTheAccountWhenABackupFromBeforeItIsPutBack) {
    namespace fs = std::filesystem;
    const fs::path data = Ks::PathInfo::userDataDirectory() / "service", backup = Tests::newFolder() / "copy";
    auto* const service = Ks::LocalService::get();
    ASSERT_TRUE(service->open().isOk());
    // The user's id exists before any account does, so the backup made below contains the user,
    // but not yet his name.
    const HString user = service->localUserId();
    // Copies and removes the folder only while the service is closed, so that the files are
    // complete and not in use.
    service->close();
    fs::copy(data, backup, fs::copy_options::recursive);
    ASSERT_TRUE(service->open().isOk());
    HString token;
    ASSERT_TRUE(accounts->create(L"Ada", L"Miller", L"ada@example.com", L"long enough", token).isOk());
    ASSERT_TRUE(accounts->keepToken(token).isOk());

    service->close();
    // Without overwrite options, fs::copy reports an error for files that exist, so the old data
    // must go first.
    fs::remove_all(data);
    fs::copy(backup, data, fs::copy_options::recursive);
    // Lets a warning pass; only an error would mean that the backup cannot be used.
    ASSERT_FALSE(service->open().isError());
    EXPECT_EQ(accounts->userOf(accounts->keptToken()), user) << "recovery copies belong to this id";
    // The backup is older than the account, so the name must have been put back from the account.
    EXPECT_EQ(service->user(user)->name(), "Ada Miller");
    const Ks::LocalServiceActor ada(user);
    EXPECT_EQ(service->hubs().at(0).name, "Ada's Team");
    EXPECT_TRUE(accounts->signIn(L"ada@example.com", L"long enough", token).isOk());
}

TEST_F(SignIn, ALateEndOfASessionLeavesTheNextOneAlone) {
    // Signs out and in again while the first sign-out is still being announced, so that a new
    // session begins inside the call that ends the old one.
    struct Impatient : Ks::PulsaroEventSite {
        Impatient() { Ks::PulsaroEventSource::get()->subscribe(this); }
        ~Impatient() override { Ks::PulsaroEventSource::get()->unsubscribe(this); }
        void onPulsaroNotificationEvent(Ks::PulsaroEvent& event) override {
            // The flag is touched only by a signingOut event. The first one sets it and goes on;
            // the sign-out below announces itself again and returns here, which would otherwise
            // repeat without end.
            if (event.messageType() != event.signingOut || std::exchange(signedInAgain, true))
                return;
            BaseAuth::globalInstance()->logOut();
            BaseAuth::globalInstance()->login(false);
        }
        bool signedInAgain = false;
    } user;
    auth->setUp(BaseAuth::Form::mock, {});
    auth->login(false);
    // When the listener returns, this outer call still has its own end to finish. It must not take
    // the session that began meanwhile with it.
    EXPECT_TRUE(auth->logOut());
    EXPECT_TRUE(BaseAuth::isGlobalInstanceAuthenticated());
    // The listener has done its part and stays quiet, so this sign-out ends the session as usual.
    EXPECT_TRUE(auth->logOut());
    EXPECT_FALSE(BaseAuth::isGlobalInstanceAuthenticated());
}

TEST(CircuitBreakers, OneThatWasResetWhileSomebodyWaitsIsStillAnnounced) {
    struct Listener : Ks::CircuitBreakerEventSite {
        void circuitBreakerClosed(Ks::CircuitBreakerEvent&) override { closed = true; }
        // Atomic, so that the event may come from another thread than the one that waits.
        std::atomic<bool> closed{false};
    } listener;
    auto* const monitor = Ks::CircuitBreakerMonitor::get();
    monitor->subscribe(&listener);
    Tests::run(L"Service.Breaker Wip open");
    // The breaker is closed again before the polling starts, so there is no change left to see.
    // The listener must be told nevertheless, or whoever waits for the service would wait forever.
    monitor->resetCircuitBreaker();
    monitor->startPollingService(Ks::UniqueString::find("Wip"), 1);
    Tests::waitUntil([&] { return listener.closed.load(); });
    // The listener lives on the stack and must be removed from the monitor before it goes.
    monitor->unsubscribe(&listener);
}

TEST(CircuitBreakers, AServiceIsStillTriedAfterAnotherOneHasRecovered) {
    auto* const monitor = Ks::CircuitBreakerMonitor::get();
    const auto* const wip = Ks::UniqueString::find("Wip");
    // Opens two breakers, but polls only one of them. Closing the other must not stop that
    // polling.
    Tests::run(L"Service.Breaker VeltraDM open");
    Tests::run(L"Service.Breaker Wip open");
    monitor->startPollingService(wip, 1);
    Tests::run(L"Service.Breaker VeltraDM closed");
    // No command here closes this breaker, so the wait ends only if the polling goes on.
    Tests::waitUntil([&] { return !monitor->isCircuitBreakerOpen(wip); });
}

TEST_F(SignIn, KeepsSecretsInProtectedFilesOnly) {
    Tests::LoggedLines log;
    HString token;
    ASSERT_TRUE(accounts->create(L"Ada", L"", L"ada@example.com", L"very secret word", token).isOk());
    namespace fs = std::filesystem;
    // Everybody can read the file that is there, as after restoring a backup.
    const fs::path session = Ks::PathInfo::userDataDirectoryLocal() / "accounts/session.json";
    // Creates the file beforehand with mode 0644. Setting permissions only when creating a file
    // would not be enough to pass.
    ASSERT_TRUE(Ks::FileUtil::writeFile(session, "{}").isOk());
    fs::permissions(session, fs::perms(0644));
    auth->setUp(BaseAuth::Form::page, {}, [&] { return token; });
    auth->login(true);
    // Writes the token to the log on purpose. It must be missing from the logged lines even when a
    // caller is careless.
    Ks::appLog(Ks::LogType::information, "a careless line with " + token);
    EXPECT_EQ(log.lines().find(token), HString::npos);

    // Goes through all data files, not just those of the accounts, so that a copy in an unexpected
    // place is found too.
    for (const auto& entry : fs::recursive_directory_iterator(Tests::dataFolder())) {
        if (!entry.is_regular_file())
            continue;
        // A file that can't be read counts as empty.
        const HString content = Ks::FileUtil::readTextFile(entry.path()).value_or("");
        EXPECT_EQ(content.find("very secret word"), HString::npos) << entry.path();
        if (content.find(token) == HString::npos)
            continue;
        // The password may be in no file at all, the token only in this one, which its owner alone
        // can read and write.
        EXPECT_EQ(entry.path().filename(), "session.json");
        EXPECT_EQ(entry.status().permissions(), fs::perms::owner_read | fs::perms::owner_write);
    }
}

TEST(OnlineState, HasOneTruthAndTellsEachChangeOnce) {
    struct Site : Ks::OnlineStatusEventSite {
        void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override {
            states.push_back(int(event.to()));
        }
        std::vector<int> states;
    } site;
    Ks::OnlineStatusEventSource::get()->subscribe(&site);
    auto* controller = Ks::OnlineStatusController::get();
    EXPECT_EQ(controller->state(), Ks::OnlineState::eUnknown);
    EXPECT_TRUE(controller->goOnline({}).success());
    // Already online, so this is no change and must not be announced: the list is 2, 1 and not 2,
    // 2, 1.
    controller->goOnline({});
    controller->goOffline(Ks::OnlineStateChangeReason::eManual);
    // The file cache has no state of its own to set here; it must follow the controller.
    EXPECT_TRUE(Ks::OfflineFileCache::get()->isOffline());
    EXPECT_EQ(site.states, (std::vector{2, 1}));
}

TEST(Notices, OfAllKindsStandInOneList) {
    auto* old = Ks::OldNotificationCenter::get();
    auto* store = Ks::NotificationStore::get();
    struct Site : Ks::NotificationsEventSite {
        void onActivateNotification(Ks::ActivateNotificationEvent& event) override {
            clicked = event.notification()->contextInfo().clientID();
        }
        IString clicked;
    } site;
    Ks::NotificationsEventSource::get()->subscribe(&site);

    // Sent through the old center, but expected in the store's list as well, where type 5 appears
    // as an error.
    old->sendNotification(L"Upload", L"", L"It failed.", L"", L"uploads",
                          Ks::OldNotificationType::makeByType(5));
    Ks::NotificationInfo info;
    EXPECT_FALSE(store->createNotification(info)) << "a notice without a text must be refused";
    info.id = L"news";
    info.heading = L"News";
    EXPECT_TRUE(store->createNotification(info));
    // The id is still the same, so this replaces the text of the notice instead of adding one.
    // With the upload notice that makes two, not three.
    info.heading = L"Other news";
    EXPECT_TRUE(store->createNotification(info));

    const auto notices = store->getNotifications();
    ASSERT_EQ(notices.size(), 2u);
    EXPECT_EQ(notices[0].type, Ks::NotificationInfo::error);
    EXPECT_EQ(notices[1].heading, L"Other news");
    // Activating the notice through the store must reach the listener with the client id that was
    // given to the old center.
    EXPECT_TRUE(store->activate(notices[0].id));
    EXPECT_EQ(site.clicked, L"uploads");

    std::vector<Ks::Notification*> found;
    old->notificationsByClientID(L"uploads", found);
    ASSERT_EQ(found.size(), 1u);
    // Removing it from the old center must take it out of the store too, which leaves one of two.
    old->remove(found[0]);
    EXPECT_TRUE(old->isEmpty());
    EXPECT_EQ(store->getNotifications().size(), 1u);
}

TEST(Jobs, LeaveTheListAfterADayUnlessTheirRowIsStillNeeded) {
    using namespace Ks::JobManager;
    Manager* const jobs = Manager::get();
    jobs->logIn(L"");
    for (const char* status : {"complete", "failed", "cancelled"}) {
        const Ks::JSONNode description;
        description["status"] = status;
        // Long past, so that all three jobs are older than a day and differ only in their status.
        description["endTime"] = "2020-01-01T00:00:00.000Z";
        jobs->add(std::make_shared<Job>(Job::cloudSave, status, description));
    }
    // Fires the hourly timers by hand instead of waiting for them, and leaves timers with other
    // intervals alone. If the cleaning got another interval, nothing would fire and the finished
    // job would still be found below.
    for (QTimer* timer : qApp->findChildren<QTimer*>()) {
        if (timer->intervalAsDuration() == std::chrono::hours(1))
            QMetaObject::invokeMethod(timer, "timeout");
    }
    // Age alone removes only the completed job. The failed and the cancelled one keep their rows.
    EXPECT_FALSE(jobs->getJob(L"complete"));
    EXPECT_TRUE(jobs->getJob(L"failed"));
    EXPECT_TRUE(jobs->getJob(L"cancelled"));
    // The manager is shared by the whole process, so the test ends the session that it began.
    jobs->logOut();
}

}  // namespace
