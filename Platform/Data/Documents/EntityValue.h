/*
 * Gives typed access to the variant properties of an `Entity`. `EntityValue` picks the
 * `PropertyConversion` of its type, whose `Stored` names the alternative of `Property` to look
 * for; reads convert from it, and writes go through `Entity::set`. The member keeps no value but
 * the default, so a read sees what the entity holds at that moment.
 */
#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Data/Documents/Entity.h"

namespace Ks {

/// Converts a type to and from a property. Specialise it for further types.
template <class T>
struct PropertyConversion {
    using Stored = T;
    static T read(const T& stored) { return stored; }
    static T write(const T& value) { return value; }
};
// `Property` has no alternative for int, so the number is stored with 64 bits and narrowed again
// on reading.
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

template <class Triple>
struct TripleConversion {
    using Stored = std::vector<double>;
    static Triple read(const Stored& stored) {
        // A list of another length gives `Triple{}`, not the default of the `EntityValue`, which
        // applies only if the stored type differs.
        return stored.size() == 3 ? Triple{stored[0], stored[1], stored[2]} : Triple{};
    }
    static Stored write(const Triple& value) { return {value.x, value.y, value.z}; }
};
template <>
struct PropertyConversion<DrGePoint3d> : TripleConversion<DrGePoint3d> {};
template <>
struct PropertyConversion<DrGeVector3d> : TripleConversion<DrGeVector3d> {};
/// A matrix is stored as its three upper rows, one after the other.
template <>
struct PropertyConversion<DrGeMatrix3d> {
    using Stored = std::vector<double>;
    static DrGeMatrix3d read(const Stored& stored) {
        DrGeMatrix3d matrix;
        // Three rows of four: `entry[1][3]` is number 1 * 4 + 3 = 7. The last row isn't stored and
        // stays as constructed, as does the whole matrix if the length differs.
        if (stored.size() == 12)
            std::copy(stored.begin(), stored.end(), &matrix.entry[0][0]);
        return matrix;
    }
    static Stored write(const DrGeMatrix3d& matrix) {
        return {&matrix.entry[0][0], &matrix.entry[0][0] + 12};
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
        // Null if the property holds another type: an `EntityValue<double>` doesn't read a stored
        // std::int64_t.
        const auto* stored = std::get_if<typename Conversion::Stored>(&entity_->property(key_));
        return stored ? Conversion::read(*stored) : default_;
    }
    void operator()(const T& value) { entity_->set(key_, PropertyConversion<T>::write(value)); }

private:
    Entity* const entity_;
    // Only the pointer is kept, so the text has to outlive this object, as a literal does.
    const char* const key_;
    const T default_;
};

}  // namespace Ks
