#pragma once

#include "Platform/Base/Option.h"
#include "Platform/Data/Documents/AssetAdapter.h"
#include "Platform/Data/Documents/DocumentEvents.h"
#include "Platform/Data/Documents/Selection.h"
#include "Platform/Scene/Picking.h"

#include <QtCore/QObject>

#include <set>

namespace Ks::Comp {
class Component;
}

namespace Ks::Scene {

/// The kinds of objects in a scene. All objects of a kind can be hidden at once.
namespace Category {
inline constexpr char bodies[] = "Bodies";
inline constexpr char sketches[] = "Sketches";
inline constexpr char workPlanes[] = "WorkPlanes";
inline constexpr char jointOrigins[] = "JointOrigins";
}  // namespace Category

/// A design as a scene: nodes for all that is visible, kept up to date through edits, undo and redo.
/// An asset has at most one adapter, which `of` returns.
///
/// After a change, the scene is built anew only when it is used next, as by the canvas that shows it. So many
/// changes in a row, as when the components of a large assembly are updated, cost no more than one, and
/// designs in other tabs cost nothing until they are shown.
class SceneAssetAdapter : public AssetExtension,
                          public AssetEventSite,
                          public DocumentEventSite,
                          public OptionEventSite {
    KS_INTERFACE("Ks::Scene::SceneAssetAdapter", SceneAssetAdapter, AssetExtension)
public:
    explicit SceneAssetAdapter(Asset* asset);
    ~SceneAssetAdapter() override;
    SceneAssetAdapter(const SceneAssetAdapter&) = delete;
    SceneAssetAdapter& operator=(const SceneAssetAdapter&) = delete;

    /// Returns the adapter of an asset, or null if the asset is null or has no scene.
    static SceneAssetAdapter* of(const Asset* asset);

    Asset* asset() const { return asset_; }
    GroupNode* scene();
    /// Builds the scene before it is shown for the first time. `goOn` is called again and again meanwhile,
    /// since a large assembly takes so long that the window has to be painted in between.
    void prepare(const std::function<void()>& goOn);
    /// The node for markers and previews, which belong to no object and take no clicks.
    GroupNode* transientNode() const { return transient_.get(); }
    /// The box around the visible objects. Objects whose whole kind is hidden count too.
    BBox bounds();

    /// Makes a view fragment show the design from its home position, and follow the design's settings and
    /// the user's options.
    void show(ViewFragment* fragment);
    /// Moves the camera of a view fragment so that it sees the whole design from the home direction.
    void goHome(ViewFragment& fragment, double aspect = 1) const;

    /// Shows the ground at another height than the design's own, until it is called without a value.
    void previewGroundPlaneOffset(std::optional<double> offset);

    /// The object that a node stands for, with the way to it from the design's root.
    static ObjectPath objectPath(const NodePath& path);
    /// Highlights these objects with everything in them, in place of those that had this emphasis before.
    void emphasize(Emphasis emphasis, std::vector<ObjectPath> paths);

    bool saveThumbnail(const IString& path, int width, int height) override;

    void entitiesChanged(EntitiesChangedEvent& event) override;
    void assetRefAdded(AssetEvent& event) override;
    void assetRefDeleted(AssetEvent& event) override;
    void documentFullyOpened(DocumentEvent& event) override;
    void optionValueChanged(OptionEvent& event) override;

private:
    /// Notes that the scene no longer shows the design as it is, and tells the canvases a moment later.
    void outdate();
    void bringUpToDate();
    void build();
    void add(GroupNode& into, Comp::Component& component);
    std::vector<HString> hiddenCategories() const;
    void applySettings();
    void applyOptions();
    void applyEmphases();
    void colorByComponent(bool on);

    Asset* const asset_;
    const PassiveRef<Document> document_;
    StrongRef<GroupNode> scene_ = makeRef<GroupNode>();
    StrongRef<GroupNode> design_ = makeRef<GroupNode>();
    StrongRef<GroupNode> transient_ = makeRef<GroupNode>();
    /// The designs with objects in the scene: this one, and those that it refers to.
    std::set<const Asset*> shown_;
    bool outdated_ = true;
    /// What `prepare` was called with, while the scene is being built.
    const std::function<void()>* goOn_ = nullptr;
    /// Ends the waiting news for the canvases together with this object.
    QObject later_;
    bool incomplete_ = false;
    bool coloredByComponent_ = false;
    std::optional<double> previewedOffset_;
    /// The components that contain the one that is being added, so that none is added inside itself.
    std::vector<const Comp::Component*> open_;
    std::map<Emphasis, std::vector<ObjectPath>> emphasized_;
    std::vector<StrongRef<ARenderNode>> marked_;
    /// The nodes of the view fragments that show the design. Hits keep a node longer than its fragment.
    std::vector<PassiveRef<ViewFragmentNode>> fragments_;
};

}  // namespace Ks::Scene
