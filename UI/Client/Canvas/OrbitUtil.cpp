#include "UI/Client/Canvas/OrbitUtil.h"

#include "Platform/Data/Documents/AssetSettings.h"
#include "Platform/Scene/SceneAssetAdapter.h"
#include "UI/Client/Canvas/SceneEvaluator.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Client/Sessions/AssetSession.h"

namespace Ku {

DrGePoint3d OrbitUtil::getRotationCenter(AssetSession* session, QPoint position) {
    const GraphicsView* view = ActiveAssetUtilsUI::graphicsView(session);
    if (!view || !view->camera())
        return {};
    if (view->camera()->pivotEnabled())
        return view->camera()->pivot();
    DrGePoint3d point;
    if (getHitPointForPositionFromPickResults(session, position, point, 0))
        return point;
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
        graphics->camera()->pivot(point);
        graphics->camera()->pivotEnabled(on);
    }
}

bool OrbitUtil::getHitPointForPositionFromPickResults(AssetSession*, QPoint position, DrGePoint3d& point,
                                                      int) {
    const auto evaluator = SceneEvaluator::get(position);
    if (!evaluator || evaluator->sceneSelection().isBackground())
        return false;
    const auto& hit = evaluator->sceneSelection().hitInfo;
    point = hit.localToWorldTransform * hit.localHitPoint;
    return true;
}

bool OrbitUtil::getHitPointForPositionFromSceneEval(AssetSession*, QPoint position, DrGePoint3d& point) {
    const auto evaluator = SceneEvaluator::get(position);
    if (evaluator)
        point = evaluator->sceneSelection().hitInfo.worldPoint();
    return evaluator.has_value();
}

DrGeVector3d OrbitUtil::computeUpForConstrainedOrbit() {
    const auto* settings = Ks::CommonData::CommonDataAssetSettings::of(ActiveAssetUtils::asset());
    return settings ? settings->sceneUp() : DrGeVector3d::kYAxis;
}

void CameraPivot::show(const DrGePoint3d& point) {
    const auto* adapter = Ks::Scene::SceneAssetAdapter::of(ActiveAssetUtils::asset());
    if (!adapter)
        return;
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
    if (node_->parent() != adapter->transientNode())
        adapter->transientNode()->addChild(node_.get());
}

void CameraPivot::hide() {
    if (node_ && node_->parent())
        node_->parent()->removeChild(node_.get());
    node_ = {};
}

namespace {

CameraPivot& pivotMark() {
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
