#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Geometry.h"
#include "Platform/Base/Ref.h"
#include "Platform/Base/Text.h"
#include "Platform/Data/Documents/Mesh.h"

#include <map>

namespace Ks::Scene {
class TracedMesh;
class TracedScene;
}  // namespace Ks::Scene

namespace Lumo::Graphics {

class GroupNode;

/// A part of a scene. Must be used on the user-interface thread.
class ARenderNode : public Ks::RefCounted {
public:
    GroupNode* parent() const { return parent_; }
    const Ks::HString& name() const { return name_; }
    void name(const Ks::HString& name) { name_ = name; }
    bool visible() const { return visible_; }
    void visible(bool value);
    /// The kind of object, by which whole kinds are hidden: "Bodies", "Sketches", "WorkPlanes" …
    const Ks::HString& category() const { return category_; }
    void category(const Ks::HString& category) { category_ = category; }
    /// The object of the design that this node shows.
    Ks::RefCounted* source() const { return source_.get(); }
    void source(Ks::RefCounted* source) { source_ = source; }
    bool selectable() const { return selectable_; }
    void selectable(bool value) { selectable_ = value; }

    /// Whether the node is visible and its kind is not among the hidden ones.
    bool isShown(const std::vector<Ks::HString>& hiddenKinds) const;

    /// The box around the node and everything visible below it, in the frame of its parent.
    Ks::BBox bounds() const { return boundsWithout({}); }
    /// The same box, in which objects of the hidden kinds don't count.
    virtual Ks::BBox boundsWithout(const std::vector<Ks::HString>& hiddenKinds) const = 0;

protected:
    /// Derived classes have to call this after each visible change, so that the views are drawn again.
    void changed();

private:
    friend class GroupNode;
    GroupNode* parent_ = nullptr;
    Ks::HString name_;
    Ks::HString category_;
    Ks::StrongRef<Ks::RefCounted> source_;
    bool visible_ = true;
    bool selectable_ = true;
};

/// Nodes that move together.
class GroupNode : public ARenderNode {
public:
    ~GroupNode() override;

    const std::vector<Ks::StrongRef<ARenderNode>>& children() const { return children_; }
    /// Adds a node, and removes it from its former parent.
    void addChild(ARenderNode* node);
    void removeChild(ARenderNode* node);
    void clear();
    const DrGeMatrix3d& transform() const { return transform_; }
    void transform(const DrGeMatrix3d& matrix);
    Ks::BBox boundsWithout(const std::vector<Ks::HString>& hiddenKinds) const override;

    /// Grows with every change at or below this node.
    std::uint64_t revision() const { return revision_; }
    /// The nodes in this group, as a scene for the ray tracer. `TracedScene::of` renews it after a change.
    std::shared_ptr<const Ks::Scene::TracedScene> traced;

private:
    friend class ARenderNode;
    std::vector<Ks::StrongRef<ARenderNode>> children_;
    DrGeMatrix3d transform_;
    std::uint64_t revision_ = 1;
};

}  // namespace Lumo::Graphics

namespace Ks::Scene {

using Lumo::Graphics::ARenderNode;
using Lumo::Graphics::GroupNode;

enum class Emphasis { none, highlighted, selected };

/// A solid.
class MeshNode : public ARenderNode {
public:
    static constexpr std::uint32_t allFaces = 0xFFFFFFFF;

    explicit MeshNode(const std::shared_ptr<const Mesh>& mesh, Color color = {0.72f, 0.75f, 0.79f});

    const std::shared_ptr<const TracedMesh>& mesh() const { return mesh_; }
    const Color& color() const { return color_; }
    void color(const Color& color);
    /// Marks a face, or the whole solid.
    void emphasize(Emphasis emphasis, std::uint32_t face = allFaces);
    Emphasis emphasis(std::uint32_t face) const;
    const std::map<std::uint32_t, Emphasis>& emphases() const { return emphases_; }
    BBox boundsWithout(const std::vector<HString>&) const override;

private:
    std::shared_ptr<const TracedMesh> mesh_;
    Color color_;
    std::map<std::uint32_t, Emphasis> emphases_;
};

struct ShapeStyle {
    Color color{0.04f, 0.40f, 0.72f};
    float width = 1.5f;
    bool dashed = false;
    /// How the parts behind solids are drawn: not at all, faintly, or as if nothing were in front.
    enum Hidden { hide, faint, show } hidden = hide;
};

/// Lines, areas and points, such as sketches, work planes and markers. Widths are in pixels.
class ShapeNode : public ARenderNode {
public:
    using Points = std::vector<DrGePoint3d>;
    using Style = ShapeStyle;

    static StrongRef<ShapeNode> polyline(Points points, Style style = {});
    static StrongRef<ShapeNode> arc(const DrGeCircArc3d& arc, Style style = {});
    /// A flat area with an outline. `fill` is the opacity of the colour inside it.
    static StrongRef<ShapeNode> area(Points outline, float fill = 0.15f, Style style = {});
    /// A dot of the style's width.
    static StrongRef<ShapeNode> point(const DrGePoint3d& at, Style style = {});

    const Points& points() const { return points_; }
    const Style& style() const { return style_; }
    void style(const Style& style);
    float fill() const { return fill_; }
    bool isPoint() const { return points_.size() == 1; }
    Emphasis emphasis() const { return emphasis_; }
    void emphasize(Emphasis emphasis);
    /// Above 0, the shape keeps its size on the screen: it is scaled about its first point, until one unit is
    /// this many pixels long.
    float pixelScale() const { return pixelScale_; }
    void pixelScale(float pixels);
    BBox boundsWithout(const std::vector<HString>&) const override;

private:
    Points points_;
    Style style_;
    float fill_ = 0;
    float pixelScale_ = 0;
    Emphasis emphasis_ = Emphasis::none;
};

/// Called when any scene or view has changed. A canvas compares revisions to see whether its own view has.
class SceneEventSite : public EventSite {
public:
    virtual void sceneChanged(Event&) {}
};

class SceneEventSource : public EventSource<SceneEventSite> {
public:
    static SceneEventSource* get();
    void fireSceneChanged(Event& event) { fire(&SceneEventSite::sceneChanged, event); }
    void fireSceneChanged() {
        Event event;
        fireSceneChanged(event);
    }
};

}  // namespace Ks::Scene
