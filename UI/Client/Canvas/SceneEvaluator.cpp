/*
 * Finds what is drawn at a screen position, and keeps the details of the click that last selected
 * an object. `get` goes through the canvases and returns the first hit. `remember` stores a hit
 * next to a passive reference to its selection, and `of` gives it back only while that selection
 * exists and has the requested path.
 */
#include "UI/Client/Canvas/SceneEvaluator.h"

#include "Platform/Scene/SceneAssetAdapter.h"

namespace Ku {

std::optional<SceneEvaluator> SceneEvaluator::get(QPoint screen, const Ks::Scene::Wanted& wanted) {
    for (GraphicsCanvas* canvas : GraphicsCanvas::allCanvases()) {
        const QPoint at = canvas->screenToClient(screen);
        if (!canvas->view() || !canvas->rect().contains(at))
            continue;
        auto hit = pick(*canvas->view()->viewNode(), {canvas->width(), canvas->height()}, {at.x(), at.y()}, 5,
                        wanted);
        if (hit)
            return SceneEvaluator(canvas, std::move(*hit));
    }
    return {};
}

Ks::ObjectPath SceneEvaluator::objectPath() const {
    return Ks::Scene::SceneAssetAdapter::objectPath(selection_.scenePath);
}

namespace {

struct {
    /// Becomes null when the object is deselected, since it doesn't keep the selection alive.
    Ks::PassiveRef<Ks::LogicalSelection> selection;
    Ks::Scene::RawHitInfo hit;
} lastClick;

}  // namespace

void SelectedHit::remember(Ks::LogicalSelection* selection, const SceneEvaluator& scene) {
    lastClick = {selection, scene.sceneSelection().hitInfo};
    // The record outlives the click, so it gives up its references to the view's nodes.
    lastClick.hit.viewFragmentNode = {};
    lastClick.hit.viewNode = {};
}

const Ks::Scene::RawHitInfo* SelectedHit::of(const Ks::ObjectPath& path) {
    return lastClick.selection && lastClick.selection->logicalPath() == path ? &lastClick.hit : nullptr;
}

}  // namespace Ku
