#pragma once

#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Framework/Info.h"

namespace Ku {
class Area;
}

namespace Ku::Commands {

/// Hides the panel with projects and files.
class DashboardModeCloseCmdDef : public CommandDefinition {
public:
    DashboardModeCloseCmdDef();
    static Info* info();
    /// Remembers the wish, and hides the panel. The caller updates the area.
    static void hide(Area* area);

protected:
    bool onIsApplicable(const CommandContext* context) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
    void onUpdateInputControl(const CommandContext& context) override;
};

class DashboardModeOpenCmdDef : public CommandDefinition {
public:
    DashboardModeOpenCmdDef();
    static Info* info();
    static void show(Area* area);

protected:
    bool onIsApplicable(const CommandContext* context) const override;
    bool onIsVisible(const CommandContext* context) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
};

}  // namespace Ku::Commands
