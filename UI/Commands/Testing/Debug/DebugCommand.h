#pragma once

#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku::Commands {

/// A command for the application's developers: no recording holds it, and no list of commands offers it.
class DebugCommand : public SimpleCommand {
public:
    explicit DebugCommand(CommandDeclaration declaration) : SimpleCommand(std::move(declaration)) {
        scriptable(false);
        setCmdInternal(true);
    }
};

/// Does nothing for an unknown id.
inline void executeCommandById(std::wstring_view id) {
    CommandDefinitionMgr::get()->executeCommand(id,
                                                CommandContext::activeContext(CommandContext::programCode));
}

}  // namespace Ku::Commands
