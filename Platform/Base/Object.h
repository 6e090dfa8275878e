#pragma once

#include "Platform/Base/UniqueString.h"

#include <vector>

namespace Ks {

using InterfaceIds = std::vector<const UniqueString*>;

/// The base of all classes whose interfaces can be queried by id.
class Object {
public:
    virtual ~Object() = default;

    virtual const UniqueString* getInterfaceId() const = 0;
    /// Returns the object as the interface `id`, or null if it doesn't have this interface. The result has to
    /// be cast to exactly that class.
    virtual void* queryInterface(const UniqueString* id) = 0;
    /// Does the same as `queryInterface`, for callers that only check the type.
    virtual void* isSameOrDerivedFrom(const UniqueString* id) { return queryInterface(id); }
    /// Appends the id of the object's own interface and, with `all`, the ids of its bases.
    virtual void getInterfaces(InterfaceIds& ids, bool all) const = 0;
};

/// A static object that registers the id of an interface. A new class doesn't need one, since nothing reads
/// the registered ids.
class InterfaceRegister {
public:
    explicit InterfaceRegister(const UniqueString* id);
};

/// Returns the interface `T` of an object, or null. The object may be null.
template <class T>
T* query(Object* object) {
    return object ? static_cast<T*>(object->queryInterface(T::interfaceId())) : nullptr;
}

namespace Details {

template <class Base, class Self>
void* queryBase(Self* self, const UniqueString* id) {
    if constexpr (requires { self->Base::queryInterface(id); })
        return self->Base::queryInterface(id);
    else
        return nullptr;
}

template <class Base>
void appendIds(InterfaceIds& ids) {
    if constexpr (requires { Base::staticInterfaceIds(); })
        ids.insert(ids.end(), Base::staticInterfaceIds().begin(), Base::staticInterfaceIds().end());
}

template <class... Bases>
InterfaceIds collectIds(const UniqueString* own) {
    InterfaceIds ids{own};
    (appendIds<Bases>(ids), ...);
    return ids;
}

template <class Self, class... Bases>
void* query(Self* self, const UniqueString* id) {
    if (id == Self::interfaceId())
        return self;
    void* found = nullptr;
    ((found = found ? found : queryBase<Bases>(self, id)), ...);
    return found;
}

}  // namespace Details
}  // namespace Ks

/// Implements the interface queries of a class. It has to be the first line of the class:
///     KS_INTERFACE("Ku::AssetShell", AssetShell, Shell)
/// The parameters are the interface's name, the class, and all its bases that have interfaces themselves.
#define KS_INTERFACE(name, Self, ...)                                                            \
public:                                                                                          \
    static const Ks::UniqueString* interfaceId() {                                               \
        static const Ks::UniqueString* id = Ks::UniqueString::find(name, true);                  \
        return id;                                                                               \
    }                                                                                            \
    static const Ks::UniqueString* classType() {                                                 \
        return interfaceId();                                                                    \
    }                                                                                            \
    static const Ks::InterfaceIds& staticInterfaceIds() {                                        \
        static const Ks::InterfaceIds ids = Ks::Details::collectIds<__VA_ARGS__>(interfaceId()); \
        return ids;                                                                              \
    }                                                                                            \
    const Ks::UniqueString* getInterfaceId() const override {                                    \
        return interfaceId();                                                                    \
    }                                                                                            \
    void* queryInterface(const Ks::UniqueString* id) override {                                  \
        return Ks::Details::query<Self __VA_OPT__(, ) __VA_ARGS__>(this, id);                    \
    }                                                                                            \
    void* isSameOrDerivedFrom(const Ks::UniqueString* id) override {                             \
        return queryInterface(id);                                                               \
    }                                                                                            \
    void getInterfaces(Ks::InterfaceIds& ids, bool all) const override {                         \
        ids.insert(ids.end(), staticInterfaceIds().begin(),                                      \
                   all ? staticInterfaceIds().end() : staticInterfaceIds().begin() + 1);         \
    }                                                                                            \
                                                                                                 \
private:
