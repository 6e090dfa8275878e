#include "Platform/Base/Files.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Updates/LiveUpdate.h"
#include "Tests/UI/Commands/Application/StartedProgram.h"

#include <QtCore/QElapsedTimer>
#include <QtNetwork/QTcpServer>
#include <QtNetwork/QTcpSocket>
#include <QtWidgets/QDialog>

namespace {

namespace fs = std::filesystem;
using Ks::LiveUpdateBase;
using Ks::LiveUpdateMgr;
using Stage = LiveUpdateBase::Stage;
using testing::HasSubstr;

class Updates : public Tests::StartedProgram {
protected:
    Updates() { EXPECT_EQ(service.stage(), Stage::none) << "an update of an earlier run is still offered"; }

    void settle() {
        Tests::waitUntil([this] { return !service.isWorking(); });
        finishTasks();
    }
    void checkByHand() {
        Tests::run(L"Commands.Start UpdateNowCommand");
        settle();
    }
    static int packages() {
        std::error_code none;
        return int(
            std::ranges::count_if(fs::recursive_directory_iterator(LiveUpdateBase::packageFolder(), none),
                                  [](const auto& entry) { return entry.is_regular_file(); }));
    }
    LiveUpdateBase& service = *LiveUpdateBase::get();
};

TEST_F(Updates, ACheckByHandSaysWhatItFound) {
    checkByHand();
    EXPECT_THAT(notices(), HasSubstr("names no place"));
    play(L"Service.Update none");
    checkByHand();
    EXPECT_THAT(notices(), HasSubstr("is the latest"));

    const fs::path source = Tests::newFolder();
    play(L"Service.UpdateSource " + Ks::ToIString(source));
    checkByHand();
    EXPECT_THAT(notices(), HasSubstr("The check failed"));
    Ks::FileUtil::writeFile(
        source / "update.json",
        R"({"version":"1.5","package":"../../escape","sha256":")" + std::string(64, 'a') + "\"}");
    checkByHand();
    EXPECT_THAT(notices(), HasSubstr("can't be read"));
    EXPECT_EQ(service.stage(), Stage::none);

    play(L"Service.Update admin");
    EXPECT_THAT(notices(), HasSubstr("notify your administrator that a new update is available: 1.1.0"));
    EXPECT_EQ(packages(), 0);
    play(L"KuCommands.WorkOffline 1");
    EXPECT_FALSE(isOffered(L"UpdateNowCommand"));
}

TEST_F(Updates, AMinorOneIsPutOffInJobStatusAndComesWhenTheDelayIsOver) {
    play(L"Service.Update minor");
    EXPECT_TRUE(LiveUpdateMgr::promptUpdate());
    checkByHand();
    Tests::waitUntil([] { return window("JobManagerDlg"); });
    const auto* const text = window("JobManagerDlg")->findChild<QLabel*>("updateText");
    EXPECT_EQ(text->text(), "Veltra 1.1.0 is available.");
    play(L"Test.Dialog updateLater click");
    EXPECT_EQ(text->text(), "Veltra 1.1.0 will be downloaded in 14 day(s).");
    play(L"KuCommands.CheckUpdatesCmd");
    settle();
    EXPECT_EQ(packages(), 0);

    play(L"Service.Update delayOver");
    EXPECT_EQ(packages(), 1);
    EXPECT_THAT(text->text().toStdString(), HasSubstr("does not install it"));
    EXPECT_FALSE(isExiting());

    for (const auto& notice : Ks::NotificationStore::get()->getNotifications()) {
        if (notice.linkText == L"Restart Veltra")
            Ks::NotificationStore::get()->activate(notice.id);
    }
    finishTasks();
    EXPECT_TRUE(Ks::Application::get()->restartArguments());
}

