#pragma once

#include "UI/Client/Cloud/OnlineStatusUIEvents.h"
#include "UI/Client/Framework/Command.h"

namespace Ku::Commands {

/// The status icon: shows whether the program works online, and if not, why. A click on it can change that.
class CloudStatusCmdDef : public CommandDefinition, public OnlineStatusUIEventSite {
public:
    CloudStatusCmdDef();
    static Info* info();

    void onClicked() override;
    void iconStatusChanged(StatusIconChangeEvent& event) override;
    void switcherStatusChanged(StatusIconChangeEvent& event) override;

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;

private:
    /// Whether the user has chosen Go Online in the menu, and waits for the outcome.
    bool isGoingOnline_ = false;
};

}  // namespace Ku::Commands
