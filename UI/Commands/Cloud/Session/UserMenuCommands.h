#pragma once

#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

/// The control Sign In. It is hidden while somebody is signed in; the control `UserDisplayNameCommand` shows
/// the user's name then. A click calls `onClicked`; the command itself does nothing.
class ShareCmdDef : public SimpleCommand, public Ks::NimboEventSite {
public:
    ShareCmdDef();
    /// `userName` is empty if nobody is signed in.
    void updateInfo(const Ks::IString& userName);
    /// Opens the sign-in page if nobody is signed in.
    void onClicked() override;
    void onLoggedInEvent(Ks::LoggedInEvent&) override;
};

}  // namespace Ku::Commands
