#include "UI/Commands/Testing/Mocks/InstanceSelection.h"

#include "Platform/Data/Documents/Document.h"

namespace Ku::Commands {

using Ks::Comp::ComponentInstanceSelection;

static bool isPermitted(const Ks::Comp::ComponentInstance* instance) {
    if (!instance || !instance->targetComponent() ||
        !(instance->isXDocumentRef() || instance->isRootComponentInstance()))
        return true;
    const Ks::Document* const design = instance->targetComponent()->asset()->document();
    return design->isOnDisk() && design->isCloud();
}

SelectionCommandInput* makeInstanceSelectionInput(CommandInputSet* set, std::uint8_t id, Info* info) {
    auto* const input = SelectionCommandInput::make(set, id, info);
    input->requiredMinimumQuantity(1);
    input->requiredFilter([](Ks::Selection* picked) {
        const auto found = findComponentInstanceSelection(picked);
        return Ks::StrongRef<Ks::Selection>(found && isPermitted(found->componentInstance()) ? found.get()
                                                                                             : nullptr);
    });
    return input;
}

InstanceSelections collectComponentInstanceSelections(const SelectionCommandInput& input) {
    InstanceSelections instances;
    for (const auto& selection : input.selections()) {
        if (auto found = findComponentInstanceSelection(selection.get()))
            instances.push_back(std::move(found));
    }
    return instances;
}

Ks::StrongRef<ComponentInstanceSelection> findComponentInstanceSelection(Ks::Selection* selection) {
    const auto* const object = Ks::query<Ks::LogicalSelection>(selection);
    if (!object)
        return {};
    for (auto path = object->logicalPath().entities(); !path.empty(); path.pop_back()) {
        const auto outer = Ks::LogicalSelection::make(Ks::ObjectPath(path));
        if (auto* const instance = Ks::query<ComponentInstanceSelection>(outer.get()))
            return instance;
    }
    return {};
}

}  // namespace Ku::Commands
