#pragma once

#include "UI/Client/Windows/ShellMgr.h"
#include "UI/Client/Windows/WorkspaceWindow.h"

namespace Ku {

class AssetSession;

/// A window with its shells. What users call a workspace, such as Render, is an `EnvironmentDefinition`.
class Workspace {
public:
    ShellMgr* shellManager() { return &shells_; }
    WorkspaceWindow* window() const { return window_.get(); }
    int windowIndex() const { return index_; }
    bool isPrimaryWindow() const { return index_ == 0; }

private:
    friend class WorkspaceMgr;
    Workspace(std::unique_ptr<WorkspaceWindow> window, int index);
    std::unique_ptr<WorkspaceWindow> window_;
    const int index_;
    /// Declared after the window and so destroyed before it: shells remove their panels from the window.
    ShellMgr shells_;
};

class WorkspaceMgr {
public:
    static WorkspaceMgr* get();

    /// Makes the workspace of the next window, shows the window and activates its default shell.
    Workspace* create();
    void close(Workspace* workspace);
    /// Closes all windows, before the program ends.
    void closeAll();

    Workspace* activeWorkspace() const;
    Workspace* primaryWorkspace() const { return findByIndex(0); }
    /// -1 means the active one.
    Workspace* findByIndex(int index) const;
    Workspace* workspace(const AssetSession* session) const;
    /// The shell that shows a design, or null.
    Shell* shell(const AssetSession* session) const;
    const std::vector<std::unique_ptr<Workspace>>& workspaces() const { return workspaces_; }
    /// Dims a window while something modal lies over it.
    void showOverlay(bool show, int window = -1);

private:
    std::vector<std::unique_ptr<Workspace>> workspaces_;
};

/// Asks for a shell that a window needs, or reports that a window was created, closed or activated.
class WorkspaceShellEvent : public Ks::Event {
public:
    explicit WorkspaceShellEvent(Workspace* workspace, Ks::Asset* asset = nullptr)
        : asset(asset), workspace_(workspace) {}
    Workspace* workspace() const { return workspace_; }
    Shell* shell() const { return shell_; }
    void shell(Shell* shell) { shell_ = shell; }
    Ks::Asset* asset;

private:
    Workspace* workspace_;
    Shell* shell_ = nullptr;
};

class WorkspaceEventSite : public Ks::EventSite {
public:
    virtual void workspaceDefaultShell(WorkspaceShellEvent&) {}
    virtual void workspaceDefaultAssetShell(WorkspaceShellEvent&) {}
    virtual void workspaceDefaultAssetShellForAsset(WorkspaceShellEvent&) {}
    virtual void workspaceCreate(WorkspaceShellEvent&) {}
    virtual void workspaceClose(WorkspaceShellEvent&) {}
    virtual void activeWindowChanged(WorkspaceShellEvent&) {}
};

class WorkspaceEventSource : public Ks::EventSource<WorkspaceEventSite> {
    using Site = WorkspaceEventSite;

public:
    static WorkspaceEventSource* get();
    void fireDefaultShell(WorkspaceShellEvent& event) { fire(&Site::workspaceDefaultShell, event); }
    void fireDefaultAssetShell(WorkspaceShellEvent& event) { fire(&Site::workspaceDefaultAssetShell, event); }
    void fireDefaultAssetShellForAsset(WorkspaceShellEvent& event) {
        fire(&Site::workspaceDefaultAssetShellForAsset, event);
    }
    void fireCreate(WorkspaceShellEvent& event) { fire(&Site::workspaceCreate, event); }
    void fireClose(WorkspaceShellEvent& event) { fire(&Site::workspaceClose, event); }
    void fireActiveWindowChanged(WorkspaceShellEvent& event) { fire(&Site::activeWindowChanged, event); }
};

}  // namespace Ku
