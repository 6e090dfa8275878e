#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Test/UnitTest.h"
#include "Platform/Base/VDPWrapper.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Support/AnalyticsMgr.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Help/Guide/GuideWindows.h"
#include "UI/Commands/Help/Guide/MockInsights.h"
#include "UI/Commands/Help/Guide/VeltraGuideController.h"

namespace Ku::Commands {

namespace {

using Availability = GuideLoader::Availability;

VeltraGuideController& guide() {
    return *VeltraGuideController::get();
}

UIBaseOptionGroup& options() {
    return *UIBaseOptionGroup::get();
}

void goOnline(bool online) {
    auto* const controller = Ks::OnlineStatusController::get();
    if (online != controller->isOnline())
        online ? controller->goOnline(Ks::OnlineStateChangeReason::eManual)
               : controller->goOffline(Ks::OnlineStateChangeReason::eManual);
}

void switchFlags(bool insights, bool panel) {
    Ks::FlagsManager::get()->set(guideFeatureFlag, insights);
    Ks::FlagsManager::get()->set("common-veltra-guide", panel);
}

/// Switches the guide on. The destructor restores all settings that a test may have changed.
class SavedState {
public:
    SavedState() {
        InsightsManager::get()->guideDisabled(false);
        switchFlags(true, true);
    }
    ~SavedState() {
        guide().hideFirstCloseNotification();
        guide().loader().availability(availability_);
        goOnline(online_);
        guide().loader().setDevMode(false);
        Ks::VDPWrapper::get()->enableInsight(insightsEnabled_);
        Ks::GeneralOptionGroup::get()->userIntent(intent_);
        InsightsManager::get()->guideDisabled(disabled_);
        options().showGuidePanel(wanted_);
        options().guidePanelVisible(shown_);
        options().showGuideFirstCloseNotification(hints_);
        options().guideNotificationCount(count_);
        switchFlags(insightsFlag_, panelFlag_);
        guide().visible(shown_);
    }

private:
    const bool online_ = Ks::OnlineStatusController::get()->isOnline();
    const Availability availability_ = guide().loader().availability();
    const bool insightsEnabled_ = Ks::VDPWrapper::get()->isInsightsEnabled();
    const bool insightsFlag_ = Ks::FlagsManager::get()->isOn(guideFeatureFlag);
    const bool panelFlag_ = Ks::FlagsManager::get()->isOn("common-veltra-guide");
    const std::uint32_t intent_ = Ks::GeneralOptionGroup::get()->userIntent();
    const bool disabled_ = InsightsManager::get()->guideDisabled();
    const bool wanted_ = options().showGuidePanel(), shown_ = options().guidePanelVisible();
    const bool hints_ = options().showGuideFirstCloseNotification();
    const int count_ = options().guideNotificationCount();
};

class GuideTest : public Ks::UnitTest {
public:
    GuideTest(const char* name, void (*body)(GuideTest&))
        : UnitTest("VeltraGuide", name, __FILE__), body_(body) {}
    using UnitTest::Assert;

private:
    void run() override {
        // Going online would upload what the user holds back.
        if (Ks::NetworkOptionGroup::get()->workInManualOfflineMode())
            return Warning("This test goes online, but you have chosen to work offline.");
        const SavedState saved;
        body_(*this);
    }
    void (*const body_)(GuideTest&);
};

Ks::IString urlWhen(bool online, Availability availability) {
    goOnline(online);
    guide().loader().availability(availability);
    return guide().loader().guideUrl();
}

bool isLocalPage(const Ks::IString& address, const Ks::IString& content) {
    return address.ends_with(L"Guide/Offline/offline.html?content=" + content);
}

bool wantsGuideWith(std::uint32_t intent, bool before) {
    options().showGuidePanel(before);
    Ks::GeneralOptionGroup::get()->userIntent(intent);
    guide().adjustPanelsToUserIntent();
    return options().showGuidePanel();
}

void closePanel() {
    options().showGuidePanel(true);
    PanelEvent event(guidePalette);
    PanelEventSource::get()->firePanelClosed(event);
}

void showsAndHides(GuideTest& test) {
    test.Assert(guide().firstCloseNotificationVisible(), "fg->firstCloseNotificationVisible()==true");
    guide().hideFirstCloseNotification();
    test.Assert(!guide().firstCloseNotificationVisible(), "fg->firstCloseNotificationVisible()==false");
}

Ks::IString errorCodeIn(const Ks::IString& html) {
    Ks::IString callbackResult = L"NONE";
    WebBrowserErrorCollector collector;
    collector.setCallback([&](const Ks::IString& code) { callbackResult = code; });
    collector.onGetHtmlContent("JSON_OBJ_ID", html);
    return callbackResult;
}

void enableInsightsOnUserIdChange(GuideTest& test) {
    auto* const service = Ks::VDPWrapper::get();
    goOnline(false);
    service->zephyroId({});
    service->enableInsight(false);
    test.Assert(!service->isInsightsEnabled(), "VDPWrapper::get()->isInsightsEnabled()==false");
    AnalyticsMgr::get()->updateUserId();
    test.Assert(service->isInsightsEnabled(), "VDPWrapper::get()->isInsightsEnabled()==true");
}

void feedbackSurvey(GuideTest& test) {
    FeedbackSurvey& survey = *FeedbackSurvey::get();
    const Ks::IString url = guide().loader().guideUrl() + L"&feedbackMode=true&insightId=TEST_ID";
    survey.showSurvey(L"TEST_TITLE", url);
    test.Assert(survey.surveyUrl() == url, "survey.surveyURL() == url");
    survey.setSize(100, 200);
    test.Assert(survey.surveyContainer()->width() == 100, "survey.surveyContainer()->size().width()==100");
    test.Assert(survey.surveyContainer()->height() == 200, "survey.surveyContainer()->size().height()==200");
    survey.showDialog();
    test.Assert(survey.surveyContainer()->isVisible(), "survey.surveyContainer()->isVisible()==true");
    survey.closeSurvey();
    test.Assert(!survey.surveyContainer()->isVisible(), "survey.surveyContainer()->isVisible()==false");
    // Deletes the dialog, so that the next survey doesn't have this title.
    survey.destroyDialog();
}

GuideTest tests[] = {
    {"TestUrlOffline",
     [](GuideTest& test) {
         test.Assert(isLocalPage(urlWhen(false, Availability::available), L"offline"),
                     "Guide should return offline url");
     }},
    {"TestUrlLoading",
     [](GuideTest& test) {
         test.Assert(isLocalPage(urlWhen(true, Availability::undetermined), L"loading"),
                     "Guide should return url to loading page");
     }},
    {"TestUrlError",
     [](GuideTest& test) {
         test.Assert(isLocalPage(urlWhen(true, Availability::unavailable), L"error"),
                     "Guide should return url to error state");
     }},
    {"TestUrlOnline",
     [](GuideTest& test) {
         test.Assert(urlWhen(true, Availability::available).starts_with(GuideLoader::configuredGuideUrl()),
                     "Guide should return online url");
     }},
    {"TestUrlDevmode",
     [](GuideTest& test) {
         guide().loader().setDevMode(true);
         const Ks::IString url = urlWhen(true, Availability::available);
         test.Assert(url.starts_with(GuideLoader::configuredGuideUrl()), "Guide should return online url");
         test.Assert(url.find(L"&devMode=true") != Ks::IString::npos, "Url should have devMode on");
     }},
    {"TestAdjustPanelsToUserIntentDefault",
     [](GuideTest& test) {
         test.Assert(wantsGuideWith(Ks::GeneralOptionGroup::eDesign, false),
                     "Ku::UIBaseOptionGroup::get()->showGuidePanel()==true");
     }},
    {"TestAdjustPanelsToUserIntentElectronic",
     [](GuideTest& test) {
         test.Assert(!wantsGuideWith(Ks::GeneralOptionGroup::eElectronics, true),
                     "Ku::UIBaseOptionGroup::get()->showGuidePanel()==false");
     }},
    {"TestPanelClosedVisibility",
     [](GuideTest& test) {
         closePanel();
         test.Assert(!guide().visible(), "fg->visible()==false");
         test.Assert(!options().showGuidePanel(), "Ku::UIBaseOptionGroup::get()->showGuidePanel()==false");
     }},
    {"TestFirstCloseNotificationOpensOnPanelClosed",
     [](GuideTest& test) {
         options().showGuideFirstCloseNotification(true);
         closePanel();
         showsAndHides(test);
     }},
    {"TestFirstCloseNotificationShowAndHide",
     [](GuideTest& test) {
         guide().showFirstCloseNotification();
         showsAndHides(test);
     }},
    {"TestFirstCloseNotificationOnDoneClicked",
     [](GuideTest& test) {
         options().showGuideFirstCloseNotification(true);
         GuideFirstCloseNotification notification(Utility::UI::topLevelWidget());
         test.Assert(notification.isVisible(), "notification.isVisible()");
         notification.onDoneClicked();
         test.Assert(!options().showGuideFirstCloseNotification(),
                     "Ku::UIBaseOptionGroup::get()->showGuideFirstCloseNotification()==false");
     }},
    {"IPMContractTest",
     [](GuideTest& test) {
         const Ks::HString payload = mockInsights(false);
         test.Assert(!payload.empty(), "bfs::exists(jsonPayload)");
         test.Assert(guide().tips().insightCallbackFuntion(payload.c_str()) == 0, "res==0");
         InsightsManager::get()->removeInsight("mock-1");
     }},
    {"TestEnableInsightsOnUserIdChange", enableInsightsOnUserIdChange},
    {"TestFeedbackSurvey", feedbackSurvey},
    {"TestWebBrowserErrorCollectorYieldErrorCode",
     [](GuideTest& test) {
         test.Assert(errorCodeIn(L"<div>\"errorCode\": \"TEST_ERROR_CODE\"</div>") == L"TEST_ERROR_CODE",
                     "callbackResult == L\"TEST_ERROR_CODE\"");
     }},
    {"TestWebBrowserErrorCollectorYieldNothingWhileNoError",
     [](GuideTest& test) {
         test.Assert(errorCodeIn(L"<div> no errors </div>").empty(), "callbackResult.empty()");
     }},
};

}  // namespace
}  // namespace Ku::Commands
