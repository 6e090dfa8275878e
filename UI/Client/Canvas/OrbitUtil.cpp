/*
 * Chooses the point and the upright axis for turning the camera, and shows a cross at a pivot.
 * Points come from the camera's stored pivot, from the scene under the mouse or from the model's
 * bounds. `orbitAsPreferred` asks `computeUpForConstrainedOrbit` for the axis only when the user
 * prefers the constrained orbit. The pivot and its preview each have a `CameraPivot` of their own,
 * so one can be shown or hidden without the other; both go into the scene of the active design.
 */
#include "UI/Client/Canvas/OrbitUtil.h"

#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "UI/Client/Canvas/SceneEvaluator.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/AssetSession.h"

namespace Ku {

DrGePoint3d OrbitUtil::getRotationCenter(AssetSession* session, QPoint position) {
    const GraphicsView* view = ActiveAssetUtilsUI::graphicsView(session);
    if (!view || !view->camera())
        return {};
    if (view->camera()->pivotEnabled() && UIBaseOptionGroup::get()->cameraPivotEnabled())
        return view->camera()->pivot();
    DrGePoint3d point;
    if (getHitPointForPositionFromPickResults(position, point))
        return point;
    // Nothing was hit. An empty model has no middle, so the camera's target takes its place.
    const Ks::BBox box = view->modelFragment()->bounds();
    return box.isEmpty() ? view->camera()->target() : box.midPt();
}

void OrbitUtil::setCameraPivot(AssetSession* session, bool on, const DrGePoint3d& point) {
    if (!session)
        return;
    for (const auto& view : session->viewManager()->views()) {
        const auto* graphics = Ks::query<GraphicsView>(view.get());
        if (!graphics || !graphics->camera())
            continue;
        // The point is stored even when `on` is false; `getRotationCenter` then ignores it.
        graphics->camera()->pivot(point);
        graphics->camera()->pivotEnabled(on);
    }
}

bool OrbitUtil::getHitPointForPositionFromPickResults(QPoint position, DrGePoint3d& point) {
    const auto evaluator = SceneEvaluator::get(position);
    // Over the background, there is an evaluator but no object, and `point` must stay as it was.
    if (!evaluator || evaluator->sceneSelection().isBackground())
        return false;
    const auto& hit = evaluator->sceneSelection().hitInfo;
    point = hit.localToWorldTransform * hit.localHitPoint;
    return true;
}

bool OrbitUtil::getHitPointForPositionFromSceneEval(QPoint position, DrGePoint3d& point) {
    const auto evaluator = SceneEvaluator::get(position);
    // Unlike the function above, this one accepts the background, so it gives a point anywhere on
    // a canvas.
    if (evaluator)
        point = evaluator->sceneSelection().hitInfo.worldPoint();
    return evaluator.has_value();
}

namespace {

bool newOrbitBehavior = true;

const Ks::TextCommandFunction behaviorText{
    "Options", "EnableNewOrbitBehavior", "Enable new orbit behavior[/on| /off]", "",
    [](const Ks::TextCommandParameters& parameters) -> Ks::TextCommandResult {
        // Without a flag, the setting stays and is only reported. If both flags are given, `/off`
        // wins.
        newOrbitBehavior = (newOrbitBehavior || parameters.hasFlag("on")) && !parameters.hasFlag("off");
        return {0, Ks::IString(L"Enable new orbit behavior :") +
                       (newOrbitBehavior ? L"new orbit behavior enabled" : L" new orbit behavior disabled")};
    }};

// Returns one of the axes, turned round if it points down in the picture. The result therefore
// never points against the camera's up direction.
DrGeVector3d mostUpright(const std::array<DrGeVector3d, 3>& axes, const Ks::Scene::Camera& camera) {
    const DrGeVector3d up = camera.up().normal();
    const auto upwards = [&](const DrGeVector3d& axis) { return up.dotProduct(axis) < 0 ? -axis : axis; };
    const auto height = [&](const DrGeVector3d& axis) { return std::abs(up.dotProduct(axis)); };
    // If exactly one axis looks vertical, the user has been turning the design about it, so it stays upright.
    const auto looksVertical = [&](const DrGeVector3d& axis) {
        // An axis at a right angle to the camera's right has no sideways part in the picture.
        return std::abs(camera.right().dotProduct(axis)) < 1e-7;
    };
    const auto vertical = std::ranges::find_if(axes, looksVertical);
    // A height above 0.5 means less than 60° from the camera's up. If the camera looks down by
    // 30°, the vertical axis has cos 30° = 0.87 and is kept; at 70° it has 0.34, and the
    // comparison below decides. The count comes first, so `vertical` isn't the end when it is
    // read.
    if (std::ranges::count_if(axes, looksVertical) == 1 && height(*vertical) > 0.5)
        return upwards(*vertical);
    // On a tie, the first axis wins, so callers put the preferred one first.
    return upwards(std::ranges::max(axes, {}, height));
}

}  // namespace

DrGeVector3d OrbitUtil::computeUpForConstrainedOrbit(const Ks::Scene::Camera& camera) {
    const auto* settings = Ks::CommonData::CommonDataAssetSettings::of(ActiveAssetUtils::asset());
    // Without an active design, the choice among axes below is used even while the new behavior is
    // on.
    if (newOrbitBehavior && ActiveAssetUtils::asset())
        return settings ? settings->sceneUp() : DrGeVector3d::kYAxis;
    if (!settings)
        return mostUpright({DrGeVector3d::kXAxis, DrGeVector3d::kYAxis, DrGeVector3d::kZAxis}, camera);
    const DrGeVector3d up = settings->sceneUp(), front = settings->sceneFront();
    // The sign of the cross product doesn't matter, since `mostUpright` turns the axis upwards.
    return mostUpright({up, front, front.crossProduct(up)}, camera);
}

void OrbitUtil::orbitAsPreferred(Ks::Scene::Camera& camera, double dx, double dy, double roll) {
    if (!UIBaseOptionGroup::get()->useContrainedOrbit()) {
        camera.orbit(dx, dy);
        return camera.roll(roll);
    }
    // Found once, before either turn, so the first turn can't change the axis of the second.
    const DrGeVector3d up = computeUpForConstrainedOrbit(camera);
    if (dy != 0)
        camera.constrainedOrbit(dy, true, up, camera.target());
    if (dx != 0)
        camera.constrainedOrbit(-dx, false, up, camera.target());
}

void CameraPivot::show(const DrGePoint3d& point) {
    const auto* adapter = Ks::Scene::SceneAssetAdapter::of(ActiveAssetUtils::asset());
    if (!adapter)
        return;
    // The cross is built on the first call and then only moved, until `hide` drops it. It has six
    // arms, two for each axis, that meet at the origin, so a translation puts their crossing on
    // the point.
    if (!node_) {
        using Ks::Scene::ShapeNode;
        node_ = Ks::makeRef<Ks::Scene::GroupNode>();
        const Ks::Scene::ShapeStyle style{{0.85f, 0.35f, 0.10f}, 2, false, Ks::Scene::ShapeStyle::show};
        for (const DrGeVector3d& axis : {DrGeVector3d::kXAxis, DrGeVector3d::kYAxis, DrGeVector3d::kZAxis})
            for (const double length : {12.0, -12.0}) {
                auto arm =
                    ShapeNode::polyline({DrGePoint3d::kOrigin, DrGePoint3d::kOrigin + axis * length}, style);
                arm->pixelScale(1);
                node_->addChild(arm.get());
            }
    }
    node_->transform(DrGeMatrix3d::translation(point.asVector()));
    // The parent differs on the first call and after another design has become active.
    if (node_->parent() != adapter->transientNode())
        adapter->transientNode()->addChild(node_.get());
}

// May be called when nothing is shown. It also drops the node, so the next `show` builds a new
// one.
void CameraPivot::hide() {
    if (node_ && node_->parent())
        node_->parent()->removeChild(node_.get());
    node_ = {};
}

namespace {

CameraPivot& pivotMark() {
    // Never deleted, so the destructor, which would reach into the scene, doesn't run while the
    // program exits.
    static auto& mark = *new CameraPivot;
    return mark;
}
CameraPivot& previewMark() {
    static auto& mark = *new CameraPivot;
    return mark;
}

}  // namespace

void CameraPivotUtilities::showCameraPivot() {
    const GraphicsView* view = SceneUtilities::getActiveAssetGraphicView();
    const Ks::Scene::Camera* camera = view ? view->camera() : nullptr;
    if (camera && camera->pivotEnabled())
        pivotMark().show(camera->pivot());
}

void CameraPivotUtilities::hideCamarePivot() {
    pivotMark().hide();
}

void CameraPivotPreviewUtilities::showCameraPivot(const DrGePoint3d& point) {
    previewMark().show(point);
}

void CameraPivotPreviewUtilities::hideCamarePivot() {
    previewMark().hide();
}

}  // namespace Ku