TEST_F(Updates, TheSecondClickOnUpdateNowOpensNoFolder) {
    play(L"Service.Update minor");
    checkByHand();
    Tests::waitUntil([] { return window("JobManagerDlg"); });
    auto* const folder = window("JobManagerDlg")->findChild<QAbstractButton*>("updateFolder");
    fs::create_directories(LiveUpdateBase::packageFolder());
    const int interval = QApplication::doubleClickInterval();
    for (const int pause : {60000, 0}) {
        play(L"DebugCommands.UpdateProgress 0.5");
        QApplication::setDoubleClickInterval(pause);
        play(L"DebugCommands.UpdateComplete");
        folder->click();
        EXPECT_EQ(opened.size(), pause ? 0u : 1u);
    }
    QApplication::setDoubleClickInterval(interval);
}

TEST_F(Updates, WhereTheyCannotBePutOffAMinorOneComesAtOnce) {
    Ks::FlagsManager::get()->set("live-update-snooze", false);
    EXPECT_FALSE(isOffered(L"UpdateNowCommand"));
    play(L"Service.Update minor");
    EXPECT_EQ(packages(), 1);

    const std::pair<const wchar_t*, Stage> events[] = {{L"MinorUpdate", Stage::available},
                                                       {L"UpdateProgress 0.5", Stage::downloading},
                                                       {L"UpdateComplete", Stage::downloaded},
                                                       {L"DownloadError", Stage::failed},
                                                       {L"UpdateNoaction", Stage::none}};
    for (const auto& [name, stage] : events) {
        play(std::wstring(L"DebugCommands.") + name);
        settle();
        EXPECT_EQ(service.stage(), stage);
    }
    EXPECT_FALSE(isExiting());
}

TEST_F(Updates, TheExitAsksAboutAWaitingOneAndGoesOn) {
    play(L"Service.Update minor");
    answer(L"Update Next Session");
    play(L"KuCommands.ExitApplicationCmd");
    EXPECT_THAT(asked(), HasSubstr("delay the new version for 14 days"));
    EXPECT_EQ(LiveUpdateMgr::snoozeStatus(), LiveUpdateMgr::nextSession);
    EXPECT_TRUE(isExiting());
    EXPECT_FALSE(Ks::Application::get()->restartArguments());
}

TEST_F(Updates, AMajorOneRestartsOnlyWhenItIsWholeAndUnsavedWorkIsSettled) {
    answer(L"Update Now");
    play(L"Service.Update damaged");
    EXPECT_EQ(packages(), 0);
    EXPECT_THAT(notices(), HasSubstr("could not be downloaded"));
    EXPECT_FALSE(window("UpdateProgressDialog"));

    change(newDesign(L"Bracket"));
    answer(L"Update Now");
    play(L"Service.Update major");
    EXPECT_EQ(packages(), 1);
    EXPECT_FALSE(isExiting())
        << "the question about the unsaved design has no answer, so the program must stay open";
    EXPECT_FALSE(service.restartRequested());
    EXPECT_EQ(documents->dirtyDocuments().size(), 1u);

    asked();
    play(L"Service.Update major");
    EXPECT_EQ(asked(), "") << "the update is already downloaded, so the user must not be asked again";
}

TEST_F(Updates, EveryWayOutAsksAboutUnsavedWork) {
    change(newDesign(L"Bracket"));
    const struct {
        const wchar_t* line;
        const wchar_t* button;
        const char* question;
    } ways[] = {
        {L"Service.Update forced", L"Quit and update later", "Many versions of"},
        {L"Service.Update forced", L"Update Varnholt Veltra now", "names no page with the new version"},
        {L"Service.Update oldSystem", L"Quit Varnholt Veltra", "no longer supports"},
        {L"Service.Update withdrawn", L"Quit Varnholt Veltra", "has been withdrawn"},
        {L"Commands.Start ClearUserCacheCommand", L"Restart to clear cache", "non-design cache data"},
        {L"Service.Update major", L"Quit Varnholt Veltra", "evolve the Varnholt Veltra experience"}};
    for (const auto& way : ways) {
        const Tests::LoggedLines log;
        answer(way.button);
        play(way.line);
        EXPECT_THAT(asked(), HasSubstr(way.question));
        EXPECT_THAT(log.lines(), HasSubstr("Cancel shut down process")) << way.question;
        EXPECT_FALSE(isExiting()) << way.question;
    }
    (*documents->dirtyDocuments().begin())->close();
    answer(L"Restart to clear cache");
    play(L"Commands.Start ClearUserCacheCommand");
    EXPECT_EQ(Ks::Application::get()->restartArguments(), std::vector<std::string>{"-ClearUserCache"});
}

