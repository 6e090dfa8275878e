#pragma once

#include "Platform/Data/Documents/Selection.h"
#include "Platform/Scene/Picking.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"

namespace Ku {

/// Finds the object at a point of the screen, in the canvas that is there.
class SceneEvaluator {
public:
    /// Returns nothing outside the canvases. Objects that `wanted` refuses are ignored like hidden ones.
    static std::optional<SceneEvaluator> get(QPoint screen, const Ks::Scene::Wanted& wanted = {});

    GraphicsCanvas* canvas() const { return canvas_; }
    GraphicsView* view() const { return canvas_->view(); }
    Ks::Scene::ViewFragmentNode* viewFragmentNode() const {
        return selection_.hitInfo.viewFragmentNode.get();
    }
    Ks::Scene::Camera* camera() const { return viewFragmentNode()->camera.get(); }
    /// Where there is no object, this still has a point in the scene, at the depth of the camera's target.
    const Ks::Scene::SceneSelection& sceneSelection() const { return selection_; }
    /// The object of the design that was hit, or an empty path.
    Ks::ObjectPath objectPath() const;

private:
    SceneEvaluator(GraphicsCanvas* canvas, Ks::Scene::SceneSelection selection)
        : canvas_(canvas), selection_(std::move(selection)) {}

    GraphicsCanvas* canvas_;
    Ks::Scene::SceneSelection selection_;
};

/// The point at which the last selected object was clicked. The selection itself only knows the object.
namespace SelectedHit {
void remember(Ks::LogicalSelection* selection, const SceneEvaluator& scene);
/// Null unless this is the last object that was clicked in a canvas, and it has stayed selected.
const Ks::Scene::RawHitInfo* of(const Ks::ObjectPath& path);
}  // namespace SelectedHit

}  // namespace Ku
