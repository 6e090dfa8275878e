#include "UI/Commands/Dashboard/DataPanel.h"

#include "UI/Commands/Dashboard/MainDashboardController.h"

#include <QtWidgets/QWidget>

namespace Ku::Commands::DataPanel {

void showWaitCursor(bool show, const Ks::IString& text) {
    MainDashboardController::get()->showWaitCursor(show, text);
}

void showSpinnerOnFileOrFolder(bool show, const Ks::IString& itemId) {
    MainDashboardController::get()->showSpinnerOnFileOrFolder(show, itemId);
}

void sendJavascriptEventEncoded(const Ks::IString& name, const Ks::IString& json) {
    MainDashboardController::get()->sendJavascriptEventEncoded(name, json);
}

void activateProjectFilter() {
    const auto* panel = MainDashboardController::get();
    if (QWidget* widget = panel->browser() ? panel->browser()->getQWidget() : nullptr) {
        widget->activateWindow();
        widget->setFocus();
    }
    if (JavaScriptObject* page = panel->jsObject())
        page->sendJavascriptEvent(Ks::HString("ActivateProjectFilter"), "{}");
}

void startSwitchToOnlineIfAvailable() {
    MainDashboardController::startSwitchToOnlineIfAvailable();
}

Ks::HString getCurrentFolderUrn() {
    return MainDashboardController::getCurrentFolderUrn();
}

}  // namespace Ku::Commands::DataPanel
