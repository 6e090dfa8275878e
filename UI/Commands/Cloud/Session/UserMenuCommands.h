#pragma once

#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

/// The control that shows who is signed in, or offers to sign in. Running the command does nothing.
class ShareCmdDef : public SimpleCommand, public Ks::NimboEventSite {
public:
    ShareCmdDef();
    /// An empty name: nobody is signed in.
    void updateInfo(const Ks::IString& userName);
    /// Without a user, the control leads to the sign-in page.
    void onClicked() override;
    void onLoggedInEvent(Ks::LoggedInEvent&) override;
};

}  // namespace Ku::Commands
