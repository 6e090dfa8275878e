#include "UI/Commands/Window/Shells/WebShell.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/OptionGroups.h"
#include "UI/Client/Dialogs/ToolTip.h"
#include "UI/Client/Framework/InputEvents.h"
#include "UI/Client/Web/MultiTabBrowser.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/HomeTab/SingleBrowserHomeTabController.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

ShellMgr* activeShellManager() {
    Workspace* const workspace = WorkspaceMgr::get()->activeWorkspace();
    return workspace ? workspace->shellManager() : nullptr;
}

void log(const char* text) {
    Ks::appLog(Ks::LogType::detail, std::string("[WebShell] ") + text);
}

}  // namespace

WebShell* WebShell::make(ShellMgr* manager, HomeTabBaseController* controller) {
    return new WebShell(manager, controller);
}

WebShell::~WebShell() {
    for (const auto& [area, control] : std::exchange(controls_, {}))
        control->destroy();
}

WebShell* WebShell::findWebShell(const ShellMgr* manager) {
    return manager ? manager->find<WebShell>() : nullptr;
}

WebShell* WebShell::activeWebShell() {
    return findWebShell(activeShellManager());
}

bool WebShell::isWebShellActive() {
    const ShellMgr* manager = activeShellManager();
    return manager && manager->activeShell() && manager->activeShell() == findWebShell(manager);
}

bool WebShell::ensureWebShell(HomeTabBaseController* controller) {
    ShellMgr* const manager = activeShellManager();
    if (!manager)
        return false;
    WebShell* shell = findWebShell(manager);
    const bool isNew = !shell;
    if (isNew) {
        log("Creating new WebShell.");
        shell = make(manager, controller);
        manager->add(shell);
    }
    if (manager->activeShell() != shell) {
        log("Activating WebShell.");
        manager->activeShell(shell);
        if (shell->baseController())
            shell->baseController()->onActivate();
    }
    return isNew;
}

bool WebShell::isZeroDocSupported() {
    return Ks::GeneralOptionGroup::isZeroDocSupported();
}

// ---- browsers for the layout

WebBrowser* WebShell::browser(const char* area) const {
    const auto found = controls_.find(Ks::UniqueString::find(area));
    return found != controls_.end() ? found->second->browser() : nullptr;
}

bool WebShell::canCreateWebControl(Area*, const Ks::UniqueString* name) const {
    for (const char* own : {"HomePanel", "ContentPanel", "HomeTab"}) {
        if (name->name() == own)
            return true;
    }
    return name->name() == "MainDashboard" && HomeTabUtility::isHomeTabDataPanelEnabled();
}

WebControl* WebShell::createWebControl(Area* area, QWidget* parent) {
    if (!area)
        return nullptr;
    if (const auto found = controls_.find(area->name()); found != controls_.end()) {
        if (found->second->getQWidget()) {
            found->second->visible(true);
            return found->second;
        }
        // The window has destroyed the widget.
        found->second->destroy();
        controls_.erase(found);
    }
    const bool isDashboard = area->name()->name() == "MainDashboard";
    WebControl* const control = isDashboard   ? createDashboard(area, parent)
                                : controller_ ? controller_->createWebControl(this, parent, area->name())
                                              : nullptr;
    if (control)
        controls_[area->name()] = control;
    return control;
}

/// The layout calls this when the data panel is opened.
WebControl* WebShell::createDashboard(Area* area, QWidget* parent) {
    auto* const controller = SingleBrowserHomeTabController::get(HomeTabMode::DataPanel);
    WebControl* const control = controller->createWebControl(this, parent, area->name());
    // The same smallest size as in `MainDashboardController`. Otherwise the layout would make the panel too
    // low beside other panels.
    control->getQWidget()->setMinimumSize(280, 260);
    controller->launch();
    return control;
}

void WebShell::destroyWebControl(WebControl* control) {
    const bool isOwn = std::any_of(controls_.begin(), controls_.end(),
                                   [&](const auto& entry) { return entry.second == control; });
    if (!isOwn)
        return;
    // Only hides the control, since the layout shows it again when it is needed.
    control->visible(false);
    control->arrangementArea(nullptr);
}

// ---- the window's shell

const Ks::Resource* WebShell::defaultLayout() const {
    return Resources::UDAWebShellLayout(HomeTabSelectionUtility::isOnSingleBrowser());
}

void WebShell::onPreDelete() {
    log("WebShell is being destroyed.");
}

void WebShell::onPreActivate(Shell* previous) {
    cacheName("WEB");
    if (auto* window = qobject_cast<QWidget*>(qObject(workspaceWindow())))
        window->setFocus();
    Shell::onPreActivate(previous);
}

void WebShell::onPostActivate() {
    showArrangement();
    if (auto* bar = ApplicationBar::get(-1))
        bar->setStyle(1);
    Shell::onPostActivate();
}

void WebShell::onPreDeactivate(Shell* next) {
    Shell::onPreDeactivate(next);
    if (controller_)
        controller_->onDeactivate();
    workspaceWindow()->arrangementManager()->remove(arrangement());
}

void WebShell::onPostDeactivate() {
    log("WebShell has been deactivated.");
    Shell::onPostDeactivate();
}

void WebShell::onKeyPressed(KeyEvent& event) {
    KeyEventSource::get()->fireKeyPress(event);
}

// ---- tabs

bool WebTabEventHandler::isEqual(const TabEventHandlerBase* other) const {
    const auto* page = dynamic_cast<const WebTabEventHandler*>(other);
    return page && page->browser_ == browser_ && page->id_ == id_;
}

void WebTabEventHandler::onActivate() {
    WebShell* const shell = WebShell::activeWebShell();
    if (!shell)
        return;
    HomeTabBaseController* const controller = shell->baseController();
    shell->shellManager()->activeShell(shell);
    if (controller)
        controller->onActivate();
}

void WebTabEventHandler::onToolTipRequested(const QRect& tab, bool show) {
    if (!show)
        return ToolTip::get()->hide();
    const Ks::Rect2 place({tab.left(), tab.top()}, {tab.right(), tab.bottom()});
    ToolTip::get()->show(Ks::Strings::sanitizeName(title_), place, {{ToolTip::delay, 500}});
}

}  // namespace Ku::Commands
