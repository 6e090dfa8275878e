#pragma once

#include "Platform/Data/Documents/Entity.h"

namespace Ks {

/// How a type is kept as a property. Specialise it for further types.
template <class T>
struct PropertyConversion {
    using Stored = T;
    static T read(const T& stored) { return stored; }
    static T write(const T& value) { return value; }
};
template <>
struct PropertyConversion<int> {
    using Stored = std::int64_t;
    static int read(std::int64_t stored) { return int(stored); }
    static std::int64_t write(int value) { return value; }
};
template <>
struct PropertyConversion<IString> {
    using Stored = HString;
    static IString read(const HString& stored) { return ToIString(stored); }
    static HString write(const IString& value) { return ToHString(value); }
};
template <>
struct PropertyConversion<std::vector<IString>> {
    using Stored = std::vector<HString>;
    static std::vector<IString> read(const Stored& stored) {
        std::vector<IString> texts;
        for (const HString& text : stored)
            texts.push_back(ToIString(text));
        return texts;
    }
    static Stored write(const std::vector<IString>& value) {
        Stored texts;
        for (const IString& text : value)
            texts.push_back(ToHString(text));
        return texts;
    }
};

/// A property of an entity as a typed member, with getter and setter: `settings.syncWindow()`,
/// `settings.syncWindow(true)`. Saved and undone with its entity.
template <class T>
class EntityValue {
public:
    EntityValue(Entity* entity, const char* key, T otherwise = {})
        : entity_(entity), key_(key), default_(std::move(otherwise)) {}
    EntityValue(const EntityValue&) = delete;
    EntityValue& operator=(const EntityValue&) = delete;

    T operator()() const {
        using Conversion = PropertyConversion<T>;
        const auto* stored = std::get_if<typename Conversion::Stored>(&entity_->property(key_));
        return stored ? Conversion::read(*stored) : default_;
    }
    void operator()(const T& value) { entity_->set(key_, PropertyConversion<T>::write(value)); }

private:
    Entity* const entity_;
    const char* const key_;
    const T default_;
};

}  // namespace Ks
