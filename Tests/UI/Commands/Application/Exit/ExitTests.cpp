#include "Platform/Base/OperationContext.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentType.h"
#include "Platform/Data/Session/JobManager.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Cloud/TransferDialogs.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Application/Exit/ExitApplicationCommand.h"

namespace {

using Exit = Ku::Commands::ExitApplicationCmdDef;
using Ks::JobManager::Job;

std::shared_ptr<Job> addJob(const char* id, const char* json, int type = Job::fileImport) {
    auto job = std::make_shared<Job>(Job::Type(type), id, Ks::JSONNode(json));
    job->onCancel = [] { return Ks::Status(); };
    Ks::JobManager::Manager::get()->add(job);
    return job;
}

class Leaving : public testing::Test {
protected:
    void TearDown() override {
        Ks::JobManager::Manager::get()->logOut();
        Ku::ScriptedAnswers::get()->clear();
        EXPECT_FALSE(Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationExit));
    }
    static void answer(const wchar_t* button) { Ku::ScriptedAnswers::get()->add(button); }
};

TEST_F(Leaving, AsksNothingWhenNothingWouldBeLost) {
    addJob("done", R"({"status":"complete","newDesignFromLocalWithCloud":0})");
    EXPECT_FALSE(Exit::shouldCancelExitApplication());
}

TEST_F(Leaving, AsksAboutTranslationsAndCancelsOnlyWhatTheUserGivesUp) {
    const auto running = addJob("running", R"({"status":"running","newDesignFromLocalWithCloud":1})");
    EXPECT_TRUE(Exit::shouldCancelExitApplication())
        << "a question without an answer must keep the program open";
    EXPECT_EQ(running->status(), "running");
    answer(L"Quit now");
    EXPECT_FALSE(Exit::shouldCancelExitApplication());
    EXPECT_EQ(running->status(), "aborted");
}

TEST_F(Leaving, ShowsFilesThatAreReadyFirst) {
    const auto ready = addJob("ready", R"({"status":"complete","newDesignFromLocalWithCloud":1})");
    const auto running = addJob("running", R"({"status":"running","newDesignFromLocalWithCloud":1})");
    const auto elsewhere = addJob("archive", R"({"status":"running"})", Job::keepsArchiveName);
    elsewhere->steps({{.state = 1}});
    answer(L"Show me");
    EXPECT_TRUE(Exit::shouldCancelExitApplication());
    answer(L"Quit now");
    EXPECT_FALSE(Exit::shouldCancelExitApplication());
    EXPECT_EQ(running->status(), "aborted");
    EXPECT_EQ(ready->status(), "complete")
        << "this job's design is already in its project, so the job must not be cancelled";
    EXPECT_EQ(elsewhere->status(), "running")
        << "the service continues this job, so it must not be cancelled";
    EXPECT_FALSE(Ku::QTShutdownMenu(nullptr).hasEntries());
}

}  // namespace
