#pragma once

#include "UI/Client/Framework/CommandTextCommand.h"
#include "UI/Client/Framework/Info.h"

namespace Ku::Commands {

/// The text command `KuCommands.<name>`, which runs a command. A `SimpleCommand` makes it from its
/// declaration. For another command, add a line beside its definition:
///     static const KuCommandsTextCommand uploadText{"UploadCmd", "Upload file to cloud.",
///                                                  UploadCmdDef::info()};
class KuCommandsTextCommand : public TranscriptedCommandTextCommand {
public:
    /// Converts the parameters of a line into arguments of the command.
    using Arguments = std::function<void(const Ks::TextCommandParameters&, CommandContext&)>;

    KuCommandsTextCommand(Ks::HString name, Ks::HString help, Ks::IString commandId, Ks::HString format = {},
                          Arguments arguments = {})
        : TranscriptedCommandTextCommand("KuCommands", std::move(name), std::move(help), std::move(format),
                                         std::move(commandId)),
          arguments_(std::move(arguments)) {}
    KuCommandsTextCommand(Ks::HString name, Ks::HString help, const Info* info, Ks::HString format = {},
                          Arguments arguments = {})
        : KuCommandsTextCommand(std::move(name), std::move(help), info->key(), std::move(format),
                                std::move(arguments)) {}

protected:
    Ks::Status addCommandArguments(const Ks::TextCommandParameters& parameters,
                                   CommandContext& context) const override {
        if (arguments_)
            arguments_(parameters, context);
        return {};
    }

private:
    const Arguments arguments_;
};

}  // namespace Ku::Commands
