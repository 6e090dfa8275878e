#pragma once

#include "Platform/Base/Text.h"

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

namespace Ks {

/// A part of a mesh's surface that users see, name and pick as one face.
struct MeshFace {
    IString name;
    /// The index of its first triangle. The others follow.
    std::uint32_t firstTriangle = 0;
    std::uint32_t triangles = 0;

    bool operator==(const MeshFace&) const = default;
};

/// The triangles of a body. Never changed once it belongs to a design: an edited body gets a new mesh.
struct Mesh {
    std::vector<std::array<float, 3>> points;
    std::vector<std::array<std::uint32_t, 3>> triangles;
    std::vector<MeshFace> faces;
    /// Pairs of points between which an edge is drawn.
    std::vector<std::array<std::uint32_t, 2>> edges;
    /// The exact normal at each point. Without them, the triangles decide how light falls on the surface.
    std::vector<std::array<float, 3>> normals;

    /// Whether all indices are within range and the faces, if there are any, cover the triangles in order.
    bool isSound() const;
    bool operator==(const Mesh&) const = default;
};

}  // namespace Ks
