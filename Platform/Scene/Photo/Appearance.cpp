/*
 * Turns the name of an appearance and an sRGB colour into the kind, roughness and colour factors
 * of a surface. Each lookup searches one constant table, and a name that isn't in it falls back to
 * the first entry. For a body, its own colour takes precedence over that of the table.
 */
#include "Platform/Scene/Photo/Appearance.h"

#include "Platform/Data/Documents/Components.h"

namespace Ks::Scene {

namespace {

struct Entry {
    std::wstring_view name;
    Appearance::Kind kind;
    float roughness;
    /// Used for bodies without a colour of their own.
    Color color;
};

// The first entry doubles as the fallback for unknown names, so the order matters.
constexpr Entry library[] = {
    {L"Plastic Satin", Appearance::glossy, 0.42f, {0.72f, 0.75f, 0.79f}},
    {L"Plastic Matte", Appearance::diffuse, 1, {0.72f, 0.75f, 0.79f}},
    {L"Paint Gloss", Appearance::glossy, 0.12f, {0.76f, 0.24f, 0.20f}},
    {L"Steel Satin", Appearance::metal, 0.36f, {0.62f, 0.65f, 0.69f}},
    {L"Brass Polished", Appearance::metal, 0.16f, {0.80f, 0.62f, 0.30f}},
    {L"Glass Clear", Appearance::glass, 0, {0.96f, 0.99f, 0.98f}},
};

const Entry& entryOf(std::wstring_view name) {
    const auto* const found = std::ranges::find(library, name, &Entry::name);
    return found != std::end(library) ? *found : library[0];
}

/// The value limited to 0 … 1; 0 for one that is not a number.
float limited(float part) {
    // With a NaN the comparison inside `max` is false, which returns the first argument, 0.
    // Swapped arguments would turn it into 1.
    return std::min(1.0f, std::max(0.0f, part));
}

}  // namespace

Vec linearOf(const Color& color) {
    const auto linear = [](float part) {
        // For example, 0.5 becomes about 0.214.
        return part <= 0.04045f ? part / 12.92f : std::pow((part + 0.055f) / 1.055f, 2.4f);
    };
    return {linear(limited(color.red)), linear(limited(color.green)), linear(limited(color.blue))};
}

Appearance Appearance::named(std::wstring_view name, const Color& color) {
    const Entry& entry = entryOf(name);
    // Metal and glass reflect their surroundings, so with the linear colour they would look much too dark.
    const bool mirrors = entry.kind == metal || entry.kind == glass;
    // A steel red of 0.62 thus stays 0.62 instead of falling to about 0.34.
    return {entry.kind, entry.roughness,
            mirrors ? Vec(limited(color.red), limited(color.green), limited(color.blue)) : linearOf(color)};
}

Appearance Appearance::named(std::wstring_view name) {
    return named(name, entryOf(name).color);
}

Appearance Appearance::of(const Geometry::Body& body) {
    const IString name = body.appearance();
    const auto own = body.color();
    // Components after the third are ignored; with fewer than three, the table's colour is used.
    return own.size() >= 3 ? named(name, Color{float(own[0]), float(own[1]), float(own[2])}) : named(name);
}

bool Appearance::isImported(const Geometry::Body& body) {
    const IString name = body.appearance();
    // An unknown name yields the fallback entry, whose own name differs from it.
    return !name.empty() && entryOf(name).name != name;
}

std::vector<IString> Appearance::names() {
    std::vector<IString> all;
    for (const Entry& entry : library)
        all.emplace_back(entry.name);
    return all;
}

}  // namespace Ks::Scene
