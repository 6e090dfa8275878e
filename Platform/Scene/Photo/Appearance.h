#pragma once

#include "Platform/Base/Text.h"
#include "Platform/Scene/Vec.h"

#include <vector>

namespace Ks::Geometry {
class Body;
}

namespace Ks::Scene {

/// How a surface treats light.
struct Appearance {
    enum Kind { diffuse, glossy, metal, glass };

    /// Returns the built-in appearance of this name in an sRGB colour. An unknown name gives satin plastic.
    static Appearance named(std::wstring_view name, const Color& color);
    /// The same in the appearance's own colour.
    static Appearance named(std::wstring_view name);
    static Appearance of(const Geometry::Body& body);
    /// Whether the body's appearance comes from another program, and only its name is known.
    static bool isImported(const Geometry::Body& body);
    static std::vector<IString> names();

    Kind kind = diffuse;
    /// From a mirror, 0, to no highlight at all, 1.
    float roughness = 1;
    /// The part of red, green and blue light that the surface reflects or, if it is glass, lets through.
    Vec color{1, 1, 1};
    friend bool operator==(const Appearance&, const Appearance&) = default;
};

/// The amounts of red, green and blue light that an sRGB colour stands for.
Vec linearOf(const Color& color);

}  // namespace Ks::Scene
