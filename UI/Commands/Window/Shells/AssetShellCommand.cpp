#include "UI/Client/Framework/Command.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Support/SessionTextCommand.h"
#include "UI/Commands/Support/SharedWorkflows.h"
#include "UI/Commands/Window/Shells/AssetShell.h"

namespace Ku::Commands {

/// Brings an open design to the front of its window.
class AssetShellCmdDef : public CommandDefinition {
public:
    AssetShellCmdDef() : CommandDefinition(info(), true) {
        joinCommandGroup(CommandGroup::ShellGroup);
        joinCommandGroup(CommandGroup::BaseGroup);
        readonly(true);
    }
    static Info* info() {
        static Info info{L"AssetShellCommand", localizedString("AssetShellCommand", "Asset Shell"),
                         Resources::AssetShell()};
        return &info;
    }

protected:
    class AssetShellCmd : public Command {
    public:
        AssetShellCmd(CommandDefinition* definition, const CommandContext& context)
            : Command(definition, context) {
            repeatable(false);
        }

    protected:
        void onExecute(Ks::Status&) override {
            Ks::Object* const session = commandContext().argument(CommandContext::assetSessionArgumentName());
            SharedWorkflows::setCurrentAssetSessionForWorkspace(Ks::query<AssetSession>(session));
        }
    };

    bool onIsApplicable(const CommandContext* context) const override {
        Workspace* const workspace =
            context ? WorkspaceMgr::get()->workspace(context->assetSession()) : nullptr;
        const AssetShell* const shell = workspace ? findAssetShell(workspace->shellManager()) : nullptr;
        return shell && !shell->assetSessions().empty();
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<AssetShellCmd>(this, context);
    }
};

KU_ADDIN_MEMBER(AssetShellCmdDef);

static const SessionTextCommand assetShell{"AssetShellCmd", "<AssetSession> Activate asset shell.",
                                           AssetShellCmdDef::info()};

}  // namespace Ku::Commands
