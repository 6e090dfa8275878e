#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"

#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Shells/ManagementShell.h"

namespace Ku::Commands {

bool HomeTabSelectionUtility::isHomeTabEnabled() {
    // TODO(home tab): not for users whose hubs are those of other products.
    return true;
}

bool HomeTabSelectionUtility::isHomeTabShown() {
    Workspace* const workspace = WorkspaceMgr::get()->activeWorkspace();
    return workspace && Ks::query<ManagementShell>(workspace->shellManager()->activeShell());
}

void HomeTabSelectionUtility::showHomeTab(bool force) {
    Workspace* const workspace = WorkspaceMgr::get()->activeWorkspace();
    if (workspace && (force || isHomeTabEnabled()))
        workspace->shellManager()->activateDefaultShell();
}

}  // namespace Ku::Commands
