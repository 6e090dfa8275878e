#pragma once

#include "UI/Client/Framework/Command.h"

namespace Ku::Commands {

/// Base of the commands that make and bring up to date items of a project. They can be used while the
/// projects can be reached and somebody is signed in.
class CyclonCmdDef : public CommandDefinition {
public:
    static const Ks::UniqueString* workspaceId();
    static const Ks::UniqueString* linkedItemId();
    static const Ks::UniqueString* linkedItemWorkspaceId();

protected:
    explicit CyclonCmdDef(Info* info);
    bool onIsApplicable(const CommandContext* context) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext&) override { return nullptr; }
};

class CyclonCmd : public Command {
public:
    using Command::Command;
};

}  // namespace Ku::Commands
