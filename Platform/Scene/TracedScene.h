#pragma once

#include "Platform/Scene/Node.h"
#include "Platform/Scene/Projection.h"
#include "Platform/Scene/TracedMesh.h"
#include "Platform/Scene/Vec.h"

namespace Ks::Scene {

/// A scene for the ray tracer, at one revision. Drawing, picking, shadows and reflections all use it.
class TracedScene {
public:
    struct Solid {
        /// Null in a scene that no view shows.
        StrongRef<MeshNode> node;
        std::shared_ptr<const TracedMesh> mesh;
        DrGeMatrix3d toWorld;
        /// The rows of the matrix that transforms normals into the world.
        std::array<Vec, 3> normalToWorld;
        /// The number of its first face. Faces are numbered through the whole scene.
        std::uint32_t firstSurface;
        bool emphasized;

        /// The smooth normal in the world at a hit, pointing to the side of the ray's origin. `flat` is the
        /// normal of the triangle.
        Vec normalAt(std::uint32_t triangle, float u, float v, const Vec& flat,
                     const Vec& rayDirection) const;
    };
    struct Shape {
        StrongRef<ShapeNode> node;
        DrGeMatrix3d toWorld;

        /// Its points in the world as a view shows them: some shapes keep their size on the screen.
        ShapeNode::Points pointsIn(const Projection& projection) const;
    };

    /// The scene below a node, without the hidden kinds of objects. It is built anew only after a change.
    /// Building a large one takes so long that `goOn` is called halfway, to paint the window.
    static std::shared_ptr<const TracedScene> of(
        GroupNode* root, const std::vector<HString>& hidden, const std::function<void()>& goOn = [] {});
    TracedScene(
        GroupNode& root, const std::vector<HString>& hidden, const std::function<void()>& goOn = [] {});
    struct Placed {
        std::shared_ptr<const TracedMesh> mesh;
        DrGeMatrix3d toWorld;

        friend bool operator==(const Placed&, const Placed&) = default;
    };
    /// Makes a scene without nodes, on any thread. Meshes that can't be traced, since they are empty or too
    /// far away, are removed from the list.
    explicit TracedScene(std::vector<const Placed*>& meshes);
    ~TracedScene();
    TracedScene(const TracedScene&) = delete;
    TracedScene& operator=(const TracedScene&) = delete;

    RTCScene scene() const { return scene_; }
    const std::vector<Solid>& solids() const { return solids_; }
    const std::vector<Shape>& shapes() const { return shapes_; }
    /// The box around the solids.
    const BBox& bounds() const { return bounds_; }
    /// The point from which rays are measured. It is the world's origin unless the design lies far away from
    /// it, where the ray tracer's single precision would leave stripes.
    const DrGePoint3d& rayOrigin() const { return rayOrigin_; }
    /// Whether the same meshes stand at the same places, whatever their colours.
    bool hasSameSolids(const TracedScene& other) const;

private:
    struct PlaceHash {
        std::size_t operator()(const Placed& solid) const;
    };

    void add(ARenderNode& node, const DrGeMatrix3d& toWorld);
    bool add(const Placed& solid, MeshNode* node);
    void trace();

    const std::uint64_t revision_;
    const std::vector<HString> hidden_;
    RTCScene scene_;
    std::vector<Solid> solids_;
    /// While the scene is built: the solids by mesh and place, so that equal ones are traced only once.
    std::unordered_map<Placed, std::size_t, PlaceHash> met_;
    std::vector<Shape> shapes_;
    BBox bounds_;
    DrGePoint3d rayOrigin_;
    std::uint32_t surfaces_ = 1;
};

}  // namespace Ks::Scene
