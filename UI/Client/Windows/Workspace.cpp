#include "UI/Client/Windows/Workspace.h"

#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Client/Windows/IAssetShell.h"

namespace Ku {

WorkspaceEventSource* WorkspaceEventSource::get() {
    static auto* instance = new WorkspaceEventSource;
    return instance;
}

Workspace::Workspace(std::unique_ptr<WorkspaceWindow> window, int index)
    : window_(std::move(window)), index_(index), shells_(this) {}

WorkspaceMgr* WorkspaceMgr::get() {
    static auto* instance = new WorkspaceMgr;
    return instance;
}

Workspace* WorkspaceMgr::create() {
    int index = 0;
    while (findByIndex(index))
        ++index;
    workspaces_.emplace_back(new Workspace(WorkspaceWindow::takeOrMake(index), index));
    Workspace* workspace = workspaces_.back().get();
    WorkspaceShellEvent created(workspace);
    WorkspaceEventSource::get()->fireCreate(created);
    workspace->window()->show();
    workspace->shellManager()->activateDefaultShell();
    workspace->window()->applicationStarting(false);
    return workspace;
}

void WorkspaceMgr::close(Workspace* workspace) {
    // Looks for the window after each step, since handlers may open and close windows, this one too.
    const auto find = [&] {
        return std::ranges::find(workspaces_, workspace, &std::unique_ptr<Workspace>::get);
    };
    if (find() != workspaces_.end())
        workspace->shellManager()->activeShell(nullptr);
    if (find() == workspaces_.end())
        return;
    WorkspaceShellEvent closed(workspace);
    WorkspaceEventSource::get()->fireClose(closed);
    const auto found = find();
    if (found == workspaces_.end())
        return;
    // Destroyed only after it has left the list, since its destructor may run code that searches the list.
    const std::unique_ptr<Workspace> gone = std::move(*found);
    workspaces_.erase(found);
}

void WorkspaceMgr::closeAll() {
    while (!workspaces_.empty())
        close(workspaces_.back().get());
}

Workspace* WorkspaceMgr::activeWorkspace() const {
    return findByIndex(-1);
}

Workspace* WorkspaceMgr::findByIndex(int index) const {
    const int wanted = index < 0 ? SessionMgr::activeSessionMgrIndex() : index;
    for (const auto& workspace : workspaces_) {
        if (workspace->windowIndex() == wanted)
            return workspace.get();
    }
    return nullptr;
}

Workspace* WorkspaceMgr::workspace(const AssetSession* session) const {
    return session ? findByIndex(session->workspaceIndex()) : nullptr;
}

Shell* WorkspaceMgr::shell(const AssetSession* session) const {
    Workspace* const place = workspace(session);
    if (!place)
        return nullptr;
    for (Shell* shell : place->shellManager()->shells()) {
        const auto* designs = Ks::query<IAssetShell>(shell);
        if (designs && designs->has(session))
            return shell;
    }
    return nullptr;
}

void WorkspaceMgr::showOverlay(bool show, int window) {
    if (const Workspace* workspace = findByIndex(window))
        workspace->window()->dim(show);
}

}  // namespace Ku
