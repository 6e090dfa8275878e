/*
 * Turns the rows of a table into commands, with the id of each row also serving as the key of its
 * translated name.
 */
#include "UI/Client/Commands/CommandRows.h"

#include "UI/Client/Commands/ClientCommands.h"

namespace Ku::ClientCommands {

void make(const std::vector<CommandRow>& rows) {
    for (const CommandRow& row : rows) {
        auto* const info = new Info(Ks::ToIString(row.id), text(row.id, row.name),
                                    Resources::picture(row.picture), {}, row.shortcut);
        auto* const definition = new FunctionCommandDefinition(info, row.condition, row.action);
        // A row counts as read-only unless it says otherwise.
        definition->readonly(!row.changesDesign);
    }
}

}  // namespace Ku::ClientCommands
