#pragma once

#include "UI/Client/Windows/Shell.h"

namespace Ku::Commands {

/// What a window shows while no design is open in it.
class ManagementShell : public Shell {
    KS_INTERFACE("Ku::Commands::ManagementShell", ManagementShell, Shell)
public:
    /// Starts the session first; null when there will be none.
    static ManagementShell* make(ShellMgr* manager);

    const Ks::Resource* defaultLayout() const override;
    void onPreActivate(Shell* previous) override;
    void onPostActivate() override;
    void onPreDeactivate(Shell* next) override;

private:
    using Shell::Shell;
};

}  // namespace Ku::Commands
