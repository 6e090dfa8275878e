/*
 * Defines a command that makes the asset shell of the context's session show the asset session
 * given as an argument.
 */
#include "UI/Client/Windows/IAssetShell.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Support/SessionArgument.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

void switchAsset(const CommandContext& context) {
    // The query gives null if the argument isn't an asset session.
    auto* const target =
        Ks::query<AssetSession>(context.argument(CommandContext::assetSessionArgumentName()));
    auto* const shell = Ks::query<IAssetShell>(WorkspaceMgr::get()->shell(context.assetSession()));
    // Without a target or a shell, the command does nothing and reports nothing.
    if (target && shell)
        shell->setCurrentAssetSession(target);
}

bool hasArguments(const CommandContext& context) {
    // Tells only whether there are arguments at all. Their type is checked when the command runs.
    return !context.argumentMap().empty();
}

}  // namespace

/// Makes the shell of the current design show another asset.
struct SwitchAssetCmdDef : SimpleCommand {
    SwitchAssetCmdDef()
        : SimpleCommand(
              {.id = "SwitchAssetCommand",
               .name = localizedString("SwitchAssetCommand", "Switch Asset"),
               .textCommand = {"SwitchAssetCmd", "<AssetSession> Switch Asset.", "%s", sessionArgument},
               .readonly = false,
               .undisturbing = true,
               .applies = hasArguments,
               .run = switchAsset}) {}
};
KU_ADDIN_MEMBER(SwitchAssetCmdDef);

}  // namespace Ku::Commands
