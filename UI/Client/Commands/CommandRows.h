#pragma once

#include "UI/Client/Framework/FunctionCommand.h"

namespace Ku::ClientCommands {

/// Describes a command, as a row of a table.
struct CommandRow {
    const char* id;
    const char* name;
    const wchar_t* picture;
    FunctionCommandDefinition::Condition condition;
    FunctionCommandDefinition::Action action;
    bool changesDesign = false;
    const char* shortcut = "";
};

/// Makes the commands. They exist as long as the program runs.
void make(const std::vector<CommandRow>& rows);

}  // namespace Ku::ClientCommands
