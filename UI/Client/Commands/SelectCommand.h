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

/// Selects objects on the canvas with a click, and highlights the object under the mouse. With Ctrl or Shift,
/// a click adds to the selection or removes from it. A click beside all objects clears it, as Escape does.
/// The right button selects the object for the context menu.
class SelectCmd : public InteractiveCommandBase, public MouseEventSite, public KeyEventSite {
public:
    SelectCmd(SelectCmdDef* definition, const CommandContext& context);

    void mouseDown(MouseEvent& event) override;
    void mouseMove(MouseEvent& event) override;
    void mouseDrag(MouseEvent& event) override;
    void mouseUp(MouseEvent& event) override;
    void keyPress(KeyEvent& event) override;

protected:
    void onActivate() override;
    void onDeactivate() override;
    ECommandType onCommandType() const override { return undisturbing; }

private:
    bool clicking_ = false;
};

}  // namespace Ku::Commands
