/*
 * Turns a CommandDeclaration into a command that the framework can list, query and run.
 * SimpleCommand hands the texts and flags to the framework when it is constructed and answers
 * later queries from its stored declaration. For each run it creates a DeclaredCommand, which
 * calls the declared action.
 */
#include "UI/Commands/Support/SimpleCommand.h"

#include "UI/Client/Framework/FunctionCommand.h"

namespace Ku::Commands {

namespace {

class DeclaredCommand : public Command, public IStackingCategory {
public:
    DeclaredCommand(CommandDefinition* definition, const CommandContext& context,
                    const CommandDeclaration& declaration)
        : Command(definition, context), declaration_(declaration) {
        repeatable(declaration.repeatable);
        reportable(declaration.reportable);
        isReportV2(!declaration.domainIntent.empty());
        domainIntent(declaration.domainIntent);
    }

protected:
    ECommandType onCommandType() const override {
        return declaration_.undisturbing ? undisturbing : ordinary;
    }
    EStackingBehavior onStackingBehavior() const override {
        return declaration_.stacking == StackingCategory::noCategory ? endsOthers : pausesOthers;
    }
    StackingCategory onStackingCategory() const override { return declaration_.stacking; }
    void onExecute(Ks::Status& status) override { declaration_.run(commandContext(), status); }

private:
    // Refers to the declaration inside the SimpleCommand that created this command, so that
    // definition must outlive the run.
    const CommandDeclaration& declaration_;
};

bool holds(const CommandDeclaration::Condition& condition, const CommandContext* context) {
    // An empty condition counts as true. Without a context from the caller, the active one for a
    // menu is used.
    return !condition || condition(context ? *context : CommandContext::activeContext(CommandContext::menu));
}

}  // namespace

// Bases are initialized before members, so the info is filled from the parameter before the last
// initializer moves it away. The body must therefore read `declaration_`, not `declaration`.
SimpleCommand::SimpleCommand(CommandDeclaration declaration)
    : DeclaredInfo{{Ks::ToIString(declaration.id), declaration.name, declaration.icon, declaration.tooltip,
                    declaration.shortcut}},
      CommandDefinition(&declaredInfo),
      declaration_(std::move(declaration)) {
    for (const CommandGroup group : declaration_.groups)
        joinCommandGroup(group);
    readonly(declaration_.readonly);
    scriptable(declaration_.scriptable);
    requiresConnection(declaration_.requiresConnection);
    if (const auto& text = declaration_.textCommand; !text.name.empty())
        textCommand_ =
            std::make_unique<KuCommandsTextCommand>(text.name, text.help, id(), text.format, text.arguments);
}

bool SimpleCommand::onIsApplicable(const CommandContext* context) const {
    return holds(declaration_.applies, context);
}

bool SimpleCommand::onIsVisible(const CommandContext* context) const {
    return holds(declaration_.visible, context);
}

bool SimpleCommand::onAddToContextMenu(const CommandContext* context) const {
    return declaration_.inContextMenuIf ? holds(declaration_.inContextMenuIf, context)
                                        : declaration_.inContextMenu;
}

std::unique_ptr<CommandBase> SimpleCommand::onCreateCommand(const CommandContext& context) {
    return declaration_.run && !isRefusedInPlace(*this)
               ? std::make_unique<DeclaredCommand>(this, context, declaration_)
               : nullptr;
}

SimpleCommands::SimpleCommands(std::initializer_list<Row> rows) {
    for (const Row& row : rows)
        AddInMember(row.className,
                    [declare = row.declare] { return std::make_shared<SimpleCommand>(declare()); });
}

}  // namespace Ku::Commands
