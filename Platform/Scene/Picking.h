#pragma once

#include "Platform/Scene/ViewFragment.h"

namespace Ks::Scene {

/// Nodes from the root of a scene down to one of them.
class NodePath {
public:
    std::size_t size() const { return nodes_.size(); }
    ARenderNode* leaf() const { return nodes_.empty() ? nullptr : nodes_.back().get(); }
    ARenderNode* operator[](std::size_t index) const { return nodes_[index].get(); }
    void push(ARenderNode* node) { nodes_.emplace_back(node); }
    friend bool operator==(const NodePath&, const NodePath&) = default;

private:
    std::vector<StrongRef<ARenderNode>> nodes_;
};

/// Where a ray of the view has hit the scene. Where there is no object, the point has the depth of the
/// camera's target.
struct RawHitInfo {
    StrongRef<ViewFragmentNode> viewFragmentNode;
    StrongRef<GroupNode> viewNode;
    /// The point on the ray, and the nearest one on the object. They differ when the ray only passes close to
    /// a line.
    DrGePoint3d localRayPoint;
    DrGePoint3d localHitPoint;
    DrGeVector3d localNormal;
    DrGeMatrix3d localToWorldTransform;
    ViewFragmentTransformer viewFragmentTransformer;

    DrGePoint3d worldPoint() const { return localToWorldTransform * localRayPoint; }
};

/// What lies under a point of the screen.
struct SceneSelection {
    /// Empty for the background.
    NodePath scenePath;
    /// If a solid was hit, the index of the face in its mesh.
    std::uint32_t face = 0;
    RawHitInfo hitInfo;

    bool isBackground() const { return scenePath.size() == 0; }
};

using Wanted = std::function<bool(const ARenderNode&)>;
/// Finds what the view shows at a point; x and y are in pixels from its upper left corner. Lines are
/// found within `tolerance` pixels, points a little further away. Returns nothing where no `ViewFragment`
/// takes clicks, such as outside the view. Objects for which `wanted` returns false are not found, and don't
/// hide others.
std::optional<SceneSelection> pick(ViewNode& view, Size2 size, Point2 at, int tolerance = 5,
                                   const Wanted& wanted = {});

}  // namespace Ks::Scene
