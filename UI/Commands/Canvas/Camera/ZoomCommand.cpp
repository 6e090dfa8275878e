#include "UI/Commands/Canvas/Camera/ZoomCommand.h"

#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

KU_ADDIN_MEMBER(ZoomCmdDef);

namespace {

/// The least factor by which a step changes the distance, so that the camera never reaches or passes its
/// target.
constexpr double nearestStep = 0.05;

/// The point of the scene at a place of the canvas, in the plane of the camera's target.
DrGePoint3d atTarget(const Ks::Scene::Camera& camera, const GraphicsCanvas& canvas, QPoint at) {
    const Ks::Scene::Projection projection(camera.parameters(), {canvas.width(), canvas.height()},
                                           camera.mirrorX(), camera.mirrorY());
    return projection.screenToWorld({at.x() + 0.5, canvas.height() - at.y() - 0.5, projection.targetDepth()});
}

}  // namespace

Info* ZoomCmdDef::info() {
    static Info info{L"ZoomCommand", localizedString("Zoom", "Zoom"), Resources::Zoom()};
    return &info;
}

std::unique_ptr<CommandBase> ZoomCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<ZoomCmd>(this, context);
}

ZoomCmd::ZoomCmd(ZoomCmdDef* definition, const CommandContext& context) : CameraCmd(definition, context) {
    cursor(Ks::CursorResource::defaultCursor(Qt::SizeVerCursor));
}

void ZoomCmd::mouseDragBegin(MouseEvent& event) {
    if (!passive() && event.button() != Qt::LeftButton)
        return;
    const auto scene = sceneUnder(event);
    if (!scene)
        return;
    view_ = scene->view();
    camera_ = scene->camera();
    lastY_ = event.logicalPosition().y();
    startDrag();
}

void ZoomCmd::mouseDrag(MouseEvent& event) {
    if (!camera_)
        return;
    const auto* options = UIBaseOptionGroup::get();
    int down = event.logicalPosition().y() - std::exchange(lastY_, event.logicalPosition().y());
    if ((options->mouseNavigationMode() == UIBaseOptionGroup::contoura) != options->reverseZoomDirection())
        down = -down;
    const double factor = std::max(nearestStep, 1 - down / 100.0);
    // A script that follows the camera may close the design, which ends this command.
    const auto view = view_;
    const auto camera = camera_;
    camera->zoom(factor);
    cameraMoved(CameraCmdEvent::Zoom, view.get(), *camera, factor);
}

void ZoomCmd::mouseDragEnd(MouseEvent& event) {
    camera_ = {};
    endDrag(event);
}

void ZoomCmd::onDeactivate() {
    camera_ = {};
    CameraCmd::onDeactivate();
}

void ZoomCmd::zoomByScroll(const MouseEvent& event) {
    const auto scene = sceneUnder(event);
    if (!scene)
        return;
    const bool reversed = UIBaseOptionGroup::get()->reverseZoomDirection() || event.windowsLegacyGesture();
    const double factor = std::max(nearestStep, 1 + (reversed ? -1 : 1) * event.delta() / 1200.0);
    const Ks::StrongRef<GraphicsView> view = scene->view();
    const Ks::StrongRef<Ks::Scene::Camera> camera = scene->camera();
    const QPointer<GraphicsCanvas> canvas = scene->canvas();
    const auto before = atTarget(*camera, *canvas, event.logicalPosition());
    camera->zoom(factor, view->modelFragment()->bounds().diameter());
    // A script that follows the camera may have closed the design.
    if (!canvas)
        return;
    // Moves the camera so that the point under the mouse stays there.
    const auto offset = before - atTarget(*camera, *canvas, event.logicalPosition());
    camera->dolly(offset);
    cameraMoved(CameraCmdEvent::Zoom, view.get(), *camera, factor, offset);
}

}  // namespace Ku::Commands
