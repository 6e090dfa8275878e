#include "Platform/Base/OperationContext.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Cloud/OnlineStatusUIEvents.h"
#include "UI/Commands/Cloud/CloudSessionManager.h"

namespace {

using Ks::BaseAuth;
using Ks::OnlineState;

/// A started session of the person at this machine.
class Session : public testing::Test, protected Ks::CloudFileStoreEventSite, protected Ku::OnlineStatusUIEventSite {
protected:
    void SetUp() override {
        Ks::Test::TestMgr::get()->setMockLogin(2);
        Ks::CloudFileStoreEventSource::get()->subscribe(this);
        Ku::OnlineStatusUIEventSource::get()->subscribe(this);
    }
    void TearDown() override { session->logOut(false); }

    void start() {
        ASSERT_TRUE(session->startSessionUntilHubReady());
        ASSERT_TRUE(BaseAuth::isGlobalInstanceAuthenticated());
        Tests::waitUntil([&] { return state() != OnlineState::eUnknown; });
    }
    static OnlineState state() { return Ks::OnlineStatusController::get()->onlineState(); }

    void hubReady(Ks::CloudFileStoreEvent&) override { heard.emplace_back("hub"); }
    void sessionReady(Ks::CloudFileStoreEvent&) override { heard.emplace_back("session"); }
    void iconStatusChanged(Ku::StatusIconChangeEvent& event) override { icon = event.iconStatus(); }

    Ku::CloudSessionManager* session = Ku::CloudSessionManager::get();
    std::vector<std::string> heard;
    int icon = 0;
};

TEST_F(Session, SignsInFindsTheHubAndGoesOnline) {
    start();
    EXPECT_EQ(heard, (std::vector<std::string>{"hub", "session"}));
    EXPECT_EQ(state(), OnlineState::eOnline);
    EXPECT_EQ(icon, Ku::StatusIconChangeEvent::online);
    EXPECT_TRUE(Ks::OfflineFileCache::get()->hasTeamHub());
    const auto hub = Ks::CloudBrowser::Browser::get()->currentTenant();
    ASSERT_TRUE(hub);
    EXPECT_EQ(session->getCurrentLoquoHubUrl(), Ks::ToIString(hub->hubUrl()));

    EXPECT_TRUE(session->logOut(false));
    EXPECT_FALSE(BaseAuth::isGlobalInstanceAuthenticated());
    EXPECT_FALSE(Ks::OperationContext::isOperationActive(Ks::OperationContext::eUserLoggingOut));
}

TEST_F(Session, TroubleShowsItsIconAndPassesByItself) {
    using Icon = Ku::StatusIconChangeEvent;
    start();
    const struct {
        const wchar_t* begin;
        const wchar_t* end;
        int icon;
    } troubles[] = {
        {L"Service.Cable out", L"Service.Cable in", Icon::offlineConnectivity},
        {L"Service.Health outage", L"Service.Health good", Icon::offlineOutage},
        {L"Service.Health maintenance", L"Service.Health good", Icon::offlineMaintenance},
        {L"Service.Breaker Wip open", L"Service.Breaker Wip closed", Icon::offlineCircuitBreaker},
        {L"KuCommands.WorkOffline 1", L"KuCommands.WorkOffline 0", Icon::offlineManual},
    };
    for (const auto& trouble : troubles) {
        Tests::run(trouble.begin);
        Tests::waitUntil([&] { return state() == OnlineState::eOffline; });
        EXPECT_EQ(icon, trouble.icon) << Ks::ToHString(trouble.begin);
        Tests::run(trouble.end);
        Tests::waitUntil([&] { return state() == OnlineState::eOnline; });
        EXPECT_EQ(icon, Icon::online) << Ks::ToHString(trouble.end);
    }
}

TEST_F(Session, TheWishToWorkOfflineOutlastsOtherReasons) {
    start();
    Tests::run(L"KuCommands.WorkOffline 1");
    Tests::run(L"Service.Cable out");
    Tests::run(L"Service.Cable in");
    Tests::waitUntil([] { return Ks::Application::get()->tasks()->empty(); });
    EXPECT_EQ(state(), OnlineState::eOffline);
    EXPECT_EQ(icon, Ku::StatusIconChangeEvent::offlineManual);
    EXPECT_TRUE(Ks::NetworkOptionGroup::get()->workInManualOfflineMode());
    Tests::run(L"KuCommands.WorkOffline 0");
    EXPECT_FALSE(Ks::NetworkOptionGroup::get()->workInManualOfflineMode());
}

TEST_F(Session, AServiceThatIsAwayAtTheStartLeavesAUsableProgram) {
    start();
    session->logOut(false);
    Ks::OfflineFileCache::get()->offlineStatus(0);
    for (const wchar_t* trouble : {L"Store.Answers failing 0 hubs", L"Store.Answers nonsense 0 hubs"}) {
        Tests::run(trouble);
        EXPECT_TRUE(session->startSessionUntilHubReady()) << Ks::ToHString(trouble);
        EXPECT_TRUE(BaseAuth::isGlobalInstanceAuthenticated()) << Ks::ToHString(trouble);
        EXPECT_TRUE(Ks::CloudBrowser::Browser::get()->currentTenant()) << Ks::ToHString(trouble);
        EXPECT_TRUE(Ks::OfflineFileCache::get()->hasTeamHub()) << "what was known stays";
        Tests::run(L"Store.Answers good");
        session->logOut(false);
    }
}

}  // namespace
