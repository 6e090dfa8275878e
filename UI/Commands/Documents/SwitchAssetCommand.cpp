#include "UI/Client/Framework/Command.h"
#include "UI/Client/Windows/IAssetShell.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/SessionTextCommand.h"

namespace Ku::Commands {

namespace {

class SwitchAssetCmd : public Command {
public:
    SwitchAssetCmd(CommandDefinition* definition, const CommandContext& context)
        : Command(definition, context) {
        repeatable(false);
    }

protected:
    ECommandType onCommandType() const override { return undisturbing; }
    void onExecute(Ks::Status&) override {
        auto* const target =
            Ks::query<AssetSession>(commandContext().argument(CommandContext::assetSessionArgumentName()));
        auto* const shell = Ks::query<IAssetShell>(WorkspaceMgr::get()->shell(assetSession()));
        if (target && shell)
            shell->setCurrentAssetSession(target);
    }
};

}  // namespace

/// Has the shell of the current design show another one.
class SwitchAssetCmdDef : public CommandDefinition {
public:
    SwitchAssetCmdDef() : CommandDefinition(info(), true) { joinCommandGroup(CommandGroup::BaseGroup); }
    static Info* info() {
        static Info info{L"SwitchAssetCommand", localizedString("SwitchAssetCommand", "Switch Asset")};
        return &info;
    }

protected:
    bool onIsApplicable(const CommandContext* context) const override {
        return context && !context->argumentMap().empty();
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<SwitchAssetCmd>(this, context);
    }
};

KU_ADDIN_MEMBER(SwitchAssetCmdDef);

static const SessionTextCommand switchAsset{"SwitchAssetCmd", "<AssetSession> Switch Asset.",
                                            SwitchAssetCmdDef::info(), "%s"};

}  // namespace Ku::Commands
