#pragma once

#include "Platform/Base/Object.h"
#include "Platform/Base/Ref.h"
#include "Platform/Data/Documents/Mesh.h"

#include <functional>
#include <map>
#include <variant>

namespace Ks {

class Asset;
class Segment;
class ObjectPath;
class LogicalSelection;

using EntityId = std::int64_t;

/// The value of a property. An entity is a set of named properties, each of which is saved and undone by
/// itself.
using Property = std::variant<std::monostate, bool, std::int64_t, double, HString, std::vector<double>,
                              std::vector<HString>, std::shared_ptr<const Mesh>>;

/// An object of a design: a component, one of its instances, a body, a sketch, a named view.
/// Every change goes through `set`, so that it is saved and announced. To be undone, it needs a transaction.
class Entity : public Object, public RefCounted {
    KS_INTERFACE("Ks::Entity", Entity)
public:
    /// Unique in its asset. It is never used again.
    EntityId id() const { return id_; }
    /// The design that it belongs to; null after it was deleted.
    Asset* asset() const { return asset_; }
    bool isDeleted() const { return asset_ == nullptr; }
    Segment* segment() const;
    /// The name under which its class is registered, and which files use.
    virtual HString typeName() const { return type_; }

    IString name() const;
    void name(std::wstring_view name);
    Entity* parent() const;
    /// Moves it below another parent, as the last child.
    void parent(Entity* parent);
    std::vector<Entity*> children() const;
    template <class T>
    std::vector<T*> children() const {
        std::vector<T*> found;
        for (Entity* child : children())
            if (T* typed = query<T>(child))
                found.push_back(typed);
        return found;
    }

    const Property& property(std::string_view key) const;
    const std::map<HString, Property, std::less<>>& properties() const { return properties_; }
    template <class T>
    T get(std::string_view key, T otherwise = {}) const {
        const T* value = std::get_if<T>(&property(key));
        return value ? *value : otherwise;
    }
    /// `Property()` removes the property. An empty text is stored.
    void set(std::string_view key, Property value);

    /// The selection for this object when it is picked through `path`. Classes with their own selection class
    /// return one of that class.
    virtual StrongRef<LogicalSelection> makeSelection(const ObjectPath& path);

private:
    friend class Asset;
    friend class DesignFile;
    friend class Document;
    friend class TransactionMgr;
    void store(std::string_view key, Property value);

    EntityId id_ = 0;
    Asset* asset_ = nullptr;
    HString type_;
    std::map<HString, Property, std::less<>> properties_;
};

/// Registers an entity class while its library loads:
///     static const Ks::EntityClass<NamedView> namedView{"NamedView"};
/// Entities of unknown classes are kept as they are.
class EntityClassBase {
public:
    using Make = std::function<StrongRef<Entity>()>;
    EntityClassBase(const char* name, const UniqueString* interfaceId, Make make);
    ~EntityClassBase();
    EntityClassBase(const EntityClassBase&) = delete;
    EntityClassBase& operator=(const EntityClassBase&) = delete;

    static StrongRef<Entity> make(const HString& name);
    static HString nameOf(const UniqueString* interfaceId);

private:
    const HString name_;
};

template <class T>
class EntityClass : public EntityClassBase {
public:
    explicit EntityClass(const char* name)
        : EntityClassBase(name, T::interfaceId(), [] { return StrongRef<Entity>(new T); }) {}
};

/// When it goes out of scope, it announces that an object looks different although its data has not changed.
class EntityChange {
public:
    explicit EntityChange(Entity* entity) : entity_(entity) {}
    ~EntityChange();

private:
    PassiveRef<Entity> entity_;
};

}  // namespace Ks
