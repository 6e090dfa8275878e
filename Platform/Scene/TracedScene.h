#pragma once

#include "Platform/Scene/Node.h"

#include <embree3/rtcore.h>

namespace Ks::Scene {

/// A mesh as rays meet it. Shared by all instances and all views; built when a mesh is first seen.
class TracedMesh {
public:
    static std::shared_ptr<const TracedMesh> of(const std::shared_ptr<const Mesh>& mesh);
    explicit TracedMesh(std::shared_ptr<const Mesh> mesh);
    ~TracedMesh();
    TracedMesh(const TracedMesh&) = delete;
    TracedMesh& operator=(const TracedMesh&) = delete;

    /// What shading needs of a triangle, side by side in memory: its corners' normals, packed, and its face.
    struct Triangle {
        std::uint32_t normals[3];
        std::uint32_t face;
    };
    static Point3f unpack(std::uint32_t normal);

    RTCScene scene() const { return scene_; }
    const Mesh& mesh() const { return *mesh_; }
    const Triangle* triangles() const { return triangles_.data(); }
    std::uint32_t faceCount() const { return faceCount_; }
    /// The borders of the faces, for styles that show what lies behind.
    using Edges = std::vector<std::array<std::uint32_t, 2>>;
    const Edges& edges() const;

private:
    std::shared_ptr<const Mesh> mesh_;
    RTCScene scene_;
    std::vector<Triangle> triangles_;
    std::uint32_t faceCount_ = 1;
    mutable std::once_flag edgesFound_;
    mutable Edges edges_;
};

/// A scene as rays meet it, at one revision. Drawing, picking, shadows and reflections all ask this.
class TracedScene {
public:
    struct Solid {
        StrongRef<MeshNode> node;
        std::shared_ptr<const TracedMesh> mesh;
        DrGeMatrix3d toWorld;
        /// Carries normals over into the world.
        float normalToWorld[9];
        /// Faces are told apart by number over the whole scene, this being the first.
        std::uint32_t firstSurface;
        bool emphasized;
    };
    struct Shape {
        StrongRef<ShapeNode> node;
        DrGeMatrix3d toWorld;
    };

    /// The scene below a node without the hidden kinds of objects; built anew only when something has
    /// changed.
    static std::shared_ptr<const TracedScene> of(GroupNode* root, const std::vector<HString>& hidden);
    TracedScene(GroupNode& root, const std::vector<HString>& hidden);
    ~TracedScene();
    TracedScene(const TracedScene&) = delete;
    TracedScene& operator=(const TracedScene&) = delete;

    RTCScene scene() const { return scene_; }
    const std::vector<Solid>& solids() const { return solids_; }
    const std::vector<Shape>& shapes() const { return shapes_; }
    /// Around the solids.
    const BBox& bounds() const { return bounds_; }

private:
    void add(ARenderNode& node, const DrGeMatrix3d& toWorld);

    const std::uint64_t revision_;
    const std::vector<HString> hidden_;
    RTCScene scene_;
    std::vector<Solid> solids_;
    std::vector<Shape> shapes_;
    BBox bounds_;
    std::uint32_t surfaces_ = 1;
};

}  // namespace Ks::Scene
