/*
 * Keeps the layers of a view together and tells others when they change. New cameras, scenes and
 * render parameters are announced through SceneEventSource, while revision numbers are added up
 * from the parts to the whole view, so that two sums can be compared. The ground plane is derived
 * here too, from the box around the scene and the up direction.
 */
#include "Platform/Scene/ViewFragment.h"

#include "Platform/Scene/Grid.h"
#include "Platform/Scene/SceneAssetAdapter.h"

namespace Ks::Scene {

GroupNode* ViewFragmentNode::scene() const {
    // The adapter is called for its effect and not for its result, and this has to happen before
    // scene_ is read.
    if (sceneAssetAdapter)
        sceneAssetAdapter->scene();
    return scene_.get();
}

IRenderParams* IRenderParams::of(GroupNode* fragmentNode) {
    return IViewFragmentNode(fragmentNode).renderParams();
}

// Finds the lowest point of the box along `up`, which must have length 1, but returns at most 0. A
// box from -5 to 15 has its middle at 5 and reaches 10, which gives -5. A box from 2 to 6 gives 0.
double groundHeightUnder(const BBox& box, const DrGeVector3d& up) {
    const auto half = box.size() * 0.5;
    const double reach = std::abs(half.x * up.x) + std::abs(half.y * up.y) + std::abs(half.z * up.z);
    return std::min(0.0, box.midPt().asVector().dotProduct(up) - reach);
}

DrGePlane IRenderParams::calculateGroundPlane(const BBox& box) const {
    const auto up = sceneUp().normal();
    // A locked plane ignores the box, and only the offset moves it.
    const double lowest = groundPlaneLocked() ? 0 : groundHeightUnder(box, up);
    return {DrGePoint3d::kOrigin + up * (lowest + groundPlaneOffset()), up};
}

void IRenderParams::changed() {
    ++revision_;
    SceneEventSource::get()->fireSceneChanged();
}

StrongRef<ViewFragment> ViewFragment::make(const HString& name) {
    auto fragment = makeRef<ViewFragment>();
    fragment->name(name);
    return fragment;
}

void ViewFragment::camera(Camera* camera) {
    // A null camera is ignored, because revision() uses the camera without a check.
    if (!camera)
        return;
    node_->camera = camera;
    SceneEventSource::get()->fireSceneChanged();
}

void ViewFragment::scene(GroupNode* scene) {
    node_->scene(scene);
    SceneEventSource::get()->fireSceneChanged();
}

BBox ViewFragment::bounds() const {
    return scene() ? scene()->boundsWithout(renderParams()->hiddenCategories()) : BBox();
}

std::uint64_t ViewFragment::revision() const {
    return camera()->revision() + renderParams()->revision() + (scene() ? scene()->revision() : 0) +
           node_->revision();
}

void ViewNode::addFragment(ViewFragment* fragment) {
    // A fragment is listed once at most, so removeFragment has to erase only one entry.
    if (!fragment || std::find(fragments_.begin(), fragments_.end(), fragment) != fragments_.end())
        return;
    fragments_.emplace_back(fragment);
    addChild(fragment->viewFragmentNode());
}

void ViewNode::removeFragment(ViewFragment* fragment) {
    const auto found = std::find(fragments_.begin(), fragments_.end(), fragment);
    if (found == fragments_.end())
        return;
    // The list may hold the last reference, and the node is still needed after the entry is
    // erased.
    const StrongRef<ViewFragment> kept(fragment);
    fragments_.erase(found);
    removeChild(kept->viewFragmentNode());
}

void ViewNode::colors(const ViewColors& colors) {
    // Setting equal colours doesn't count as a change.
    if (colors_ == colors)
        return;
    colors_ = colors;
    changed();
}

std::uint64_t ViewNode::pictureRevision() const {
    auto sum = revision();
    // The addresses count as well, since a different scene or camera may have the same revision as
    // the one before.
    for (const auto& fragment : fragments_)
        sum += fragment->revision() + std::uintptr_t(fragment->scene()) * 31 +
               std::uintptr_t(fragment->camera());
    return sum;
}

}  // namespace Ks::Scene
