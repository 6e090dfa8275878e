#pragma once

#include "Platform/Data/Documents/Selection.h"
#include "Platform/Scene/Picking.h"
#include "UI/Client/Canvas/GraphicsCanvas.h"

namespace Ku {

/// What lies under a point of the screen, in the canvas that is there.
class SceneEvaluator {
public:
    /// None outside the canvases. With `wanted`, other objects are looked through.
    static std::optional<SceneEvaluator> get(QPoint screen, const Ks::Scene::Wanted& wanted = {});

    GraphicsCanvas* canvas() const { return canvas_; }
    GraphicsView* view() const { return canvas_->view(); }
    Ks::Scene::ViewFragmentNode* viewFragmentNode() const {
        return selection_.hitInfo.viewFragmentNode.get();
    }
    Ks::Scene::Camera* camera() const { return viewFragmentNode()->camera.get(); }
    /// Beside all objects this still is a place in the scene.
    const Ks::Scene::SceneSelection& sceneSelection() const { return selection_; }
    /// The object of the design that was hit, or an empty path.
    Ks::ObjectPath objectPath() const;

private:
    SceneEvaluator(GraphicsCanvas* canvas, Ks::Scene::SceneSelection selection)
        : canvas_(canvas), selection_(std::move(selection)) {}

    GraphicsCanvas* canvas_;
    Ks::Scene::SceneSelection selection_;
};

/// Where the object that was last selected in a canvas was clicked. A selection itself only knows the object.
namespace SelectedHit {
void remember(Ks::LogicalSelection* selection, const SceneEvaluator& scene);
/// Null if that object is another one, or was selected anew since.
const Ks::Scene::RawHitInfo* of(const Ks::ObjectPath& path);
}  // namespace SelectedHit

}  // namespace Ku
