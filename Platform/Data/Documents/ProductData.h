#pragma once

#include "Platform/Data/Documents/Components.h"

/// What a design says about itself as a product: its components with their numbers and states. The text
/// commands `pim.*` read it as journals: of the design as it is now, of its unsaved changes, and of its
/// newest version in the service.
namespace Ks::ProductData {

/// The design's own components that are in use, each once, the root first.
std::vector<Comp::Component*> components(Comp::Component* root);

bool isTouchedByAI(const Comp::Component& component);

/// "PN-" and six digits; empty until one is assigned.
IString itemNumber(const Comp::Component& component);
/// Gives a component without an item number the next one.
void assignItemNumber(Comp::Component& component);
bool isReleased(const Comp::Component& component);
/// Only a component with an item number is released, so it gets one if needed.
void release(Comp::Component& component);

}  // namespace Ks::ProductData
