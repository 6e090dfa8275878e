#pragma once

#include "UI/Client/Windows/Shell.h"

namespace Ks {
class Asset;
}

namespace Ku {

/// The shells of one window.
class ShellMgr {
public:
    explicit ShellMgr(Workspace* workspace) : workspace_(workspace) {}
    ~ShellMgr();

    Workspace* workspace() const { return workspace_; }
    /// In the order in which they were added.
    std::vector<Shell*> shells() const;
    /// The first shell of a class, or null.
    template <class T>
    T* find() const {
        for (Shell* shell : shells()) {
            if (T* found = Ks::query<T>(shell))
                return found;
        }
        return nullptr;
    }
    /// Takes ownership.
    Shell* add(Shell* shell);
    /// Deactivates the shell and returns it. The caller owns it from now on.
    Shell* remove(Shell* shell);

    Shell* activeShell() const { return active_; }
    /// The new shell is active before the old one is deactivated.
    void activeShell(Shell* shell);
    /// Activates the shell for a window without designs. This shell may then open the home tab or a new
    /// design. The first call also starts the cloud session. If that start is still running, or was given up
    /// because the program is about to end, no shell is active afterwards.
    void activateDefaultShell();
    Shell* defaultAssetShell();
    Shell* defaultAssetShellForAsset(Ks::Asset* asset);

private:
    Workspace* const workspace_;
    std::vector<std::unique_ptr<Shell>> shells_;
    Shell* active_ = nullptr;
};

}  // namespace Ku
