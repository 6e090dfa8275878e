#pragma once

#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

/// A command for the developers of the application. It isn't recorded and doesn't appear in lists of
/// commands.
class DebugCommand : public SimpleCommand {
public:
    explicit DebugCommand(CommandDeclaration declaration) : SimpleCommand(std::move(declaration)) {
        scriptable(false);
        setCmdInternal(true);
    }
};

/// Runs a command. Does nothing if the id is unknown.
inline void executeCommandById(std::wstring_view id) {
    CommandDefinitionMgr::get()->executeCommand(id,
                                                CommandContext::activeContext(CommandContext::programCode));
}

}  // namespace Ku::Commands
