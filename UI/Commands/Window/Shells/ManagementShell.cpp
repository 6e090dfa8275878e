#include "UI/Commands/Window/Shells/ManagementShell.h"

#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/ShellMgr.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/Cloud/Session/CloudSessionManager.h"
#include "UI/Commands/FirstLaunch/FirstLaunchMgr.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/StepLog.h"

namespace Ku::Commands {

ManagementShell* ManagementShell::make(ShellMgr* manager) {
    SessionMgr::get(-1, true);
    // The first window starts the session. No shell is made if the program is about to end or another start
    // is still running.
    if (SessionMgr::primarySessionMgrActive() && !CloudSessionManager::get()->startSessionUntilHubReady())
        return nullptr;
    return new ManagementShell(manager);
}

const Ks::Resource* ManagementShell::defaultLayout() const {
    return Resources::ManagementShellLayout();
}

void ManagementShell::onPreActivate(Shell* previous) {
    cacheName("MGMT");
    Shell::onPreActivate(previous);
}

void ManagementShell::onPostActivate() {
    constexpr char slowStep[] = "\t\t\tPERF: onPostActivate %d %.5f";
    StepLog log("\t\t\t\tPERF: onPostActivate START", "\t\t\t\tPERF: onPostActivate END");
    WorkspaceWindow* const window = workspaceWindow();
    if (window->applicationStarting() && window->minimized())
        window->activateWindow();
    log.quickStep(slowStep, 160);
    // This may show the home tab or a new design instead of this shell. Then nothing more has to be done.
    FirstLaunchMgr::get()->zeroDocLaunch(false, false);
    if (shellManager()->activeShell() != this)
        return;
    showArrangement();
    log.quickStep(slowStep, 170);
    Shell::onPostActivate();
}

void ManagementShell::onPreDeactivate(Shell* next) {
    Shell::onPreDeactivate(next);
    workspaceWindow()->arrangementManager()->remove(arrangement());
}

}  // namespace Ku::Commands
