#pragma once

#include "Platform/Data/Documents/Components.h"

/// The product data of a design: its components with their numbers and states. The text commands `pim.*` show
/// it for the current design, for its unsaved changes, and for its newest version in the service.
namespace Ks::ProductData {

/// The design's own components that have instances, each once, the root first.
std::vector<Comp::Component*> components(Comp::Component* root);

bool isTouchedByAI(const Comp::Component& component);

/// "PN-" and six digits; empty until one is assigned.
IString itemNumber(const Comp::Component& component);
/// Gives a component without an item number the next one.
void assignItemNumber(Comp::Component& component);
bool isReleased(const Comp::Component& component);
/// Marks a component as released, and gives it an item number if it has none. The mark is only for
/// information: the component can still be changed.
void release(Comp::Component& component);

/// The item numbers and releases of a design. A copy is another product, so it begins without them.
class Numbering {
public:
    explicit Numbering(const Document& document);
    void remove() const { set(false); }
    /// Undoes `remove`.
    void restore() const { set(true); }

private:
    void set(bool present) const;
    struct Entry {
        Comp::Component* component;
        HString itemNumber;
        bool isReleased;
    };
    std::vector<Entry> entries_;
};

}  // namespace Ks::ProductData
