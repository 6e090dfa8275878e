#pragma once

#include "Platform/Scene/Camera.h"
#include "Platform/Scene/Projection.h"
#include "Platform/Scene/RenderParams.h"
#include "Platform/Scene/Viewport.h"

namespace Ks::Scene {

class SceneAssetAdapter;

/// The node of a view fragment. It says which scene is shown, and through which camera.
class ViewFragmentNode : public GroupNode {
public:
    StrongRef<Camera> camera = Camera::make();
    StrongRef<Viewport> viewport = Viewport::make();
    StrongRef<IRenderParams> renderParams = makeRef<IRenderParams>();
    /// The scene that is shown. It belongs to the design, and many views may show it. Asking for it brings
    /// it up to date.
    GroupNode* scene() const;
    void scene(GroupNode* scene) { scene_ = scene; }
    SceneAssetAdapter* sceneAssetAdapter = nullptr;
    /// Whether clicks find anything in this fragment, either an object or the background. The orbit reticle
    /// lets them through to the model.
    bool supportSelectBackground = true;

private:
    StrongRef<GroupNode> scene_;
};

/// Access to a node that may be the node of a view fragment. If it is not, all functions return null.
class IViewFragmentNode {
public:
    explicit IViewFragmentNode(GroupNode* node) : node_(dynamic_cast<ViewFragmentNode*>(node)) {}
    explicit operator bool() const { return bool(node_); }

    Camera* camera() const { return node_ ? node_->camera.get() : nullptr; }
    Viewport* viewport() const { return node_ ? node_->viewport.get() : nullptr; }
    GroupNode* target() const { return node_ ? node_->scene() : nullptr; }
    IRenderParams* renderParams() const { return node_ ? node_->renderParams.get() : nullptr; }
    SceneAssetAdapter* sceneAssetAdapter() const { return node_ ? node_->sceneAssetAdapter : nullptr; }

private:
    StrongRef<ViewFragmentNode> node_;
};

/// One layer of a view. The first layer is named "Model" and shows the design. Other layers lie over it, such
/// as the orbit reticle.
class ViewFragment : public RefCounted {
public:
    static StrongRef<ViewFragment> make(const HString& name = "Model");

    const HString& name() const { return node_->name(); }
    void name(const HString& name) { node_->name(name); }
    ViewFragmentNode* viewFragmentNode() const { return node_.get(); }
    Camera* camera() const { return node_->camera.get(); }
    void camera(Camera* camera);
    Viewport* viewport() const { return node_->viewport.get(); }
    IRenderParams* renderParams() const { return node_->renderParams.get(); }
    /// The scene as the design is now.
    GroupNode* scene() const { return node_->scene(); }
    void scene(GroupNode* scene);
    /// The box around all that the fragment shows.
    BBox bounds() const;

    std::uint64_t revision() const;

private:
    StrongRef<ViewFragmentNode> node_ = makeRef<ViewFragmentNode>();
};

/// A background that stands around the scene and turns with it.
struct Dome {
    Color zenith, horizon, floor;
    friend bool operator==(const Dome&, const Dome&) = default;
};

/// The colours of a view: of its background, from top to bottom, and of what is painted over that.
struct ViewColors {
    Color top{0.867f, 0.894f, 0.925f};
    Color bottom{0.969f, 0.976f, 0.984f};
    /// Replaces the two colours above.
    std::optional<Dome> dome;
    /// Multiplies the colours of solids.
    Color light{1, 1, 1};
    Color grid{0.45f, 0.50f, 0.56f};
    Color edge{0.11f, 0.13f, 0.15f};
    // With an alpha of 0, nothing is highlighted or marked as selected.
    Color highlight{0.35f, 0.66f, 0.92f};
    Color selection{0.04f, 0.40f, 0.72f};
    friend bool operator==(const ViewColors&, const ViewColors&) = default;
};

/// Everything that a canvas shows: its fragments, the first at the bottom.
class ViewNode : public GroupNode {
public:
    const std::vector<StrongRef<ViewFragment>>& viewFragments() const { return fragments_; }
    void addFragment(ViewFragment* fragment);
    void removeFragment(ViewFragment* fragment);
    const ViewColors& colors() const { return colors_; }
    void colors(const ViewColors& colors);
    /// A number that changes whenever the picture does.
    std::uint64_t pictureRevision() const;

private:
    std::vector<StrongRef<ViewFragment>> fragments_;
    ViewColors colors_;
};

inline StrongRef<ViewNode> makeViewNode() {
    return makeRef<ViewNode>();
}

}  // namespace Ks::Scene
