#include "Platform/Scene/Picking.h"
namespace Ks::Scene {
DrGeMatrix3d NodePath::netTransform() const {
    DrGeMatrix3d result;
    for (const auto& node : nodes_)
        if (auto* group = dynamic_cast<GroupNode*>(node.get()))
            result = result * group->transform();
    return result;
}
// TODO(scene): find what lies there
std::optional<SceneSelection> pick(ViewNode&, Size2, Point2, int) { return {}; }
std::vector<SceneSelection> pickWindow(ViewNode&, Size2, const Rect2&, bool) { return {}; }
}  // namespace Ks::Scene
