/*
 * Goes through the entries of the JSON file and gives a localized description to those commands
 * that lack one.
 */
#include "UI/Client/Framework/ExtendedInfoLoader.h"

#include "Platform/Base/Json.h"
#include "Platform/Base/StringTable.h"
#include "UI/Client/Framework/CommandDefinition.h"

namespace Ku {

void ExtendedInfoLoader::load() const {
    for (const Ks::JSONRef& entry : Ks::readJSONFile(folder_ / (table_ + ".json")).children()) {
        auto* const command =
            CommandDefinitionMgr::get()->findCommandDefinitionById(Ks::ToIString(entry.name()));
        // Ids without a registered command are skipped, so a command that is registered later gets
        // nothing from this call.
        if (command && command->info()->tooltip().description.empty())
            command->setTooltipDescription(Ks::StringTable::getLocalizedString(
                table_, entry.name() + "_Description", entry.asHString()));
    }
}

}  // namespace Ku
