#pragma once

#include "UI/Client/Framework/CommandDefinition.h"

namespace Ku::Commands {

/// Gives the selected objects the name in an argument.
class RenameCommandDef : public CommandDefinition {
public:
    RenameCommandDef() : CommandDefinition(info()) {}
    static Info* info();
    static const Ks::UniqueString* newNameArgument();
    /// Lets the user enter the name in the browser.
    void onClicked() override;

protected:
    bool onAddToContextMenu(const CommandContext*) const override;
    InputControl* onInputControl() override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
};

}  // namespace Ku::Commands
