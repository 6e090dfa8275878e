#pragma once

#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku {
class Area;
}

namespace Ku::Commands {

/// Hides the panel with projects and files.
class DashboardModeCloseCmdDef : public SimpleCommand {
public:
    DashboardModeCloseCmdDef();
    /// Hides the panel and stores that the user doesn't want it. Only add-ins that are developed elsewhere
    /// call this function and `DashboardModeOpenCmdDef::show`.
    static void hide(Area* area);

protected:
    void onUpdateInputControl(const CommandContext& context) override;
};

class DashboardModeOpenCmdDef : public SimpleCommand {
public:
    DashboardModeOpenCmdDef();
    static void show(Area* area);
};

}  // namespace Ku::Commands
