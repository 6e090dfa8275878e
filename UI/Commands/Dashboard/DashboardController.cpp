/*
 * Keeps one page in a tab of a shared browser and adds that tab to the application bar. `browser`
 * has to be set before `launchTab`, which loads the page or activates its existing tab. The other
 * methods rely on `tabId_`, where 0 means that no page is loaded.
 */
#include "UI/Commands/Dashboard/DashboardController.h"

#include "Platform/Base/Log.h"
#include "UI/Client/Web/MultiTabBrowser.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Window/Shells/WebShell.h"

namespace Ku::Commands {

DashboardController::~DashboardController() {
    browser(nullptr);
}

void DashboardController::browser(MultiTabBrowser* browser) {
    if (browser == browser_)
        return;
    if (browser_)
        browser_->unsubscribe(this);
    // The id belongs to the old browser and would mean nothing in the new one.
    tabId_ = 0;
    browser_ = browser;
    // Subscribes even before a page is loaded, so that `browserDeleted` is always called.
    if (browser_)
        browser_->subscribe(this);
}

bool DashboardController::isActive() const {
    return isLoaded() && browser_->visible() && browser_->currentTabId() == tabId_;
}

JavaScriptObject* DashboardController::jsObject() const {
    return isLoaded() ? browser_->jsObject(tabId_) : nullptr;
}

std::uint64_t DashboardController::launchTab(const WebBrowserSettings* settings, const Ks::IString& url,
                                             const Ks::IString& name, Ks::ImageSetResource* icon) {
    if (!browser_ || !WorkspaceMgr::get()->activeWorkspace()) {
        Ks::appLog(Ks::LogType::warning, "A page can't get its tab without a browser and a window");
        return 0;
    }
    WebShell::ensureWebShell(nullptr);
    // A tab id alone doesn't prove that the tab still exists, so its script object is asked for.
    // Without one, the page is loaded again and gets a new id.
    if (jsObject())
        browser_->activateTab(tabId_);
    else
        tabId_ = browser_->load(url, settings);
    if (const WebTabEventHandler handler(browser_, tabId_, {}); tabId_)
        ApplicationBar::get()->addTab(icon, name, &handler, closable());
    return tabId_;
}

}  // namespace Ku::Commands
