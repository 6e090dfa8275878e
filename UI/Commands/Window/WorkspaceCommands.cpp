#include "UI/Client/Commands/ActivateEnvironmentCommand.h"
#include "UI/Client/Framework/FunctionCommand.h"
#include "UI/Client/Sessions/AssetSession.h"
#include "UI/Client/Windows/IAssetShell.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SharedWorkflows.h"

#include <boost/format.hpp>

namespace Ku::Commands {

namespace {

using Step = void (ActivateEnvironmentCmdDef::*)();

/// Goes through the workspaces of the active design.
class CycleWorkspacesCmdDef : public FunctionCommandDefinition {
public:
    CycleWorkspacesCmdDef(Info* info, Step step)
        : FunctionCommandDefinition(
              info, [](const CommandContext& context) { return context.assetSession() != nullptr; },
              [step](const CommandContext&, Ks::Status&) {
                  auto* const switcher = dynamic_cast<ActivateEnvironmentCmdDef*>(
                      CommandDefinitionMgr::get()->findCommandDefinitionById(
                          ActivateEnvironmentCmdDef::info()->key()));
                  if (switcher)
                      (switcher->*step)();
              }) {
        joinCommandGroup(CommandGroup::DocumentGroup);
    }
};

EnvironmentState* returnState(const CommandContext& context) {
    const AssetSession* const session = context.assetSession();
    const EnvironmentState* const state = session ? session->activeEnvironmentState() : nullptr;
    return state ? state->returnState() : nullptr;
}

}  // namespace

class CycleWorkspacesForwardCmdDef : public CycleWorkspacesCmdDef {
public:
    CycleWorkspacesForwardCmdDef()
        : CycleWorkspacesCmdDef(info(), &ActivateEnvironmentCmdDef::activateNextWorkspace) {}
    static Info* info() {
        static Info info{L"CycleWorkspacesForwardCommand",
                         localizedString("CycleWorkspacesForwardCommand", "Cycle Workspaces Forward"),
                         Resources::Open()};
        return &info;
    }
};

class CycleWorkspacesBackwardCmdDef : public CycleWorkspacesCmdDef {
public:
    CycleWorkspacesBackwardCmdDef()
        : CycleWorkspacesCmdDef(info(), &ActivateEnvironmentCmdDef::activatePreviousWorkspace) {}
    static Info* info() {
        static Info info{L"CycleWorkspacesBackwardCommand",
                         localizedString("CycleWorkspacesBackwardCommand", "Cycle Workspaces Backward"),
                         Resources::Open()};
        return &info;
    }
};

/// Goes back to the workspace from which the present one was entered, and says which that is.
class ReturnToEnvironmentCmdDef : public FunctionCommandDefinition, private EnvironmentEventSite {
public:
    ReturnToEnvironmentCmdDef()
        : FunctionCommandDefinition(
              info(), [](const CommandContext& context) { return returnState(context) != nullptr; },
              [](const CommandContext& context, Ks::Status&) {
                  AssetSession* const session = context.assetSession();
                  IAssetShell* const shell =
                      session ? SharedWorkflows::activeAssetShell(session->asset(), -1) : nullptr;
                  if (shell)
                      shell->seamlessReturn(session->activeEnvironmentState());
              }) {
        readonly(false);
        EnvironmentEventSource::get()->subscribe(this);
    }
    static Info* info() {
        static Info info{L"ReturnToEnvironmentCommand",
                         localizedString("ReturnToEnvironmentCommand", "Return to Previous Workspace"),
                         Resources::Return()};
        return &info;
    }

protected:
    void onUpdateInputControl(const CommandContext& context) override {
        const EnvironmentState* const previous = returnState(context);
        if (!previous)
            return;
        const Ks::IString format =
            localizedString("ReturnToEnvironmentCommandFormat", "Return to %1% Workspace");
        const Ks::IString text =
            (boost::wformat(format) % previous->environmentDefinition()->info()->name()).str();
        changeAppearance(text, Resources::Return(), text);
    }

private:
    void environmentActivated(EnvironmentEvent&) override {
        updateInputControl(CommandContext::activeContext(CommandContext::programCode));
    }
};

KU_ADDIN_MEMBER(CycleWorkspacesForwardCmdDef);
KU_ADDIN_MEMBER(CycleWorkspacesBackwardCmdDef);
KU_ADDIN_MEMBER(ReturnToEnvironmentCmdDef);

static const KuCommandsTextCommand cycleForward{"CycleWorkspacesForwardCmd",
                                                "<asset_type> Cycle Workspaces Forward.",
                                                CycleWorkspacesForwardCmdDef::info(), "%s%s"};
static const KuCommandsTextCommand cycleBackward{"CycleWorkspacesBackwardCmd",
                                                 "<asset_type> Cycle Workspaces Backward.",
                                                 CycleWorkspacesBackwardCmdDef::info(), "%s%s"};
static const KuCommandsTextCommand returnToEnvironment{"ReturnToEnvironmentCmd", "Return environment",
                                                       ReturnToEnvironmentCmdDef::info()};

}  // namespace Ku::Commands
