// Built-in tests of the history page. They take long, and are run only if their full names are given.

#include "Platform/Base/Test/UnitTest.h"
#include "UI/Client/Web/SingleTabBrowser.h"
#include "UI/Commands/CDE/CDEDataCollector.h"
#include "UI/Commands/Collaboration/Versions/HistoryWebController.h"
#include "UI/Commands/Collaboration/Versions/ShowHistoryController.h"

#include <QtCore/QScopeGuard>

namespace Ku {

namespace {

class HistoryTest : public Ks::UnitTest {
protected:
    explicit HistoryTest(const char* name)
        : UnitTest("CDE | Acceptance", name, "UI/Commands/History/UnitTests/CDEHistoryUnitTests", 0, {},
                   {Disable}) {}
};

class TestCDE_history_load_page : public HistoryTest {
public:
    TestCDE_history_load_page() : HistoryTest("CDE_history_load_page") {}

private:
    void run() override {
        // Uses the existing controller, since a second one would not get the messages of its page.
        HistoryWebController& controller = CDEHistoryMgr::get()->controller();
        controller.versionUrn("urn:varn.local:file:vf.sample1?version=5");
        const CDEModeGuard mode(&controller, CDEMode::unitTest);
        const auto close = qScopeGuard([&controller] { controller.hideDialog(); });
        controller.showDialog(true);
        const Ks::IString page = controller.cdeDef()->cdeId();
        Assert(!CDEDataCollector::get()->waitForLoadedContent(page).empty(), "!loadedContent.empty()");
        const auto divs = CDEDataCollector::get()->getParsedLoadedHtmlContents(page);
        Assert(!divs.empty(), "!divs.empty()");
        const auto rows = std::ranges::count_if(
            divs, [](const Ks::IString& text) { return text.find(L"descsample") != text.npos; });
        Assert(rows > 0, "rows.size()>0 => " + std::to_string(rows) + " > 0");
    }
};

class TestCDE_history_test_interface : public HistoryTest {
public:
    TestCDE_history_test_interface() : HistoryTest("CDE_history_test_interface") {}

private:
    void run() override {
        // Only the older page supports both opening and choosing entries.
        const Ks::Switch& optIn = Ks::Utility::isBrightwaterOptInEnabledHub;
        const bool wasOptedIn = optIn();
        optIn.set(false);
        const Ks::HString result = runPageTests();
        optIn.set(wasOptedIn);
        Assert(!result.empty(), "!jsTestResultString.empty()");
        for (const char* test : {"history.open", "history.chooseCommit", "history.setSelected"})
            Assert(Ks::JSONNode(result)[test]["status"].asBool(), test);
    }

    static Ks::HString runPageTests() {
        auto* const controller = ShowHistoryController::get();
        controller->setRequest({.appType = ShowHistoryController::appTypeChooseCommit});
        const CDEModeGuard mode(controller, CDEMode::normal);
        const WebBrowserSettings settings(controller->jsObjectIdentifier());
        SingleTabBrowser browser(&settings);
        Ks::IString address = controller->cdeDef()->pageUrl();
        const std::wstring_view index = L"index.html";
        if (const auto place = address.rfind(index); place != address.npos)
            address.replace(place, index.size(), L"ittest.html");
        browser.load(address + L"&tests=history");
        const Ks::IString page = controller->cdeDef()->cdeId();
        CDEDataCollector::get()->waitDataLoadFinish(page);
        return CDEDataCollector::get()->getInterfaceTestResult(page);
    }
};

TestCDE_history_load_page loadPage;
TestCDE_history_test_interface testInterface;

}  // namespace
}  // namespace Ku
