#pragma once

#include "UI/Client/Framework/CommandTextCommand.h"
#include "UI/Client/Framework/Info.h"

namespace Ku::Commands {

/// `KuCommands.<name>` runs a command. One line beside the command's definition:
///     static const KuCommandsTextCommand minimizeText{"MinimizeCmd", "Minimize Window.",
///     MinimizeCmdDef::info()};
class KuCommandsTextCommand : public TranscriptedCommandTextCommand {
public:
    KuCommandsTextCommand(Ks::HString name, Ks::HString help, Ks::IString commandId, Ks::HString format = {})
        : TranscriptedCommandTextCommand("KuCommands", std::move(name), std::move(help), std::move(format),
                                         std::move(commandId)) {}
    KuCommandsTextCommand(Ks::HString name, Ks::HString help, const Info* info, Ks::HString format = {})
        : TranscriptedCommandTextCommand("KuCommands", std::move(name), std::move(help), std::move(format),
                                         info->key()) {}
};

}  // namespace Ku::Commands
