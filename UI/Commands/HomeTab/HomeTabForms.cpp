/*
 * Creates the home tab controllers on first use and hands out web controls for the named areas of
 * a window: one page for a single browser, or a left and a right panel. A static initializer also
 * registers the three pages by id, each with a lookup that yields the page only while the matching
 * layout is in use.
 */
#include "Platform/Base/Utility.h"
#include "UI/Commands/CDE/CDEDataCollector.h"
#include "UI/Commands/HomeTab/HomeTabController.h"
#include "UI/Commands/HomeTab/HomeTabUtility.h"
#include "UI/Commands/HomeTab/SingleBrowserHomeTabController.h"

namespace Ku::Commands {

namespace {

void registerPage(const wchar_t* id, bool isOfSingleBrowser, HomeTabPage* (*page)()) {
    CDEDataCollector::get()->registerPage(id, [=]() -> CDEWebController* {
        // For the layout that isn't in use the lookup ends before `page()` runs, so it neither
        // creates that controller nor activates its page.
        if (isOfSingleBrowser != HomeTabSelectionUtility::isOnSingleBrowser())
            return nullptr;
        page()->setActive(true);
        return page();
    });
}

const Ks::Initializer registerForTests("HomeTabForTests", [] {
    registerPage(L"veltra-home-tab", true,
                 []() -> HomeTabPage* { return SingleBrowserHomeTabController::get()->homeTab(); });
    registerPage(L"veltra-side-panel", false,
                 []() -> HomeTabPage* { return &HomeTabController::get().leftPanel(); });
    registerPage(L"veltra-content-panel", false,
                 []() -> HomeTabPage* { return &HomeTabController::get().rightPanel(); });
});

}  // namespace

SingleBrowserHomeTabController* SingleBrowserHomeTabController::get(HomeTabMode mode) {
    static SingleBrowserHomeTabController inTab(HomeTabMode::HomeTab);
    // The controller for the tab also answers requests for the data panel while that panel is
    // disabled, so the result is never null. The setting is read at each call, so the same mode
    // can give another controller later.
    if (mode == HomeTabMode::HomeTab || !HomeTabUtility::isHomeTabDataPanelEnabled())
        return &inTab;
    static SingleBrowserHomeTabController inPanel(HomeTabMode::DataPanel);
    return &inPanel;
}

WebControl* SingleBrowserHomeTabController::createWebControl(WebControlFactory* factory, QWidget* parent,
                                                             const Ks::UniqueString* area) {
    if (area->name() != "HomeTab" && area->name() != "MainDashboard")
        return nullptr;
    return HomeTabBaseController::createWebControl(homeTab_, "Home Tab", factory, parent);
}

HomeTabController& HomeTabController::get() {
    static HomeTabController controller;
    return controller;
}

WebControl* HomeTabController::createWebControl(WebControlFactory* factory, QWidget* parent,
                                                const Ks::UniqueString* area) {
    if (area->name() == "HomePanel")
        return HomeTabBaseController::createWebControl(leftPanel_, "Left Panel", factory, parent);
    if (area->name() == "ContentPanel")
        return HomeTabBaseController::createWebControl(rightPanel_, "Right Panel", factory, parent);
    return nullptr;
}

}  // namespace Ku::Commands
