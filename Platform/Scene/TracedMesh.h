#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Data/Documents/Mesh.h"

#include <embree3/rtcore.h>

namespace Ks {
class Progress;
}

namespace Ks::Scene {

RTCDevice rayDevice();
/// Builds what rays go through, once a scene has all its geometry.
void commit(RTCScene scene);

/// A mesh as rays meet it. Shared by all instances and all views, and usable from any thread. It reads points
/// and triangles where the design keeps them.
class TracedMesh {
public:
    /// Builds it unless somebody holds it already. With `progress` cancelled the result shows nothing.
    static std::shared_ptr<const TracedMesh> of(const std::shared_ptr<const Mesh>& mesh,
                                                Progress* progress = nullptr);
    ~TracedMesh();
    TracedMesh(const TracedMesh&) = delete;
    TracedMesh& operator=(const TracedMesh&) = delete;

    RTCScene scene() const { return scene_; }
    const Mesh& mesh() const { return *mesh_; }
    const BBox& bounds() const { return bounds_; }

    /// One for each point: those of the exact surface, else the mean of the triangles around it.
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

    /// What it is known by; `mesh_` is the same, or empty if that is damaged.
    const std::shared_ptr<const Mesh> origin_;
    const std::shared_ptr<const Mesh> mesh_;
    const RTCScene scene_;
    BBox bounds_;
    std::vector<std::array<float, 3>> meanNormals_;
    std::vector<std::uint32_t> faces_;
};

}  // namespace Ks::Scene
