/*
 * Runs the home tab's web shell and the command that switches between open browser pages through
 * the program's own workspace and command managers. The fixture holds the commands add-in for the
 * length of a test, and closes the home tab and the windows afterwards because their managers are
 * shared between tests. Pages load in their own time, so a test waits for the browser's state
 * before it checks what depends on it.
 */
#include "UI/Commands/Window/Shells/WebShell.h"

#include "Platform/Data/Cloud/OfflineFileCache.h"
#include "Tests/Support/TestSupport.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Web/MultiTabBrowser.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/AddIn/CommandsAddIn.h"
#include "UI/Commands/Dashboard/MainDashboardController.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/HomeTab/SingleBrowserHomeTabController.h"

using namespace Ku;
using namespace Ku::Commands;

namespace {

class WebShells : public ::testing::Test {
protected:
    // This body runs before the member addIn is destroyed, so the add-in still exists while the
    // windows close.
    ~WebShells() override {
        SingleBrowserHomeTabController::get()->forceClose();
        WorkspaceMgr::get()->closeAll();
    }
    static bool isAvailable(const wchar_t* id) {
        const auto* definition = CommandDefinitionMgr::get()->findCommandDefinitionById(id);
        // An unknown id also gives false. The later check that GoBackwardCommand becomes available
        // shows that its earlier absence was not a misspelt id.
        return definition && definition->isAvailable(CommandContext::activeContext(CommandContext::menu));
    }
    const std::unique_ptr<Ks::IUIAddIn> addIn = makeCommandsAddIn();
};

}  // namespace

TEST_F(WebShells, TheHomeTabIsShownAndKeepsItsPage) {
    EXPECT_FALSE(WebShell::isWebShellActive());
    EXPECT_FALSE(WebShell::ensureWebShell(nullptr)) << "there is no window yet that could show the home tab";
    Workspace* const workspace = WorkspaceMgr::get()->create();
    ASSERT_TRUE(HomeTabSelectionUtility::isHomeTabShown());
    WebShell* const shell = WebShell::activeWebShell();
    WebBrowser* const browser = shell->homeTabBrowser();
    ASSERT_TRUE(browser);
    EXPECT_TRUE(browser->visible());
    Tests::waitUntil([&] { return browser->loaded(); });
    EXPECT_NE(browser->currentUrl().find(L"veltra-home-tab"), Ks::IString::npos);

    // Comparing the pointers afterwards shows that the same shell and browser come back, not new
    // ones with a fresh page.
    workspace->shellManager()->activeShell(nullptr);
    EXPECT_FALSE(HomeTabSelectionUtility::isHomeTabShown());
    HomeTabSelectionUtility::showHomeTab(true);
    EXPECT_EQ(WebShell::activeWebShell(), shell);
    EXPECT_EQ(shell->homeTabBrowser(), browser);

    EXPECT_TRUE(isAvailable(L"RefreshCommand"));
    EXPECT_FALSE(isAvailable(L"GoBackwardCommand"));
    // A second page gives the history something to go back to; the command's availability is
    // checked only once the browser reports it.
    browser->load(L"about:blank");
    Tests::waitUntil([&] { return browser->canGoBack(); });
    EXPECT_TRUE(isAvailable(L"GoBackwardCommand"));
    Tests::run(L"Commands.Start GoBackwardCommand");
    Tests::waitUntil([&] { return browser->canGoForward(); });
}

TEST_F(WebShells, OpenPagesAreFoundByNumbersThatAreNeverTrusted) {
    WorkspaceMgr::get()->create();
    MultiTabBrowser browser;
    const auto first = browser.load(L"about:blank"), second = browser.createTab(L"about:blank", nullptr);
    const auto show = [](std::uint64_t tab, std::uintptr_t where) {
        Tests::run(L"Commands.Start CurrentlyOpenPagesCommand TabIdentifier string::" + std::to_wstring(tab) +
                   L" MultiTabBrowser string::" + std::to_wstring(where));
    };
    const auto address = reinterpret_cast<std::uintptr_t>(&browser);
    // Both calls name the same tab and differ only in the address. Eight bytes off, it is not the
    // start of the browser, and the first tab must stay current.
    show(second, address + 8);
    EXPECT_EQ(browser.currentTabId(), first);
    show(second, address);
    EXPECT_EQ(browser.currentTabId(), second);
}
