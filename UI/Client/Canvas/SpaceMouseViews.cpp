/*
 * Computes the camera for a numbered standard view from the up and front directions of the active
 * asset, or from default axes if it has no settings. The number selects a row of directions; the
 * home view instead takes its whole camera placement from the settings.
 */
#include "UI/Client/Canvas/SpaceMouseViews.h"

#include "Platform/Data/Documents/AssetSettings.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"

namespace Ku {

SpaceMouseViews* SpaceMouseViews::get() {
    static auto* instance = new SpaceMouseViews;
    return instance;
}

std::optional<SpaceMouseView> SpaceMouseViews::find(int type) const {
    const auto* settings = Ks::CommonData::CommonDataAssetSettings::of(ActiveAssetUtils::asset());
    const DrGeVector3d up = settings ? settings->sceneUp() : DrGeVector3d::kZAxis;
    const DrGeVector3d front = settings ? settings->sceneFront() : -DrGeVector3d::kYAxis;
    // With the default axes, Z × -Y gives +X.
    const DrGeVector3d right = up.crossProduct(front);
    // For each view, the direction from the design to the eye, and the direction that is up in the picture.
    // The home view follows below.
    const std::pair<DrGeVector3d, DrGeVector3d> views[] = {
        {up, -front},
        {-up, front},
        {front, up},
        {-front, up},
        {right, up},
        {-right, up},
        {{}, up},
        {front + right + up, up},
        {up - front - right, up},
    };
    // The rows are in the order of `VIEWTYPE`, so a new view needs its row at the same index.
    if (type < 0 || type >= int(std::size(views)))
        return {};
    Ks::Scene::CameraParameters camera;
    const auto& [from, upright] = views[type];
    constexpr double distance = 20;
    camera.position = camera.target + from.normal() * distance;
    camera.up = upright;
    // The home row has no direction, so the position computed from it must be replaced here.
    if (type == SpaceMouseView::home) {
        camera.position = settings ? settings->currentHomePosition() : DrGePoint3d{10, -10, 10};
        camera.target = settings ? settings->currentHomeTarget() : DrGePoint3d::kOrigin;
        camera.up = settings ? settings->currentHomeUp() : up;
    }
    camera.extentsWidth = camera.extentsHeight = distance;
    return SpaceMouseView{SpaceMouseView::VIEWTYPE(type), camera};
}

}  // namespace Ku
