/*
 * Reloads the data panel's page and switches it between the installed page and another address,
 * which the panel's controller keeps. Production installations disregard such an address when
 * pageUrl() reports the page, and overridePage() doesn't allow-list it there.
 */
#include "UI/Commands/Dashboard/Scripting/PanelPage.h"

#include "Platform/Base/ApplicationOptions.h"
#include "Platform/Base/OperationContext.h"
#include "UI/Client/Web/FrameworkJavaScriptHandler.h"
#include "UI/Commands/Dashboard/MainDashboardController.h"

namespace Ku::Commands::Scripting {

void reloadPanel() {
    auto* const panel = MainDashboardController::get();
    // A panel that wasn't ready may not be open at all, so only a ready one is waited for, for at
    // most 20 seconds or until its browser is gone.
    const bool wasReady = panel->isDashboardReady();
    panel->reload();
    if (wasReady)
        Ks::waitUnlessClosing([panel] { return panel->isDashboardReady() || !panel->browser(); }, 20'000);
}

Ks::IString pageUrl() {
    const Ks::IString other = MainDashboardController::getDashboardOfflineUrlOptionValue();
    return other.empty() || Ks::ApplicationOptions::isProductionConfig()
               ? MainDashboardController::mainDashboardOfflineUrl()
               : other;
}

void overridePage(const Ks::IString& page) {
    const QString text = Ks::toQString(page);
    // A plain path has no scheme, so it is turned into a file URL.
    const QUrl url = text.startsWith('/') ? QUrl::fromLocalFile(text) : QUrl(text);
    if (!page.empty() && !Ks::ApplicationOptions::isProductionConfig()) {
        // The page also needs its sibling folder: for /a/data-panel/x.html that is /a/common/.
        for (const QUrl& place : {url, url.resolved(QUrl("../common/"))})
            FrameworkJavaScriptHandler::get()->addAllowListedPageUrl(place.toString().toStdWString());
    }
    MainDashboardController::get()->mainDashboardOfflineUrl(url.toString(QUrl::FullyEncoded).toStdWString());
}

}  // namespace Ku::Commands::Scripting
