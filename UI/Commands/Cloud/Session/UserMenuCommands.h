#pragma once

#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

/// The control Sign In. While somebody is signed in, it is hidden, and `UserDisplayNameCommand` is shown
/// instead. A click calls `onClicked`; the command itself does nothing.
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
