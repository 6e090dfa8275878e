#pragma once

#include "UI/Client/Framework/Command.h"
#include "UI/Client/Framework/Companion.h"

namespace Ks {
class Entity;
}

namespace Ku::Commands {

/// The kinds of objects that can be selected on the canvas, as a menu of switches. The companion
/// `SelectionFilterMenu` shows the menu.
class SelectionFilterCmdDef : public CompanionedCommandDefinition<SelectionFilterCmdDef> {
    KS_INTERFACE("Ku::Commands::SelectionFilterCmdDef", SelectionFilterCmdDef, CommandDefinition)
public:
    SelectionFilterCmdDef();
    static Info* info();
    static bool allows(const Ks::Entity& entity);

    const std::vector<MenuItem*>& menuItems();
    /// Called before the menu opens. Updates the check marks of Select All and Select Through.
    void updateMenuItems();
    /// Called when the user has checked or unchecked an item. Objects of the unchecked kinds can't be
    /// selected from now on.
    void menuSelectionChanged();
    /// Set while the menu handles a choice, so that it ignores the changes that it makes to other items.
    bool isProcessingSelection() const { return processing_; }
    void isProcessingSelection(bool value) { processing_ = value; }

protected:
    bool onIsApplicable(const CommandContext* context) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext&) override { return {}; }

private:
    std::vector<std::unique_ptr<MenuItem>> items_;
    std::vector<MenuItem*> shown_;
    bool processing_ = false;
};

}  // namespace Ku::Commands
