#pragma once

#include "Platform/Base/UniqueString.h"

#include <vector>

namespace Ks {

using InterfaceIds = std::vector<const UniqueString*>;

/// Base of everything that can be asked for its interfaces by id.
class Object {
public:
    virtual ~Object() = default;

    virtual const UniqueString* getInterfaceId() const = 0;
    /// The object seen through the interface `id`, or null. Cast the answer to exactly that class.
    virtual void* queryInterface(const UniqueString* id) = 0;
    /// As queryInterface, but also answers for the bases of the asked classes.
    virtual void* isSameOrDerivedFrom(const UniqueString* id) { return queryInterface(id); }
    /// Appends the object's own id, and with `all` those of its bases too.
    virtual void getInterfaces(InterfaceIds& ids, bool all) const = 0;
};

/// Registers an interface by name while its library loads, so that all interfaces can be listed.
class InterfaceRegister {
public:
    explicit InterfaceRegister(const UniqueString* id);
};

/// The interface `T` of an object, or null. Works for null objects too.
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

/// The interface queries of a class, written once. Stands first in the class body:
///     KS_INTERFACE("Ku::AssetShell", AssetShell, Shell)
/// with the interface's name, the class, and those of its bases that have interfaces themselves.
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
