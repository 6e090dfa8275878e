#pragma once

#include "Platform/Data/Documents/Components.h"
#include "UI/Client/Framework/SelectionCommandInput.h"

// How the mock commands let the user pick the designs that they pretend something about.

namespace Ku::Commands {

using InstanceSelections = std::vector<Ks::StrongRef<Ks::Comp::ComponentInstanceSelection>>;

/// An input for at least one component instance. Of those that stand for a whole design, it takes only
/// designs that are saved in a project.
SelectionCommandInput* makeInstanceSelectionInput(CommandInputSet* set, std::uint8_t id, Info* info);

InstanceSelections collectComponentInstanceSelections(const SelectionCommandInput& input);

/// The selection itself, or the nearest instance that the selected object lies in. Null without one.
Ks::StrongRef<Ks::Comp::ComponentInstanceSelection> findComponentInstanceSelection(Ks::Selection* selection);

}  // namespace Ku::Commands
