/*
 * Turns the single parameter of a text command into the session argument of the command's context,
 * so that the command can work on that design.
 */
#pragma once

#include "Platform/Base/TextCommandEvents.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"

namespace Ku::Commands {

/// `KuCommands.<name> <session>` runs a command for one of the open designs.
class SessionTextCommand : public KuCommandsTextCommand {
public:
    using KuCommandsTextCommand::KuCommandsTextCommand;

protected:
    Ks::Status addCommandArguments(const Ks::TextCommandParameters& parameters,
                                   CommandContext& context) const override {
        const auto* const sessions = Ks::SerializableObjectFactory::findFactory("AssetSession");
        // The order of the conditions matters: parameters[0] is read only if the factory exists
        // and there is exactly one parameter.
        Ks::Object* const session =
            sessions && parameters.parameters() == 1 ? sessions->deserialize(parameters[0]) : nullptr;
        if (session)
            context.addArgument(CommandContext::assetSessionArgumentName(), session);
        return {};
    }
};

}  // namespace Ku::Commands
