#pragma once

#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Framework/Command.h"

namespace Ku::Commands {

/// The control that shows who is signed in, or offers to sign in. Running the command does nothing.
class ShareCmdDef : public CommandDefinition, public Ks::NimboEventSite {
public:
    ShareCmdDef();
    ~ShareCmdDef() override;
    static Info* info();
    /// An empty name: nobody is signed in.
    void updateInfo(const Ks::IString& userName);
    /// Without a user, the control leads to the sign-in page.
    void onClicked() override;
    void onLoggedInEvent(Ks::LoggedInEvent&) override;

protected:
    /// The name itself stands beside it.
    bool onIsVisible(const CommandContext*) const override {
        return !Ks::BaseAuth::isGlobalInstanceAuthenticated();
    }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
};

}  // namespace Ku::Commands