TEST_F(Updates, AHubThatNeedsANewerProgramIsNotEntered) {
    play(L"Service.HubVersion 2.0");
    answer(L"Do not switch hubs");
    const auto hub = Ks::CloudBrowser::Browser::get()->currentTenant();
    play(L"Commands.Start UserHubsCommand hub string::" + Ks::ToIString(hub->hubUrl()));
    EXPECT_THAT(asked(), HasSubstr("To switch to this hub"));
    EXPECT_FALSE(isExiting());

    answer(L"Quit and update later");
    Ku::CloudSessionManager::get()->startSession();
    finishTasks();
    EXPECT_THAT(asked(), HasSubstr("Multiple changes have been made"));
    EXPECT_TRUE(isExiting());
    Tests::run(L"Service.HubVersion 1.0");
}

TEST_F(Updates, TheProxyGetsWhatTheUserTypes) {
    Tests::run(L"Test.Dialog proxyPassword wrong");
    Tests::run(L"Test.Dialog okButton click");
    Tests::run(L"Test.Dialog proxyUser \"an \\\"odd\\\" name\"");
    Tests::run(L"Test.Dialog proxyPassword open-sesame");
    Tests::run(L"Test.Dialog okButton click");
    const Tests::LoggedLines log;
    play(L"Service.Update proxy");
    EXPECT_EQ(Ks::NetworkOptionGroup::get()->proxyUser(), L"an \"odd\" name");
    EXPECT_THAT(log.lines(), testing::Not(HasSubstr("The check failed")));
    Ks::OptionMgr::get()->save();
    EXPECT_THAT(*Ks::FileUtil::readTextFile(Ks::OptionMgr::get()->file()),
                testing::Not(HasSubstr("open-sesame")));
}

TEST_F(Updates, WorkingOfflineEndsADownload) {
    Ks::FlagsManager::get()->set("live-update-snooze", false);
    const Tests::LoggedLines log;
    QTcpServer source;
    ASSERT_TRUE(source.listen(QHostAddress::LocalHost));
    QObject::connect(&source, &QTcpServer::newConnection, &source, [&] {
        QTcpSocket* const client = source.nextPendingConnection();
        QObject::connect(client, &QTcpSocket::readyRead, &source, [client] {
            // The server answers requests for `update.json`, but never sends the package.
            if (!client->readAll().contains("update.json"))
                return QTimer::singleShot(0, [] { Tests::run(L"KuCommands.WorkOffline 1"); });
            const QByteArray release =
                R"({"version":"1.1.0","package":"p.tar.gz","sha256":")" + QByteArray(64, 'a') + "\"}";
            client->write("HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " +
                          QByteArray::number(release.size()) + "\r\n\r\n" + release);
            client->disconnectFromHost();
        });
    });
    play(L"Service.UpdateSource http://127.0.0.1:" + std::to_wstring(source.serverPort()));
    settle();
    EXPECT_EQ(service.stage(), Stage::failed);
    EXPECT_THAT(log.lines(), HasSubstr("The download failed. Operation was aborted"));
}

TEST_F(Updates, NoThreadOutlivesTheAddIn) {
    const Tests::LoggedLines log;
    Tests::run(L"KuCommands.SubscriptionCmd");
    // Typed text commands don't wait, so the update thread is waiting for the proxy's login afterwards.
    Ks::TextCommandMgr::get()->executeCommand(L"Service.Update proxy", true);
    QElapsedTimer clock;
    clock.start();
    addIn->onUnload(false);
    addIn.reset();
    EXPECT_LT(clock.elapsed(), 20000);
    EXPECT_FALSE(service.isWorking());
    finishTasks();
    EXPECT_THAT(log.lines(), testing::Not(HasSubstr("ProxyLoginDialog")));
    addIn = Ku::Commands::makeCommandsAddIn();
}

