#pragma once

#include "UI/Client/Framework/Command.h"

namespace Ku::Commands {

/// The control that shows who is signed in, or offers to sign in. Running the command does nothing.
class ShareCmdDef : public CommandDefinition {
public:
    ShareCmdDef();
    static Info* info();
    /// An empty name: nobody is signed in.
    void updateInfo(const Ks::IString& userName);
    /// Without a user, the control leads to the sign-in page.
    void onClicked() override;

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
};

}  // namespace Ku::Commands
