/*
 * Keeps the tree of nodes that make up a scene and announces its changes. A change passes through
 * `changed`, which raises the revision of every group from the node up to the root and then fires
 * one event for all listeners. Groups own their children, while children point back without
 * owning, so a group has to reset those pointers whenever it lets children go. Bounds are not
 * stored for groups but gathered from the children at each call.
 */
#include "Platform/Scene/Node.h"

#include "Platform/Scene/TracedMesh.h"

namespace Lumo::Graphics {

void ARenderNode::visible(bool value) {
    if (std::exchange(visible_, value) != value)
        changed();
}

bool ARenderNode::isShown(const std::vector<Ks::HString>& hiddenKinds) const {
    return visible_ && std::find(hiddenKinds.begin(), hiddenKinds.end(), category_) == hiddenKinds.end();
}

// A group counts its own changes too; other nodes start with their parent. The revisions rise
// before the event is fired, so that listeners who compare them already see the new numbers.
void ARenderNode::changed() {
    if (auto* group = dynamic_cast<GroupNode*>(this))
        ++group->revision_;
    for (auto* group = parent_; group; group = group->parent_)
        ++group->revision_;
    Ks::Scene::SceneEventSource::get()->fireSceneChanged();
}

// Children may live on through references held elsewhere, and would otherwise keep a pointer to a
// destroyed group.
GroupNode::~GroupNode() {
    for (const auto& child : children_)
        child->parent_ = nullptr;
}

void GroupNode::addChild(ARenderNode* node) {
    if (!node || node == this)
        return;
    // A group must not end up below itself: the walk to the root in `changed` would never end, and
    // the groups would keep each other alive.
    for (auto* group = this; group; group = group->parent_)
        if (group == node)
            return;
    // The former parent may hold the last reference, so the node needs another one while it moves.
    // Adding a node to the group it is already in moves it to the end.
    const Ks::StrongRef<ARenderNode> kept(node);
    if (node->parent_)
        node->parent_->removeChild(node);
    node->parent_ = this;
    children_.push_back(kept);
    changed();
}

void GroupNode::removeChild(ARenderNode* node) {
    const auto found = std::find(children_.begin(), children_.end(), node);
    if (found == children_.end())
        return;
    // Must come before the erasure, which may destroy the node.
    node->parent_ = nullptr;
    children_.erase(found);
    changed();
}

void GroupNode::clear() {
    if (children_.empty())
        return;
    for (const auto& child : children_)
        child->parent_ = nullptr;
    children_.clear();
    changed();
}

void GroupNode::transform(const DrGeMatrix3d& matrix) {
    if (transform_ == matrix)
        return;
    transform_ = matrix;
    changed();
}

// The group's own visibility isn't checked here but by its parent, so a hidden group still has
// bounds when asked directly. The children's boxes are joined in the group's frame first, then
// transformed into that of its parent.
Ks::BBox GroupNode::boundsWithout(const std::vector<Ks::HString>& hiddenKinds) const {
    Ks::BBox box;
    for (const auto& child : children_)
        if (child->isShown(hiddenKinds))
            box.add(child->boundsWithout(hiddenKinds));
    return box.transformedBy(transform_);
}

}  // namespace Lumo::Graphics

namespace Ks::Scene {

MeshNode::MeshNode(const std::shared_ptr<const Mesh>& mesh, Color color)
    : mesh_(TracedMesh::of(mesh)), color_(color) {}

BBox MeshNode::boundsWithout(const std::vector<HString>&) const {
    return mesh_->bounds();
}

void MeshNode::color(const Color& color) {
    if (color_ == color)
        return;
    color_ = color;
    changed();
}

void MeshNode::emphasize(Emphasis emphasis, std::uint32_t face) {
    const auto found = emphases_.find(face);
    if ((found == emphases_.end() ? Emphasis::none : found->second) == emphasis)
        return;
    // No emphasis is stored as a missing entry. `found` is valid here, because a missing entry
    // with `none` has already returned above.
    if (emphasis == Emphasis::none)
        emphases_.erase(found);
    else
        emphases_[face] = emphasis;
    changed();
}

// The stronger mark wins, by the order of the enumerators: a highlighted face of a selected solid
// counts as selected.
Emphasis MeshNode::emphasis(std::uint32_t face) const {
    const auto whole = emphases_.find(allFaces), one = emphases_.find(face);
    return std::max(whole == emphases_.end() ? Emphasis::none : whole->second,
                    one == emphases_.end() ? Emphasis::none : one->second);
}

StrongRef<ShapeNode> ShapeNode::polyline(Points points, Style style) {
    auto node = makeRef<ShapeNode>();
    node->points_ = std::move(points);
    node->style_ = style;
    return node;
}

StrongRef<ShapeNode> ShapeNode::arc(const DrGeCircArc3d& arc, Style style) {
    const double sweep = arc.endAngle - arc.startAngle;
    // Steps span at most 0.06 until the limit of 256 is reached. A sweep of 1.57 gives 26.17,
    // hence 27 steps and 28 points. An empty sweep still gives two points, so it doesn't pass for
    // a dot.
    const int steps = std::clamp(int(std::ceil(std::abs(sweep) / 0.06)), 1, 256);
    Points points;
    for (int i = 0; i <= steps; ++i)
        points.push_back(arc.at(arc.startAngle + sweep * i / steps));
    return polyline(std::move(points), style);
}

StrongRef<ShapeNode> ShapeNode::area(Points outline, float fill, Style style) {
    // Closes the outline unless it is closed already.
    if (!outline.empty() && outline.front() != outline.back())
        outline.push_back(outline.front());
    auto node = polyline(std::move(outline), style);
    node->fill_ = fill;
    return node;
}

StrongRef<ShapeNode> ShapeNode::point(const DrGePoint3d& at, Style style) {
    return polyline({at}, style);
}

void ShapeNode::style(const Style& style) {
    style_ = style;
    changed();
}

void ShapeNode::emphasize(Emphasis emphasis) {
    if (std::exchange(emphasis_, emphasis) != emphasis)
        changed();
}

void ShapeNode::pixelScale(float pixels) {
    if (std::exchange(pixelScale_, pixels) != pixels)
        changed();
}

BBox ShapeNode::boundsWithout(const std::vector<HString>&) const {
    BBox box;
    // The size in the scene depends on the view's scale, so only the fixed point of the scaling
    // counts.
    if (pixelScale_ > 0 && !points_.empty())
        box.add(points_.front());
    else
        for (const auto& point : points_)
            box.add(point);
    return box;
}

SceneEventSource* SceneEventSource::get() {
    // Never deleted, so nodes destroyed while the program exits can still reach it.
    static auto* instance = new SceneEventSource;
    return instance;
}

}  // namespace Ks::Scene
