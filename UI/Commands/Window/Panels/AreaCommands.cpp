/*
 * Runs the commands that show or hide a layout area: the definition holds the area's name and the
 * direction, and each command reads both when it executes.
 */
#include "UI/Commands/Window/Panels/AreaCommands.h"

#include "UI/Client/Layout/Layout.h"
#include "UI/Client/Windows/Workspace.h"

namespace Ku::Commands {

AreaCmdDef::AreaCmdDef(Info* info, const Ks::UniqueString* areaName, bool shows)
    : CommandDefinition(info, true), areaName_(areaName), shows_(shows) {
    joinCommandGroup(CommandGroup::BaseGroup);
    readonly(true);
}

std::unique_ptr<CommandBase> AreaCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<AreaCmd>(this, context);
}

void AreaCmd::onExecute(Ks::Status&) {
    const auto* definition = static_cast<AreaCmdDef*>(commandDefinition());
    auto* const workspaces = WorkspaceMgr::get();
    // Prefers the workspace of the command's own session; the active one is only the fallback.
    Workspace* const own = workspaces->workspace(assetSession());
    LayoutUtil::setAreaVisibility(own ? own : workspaces->activeWorkspace(), definition->areaName(),
                                  definition->shows());
}

}  // namespace Ku::Commands