class OfflineTime : public Tests::StartedProgram {
protected:
    void SetUp() override {
        StartedProgram::SetUp();
        play(L"KuCommands.WorkOffline 1");
        asked();
    }
};

TEST_F(OfflineTime, TheReminderCountsDownAndOffersToGoOnline) {
    play(L"Service.OfflineDays 6");
    EXPECT_EQ(asked(), "");
    const std::pair<const wchar_t*, const char*> cases[] = {
        {L"12.5", "After 1 days"}, {L"13.49", "After 12 hour(s)"}, {L"13.98", "After 28 minutes"}};
    for (const auto& [days, text] : cases) {
        answer(L"Continue with offline mode");
        play(std::wstring(L"Service.OfflineDays ") + days);
        EXPECT_THAT(asked(), HasSubstr(text));
        EXPECT_FALSE(isOnline());
    }
    answer(L"Switch to online");
    play(L"Service.OfflineDays 8");
    Tests::waitUntil(isOnline);
}

TEST_F(OfflineTime, AtItsEndTheProgramGoesOnline) {
    play(L"Store.Answers slow 600000 hubs");
    play(L"Service.OfflineDays 15");
    EXPECT_THAT(asked(), HasSubstr("more than the allowed period"));
    EXPECT_FALSE(isOnline());
    play(L"Store.Answers good");
    Tests::waitUntil(isOnline);
}

TEST_F(OfflineTime, ItsEndWaitsUntilTheUserHasAnsweredADialog) {
    QDialog dialog;
    dialog.setModal(true);
    dialog.show();
    play(L"Store.Answers slow 600000 hubs");
    play(L"Service.OfflineDays 15");
    EXPECT_EQ(asked(), "");
    dialog.close();
    Tests::waitUntil([this] { return boxes.find("more than the allowed period") != boxes.npos; });
    asked();

    // The program is going online, which fails while another dialog is open.
    const Tests::LoggedLines log;
    dialog.show();
    play(L"Service.Cable out");
    play(L"Store.Answers good");
    Tests::waitUntil([&log] { return log.lines().find("goOnlineImpl has been ended") != std::string::npos; });
    finishTasks();
    EXPECT_EQ(asked(), "");
    dialog.close();
    Tests::waitUntil(isExiting);
    EXPECT_THAT(asked(), HasSubstr("Cannot switch to online mode either"));
}

TEST_F(OfflineTime, OnlyAStartEndsWhenTheServiceIsAwayAndNoProjectIsHere) {
    play(L"KuCommands.WorkOffline 0");
    auto* const store = Ks::LocalService::get();
    for (const Ks::Store::Hub& hub : store->hubs()) {
        for (const Ks::Store::Project& project : store->projects(hub.id))
            store->archiveProject(project.id);
    }
    play(L"Service.Health outage");
    Tests::waitUntil([] { return Ks::OfflineFileCache::get()->isOffline(); });
    EXPECT_EQ(asked(), "");

    Ks::OfflineFileCache::get()->offlineStatus(Ks::OfflineFileCache::undecided);
    Ks::OnlineStatusController::get()->goOnline(Ks::OnlineStateChangeReason::eStartup);
    finishTasks();
    EXPECT_THAT(asked(), HasSubstr("unable to launch"));
    EXPECT_TRUE(isExiting());
    play(L"Service.Health good");
}

TEST_F(OfflineTime, WithoutAConnectionItEndsButAsksAboutUnsavedWork) {
    change(newDesign(L"Bracket"));
    play(L"Service.Cable out");
    const Tests::LoggedLines log;
    play(L"Service.OfflineDays 15");
    Tests::waitUntil([this] { return boxes.find("Cannot switch to online mode either") != boxes.npos; });
    finishTasks();
    EXPECT_THAT(log.lines(), HasSubstr("Cancel shut down process"));
    EXPECT_FALSE(isExiting());
}

}  // namespace
