/*
 * Owns a window's shells and keeps at most one of them active. Handlers of workspace events supply
 * the default shells, which are added to the list before use. A switch calls the hooks of the
 * shells involved and fires events.
 */
#include "UI/Client/Windows/ShellMgr.h"

#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Windows/Workspace.h"

namespace Ku {

ShellEventSource* ShellEventSource::get() {
    static auto* instance = new ShellEventSource;
    return instance;
}

ShellMgr::~ShellMgr() {
    activeShell(nullptr);
    // The shell added last goes first. `destroy()` calls `remove()` again, which then finds
    // nothing to do.
    while (!shells_.empty())
        remove(shells_.back().get())->destroy();
}

std::vector<Shell*> ShellMgr::shells() const {
    std::vector<Shell*> list;
    for (const auto& shell : shells_)
        list.push_back(shell.get());
    return list;
}

Shell* ShellMgr::add(Shell* shell) {
    // A shell already in the list is not stored again, since two owners would delete it twice.
    if (shell &&
        std::none_of(shells_.begin(), shells_.end(), [&](const auto& own) { return own.get() == shell; }))
        shells_.emplace_back(shell);
    return shell;
}

Shell* ShellMgr::remove(Shell* shell) {
    if (shell == active_)
        activeShell(nullptr);
    const auto found =
        std::find_if(shells_.begin(), shells_.end(), [&](const auto& own) { return own.get() == shell; });
    if (found == shells_.end())
        return shell;
    // Released first, since `erase()` would otherwise delete the shell that the caller is to own.
    static_cast<void>(found->release());
    shells_.erase(found);
    return shell;
}

// From A to B, the order is: B's `onPreActivate()`, the change of `active_`, A's two deactivation
// hooks and its event, then B's `onPostActivate()` and its event. If a handler activates C on the
// way, the nested call completes that switch and the outer one stops at its next check.
void ShellMgr::activeShell(Shell* shell) {
    if (shell == active_)
        return;
    Shell* const previous = active_;
    if (shell)
        shell->onPreActivate(previous);
    active_ = shell;
    if (previous) {
        previous->onPreDeactivate(shell);
        previous->onPostDeactivate();
        ShellEvent left(previous, Ks::Event::after);
        ShellEventSource::get()->fireDeactivated(left);
    }
    // A handler may have activated another shell.
    if (!shell || shell != active_)
        return;
    shell->onPostActivate();
    if (shell != active_)
        return;
    ShellEvent entered(shell, Ks::Event::after);
    ShellEventSource::get()->fireActivated(entered);
    CommandDefinitionMgr::get()->invalidate();
}

void ShellMgr::activateDefaultShell() {
    WorkspaceShellEvent event(workspace_);
    WorkspaceEventSource::get()->fireDefaultShell(event);
    // If no handler has supplied a shell, this deactivates the current one.
    activeShell(add(event.shell()));
}

Shell* ShellMgr::defaultAssetShell() {
    WorkspaceShellEvent event(workspace_);
    WorkspaceEventSource::get()->fireDefaultAssetShell(event);
    return add(event.shell());
}

Shell* ShellMgr::defaultAssetShellForAsset(Ks::Asset* asset) {
    WorkspaceShellEvent event(workspace_, asset);
    WorkspaceEventSource::get()->fireDefaultAssetShellForAsset(event);
    return event.shell() ? add(event.shell()) : defaultAssetShell();
}

}  // namespace Ku
