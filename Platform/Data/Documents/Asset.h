#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Documents/AssetAdapter.h"
#include "Platform/Data/Documents/Attribute.h"
#include "Platform/Data/Documents/DocumentType.h"
#include "Platform/Data/Documents/Segment.h"

namespace Ks {

class Document;
class TransactionMgr;

/// One design inside a document: its entities, and the adapter through which the rest of the program uses it.
class Asset : public Object, public RefCounted {
    KS_INTERFACE("Ks::Asset", Asset)
public:
    Asset(Document* document, AssetType* type, HString subType = {}, IString name = {});
    ~Asset() override;

    Document* document() const { return document_; }
    AssetAdapter* adapter() const { return adapter_.get(); }
    TransactionMgr* transactionMgr() const;
    AssetType* assetType() const { return type_; }
    const HString& assetTypeIdentifier() const { return type_->identifier(); }
    const IString& assetTypeName() const { return type_->name(); }
    const AssetSubType* assetSubType() const;
    const IString& name() const { return name_; }
    IString toString() const;

    // ---- entities. A new one becomes the last child of its parent.
    template <class T>
    T* create(Entity* parent, std::wstring_view name) {
        return query<T>(create(EntityClassBase::nameOf(T::interfaceId()), parent, name));
    }
    Entity* create(const HString& typeName, Entity* parent, std::wstring_view name);
    /// Removes an entity and everything below it from the design. Undo restores the same objects.
    void remove(Entity* entity);
    Entity* entity(EntityId id) const;
    const std::map<EntityId, StrongRef<Entity>>& entities() const { return entities_; }
    /// The entities directly below `parent`, in their order. If it is null, returns those without a parent.
    std::vector<Entity*> children(const Entity* parent) const;

    int segments() const { return int(segments_.size()); }
    Segment* segment(int index) const;
    Segment* segmentOf(const Entity* entity) const;

    /// Whether the design has unsaved changes. `markDirty` marks it as changed and, with `andDocument`, its
    /// document too.
    bool isDirty() const { return dirty_; }
    void markDirty(bool andDocument);
    /// Whether a component may have unsaved changes, which are saved with this design.
    bool isSmudge() const { return smudge_; }
    void markSmudge() { smudge_ = true; }
    void clearChange();
    /// A number that grows with each change of the design's data.
    std::uint64_t changeCount() const { return changes_; }

    /// Opens the designs that this one refers to, unless that was already done.
    void fullyInitializeIfNeeded(Status& status);
    /// Removes the design from its document, which can't be undone.
    void erase(Status& status);

    // The designs that this one refers to. Null for one that is not loaded.
    int refdAssets() const;
    Asset* refdAsset(int index) const;

private:
    friend class Document;
    friend class Entity;
    friend class TransactionMgr;
    friend class DesignFile;

    void assign(Entity* entity, const HString& key, Property value);
    void place(Entity* entity, const HString& key, Property value);
    void insert(Entity* entity);
    void extract(Entity* entity);
    void index(Entity* entity, bool add);
    std::int64_t nextPosition() { return ++lastPosition_; }
    void changed();
    std::vector<Asset*> references() const;

    Document* const document_;
    AssetType* const type_;
    const HString subType_;
    const IString name_;
    std::map<EntityId, StrongRef<Entity>> entities_;
    /// Children by parent and position.
    std::map<std::pair<EntityId, std::int64_t>, Entity*> order_;
    EntityId lastId_ = 0;
    /// The recording or replay in which the last object was made, see `TranscriptMgr::runNumber`.
    int run_ = -1;
    std::int64_t lastPosition_ = 0;
    std::vector<StrongRef<Segment>> segments_;
    StrongRef<AssetAdapter> adapter_;
    bool dirty_ = false;
    bool smudge_ = false;
    bool initialized_ = false;
    std::uint64_t changes_ = 0;
};

}  // namespace Ks
