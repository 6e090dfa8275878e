/*
 * Keeps the entities of one design and handles their changes. `entities_` owns them by id, while
 * `order_` finds the children of a parent in sequence. `insert`, `extract` and `place` keep that
 * index in step with the stored properties but record nothing themselves. `create`, `remove` and
 * `assign` build on them and then hand a record to the transaction manager. The rest tracks
 * unsaved changes, tells listeners when the design is initialized or about to be deleted, and
 * looks up the designs that it refers to.
 */
#include "Platform/Data/Documents/Asset.h"

#include "Platform/Base/Transcript.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Data/Documents/Components.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/Links.h"
#include "Platform/Data/Documents/RecordedObjects.h"

#include <QtCore/QRandomGenerator>

namespace Ks {

// Membership isn't stored: each entity of the asset is tested with `segmentOf`, so the cost grows
// with the whole design. The result is sorted by id, not by position.
std::vector<Entity*> Segment::entities() const {
    std::vector<Entity*> found;
    if (!asset_)
        return found;
    for (const auto& [id, entity] : asset_->entities()) {
        if (asset_->segmentOf(entity.get()) == this)
            found.push_back(entity.get());
    }
    return found;
}

IString Segment::toString() const {
    return ToIString(name_);
}

Asset::Asset(Document* document, AssetType* type, HString subType, IString name)
    : document_(document),
      type_(type),
      subType_(std::move(subType)),
      name_(name.empty() ? type->name() : name),
      segments_{makeRef<Segment>("Design", this), makeRef<Segment>("Settings", this)},
      adapter_(new Comp::ComponentAssetAdapter(this)) {}

Asset::~Asset() {
    // Other strong references may keep an entity alive after its design, so it must not go on
    // pointing here.
    for (const auto& [id, entity] : entities_)
        entity->asset_ = nullptr;
}

TransactionMgr* Asset::transactionMgr() const {
    return document_->transactionMgr();
}

const AssetSubType* Asset::assetSubType() const {
    return AssetSubTypeMgr::get()->assetSubType(subType_);
}

IString Asset::toString() const {
    return name_ + L" (" + ToIString(type_->identifier()) + L")";
}

Entity* Asset::create(const HString& typeName, Entity* parent, std::wstring_view name) {
    const auto entity = EntityClassBase::make(typeName);
    // Compared here, since designs with many objects shouldn't wait for a look-up at each.
    if (const int run = TranscriptMgr::get()->runNumber(); std::exchange(run_, run) != run)
        RecordedObjects::noteNew(*document_, lastId_);
    // Id, parent and position are stored before `insert`, which files the entity under them.
    // `assign` isn't used, so the one record below stands for the whole creation.
    entity->id_ = ++lastId_;
    entity->type_ = typeName;
    entity->store("name", ToHString(name));
    if (parent)
        entity->store("parent", parent->id());
    // Positions are counted across the whole design, not for each parent.
    entity->store("order", nextPosition());
    // Another version of the design may have another object with this id: one that a colleague adds at the
    // same time, or one that is missing in the earlier version from which the user goes on. The objects of a
    // new design are in all its versions.
    if (!document_->base().empty())
        entity->store("identity",
                      QString::number(QRandomGenerator::global()->generate64(), 36).toStdString());
    insert(entity.get());
    transactionMgr()->record({.entity = entity, .addedTo = this});
    return entity.get();
}

void Asset::remove(Entity* entity) {
    if (!entity || entity->asset_ != this)
        return;
    // `extract` drops the map's reference, which may be the last one, but the record still needs
    // the object.
    const StrongRef<Entity> kept = entity;
    // Children go first, so the records run from the leaves up to `entity`. `children` returns a
    // list of its own, which the removals don't disturb.
    for (Entity* child : children(entity))
        remove(child);
    extract(entity);
    transactionMgr()->record({.entity = kept, .removedFrom = this});
}

Entity* Asset::entity(EntityId id) const {
    const auto found = entities_.find(id);
    return found == entities_.end() ? nullptr : found->second.get();
}

std::vector<Entity*> Asset::children(const Entity* parent) const {
    const EntityId id = parent ? parent->id() : 0;
    std::vector<Entity*> found;
    // Keys are sorted by parent, then position. For parent 5, the loop finds {5, 2} and then {5,
    // 9}, and stops at {6, 1}. Entities without a parent are filed under 0.
    for (auto i = order_.lower_bound({id, std::numeric_limits<std::int64_t>::min()});
         i != order_.end() && i->first.first == id; ++i)
        found.push_back(i->second);
    return found;
}

Segment* Asset::segment(int index) const {
    return index >= 0 && index < segments() ? segments_[std::size_t(index)].get() : nullptr;
}

// The topmost ancestor decides: the settings entity and what is below it belong to segment 1,
// everything else to segment 0.
Segment* Asset::segmentOf(const Entity* entity) const {
    while (const Entity* above = entity->parent())
        entity = above;
    return segment(entity == adapter_->assetSettings() ? 1 : 0);
}

void Asset::markDirty(bool andDocument) {
    changed();
    if (andDocument)
        document_->markDirty(false);
}

void Asset::changed() {
    // Read before `dirty_` is set, since afterwards the former state could no longer be told.
    const bool wasDirty = document_->isDirty();
    ++changes_;
    dirty_ = true;
    document_->tellDirty(wasDirty);
}

void Asset::clearChange() {
    dirty_ = smudge_ = false;
}

void Asset::fullyInitializeIfNeeded(Status& status) {
    if (!initialized_) {
        // Set before the links are resolved, so that a nested call returns at once. It stays set
        // after an error, so later calls don't try again.
        initialized_ = true;
        document_->linkMgr()->resolve(status);
        AssetEvent event(this, Event::after);
        AssetEventSource::get()->fireAssetFullyInitialized(event);
    }
}

void Asset::erase(Status& status) {
    if (document_->assets() == 1) {
        status.addError(L"A document needs at least one design.");
        return;
    }
    // The document's list may hold the last reference, and `document_` is still read after the
    // removal from it.
    const StrongRef<Asset> kept = this;
    AssetEvent event(this, Event::before);
    AssetEventSource::get()->fireAssetDeleting(event);
    transactionMgr()->trimUndo();
    transactionMgr()->trimRedo();
    std::erase(document_->assets_, kept);
    document_->markDirty(false);
}

std::vector<Asset*> Asset::references() const {
    std::vector<Asset*> found;
    for (const auto& [name, link] : document_->linkMgr()->allLinkInfos()) {
        // A link without a loaded document still gets an entry, so that the indices of the others
        // don't shift.
        const Document* target = link->toDocument();
        found.push_back(target ? target->activeAsset() : nullptr);
    }
    return found;
}

int Asset::refdAssets() const {
    return document_->linkMgr()->numLinks();
}

Asset* Asset::refdAsset(int index) const {
    const auto found = references();
    return index >= 0 && index < int(found.size()) ? found[std::size_t(index)] : nullptr;
}

/// Whether a property only says how a design is shown. It is stored with the next save but doesn't count as a
/// change, so that looking at a shared design neither reserves it nor leads to a question at closing.
static bool isViewState(Entity* entity, const HString& key) {
    static constexpr std::string_view keys[] = {"currentProjection", "perspWithOrthoFaces",
                                                "diplayViewPorts",   "syncWindow",
                                                "SplitViewPortdim",  "splitViewDisplaySettings"};
    return std::ranges::count(keys, key) && query<CommonData::CommonDataAssetSettings>(entity);
}

void Asset::assign(Entity* entity, const HString& key, Property value) {
    Property before = entity->property(key);
    if (before == value)
        return;
    place(entity, key, value);
    // The new value is already in place here; view state only goes without a record.
    if (isViewState(entity, key))
        return;
    transactionMgr()->record(
        {.entity = entity, .key = key, .before = std::move(before), .after = std::move(value)});
}

void Asset::place(Entity* entity, const HString& key, Property value) {
    const bool moves = key == "parent" || key == "order";
    // The index key is made from the stored values, so the old entry must go before they change.
    // Moving a child of 5 from position 12 to 3 erases {5, 12} and then adds {5, 3}.
    if (moves)
        index(entity, false);
    entity->store(key, std::move(value));
    if (moves)
        index(entity, true);
}

void Asset::insert(Entity* entity) {
    entity->asset_ = this;
    entities_[entity->id()] = entity;
    // Keeps the counters ahead of entities that bring their own id and position. If 7 was the last
    // id and 12 is inserted, `create` continues with 13.
    lastId_ = std::max(lastId_, entity->id());
    lastPosition_ = std::max(lastPosition_, entity->get<std::int64_t>("order"));
    index(entity, true);
}

void Asset::extract(Entity* entity) {
    // The index needs the entity's properties, and erasing it from `entities_` may destroy it, so
    // that comes last.
    index(entity, false);
    entity->asset_ = nullptr;
    entities_.erase(entity->id());
}

void Asset::index(Entity* entity, bool add) {
    const std::pair key(entity->get<std::int64_t>("parent"), entity->get<std::int64_t>("order"));
    if (add)
        order_[key] = entity;
    else
        order_.erase(key);
}

}  // namespace Ks
