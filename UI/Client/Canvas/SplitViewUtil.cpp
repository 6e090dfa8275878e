#include "UI/Client/Canvas/SplitViewUtil.h"

#include "Platform/Data/Documents/AssetSettings.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"

namespace Ku {

SplitViewUtil* SplitViewUtil::get() {
    static auto* instance = new SplitViewUtil;
    return instance;
}

void SplitViewUtil::performWindowSync(Operation operation, GraphicsView* view, double factor,
                                      const DrGeVector3d& offset) {
    const auto* settings = Ks::CommonData::CommonDataAssetSettings::of(ActiveAssetUtils::asset());
    const SplitViewMgr* views = SplitViewMgr::get();
    if (!settings || !settings->syncWindow() || !views || !view || !view->camera())
        return;
    // Each canvas sees another side of the design: the step is taken on the screen, not in the world.
    const auto& own = view->camera()->parameters();
    const double right = offset.dotProduct(own.right()), up = offset.dotProduct(own.upright());
    for (GraphicsView* other : views->visibleViews()) {
        Ks::Scene::Camera* camera = other->camera();
        if (other == view || !camera)
            continue;
        if (operation == zoom)
            camera->zoom(factor);
        const auto& there = camera->parameters();
        camera->dolly(there.right() * right + there.upright() * up);
    }
}

}  // namespace Ku
