#pragma once

#include "Platform/Data/Documents/Components.h"
#include "UI/Client/Framework/SelectionCommandInput.h"

// Inputs with which the mock commands let the user select designs.

namespace Ku::Commands {

using InstanceSelections = std::vector<Ks::StrongRef<Ks::Comp::ComponentInstanceSelection>>;

/// Creates an input for at least one component instance. If an instance is the root of its design or shows a
/// separate design, that design must be saved in a project.
SelectionCommandInput* makeInstanceSelectionInput(CommandInputSet* set, std::uint8_t id, Info* info);

InstanceSelections collectComponentInstanceSelections(const SelectionCommandInput& input);

/// Returns the selected instance, or the nearest instance that contains the selected object; null if there is
/// none.
Ks::StrongRef<Ks::Comp::ComponentInstanceSelection> findComponentInstanceSelection(Ks::Selection* selection);

}  // namespace Ku::Commands
