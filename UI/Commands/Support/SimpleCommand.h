#pragma once

#include "UI/Client/Framework/Command.h"
#include "UI/Client/Framework/StackingCategory.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

/// Describes a command. All members have a default; they have to be named in this order.
struct CommandDeclaration {
    /// A function that takes the context or nothing. Without a function the condition is true.
    struct Condition : std::function<bool(const CommandContext&)> {
        using function::function;
        template <std::invocable<> Function>
        Condition(Function is) : function([is](const CommandContext&) { return bool(is()); }) {}
    };
    /// A function that takes the context and the status, only the context, or nothing.
    struct Action : std::function<void(const CommandContext&, Ks::Status&)> {
        using function::function;
        template <std::invocable<const CommandContext&> Function>
        Action(Function run)
            : function([run](const CommandContext& context, Ks::Status&) { run(context); }) {}
        template <std::invocable<> Function>
        Action(Function run) : function([run](const CommandContext&, Ks::Status&) { run(); }) {}
    };
    /// The text command `KuCommands.<name>`. `format` has its parameters, such as "<file> <kind>", or only
    /// their number: "%s%s" means two.
    struct TextCommand {
        Ks::HString name;
        Ks::HString help;
        Ks::HString format;
        KuCommandsTextCommand::Arguments arguments;
    };

    Ks::HString id;
    Ks::IString name;
    Ks::ImageSetResource* icon = nullptr;
    ToolTipInfo tooltip;
    Ks::HString shortcut;
    TextCommand textCommand;
    std::vector<CommandGroup> groups = {CommandGroup::BaseGroup};
    bool readonly = true;
    bool scriptable = true;
    bool requiresConnection = false;
    bool repeatable = false;
    /// Whether its runs are reported in the usage statistics.
    bool reportable = true;
    /// Whether running interactive commands continue, and dialogs with a page, such as Render Settings, stay
    /// open. Otherwise the command closes these dialogs and, unless it is `readonly`, ends the running
    /// commands.
    bool undisturbing = false;
    /// If set, the command pauses a running interactive command instead, or ends one of the same category.
    StackingCategory stacking = StackingCategory::noCategory;
    bool inContextMenu = false;
    /// For a command that is only sometimes in context menus. If it isn't set, `inContextMenu` decides.
    Condition inContextMenuIf;
    bool whileEditingInPlace = true;
    /// The area of work in the usage statistics, such as "Render". If it is empty, runs are reported in the
    /// older form, `Analytics::Report`, which has no area.
    Ks::IString domainIntent;
    Condition visible;
    Condition applies;
    /// Without an action the command does nothing. It can be the title of a menu.
    Action run;
};

namespace Detail {
/// Holds the info, which must exist before the definition, since the definition's constructor registers it.
struct DeclaredInfo {
    Info declaredInfo;
};
}  // namespace Detail

/// A command in one declaration, here with a shortcut and the text command `KuCommands.GreetCmd`:
///     struct GreetCmdDef : SimpleCommand {
///         GreetCmdDef()
///             : SimpleCommand({.id = "GreetCommand",
///                              .name = localizedString("GreetCommand", "Greet"),
///                              .shortcut = "ctrl+alt+g",
///                              .textCommand = {"GreetCmd", "Shows a greeting."},
///                              .run = [] { MessageBox::information(L"Good morning!"); }}) {}
///     };
///     KU_ADDIN_MEMBER(GreetCmdDef);
class SimpleCommand : private Detail::DeclaredInfo, public CommandDefinition {
public:
    explicit SimpleCommand(CommandDeclaration declaration);

protected:
    bool onIsApplicable(const CommandContext* context) const override;
    bool onIsVisible(const CommandContext* context) const override;
    bool onAddToContextMenu(const CommandContext* context) const override;
    bool onIsEIPSupported() const override { return declaration_.whileEditingInPlace; }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;

private:
    const CommandDeclaration declaration_;
    std::unique_ptr<KuCommandsTextCommand> textCommand_;
};

/// Registers several similar commands, with a row for each:
///     const SimpleCommands windowCommands{{"MinimizeCmdDef", [] { return forWindow("Minimize", …); }}, …};
/// A row contains a function instead of a declaration, since texts and icons can be looked up only when the
/// add-in is created.
class SimpleCommands {
public:
    struct Row {
        std::string_view className;
        std::function<CommandDeclaration()> declare;
    };
    SimpleCommands(std::initializer_list<Row> rows);
    /// The same for the caller's own table, which must exist longer than the add-in's members.
    template <class Entry, std::size_t count, class ClassName, class Declare>
    SimpleCommands(const Entry (&table)[count], ClassName className, Declare declare) {
        for (const auto& row : table)
            SimpleCommands{{className(row), [&row, declare] { return declare(row); }}};
    }
};

}  // namespace Ku::Commands
