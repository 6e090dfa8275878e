/*
 * Creates entities by class name, stores their properties and announces their changes. Class
 * objects enter a shared registry, from which `make` builds an entity. Names, parents and other
 * values all go through `set`, which hands them to the asset if the entity belongs to one and
 * otherwise writes them directly. A mesh is checked here for consistent indices.
 */
#include "Platform/Data/Documents/Entity.h"

#include "Platform/Data/Documents/Asset.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/Selection.h"

namespace Ks {

namespace {

struct KnownClass {
    const UniqueString* interfaceId;
    EntityClassBase::Make make;
};

std::map<HString, KnownClass>& classes() {
    // Never deleted, so that class objects destroyed at program exit can still take out their
    // entries.
    static auto* known = new std::map<HString, KnownClass>;
    return *known;
}

}  // namespace

EntityClassBase::EntityClassBase(const char* name, const UniqueString* interfaceId, Make make) : name_(name) {
    // A second class with the same name replaces the entry of the first.
    classes()[name_] = {interfaceId, std::move(make)};
}

EntityClassBase::~EntityClassBase() {
    classes().erase(name_);
}

StrongRef<Entity> EntityClassBase::make(const HString& name) {
    const auto known = classes().find(name);
    // An unknown name gives a plain `Entity` instead of null.
    return known == classes().end() ? makeRef<Entity>() : known->second.make();
}

HString EntityClassBase::nameOf(const UniqueString* interfaceId) {
    for (const auto& [name, known] : classes()) {
        // Compares addresses, not text. If several classes share an interface, the first name in
        // alphabetical order wins.
        if (known.interfaceId == interfaceId)
            return name;
    }
    return {};
}

Segment* Entity::segment() const {
    return asset_ ? asset_->segmentOf(this) : nullptr;
}

IString Entity::name() const {
    return ToIString(get<HString>("name"));
}

void Entity::name(std::wstring_view name) {
    set("name", ToHString(name));
}

Entity* Entity::parent() const {
    return asset_ ? asset_->entity(get<std::int64_t>("parent")) : nullptr;
}

void Entity::parent(Entity* parent) {
    set("parent", parent ? Property(parent->id()) : Property());
    // Each call takes a new position, even if the parent stays the same.
    if (asset_)
        set("order", asset_->nextPosition());
}

std::vector<Entity*> Entity::children() const {
    return asset_ ? asset_->children(this) : std::vector<Entity*>{};
}

const Property& Entity::property(std::string_view key) const {
    // All missing keys share this empty value, so a caller can't tell a missing property from an
    // empty one.
    static const Property none;
    const auto found = properties_.find(key);
    return found == properties_.end() ? none : found->second;
}

void Entity::set(std::string_view key, Property value) {
    if (asset_)
        asset_->assign(this, HString(key), std::move(value));
    else if (id_ == 0)  // new; a deleted object has an id and doesn't change, since undo may restore it
        store(key, std::move(value));
}

void Entity::store(std::string_view key, Property value) {
    const auto found = properties_.find(key);
    // An empty value removes the key, so empty values never stand in the map.
    if (std::holds_alternative<std::monostate>(value)) {
        if (found != properties_.end())
            properties_.erase(found);
    } else if (found != properties_.end()) {
        found->second = std::move(value);
    } else {
        properties_.emplace(key, std::move(value));
    }
}

StrongRef<LogicalSelection> Entity::makeSelection(const ObjectPath& path) {
    return new LogicalSelection(path);
}

// Fires when the object goes out of scope, so listeners see the state after the changes made in
// that scope. Nothing is announced without an entity or once it has no asset.
EntityChange::~EntityChange() {
    if (!entity_ || !entity_->asset())
        return;
    EntitiesChangedEvent event(entity_->asset());
    event.changed.push_back(entity_.get());
    AssetEventSource::get()->fireEntitiesChanged(event);
}

bool Mesh::isSound() const {
    const auto within = [this](const auto& corners) {
        return std::all_of(corners.begin(), corners.end(),
                           [this](auto index) { return index < points.size(); });
    };
    // Faces have to cover the triangles in order, without gaps or overlaps: after a face with
    // first triangle 0 and 2 triangles, the next has to start at 2. If that one has 3, the mesh
    // needs exactly 5 triangles.
    std::size_t next = 0;
    for (const MeshFace& face : faces) {
        if (face.firstTriangle != next)
            return false;
        next += face.triangles;
    }
    // A mesh without faces may have any number of triangles, but their corners are still checked.
    return (faces.empty() || next == triangles.size()) &&
           std::all_of(triangles.begin(), triangles.end(), within) &&
           std::all_of(edges.begin(), edges.end(), within);
}

}  // namespace Ks
