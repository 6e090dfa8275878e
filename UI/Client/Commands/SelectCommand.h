#pragma once

#include "Platform/Data/Documents/Selection.h"
#include "UI/Client/Framework/InputEvents.h"
#include "UI/Client/Framework/InteractiveCommand.h"

namespace Ku::Commands {

/// The command that starts whenever no other command is running.
class SelectCmdDef : public CommandDefinition {
public:
    SelectCmdDef();
    static Info* info();

protected:
    bool onIsApplicable(const CommandContext* context) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
};

/// An additional base class for commands during which the user can select objects on the canvas. A click
/// selects the object under the mouse, which is highlighted. With Ctrl or Shift, it adds to the selection or
/// removes from it. A click beside all objects clears the selection. The right button selects the object for
/// the context menu.
class ClickSelection : public MouseEventSite {
public:
    explicit ClickSelection(const InteractiveCommandBase* command) : command_(command) {}

    void mouseDown(MouseEvent& event) override;
    void mouseMove(MouseEvent& event) override;
    void mouseDrag(MouseEvent& event) override;
    void mouseUp(MouseEvent& event) override;

protected:
    /// The command calls these functions when it is activated and deactivated.
    void startSelecting();
    void stopSelecting();

private:
    /// The selection of the command's design. Null while clicks select nothing.
    SelectionMgr* selection() const;

    const InteractiveCommandBase* const command_;
    bool clicking_ = false;
};

/// Selects objects on the canvas. Escape clears the selection.
class SelectCmd : public InteractiveCommandBase, public ClickSelection, public KeyEventSite {
public:
    SelectCmd(SelectCmdDef* definition, const CommandContext& context);

    void keyPress(KeyEvent& event) override;

protected:
    void onActivate() override;
    void onDeactivate() override;
    ECommandType onCommandType() const override { return undisturbing; }
};

}  // namespace Ku::Commands
