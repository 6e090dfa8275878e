#pragma once

#include "UI/Client/Framework/Companion.h"
#include "UI/Client/Sessions/Environment.h"
#include "UI/Client/Sessions/Session.h"

namespace Ku::Commands {

/// Changes the workspace of a design. As a command, it takes the id of the workspace, such as
/// "VeltraRenderEnvironment", from the argument "Environment".
class ActivateEnvironmentCmdDef : public CompanionedCommandDefinition<ActivateEnvironmentCmdDef>,
                                  private SessionEventSite,
                                  private EnvironmentEventSite {
public:
    ActivateEnvironmentCmdDef();
    static Info* info();

    /// The workspaces that are possible for a design, in the order of the switcher.
    static std::vector<EnvironmentDefinition*> environments(const AssetSession* session);
    /// Shows the active design in this workspace. Returns false if the design stays in another one.
    bool activate(const Ks::IString& id);
    /// After the last workspace comes the first.
    void activateNextWorkspace() { step(1); }
    void activatePreviousWorkspace() { step(-1); }

protected:
    bool onIsApplicable(const CommandContext* context) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;

private:
    void step(int by);
    void follow();
    void sessionActivateForAsset(SessionEvent&) override { follow(); }
    void environmentActivated(EnvironmentEvent&) override { follow(); }
};

}  // namespace Ku::Commands
