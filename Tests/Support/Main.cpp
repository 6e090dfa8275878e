#include "Tests/Support/TestSupport.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Option.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/CircuitBreakers.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/NetworkMonitor.h"
#include "Platform/Data/Session/Notifications.h"
#include "Platform/Data/Session/ServicesHealthStatus.h"
#include "Platform/Data/Updates/LiveUpdate.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandTranscript.h"

#include <QtCore/QDir>
#include <QtCore/QTemporaryDir>
#include <QtWidgets/QApplication>

namespace Tests {

namespace {

std::filesystem::path root;

/// Resets the program before each test, since several tests share a process: nobody is signed in, no document
/// is open, and nothing is stored.
class FirstStart : public testing::EmptyTestEventListener {
public:
    explicit FirstStart(std::filesystem::path folder) : folder_(std::move(folder)) { useNewFolder(); }

private:
    void OnTestStart(const testing::TestInfo&) override {
        if (!std::exchange(used_, true))
            return;
        {
            // Runs the waiting tasks, since their owners would otherwise wait for them for ever. While the
            // program is exiting, they start nothing new.
            const Ks::OperationContextSetter leaving(Ks::OperationContext::eApplicationExit,
                                                     L"A test has ended");
            Ks::Application::get()->runPending();
            Ks::LocalService::get()->answers("good");
            Ks::BaseAuth::globalInstance()->logOut();
            Ks::BaseAuth::globalInstance()->setUp(Ks::BaseAuth::Form::none, {});
            mendService();
            Ks::Application::get()->runPending();
            while (Ks::DocumentMgr::get()->documents() > 0)
                Ks::DocumentMgr::get()->document(0)->close();
            Ks::Test::TestMgr::get()->testing(false);
            Ks::Test::TestMgr::get()->inAutoLogin(false);
            (void)Ks::OptionMgr::get()->save();
        }
        beginNewRun();
        using Operation = Ks::OperationContext;
        for (const int type : {Operation::eApplicationClosing, Operation::eApplicationExit})
            while (Operation::isOperationActive(type))
                Operation::endOperation(type, L"The next test begins");
        useNewFolder();
        qputenv("KORVANE_OFFSCREEN_MODE", "");
        Ks::Settings::get()->removeOverrides();
        Ks::OptionMgr::get()->userFolderId({});
        Ks::OptionMgr::get()->load();
        Ks::OfflineFileCache::get()->offlineStatus(Ks::OfflineFileCache::undecided);
        if (Ks::LocalService::get()->isOpen())
            EXPECT_TRUE(Ks::LocalService::get()->open().isOk());
    }
    /// Ends the failures of network and services that the test has caused.
    static void mendService() {
        Ks::OS::NetworkMonitor::get()->status(Ks::OS::NetworkMonitor::connected);
        Ks::ServicesHealthStatus::condition({});
        Ks::CircuitBreakerMonitor::get()->resetCircuitBreaker();
    }
    static void beginNewRun() {
        Ku::CommandTranscript::release(false);
        Ks::LiveUpdateBase::get()->requestRestart(false);
        Ks::ApplicationOptions::setTryGetInterceptor(nullptr);
        Ks::NotificationStore::get()->clearNotifications();
        Ks::JobManager::Manager::get()->logOut();
        Ku::ScriptedAnswers::get()->automated(true);
        Ku::ScriptedAnswers::get()->clear();
        Ku::DialogScript::get()->clear();
        auto* const application = Ks::Application::get();
        if (application->isExiting()) {
            // After an exit, Qt closes each new dialog immediately, until the main loop has run again.
            application->exit();
            QApplication::exec();
        }
        application->stop();
        application->start();
    }
    void useNewFolder() {
        root = folder_ / std::to_string(++folders_);
        std::filesystem::create_directory(root);
        Ks::PathInfo::dataDirectory(root);
    }

    const std::filesystem::path folder_;
    int folders_ = 0;
    bool used_ = false;
};

}  // namespace

std::filesystem::path dataFolder() {
    return root;
}

std::filesystem::path sourceFolder() {
    return VELTRA_SOURCE;
}

std::filesystem::path newFolder() {
    static int counter = 0;
    const auto folder = root / ("test" + std::to_string(++counter));
    std::filesystem::create_directories(folder);
    return folder;
}

}  // namespace Tests

// The tests' files are needed only while they run. Waiting until the disk has written them, as the program
// does, would take most of the time. A test that watches the disk replaces these functions again.
extern "C" __attribute__((weak, visibility("default"))) int fsync(int) {
    return 0;
}
extern "C" __attribute__((weak, visibility("default"))) int fdatasync(int) {
    return 0;
}

int main(int count, char** arguments) {
    ::testing::InitGoogleTest(&count, arguments);
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    Ks::OS::prepareWebEngine();
    // Creates these variables now. Tests change them while other threads read the environment, which is only
    // safe for variables that exist.
    qputenv("KORVANE_OFFSCREEN_MODE", "");
    qputenv("TMPDIR", QDir::tempPath().toUtf8());
    const QTemporaryDir folder;
    ::testing::UnitTest::GetInstance()->listeners().Append(
        new Tests::FirstStart(folder.path().toStdString()));
    QCoreApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
    QApplication application(count, arguments);
    std::setlocale(LC_NUMERIC, "C");
    Ku::ScriptedAnswers::get()->automated(true);
    Ks::Application::get()->start();
    const int result = RUN_ALL_TESTS();
    Ks::Application::get()->stop();
    // What a task still holds at the end would be reported as a leak.
    Ks::ThreadPool::stopSharedThreadPool();
    return result;
}
