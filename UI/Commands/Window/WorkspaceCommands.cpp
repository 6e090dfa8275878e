/*
 * Declares the commands that move between the workspaces of the active design: to the next, to the
 * previous, and back to the one from which the present one was entered. Cycling is handed to the
 * registered ActivateEnvironmentCmdDef, which does the switching. Returning reads the session's
 * active environment state and asks the design's shell to go back. That command also listens for
 * activated environments to keep its button text current.
 */
#include "UI/Client/Commands/ActivateEnvironmentCommand.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Windows/IAssetShell.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SharedWorkflows.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

namespace {

/// Declares a command that changes to the next or previous workspace of the active design.
CommandDeclaration cycle(const Ks::HString& direction, void (ActivateEnvironmentCmdDef::*step)()) {
    // The direction goes into the id, the text command and the visible name: "Forward" gives
    // "CycleWorkspacesForwardCommand".
    const Ks::HString name = "CycleWorkspaces" + direction;
    return {.id = name + "Command",
            .name = localizedString(name + "Command", "Cycle Workspaces " + direction),
            .icon = Resources::Open(),
            .textCommand = {name + "Cmd", "<asset_type> Cycle Workspaces " + direction + ".", "%s%s"},
            .groups = {CommandGroup::BaseGroup, CommandGroup::DocumentGroup},
            .applies = [](const CommandContext& context) { return context.assetSession(); },
            .run =
                [step] {
                    // Found by id at each run. The cast gives null if no definition is registered
                    // under the id or if it has another type, and the command then does nothing.
                    auto* const switcher = dynamic_cast<ActivateEnvironmentCmdDef*>(
                        CommandDefinitionMgr::get()->findCommandDefinitionById(
                            ActivateEnvironmentCmdDef::info()->key()));
                    if (switcher)
                        (switcher->*step)();
                }};
}

// The two entries differ only in the direction and in the member function that cycle() calls on
// the switcher.
const SimpleCommands cycling{
    {"CycleWorkspacesForwardCmdDef",
     [] { return cycle("Forward", &ActivateEnvironmentCmdDef::activateNextWorkspace); }},
    {"CycleWorkspacesBackwardCmdDef",
     [] { return cycle("Backward", &ActivateEnvironmentCmdDef::activatePreviousWorkspace); }},
};

// Gives null without a session, without an active state, or if that state has nothing to return
// to. It doubles as the command's test, so null disables the command.
EnvironmentState* returnState(const CommandContext& context) {
    const AssetSession* const session = context.assetSession();
    const EnvironmentState* const state = session ? session->activeEnvironmentState() : nullptr;
    return state ? state->returnState() : nullptr;
}

void goBack(const CommandContext& context) {
    AssetSession* const session = context.assetSession();
    // A shell is looked up only if there is a session, so a non-null shell also means that session
    // can be used in the call below.
    if (IAssetShell* const shell =
            session ? SharedWorkflows::activeAssetShell(session->asset(), -1) : nullptr)
        shell->seamlessReturn(session->activeEnvironmentState());
}

}  // namespace

/// Returns to the workspace from which the present one was entered. The button has that workspace's name.
class ReturnToEnvironmentCmdDef : public SimpleCommand, private EnvironmentEventSite {
public:
    ReturnToEnvironmentCmdDef()
        : SimpleCommand(
              {.id = "ReturnToEnvironmentCommand",
               .name = localizedString("ReturnToEnvironmentCommand", "Return to Previous Workspace"),
               .icon = Resources::Return(),
               .textCommand = {"ReturnToEnvironmentCmd", "Return environment"},
               .readonly = false,
               .applies = returnState,
               .run = goBack}) {
        // Subscribed so that environmentActivated() can rename the button after a change of
        // workspace.
        EnvironmentEventSource::get()->subscribe(this);
    }

protected:
    void onUpdateInputControl(const CommandContext& context) override {
        const EnvironmentState* const previous = returnState(context);
        // Without a workspace to return to there is no name to show, so the button keeps its
        // present text.
        if (!previous)
            return;
        // %1% stands for the workspace's name: one called Design gives "Return to Design
        // Workspace".
        const Ks::IString text =
            localizedString("ReturnToEnvironmentCommandFormat", "Return to %1% Workspace",
                            previous->environmentDefinition()->info()->name());
        changeAppearance(text, Resources::Return(), text);
    }

private:
    // The event's content is not needed, since the update reads the return state afresh from the
    // active context.
    void environmentActivated(EnvironmentEvent&) override {
        updateInputControl(CommandContext::activeContext(CommandContext::programCode));
    }
};
KU_ADDIN_MEMBER(ReturnToEnvironmentCmdDef);

}  // namespace Ku::Commands
