#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/Flags.h"
#include "UI/Client/Web/WebBrowser.h"
#include "UI/Commands/HomeTab/SingleBrowserHomeTabController.h"
#include "UI/Commands/Window/Shells/WebShell.h"

namespace Ku::Commands {

bool HomeTabSelectionUtility::isHomeTabEnabled() {
    // TODO(home tab): not for users whose hubs are those of other products.
    return true;
}

bool HomeTabSelectionUtility::isHomeTabShown() {
    return WebShell::isWebShellActive();
}

void HomeTabSelectionUtility::showHomeTab(bool force) {
    if (!force && !isHomeTabEnabled())
        return;
    auto* controller = SingleBrowserHomeTabController::get();
    controller->isLaunched() ? void(WebShell::ensureWebShell(controller)) : controller->launch();
}

void HomeTabSelectionUtility::reloadUDAHomeTab() {
    if (WebBrowser* const browser = SingleBrowserHomeTabController::get()->homeTab()->webBrowser())
        browser->reload();
}

void HomeTabSelectionUtility::hubSwitchCancelled() {
    SingleBrowserHomeTabController::get()->hubSwitchCancelled();
}

bool HomeTabUtility::isHomeTabDataPanelEnabled() {
    return !Ks::ApplicationOptions::isProductionConfig() &&
           Ks::FlagsManager::get()->isOn("data-hometab-inside-datapanel", false);
}

}  // namespace Ku::Commands
