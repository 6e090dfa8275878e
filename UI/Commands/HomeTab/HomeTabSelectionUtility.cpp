#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"

#include "UI/Client/Windows/Workspace.h"

namespace Ku::Commands {

bool HomeTabSelectionUtility::isHomeTabEnabled() {
    // TODO(home tab): not for users whose hubs are those of other products.
    return true;
}

void HomeTabSelectionUtility::showHomeTab(bool force) {
    Workspace* const workspace = WorkspaceMgr::get()->activeWorkspace();
    if (workspace && (force || isHomeTabEnabled()))
        workspace->shellManager()->activateDefaultShell();
}

}  // namespace Ku::Commands
