#include "Platform/Base/Files.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Test/UnitTest.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/Dashboard/DataPanel.h"

// Text commands and a built-in test for the session.

namespace Ku {

namespace {

/// Tests that the program is online again after the session was started a second time.
class TestSessionStartUp : public Ks::UnitTest {
public:
    TestSessionStartUp() : UnitTest("CloudSession", "SessionStartUp") {}

protected:
    void run() override {
        const auto* const controller = Ks::OnlineStatusController::get();
        if (Ks::Utility::isBuildMachine() || !Ks::BaseAuth::isGlobalInstanceAuthenticated() ||
            !controller->isOnline())
            return Warning("This test needs to be run with a user logged in while online");
        const bool hasDesigns = Ks::DocumentMgr::get()->documents() > 0;
        Ks::OfflineFileCache::get()->offlineStatus(Ks::OfflineFileCache::undecided);
        Commands::DataPanel::startSwitchToOnlineIfAvailable();
        Ks::Utility::sleep(3.0);
        CloudSessionManager::get()->startSession();
        auto* const application = Ks::Application::get();
        application->urgentTasks()->executeAll();
        application->tasks()->executeAll();
        // Closes the designs that the session has opened, unless the user had designs open before.
        if (!hasDesigns)
            application->tasks()->add([] {
                CommandMgr::get()->executeCommand(L"CloseAllDocumentsCommand",
                                                  CommandContext::activeContext(CommandContext::programCode));
            });
        Assert(controller->isOnline(), "OnlineStatusController::get()->state() == OnlineState::eOnline");
    }
} sessionStartUp;

const Ks::TextCommandFunction startDateEstimate(
    "Debug", "StartDateEstimate",
    "Prints millisecond string estimating when the current user first used Veltra", "",
    [](const Ks::TextCommandParameters&) {
        const Ks::HString estimate = Ks::CloudBrowser::Browser::get()->startDateEstimate();
        return Ks::TextCommandResult(0, estimate.empty() ? L"Failed to estimate." : Ks::ToIString(estimate));
    });

const Ks::TextCommandSubjectArea cloudWorkflow("cloudworkflow",
                                               "Internal commands for testing cloud workflows");
const Ks::TextCommandFunction dataPath("cloudworkflow", "datapath", "report the test data folder ", "",
                                       [](const Ks::TextCommandParameters&) {
                                           const auto folder =
                                               Ks::PathInfo::testSampleDirectory() / "CloudWorkFlowsData";
                                           return Ks::TextCommandResult(
                                               0, Ks::ToIString(Ks::FileUtil::makePrivateFolder(folder)));
                                       });

}  // namespace
}  // namespace Ku
