/*
 * Makes the asset shell available as a command, as a text command and as a call from Python. The
 * text command names the command by its id and passes on a session, which `bringToFront` then
 * makes current in its workspace.
 */
#include "Platform/Base/Python.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SessionArgument.h"
#include "UI/Commands/Support/SharedWorkflows.h"
#include "UI/Commands/Support/SimpleCommand.h"
#include "UI/Commands/Window/Shells/AssetShell.h"

namespace Ku::Commands {

namespace {

// Looks at the window of the context's session. A shell without any open design doesn't count, as
// there would be nothing to show.
bool showsDesigns(const CommandContext& context) {
    Workspace* const workspace = WorkspaceMgr::get()->workspace(context.assetSession());
    const AssetShell* const shell = workspace ? findAssetShell(workspace->shellManager()) : nullptr;
    return shell && !shell->assetSessions().empty();
}

void bringToFront(const CommandContext& context) {
    // The session to show comes from the command's argument and can differ from the context's
    // session, which `showsDesigns` uses.
    Ks::Object* const session = context.argument(CommandContext::assetSessionArgumentName());
    SharedWorkflows::setCurrentAssetSessionForWorkspace(Ks::query<AssetSession>(session));
}

}  // namespace

/// Shows an open design in its window.
struct AssetShellCmdDef : SimpleCommand {
    AssetShellCmdDef()
        : SimpleCommand({.id = "AssetShellCommand",
                         .name = localizedString("AssetShellCommand", "Asset Shell"),
                         .icon = Resources::AssetShell(),
                         .groups = {CommandGroup::ShellGroup, CommandGroup::BaseGroup},
                         .applies = showsDesigns,
                         .run = bringToFront}) {}
};
KU_ADDIN_MEMBER(AssetShellCmdDef);

// The id has to be the same as in `AssetShellCmdDef`.
static const KuCommandsTextCommand assetShellText{"AssetShellCmd", "<AssetSession> Activate asset shell.",
                                                  L"AssetShellCommand", "", sessionArgument};
// Built from `assetShellText`, so it has to be defined after it.
static const Ks::PythonTextCommandInfo assetShellCall(assetShellText,
                                                      {.arguments = "s", .keywords = {"asset"}});

}  // namespace Ku::Commands
