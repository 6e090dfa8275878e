#include "UI/Commands/CDE/PageCommandList.h"

#include "Platform/Base/Log.h"
#include "UI/Client/Framework/CommandMgr.h"

namespace Ku::Commands {

Ks::JSONNode PageCommandList::toJson() const {
    Ks::JSONNode list("[]");
    const auto context = CommandContext::activeContext(CommandContext::page);
    for (const Ks::IString& id : ids_) {
        const auto* definition = CommandDefinitionMgr::get()->findCommandDefinitionById(id);
        if (!definition || !definition->isVisible(&context))
            continue;
        Ks::JSONNode entry;
        entry["id"] = id;
        entry["text"] = definition->info()->name();
        entry["enabled"] = definition->isApplicable(&context);
        list.push_back(entry);
    }
    return list;
}

std::optional<bool> PageCommandList::run(const Ks::JSONNode& request) const {
    const Ks::IString id = request["id"].asIString();
    if (std::find(ids_.begin(), ids_.end(), id) == ids_.end()) {
        Ks::appLog(Ks::LogType::warning,
                   L"A page asked for the command " + id + L", which it was not offered");
        return {};
    }
    auto context = CommandContext::activeContext(CommandContext::page);
    context.argumentsFromJSON(request["arguments"]);
    return CommandMgr::getActiveCommandManager(-1)->executeCommand(id, context).isOk();
}

}  // namespace Ku::Commands
