#include "UI/Commands/HomeTab/SingleBrowserHomeTabController.h"

#include "Platform/Base/Utility.h"
#include "UI/Client/Windows/ApplicationBar.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/CDE/CDEDataCollector.h"
#include "UI/Commands/CDE/CDEMgr.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Window/Shells/WebShell.h"

namespace Ku::Commands {

SingleBrowserHomeTabController* SingleBrowserHomeTabController::get(HomeTabMode mode) {
    static SingleBrowserHomeTabController inTab(HomeTabMode::HomeTab);
    if (mode == HomeTabMode::HomeTab || !HomeTabUtility::isHomeTabDataPanelEnabled())
        return &inTab;
    static SingleBrowserHomeTabController inPanel(HomeTabMode::DataPanel);
    return &inPanel;
}

void SingleBrowserHomeTabController::launch() {
    if (std::exchange(launched_, true))
        return;
    if (mode_ == HomeTabMode::HomeTab) {
        CDEMgr::get().loadFromLocalCache();
        WebShell::ensureWebShell(this);
    }
    homeTab_.loadUrl();
    loaded_ = activated_ = true;
    // TODO(home tab): news of uploads, documents, hubs and options for the page.
}

void SingleBrowserHomeTabController::onActivate() {
    currentActivatedMode = mode_;
    activated_ = true;
    homeTab_.setActive(true);
    if (auto* bar = ApplicationBar::get(-1))
        bar->currentIndex(-1);
    WorkspaceWindow::updateTitleOfAllWindows({});
}

void SingleBrowserHomeTabController::onDeactivate() {
    activated_ = false;
    homeTab_.setActive(false);
}

WebControl* SingleBrowserHomeTabController::createWebControl(WebControlFactory* factory, QWidget* parent,
                                                             const Ks::UniqueString* area) {
    if (area->name() != "HomeTab" && area->name() != "MainDashboard")
        return nullptr;
    WebBrowserSettings settings(homeTab_.jsObjectIdentifier());
    settings.webLogConsole = int(homeTab_.cdeDef()->webLogConsole());
    WebControl* const control = WebControl::make(factory, &settings, parent, true);
    homeTab_.setWebBrowser(control->browser());
    if (loaded_)
        homeTab_.loadUrl();
    return control;
}

void SingleBrowserHomeTabController::hubSwitchCancelled() {
    if (launched_)
        HomeTabSelectionUtility::reloadUDAHomeTab();
}

void SingleBrowserHomeTabController::forceClose() {
    if (!std::exchange(launched_, false))
        return;
    loaded_ = false;
    homeTab_.setWebBrowser(nullptr);
    if (WebShell* shell = WebShell::activeWebShell())
        shell->destroy();
}

// TODO(home tab): the side and content panels, where the home tab has browsers of its own for them.
static const Ks::Initializer registerForTests(
    [] {
        CDEDataCollector::get()->registerPage(L"veltra-home-tab", [] {
            HomeTab* const page = SingleBrowserHomeTabController::get()->homeTab();
            page->setActive(true);
            return page;
        });
    },
    "HomeTabForTests");

}  // namespace Ku::Commands
