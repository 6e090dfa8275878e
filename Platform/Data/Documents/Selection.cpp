/*
 * Finds objects by the way that leads to them and keeps track of which are selected. An
 * `ObjectPath` holds references to the instances and the object, and works out position, text form
 * and present place from them. `LogicalSelection::make` gives equal paths the same object as long
 * as one is alive, so `SelectionSet` can compare selections by address. Each real change of a set
 * ends in `changed`, which tells the listeners.
 */
#include "Platform/Data/Documents/Selection.h"

#include "Platform/Data/Documents/Asset.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/LinkedGeometry.h"

#include <algorithm>
#include <sstream>

namespace Ks {

ObjectPath::ObjectPath(Entity* leaf) {
    if (leaf)
        entities_.push_back(leaf);
}

// One deleted or missing instance on the way is enough for null, even if the object itself still
// exists.
Entity* ObjectPath::leaf() const {
    const bool isGone = std::ranges::any_of(entities_, [](const auto& entity) {
        return entity->isDeleted() || LinkedGeometry::isMissing(*entity);
    });
    return entities_.empty() || isGone ? nullptr : entities_.back().get();
}

ObjectPath ObjectPath::child(Entity* entity) const {
    auto entities = entities_;
    entities.push_back(entity);
    return ObjectPath(std::move(entities));
}

// Multiplies from the outermost instance inwards. The last entity is left out, so for a path
// A/B/body the result is A times B, and for a selected instance its own transform isn't included.
DrGeMatrix3d ObjectPath::transform() const {
    DrGeMatrix3d matrix;
    for (std::size_t i = 0; i + 1 < entities_.size(); ++i) {
        if (const auto* instance = query<Comp::ComponentInstance>(entities_[i].get()))
            matrix = matrix * instance->transform();
    }
    return matrix;
}

// Climbs from the object to the root component and looks at each level for an instance that shows
// the component. If a body was moved from the component of instance A into that of B, the path
// A/body becomes B/body: A doesn't show the new component, so B is found among the asset's
// entities.
ObjectPath ObjectPath::present() const {
    Entity* object = leaf();
    if (!object)
        return {};
    const Asset* const design = entities_.front()->asset();
    std::vector<StrongRef<Entity>> way{object};
    auto former = entities_.rbegin() + 1;
    while (const auto* const holder = query<Comp::Component>(object->parent())) {
        const auto shows = [holder](const auto& entity) {
            const auto* const instance = query<Comp::ComponentInstance>(entity.get());
            return instance && instance->targetComponent() == holder;
        };
        // Tested before the root component, because the root of an inserted design is shown by an
        // instance in the outer design, and the climb has to go on there.
        if (const auto known = std::find_if(former, entities_.rend(), shows); known != entities_.rend()) {
            object = known->get();
            // Only instances further out are candidates for the next levels.
            former = known + 1;
        } else if (holder->isRootComponent()) {
            // Reached without a known instance, the root counts only if it belongs to the design
            // where the path began. The way was collected from the inside out, so it is reversed.
            return holder->asset() == design ? ObjectPath(std::vector(way.rbegin(), way.rend()))
                                             : ObjectPath();
        } else {
            const auto& all = holder->asset()->entities();
            const auto other =
                std::ranges::find_if(all, shows, [](const auto& entry) { return entry.second; });
            if (other == all.end())
                return {};
            object = other->second.get();
        }
        way.emplace_back(object);
    }
    // The climb ended at a parent that isn't a component, so the path stays as it was.
    return *this;
}

HString ObjectPath::toString() const {
    HString text;
    for (const auto& entity : entities_)
        text += (text.empty() ? "" : "/") + std::to_string(entity->id());
    return text;
}

// Looks up each id in the asset to which the instance before it leads. In "12/57", 57 is sought in
// the asset of the component that 12 shows, which may be another design. One id that isn't found
// makes the whole path empty.
ObjectPath ObjectPath::fromString(Asset* asset, std::string_view text) {
    std::vector<StrongRef<Entity>> entities;
    std::istringstream ids{HString(text)};
    for (HString id; std::getline(ids, id, '/');) {
        Entity* entity = asset ? asset->entity(std::strtoll(id.c_str(), nullptr, 10)) : nullptr;
        if (!entity || LinkedGeometry::isMissing(*entity))
            return {};
        entities.push_back(entity);
        if (const auto* const instance = query<Comp::ComponentInstance>(entity)) {
            const Comp::Component* const component = instance->targetComponent();
            asset = component ? component->asset() : nullptr;
        }
    }
    return ObjectPath(std::move(entities));
}

namespace {

using Key = std::vector<const Entity*>;

// Holds plain pointers, so it keeps no selection alive. The map is never destroyed, which lets
// selections that are released at program exit still take out their entries.
std::map<Key, LogicalSelection*>& interned() {
    static auto* selections = new std::map<Key, LogicalSelection*>;
    return *selections;
}

// A key has the addresses of the path's objects. The path keeps them alive, so the addresses stay unique.
Key keyOf(const ObjectPath& path) {
    Key key;
    for (const auto& entity : path.entities())
        key.push_back(entity.get());
    return key;
}

}  // namespace

StrongRef<LogicalSelection> LogicalSelection::make(const ObjectPath& path) {
    const auto known = interned().find(keyOf(path));
    if (known != interned().end())
        return known->second;
    // An empty path has no entity that could make the selection.
    StrongRef<LogicalSelection> selection =
        path.isEmpty() ? StrongRef(new LogicalSelection(path)) : path.entities().back()->makeSelection(path);
    interned()[keyOf(path)] = selection.get();
    return selection;
}

// The entry is removed only if it is this object's own; a selection that isn't the registered one
// for its path leaves it alone. `path_` still exists here, so the key can be built.
LogicalSelection::~LogicalSelection() {
    const auto known = interned().find(keyOf(path_));
    if (known != interned().end() && known->second == this)
        interned().erase(known);
}

bool LogicalSelection::calculateBounds(BBox& bounds) const {
    const auto* object = query<DesignObject>(path_.leaf());
    const BBox own = object ? object->bounds() : BBox();
    if (own.isEmpty())
        return false;
    bounds.add(own.transformedBy(path_.transform()));
    return true;
}

SelectionSetEventSource* SelectionSetEventSource::get() {
    static auto* instance = new SelectionSetEventSource;
    return instance;
}

// Skips selections of other kinds, so the result can be shorter than `size()`.
std::vector<ObjectPath> SelectionSet::paths() const {
    std::vector<ObjectPath> paths;
    for (const auto& selection : selections_) {
        if (const auto* object = query<LogicalSelection>(selection.get()))
            paths.push_back(object->logicalPath());
    }
    return paths;
}

bool SelectionSet::has(const Selection* selection) const {
    return std::any_of(selections_.begin(), selections_.end(),
                       [selection](const auto& own) { return own.get() == selection; });
}

void SelectionSet::add(const StrongRef<Selection>& selection) {
    if (!selection || has(selection.get()))
        return;
    selections_.push_back(selection);
    changed();
}

void SelectionSet::remove(const Selection* selection) {
    if (std::erase_if(selections_, [selection](const auto& own) { return own.get() == selection; }))
        changed();
}

// The order counts too: the same selections in another order are a change. Clearing an empty set
// sends no event.
void SelectionSet::set(std::vector<StrongRef<Selection>> selections) {
    if (selections == selections_)
        return;
    selections_ = std::move(selections);
    changed();
}

void SelectionSet::changed() {
    SelectionSetEvent event(this);
    SelectionSetEventSource::get()->fireSelectionSetChanged(event);
}

}  // namespace Ks
