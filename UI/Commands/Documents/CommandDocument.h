#pragma once

#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"

namespace Ku::Commands {

/// The document that a command works on: that of the session among its arguments, else the one it runs in.
/// May be null.
Ks::Document* commandDocument(const CommandContext* context);

/// `[session] path`, for commands that write a design.
class SaveText : public KuCommandsTextCommand {
public:
    using KuCommandsTextCommand::KuCommandsTextCommand;

protected:
    Ks::Status addCommandArguments(const Ks::TextCommandParameters& parameters,
                                   CommandContext& context) const override;
};

}  // namespace Ku::Commands
