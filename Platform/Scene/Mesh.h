#pragma once

#include "Platform/Base/Geometry.h"

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

namespace Ks {

struct Point3f {
    float x = 0, y = 0, z = 0;
    friend bool operator==(const Point3f&, const Point3f&) = default;
};

namespace Scene {

/// The triangles of a solid, each belonging to one of its faces. Never changes once it is shown, so that all
/// instances of a component share it.
struct Mesh {
    std::vector<Point3f> points;
    /// One for each point, or none: then the triangles look flat.
    std::vector<Point3f> normals;
    std::vector<std::array<std::uint32_t, 3>> triangles;
    /// The face of each triangle, or none: then all are one face.
    std::vector<std::uint32_t> faces;

    BBox bounds() const;
    std::uint32_t faceOf(std::uint32_t triangle) const {
        return triangle < faces.size() ? faces[triangle] : 0;
    }
};

}  // namespace Scene
}  // namespace Ks
