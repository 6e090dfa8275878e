#pragma once

#include "UI/Client/Framework/Command.h"
#include "UI/Client/Framework/StackingCategory.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku::Commands {

/// All there is to say about a command that keeps no state. Members are named in this order; each has a
/// default.
struct CommandDeclaration {
    /// Takes the context or nothing. An empty one is true.
    struct Condition : std::function<bool(const CommandContext&)> {
        using function::function;
        template <std::invocable<> Function>
        Condition(Function is) : function([is](const CommandContext&) { return bool(is()); }) {}
    };
    /// Takes the context and the status, the context alone, or nothing.
    struct Action : std::function<void(const CommandContext&, Ks::Status&)> {
        using function::function;
        template <std::invocable<const CommandContext&> Function>
        Action(Function run)
            : function([run](const CommandContext& context, Ks::Status&) { run(context); }) {}
        template <std::invocable<> Function>
        Action(Function run) : function([run](const CommandContext&, Ks::Status&) { run(); }) {}
    };
    /// `KuCommands.<name>`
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
    /// Whether its runs enter the statistics.
    bool reportable = true;
    /// Leaves a running interactive command alone.
    bool undisturbing = false;
    /// With one, it pauses a running interactive command, or ends it if that is of the same category.
    StackingCategory stacking = StackingCategory::noCategory;
    bool inContextMenu = false;
    /// For a command that context menus offer only at times.
    Condition inContextMenuIf;
    bool whileEditingInPlace = true;
    /// With one, a run is reported in the newer form.
    Ks::IString domainIntent;
    Condition visible;
    Condition applies;
    /// Without one nothing runs: the command only heads a menu.
    Action run;
};

namespace Detail {
/// The definition registers its info while it is constructed, so a base class before it has to hold that.
struct DeclaredInfo {
    Info declaredInfo;
};
}  // namespace Detail

/// A command in one declaration:
///     struct MinimizeCmdDef : SimpleCommand {
///         MinimizeCmdDef()
///             : SimpleCommand({.id = "MinimizeCommand",
///                              .name = localizedString("MinimizeCommand", "Minimize"),
///                              .textCommand = {"MinimizeCmd", "Minimize Window."},
///                              .applies = canMinimize,
///                              .run = minimize}) {}
///     };
///     KU_ADDIN_MEMBER(MinimizeCmdDef);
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

/// Enters a family of commands as members of the add-in, a row for each:
///     const SimpleCommands tabCommands{{"CycleTabsForwardCmdDef", [] { return cycle("Next", 1); }}, …};
/// A row is a function, since texts and icons are looked up when the add-in is built.
class SimpleCommands {
public:
    struct Row {
        std::string_view className;
        std::function<CommandDeclaration()> declare;
    };
    SimpleCommands(std::initializer_list<Row> rows);
    /// The same for a table of the caller's own, which must outlive the add-in's members.
    template <class Entry, std::size_t count, class ClassName, class Declare>
    SimpleCommands(const Entry (&table)[count], ClassName className, Declare declare) {
        for (const auto& row : table)
            SimpleCommands{{className(row), [&row, declare] { return declare(row); }}};
    }
};

}  // namespace Ku::Commands
