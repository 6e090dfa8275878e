#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Data/Documents/Mesh.h"

#include <embree3/rtcore.h>

namespace Ks {
class Progress;
}

namespace Ks::Scene {

RTCDevice rayDevice();
/// Builds the search tree for rays, once a scene has all its geometry.
void commit(RTCScene scene);

/// A mesh for the ray tracer, which reads the triangles, and the points if possible, directly from the
/// design's mesh. All instances and views share it, and any thread can use it.
class TracedMesh {
public:
    /// Returns the existing object for this mesh, or builds one. When `progress` is cancelled, the result has
    /// no triangles.
    static std::shared_ptr<const TracedMesh> of(const std::shared_ptr<const Mesh>& mesh,
                                                Progress* progress = nullptr);
    ~TracedMesh();
    TracedMesh(const TracedMesh&) = delete;
    TracedMesh& operator=(const TracedMesh&) = delete;

    RTCScene scene() const { return scene_; }
    const Mesh& mesh() const { return *mesh_; }
    const BBox& bounds() const { return bounds_; }

    /// The normal at each point: from the exact surface, else the mean of the triangles around it.
    const std::vector<std::array<float, 3>>& normals() const {
        return hasExactNormals() ? mesh_->normals : meanNormals_;
    }
    bool hasExactNormals() const { return mesh_->normals.size() == mesh_->points.size(); }
    std::uint32_t faceOf(std::uint32_t triangle) const { return faces_.empty() ? 0 : faces_[triangle]; }
    std::uint32_t faceCount() const { return std::uint32_t(std::max<std::size_t>(mesh_->faces.size(), 1)); }

private:
    TracedMesh(std::shared_ptr<const Mesh> mesh, Progress* progress);
    void buildScene(Progress* progress);
    void prepareShading();

    /// The mesh that `of` was called with. `mesh_` is the same, or an empty one if it is damaged.
    const std::shared_ptr<const Mesh> origin_;
    const std::shared_ptr<const Mesh> mesh_;
    const RTCScene scene_;
    BBox bounds_;
    std::vector<std::array<float, 3>> meanNormals_;
    std::vector<std::uint32_t> faces_;
};

}  // namespace Ks::Scene
