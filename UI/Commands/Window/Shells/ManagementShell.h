#pragma once

#include "UI/Client/Windows/Shell.h"

namespace Ku::Commands {

/// Shown in a window without open designs.
class ManagementShell : public Shell {
    KS_INTERFACE("Ku::Commands::ManagementShell", ManagementShell, Shell)
public:
    /// Makes the shell. For the first window, it first starts the cloud session. Returns null if the program
    /// is about to end, or if another start of the session is still running.
    static ManagementShell* make(ShellMgr* manager);

    const Ks::Resource* defaultLayout() const override;
    void onPreActivate(Shell* previous) override;
    void onPostActivate() override;
    void onPreDeactivate(Shell* next) override;

private:
    using Shell::Shell;
};

}  // namespace Ku::Commands
