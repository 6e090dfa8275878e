/*
 * Opens the picker in which the user chooses where the selected items go. The definition describes
 * the command and creates a `MoveDocumentsCmd` for each run, whose `onExecute` passes the items on
 * to the picker. Nothing is moved in this code itself.
 */
#include "Platform/Data/Cloud/Aggregator.h"
#include "UI/Client/Framework/Command.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

class MoveDocumentsCmd : public Command {
public:
    MoveDocumentsCmd(CommandDefinition* definition, const CommandContext& context)
        : Command(definition, context) {
        repeatable(false);
    }

protected:
    // The items stay the JSON text that the page gave and aren't parsed here. The `true` asks for
    // a move instead of a copy, and the empty last argument names no folder to start in.
    void onExecute(Ks::Status&) override {
        const Ks::IString items = commandContext().argumentAsString("datasets");
        if (auto* const questions = Ks::CloudBrowser::Aggregator::get()->getUIHelperInterface())
            questions->showCopyMoveDialog(localizedString("QTDestinationsDlg_MoveTo", "Move to"), true,
                                          Ks::ToHString(items), {});
    }
};

}  // namespace

/// Moves items of a project to a place that the user chooses. Pages name the items; menus don't show the
/// command.
class MoveDocumentsCmdDef : public CommandDefinition {
public:
    MoveDocumentsCmdDef() : CommandDefinition(info(), true) {
        scriptable(false);
        joinCommandGroup(CommandGroup::DocumentGroup);
        joinCommandGroup(CommandGroup::BaseGroup);
        joinCommandGroup(CommandGroup::DebugGroup);
    }
    static Info* info() {
        // Being static, the object outlives the call, so the pointer given to the base class stays
        // valid. The name is localized once, at the first call.
        static Info info{L"MoveDocumentsCommand", localizedString("MoveDocumentsCommand", "Move documents"),
                         Resources::Save()};
        return &info;
    }

protected:
    bool onIsVisible(const CommandContext*) const override { return false; }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<MoveDocumentsCmd>(this, context);
    }
};

KU_ADDIN_MEMBER(MoveDocumentsCmdDef);

}  // namespace Ku::Commands
