#pragma once

#include "UI/Client/Sessions/SessionMgr.h"
#include "UI/Commands/Support/KuCommandsTextCommand.h"

namespace Ku::Commands {

/// The document that a command works on: that of the session among its arguments, else the one it runs in.
/// May be null.
Ks::Document* commandDocument(const CommandContext* context);

/// The file with the extension of the design's kind, unless it has that of another kind of file. The "2" of
/// "Lamp 1.2" is none.
std::filesystem::path designFile(std::filesystem::path file, const Ks::Document& document);

/// An error when the name is one for another program's files, such as "part.step".
Ks::Status checkDesignFile(const std::filesystem::path& file, const Ks::Document& document);

/// `[session] path`, for commands that write a design.
class SaveText : public KuCommandsTextCommand {
public:
    using KuCommandsTextCommand::KuCommandsTextCommand;

protected:
    Ks::Status addCommandArguments(const Ks::TextCommandParameters& parameters,
                                   CommandContext& context) const override;
};

}  // namespace Ku::Commands
