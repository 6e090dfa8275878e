/*
 * Pans by holding on to a point of the scene. A Grip records the point's depth, its world position
 * and the projection at the start, and each pull moves the camera by the difference between the
 * old and new world positions. A drag keeps one grip from begin to end, while a scroll event uses
 * a temporary one for a single pull.
 */
#include "UI/Commands/Canvas/Camera/PanCommand.h"

#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

KU_ADDIN_MEMBER(PanCmdDef);

Info* PanCmdDef::info() {
    static Info info{L"PanCommand", localizedString("Pan", "Pan"), Resources::Pan()};
    return &info;
}

std::unique_ptr<CommandBase> PanCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<PanCmd>(this, context);
}

PanCmd::PanCmd(PanCmdDef* definition, const CommandContext& context) : CameraCmd(definition, context) {
    cursor(Resources::PanCursor());
}

PanCmd::Grip::Grip(const SceneEvaluator& scene)
    : view_(scene.view()),
      camera_(scene.camera()),
      // The projection at the start, since the present one changes with each movement.
      transformer_(scene.sceneSelection().hitInfo.viewFragmentTransformer),
      height_(scene.canvas()->height()) {
    const auto screen = transformer_.modelToScreen(scene.sceneSelection().hitInfo.localRayPoint);
    depth_ = screen.z;
    anchor_ = transformer_.screenToWorld(screen);
}

void PanCmd::Grip::pull(double x, double y) {
    // The 0.5 aims at the middle of the pixel, and y is turned round because it runs upwards here.
    // With a height of 600, y = 0 becomes 599.5.
    const auto world = transformer_.screenToWorld({x + 0.5, height_ - y - 0.5, depth_});
    // The camera moves against the mouse. If the anchor was at x = 10 and the mouse is now at 12,
    // the offset is -2. The anchor moves along, so each pull adds only the latest step.
    const auto offset = std::exchange(anchor_, world) - world;
    // A script that follows the camera may close the design, which ends the command and this grip.
    const auto view = view_;
    const auto camera = camera_;
    camera->dolly(offset);
    cameraMoved(CameraCmdEvent::Pan, view.get(), *camera, 0, offset);
}

void PanCmd::mouseDragBegin(MouseEvent& event) {
    if (!passive() && (event.button() != Qt::LeftButton || event.modifierMask() == Qt::ShiftModifier))
        return;
    const auto scene = sceneUnder(event);
    if (!scene)
        return;
    grip_.emplace(*scene);
    startDrag();
}

void PanCmd::mouseDrag(MouseEvent& event) {
    if (grip_)
        grip_->pull(event.logicalPosition().x(), event.logicalPosition().y());
}

void PanCmd::mouseDragEnd(MouseEvent& event) {
    grip_.reset();
    endDrag(event);
}

void PanCmd::messageBoxShown(MessageBoxEvent& event) {
    CameraCmd::messageBoxShown(event);
    grip_.reset();
}

void PanCmd::onDeactivate() {
    // The grip holds strong references to the view and the camera, which are let go here even if
    // the drag never ended.
    grip_.reset();
    CameraCmd::onDeactivate();
}

void PanCmd::panByScroll(const MouseEvent& event) {
    const auto scene = sceneUnder(event);
    if (!scene)
        return;
    const QPoint at = event.logicalPosition();
    const bool sideways = event.orientation() == Qt::Horizontal;
    // The scroll distance acts like a drag. A vertical delta of 120 at y = 300 pulls the point to
    // y = 180.
    Grip(*scene).pull(at.x() - (sideways ? event.delta() : 0), at.y() - (sideways ? 0 : event.delta()));
}

}  // namespace Ku::Commands
