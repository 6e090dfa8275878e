/*
 * Turns the camera by mouse drags, either for a command that the user has chosen or for a passive
 * one that mouse navigation starts. The definitions decide whether the orbit is free or
 * constrained, and the option group stores the last choice made through the button. In OrbitCmd,
 * mouseMove picks the mode from the reticle, mouseDragBegin captures view and camera, mouseDrag
 * turns the camera step by step, and mouseUp cleans up or handles a click. An empty camera_ means
 * that there is nothing to turn, so the drag handlers then return at once.
 */
#include "UI/Commands/Canvas/Camera/OrbitCommand.h"

#include "UI/Client/Canvas/OrbitUtil.h"
#include "UI/Client/Canvas/SnapAndGridManager.h"
#include "UI/Client/Canvas/TransitionMgr.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

KU_ADDIN_MEMBER(OrbitCmdDef);
KU_ADDIN_MEMBER(FreeOrbitCmdDef);
KU_ADDIN_MEMBER(ConstrainedOrbitCmdDef);

Info* FreeOrbitCmdDef::info() {
    static Info info{L"FreeOrbitCommand", localizedString("FreeOrbitCommand", "Free Orbit"),
                     Resources::FreeOrbit()};
    return &info;
}

// Constrained Orbit and the Orbit button inherit this test, so none of the three is applicable in
// grindel mode. The rules of that mode in PassiveCameraCmdAgent start the trackball or axis orbit
// instead.
bool FreeOrbitCmdDef::onIsApplicable(const CommandContext* context) const {
    return CameraCmdDef::onIsApplicable(context) &&
           UIBaseOptionGroup::get()->mouseNavigationMode() != UIBaseOptionGroup::grindel;
}

std::unique_ptr<CommandBase> FreeOrbitCmdDef::onCreateCommand(const CommandContext& context) {
    return std::make_unique<OrbitCmd>(this, context, constrained_);
}

Info* ConstrainedOrbitCmdDef::info() {
    static Info info{L"ConstrainedOrbitCommand",
                     localizedString("ConstrainedOrbitCommand", "Constrained Orbit"),
                     Resources::ConstrainedOrbit()};
    return &info;
}

Info* OrbitCmdDef::info() {
    // The static is initialised on the first call only, so the icon shows the option's value at
    // that moment and doesn't follow later changes.
    static Info info{L"OrbitCommand", localizedString("OrbitCommand", "Orbit"),
                     UIBaseOptionGroup::get()->useContrainedOrbit() ? Resources::ConstrainedOrbit()
                                                                    : Resources::FreeOrbit()};
    return &info;
}

OrbitCmdDef::~OrbitCmdDef() {
    if (list_)
        list_->destroy();
}

const Ks::UniqueString* OrbitCmdDef::orbitType() {
    static const auto* name = Ks::UniqueString::find("orbitType", true);
    return name;
}

// Reads the option at each call, so mouse navigation follows the latest choice. It returns one of
// the two plain definitions, which need no orbitType argument, unlike OrbitCmdDef.
CommandDefinition* OrbitCmdDef::usedOrbitCommandDefinition() {
    const Info* used = UIBaseOptionGroup::get()->useContrainedOrbit() ? ConstrainedOrbitCmdDef::info()
                                                                      : FreeOrbitCmdDef::info();
    return CommandDefinitionMgr::get()->findCommandDefinitionById(used->key());
}

void OrbitCmdDef::activeInputControl(bool active) {
    auto* definition = CommandDefinitionMgr::get()->findCommandDefinitionById(info()->key());
    if (InputControl* control = definition ? CmdDefUIUtility::inputControl(definition) : nullptr)
        control->active(active);
}

// Gives an empty pointer if the argument names neither orbit command. Otherwise the choice is
// saved in the options, where usedOrbitCommandDefinition finds it the next time.
std::unique_ptr<CommandBase> OrbitCmdDef::onCreateCommand(const CommandContext& context) {
    const Ks::IString type = context.argumentAsString(orbitType());
    const bool constrained = type == ConstrainedOrbitCmdDef::info()->key();
    if (!constrained && type != FreeOrbitCmdDef::info()->key())
        return {};
    UIBaseOptionGroup::get()->useContrainedOrbit(constrained);
    return std::make_unique<OrbitCmd>(this, context, constrained);
}

bool OrbitCmdDef::isInputControlCreated() {
    // The list is built once. Later calls keep it and its order, even if the option has changed
    // since then.
    if (!list_) {
        list_ = ListControl::make(info(), this);
        if (UIBaseOptionGroup::get()->useContrainedOrbit())
            list_->items({ConstrainedOrbitCmdDef::info(), FreeOrbitCmdDef::info()});
        else
            list_->items({FreeOrbitCmdDef::info(), ConstrainedOrbitCmdDef::info()});
        CmdDefUIUtility::setInputControlForCmdDefUI(this, list_);
    }
    return true;
}

void OrbitCmdDef::onListSelectionChanged(Info* chosen) {
    // A click on the button itself reports the button's own id, which onCreateCommand would
    // reject. It is replaced by the first entry of the list.
    if (chosen->key() == info()->key() && list_ && !list_->items().empty())
        chosen = list_->items().front();
    auto context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument(orbitType(), chosen->key());
    executeCommand(context);
}

OrbitCmd::OrbitCmd(FreeOrbitCmdDef* definition, const CommandContext& context, bool constrained)
    : CameraCmd(definition, context), constrained_(constrained) {
    // The member already has this value, but the call also sets the cursor. A passive command has
    // no reticle to test against, so it stays in this mode until it ends.
    mode(OrbitMode::free);
}

void OrbitCmd::mode(OrbitMode mode) {
    mode_ = mode;
    switch (mode) {
        case OrbitMode::free:
            return cursor(Resources::FreeOrbitCursor());
        case OrbitMode::axisX:
            return cursor(Resources::OrbitXCursor());
        case OrbitMode::axisY:
            return cursor(Resources::OrbitYCursor());
        case OrbitMode::axisZ:
            return cursor(Resources::OrbitZCursor());
        case OrbitMode::none:
            return cursor(Resources::OrbitExitCursor());
    }
}

void OrbitCmd::onActivate() {
    CameraCmd::onActivate();
    if (!passive())
        reticle_.show(SceneUtilities::getActiveAssetGraphicView());
    OrbitCmdDef::activeInputControl(true);
}

void OrbitCmd::onDeactivate() {
    reticle_.hide();
    // This must come before camera_ is cleared, since endPivot needs the camera to switch the
    // temporary pivot off.
    endPivot();
    CameraPivotUtilities::hideCamarePivot();
    camera_ = {};
    CameraCmd::onDeactivate();
    OrbitCmdDef::activeInputControl(false);
}

void OrbitCmd::mouseMove(MouseEvent& event) {
    CameraCmd::mouseMove(event);
    // The reticle is hidden during a drag, so the mode found just before the drag stays in force
    // until its end.
    if (!reticle_.isShown())
        return;
    // If there are several viewports, the one under the mouse is turned.
    reticle_.show(event.sender() ? event.sender()->view() : nullptr);
    mode(reticle_.hitTest(event.position()));
}

void OrbitCmd::mouseDragBegin(MouseEvent& event) {
    // A chosen command turns the view with the left button only. A passive one accepts the button
    // that started it, whichever that is.
    const auto scene = passive() || event.button() == Qt::LeftButton ? sceneUnder(event) : std::nullopt;
    if (!scene)
        return;
    dragged_ = true;
    view_ = scene->view();
    camera_ = scene->camera();
    last_ = event.position();
    // Without a pivot set by the user, a passive drag gets a temporary one. ownPivot_ remembers
    // this, so that endPivot switches off only a pivot that was made here.
    if (passive() && !camera_->pivotEnabled()) {
        camera_->pivot(OrbitUtil::getRotationCenter(assetSession(), event.position()));
        camera_->pivotEnabled(true);
        ownPivot_ = true;
    }
    if (passive() && UIBaseOptionGroup::get()->cameraPivotEnabled())
        CameraPivotUtilities::showCameraPivot();
    // The up direction is computed once for each drag, so all its steps turn about the same
    // direction.
    up_ = OrbitUtil::computeUpForConstrainedOrbit(*camera_);
    rolled_ = 0;
    reticle_.hide();
    startDrag();
}

void OrbitCmd::mouseDrag(MouseEvent& event) {
    if (!camera_)
        return;
    const QPoint by = event.position() - last_;
    // The angle needs the previous position, so it must be computed before last_ is overwritten.
    const double roll = rollBetween(last_, event.position());
    last_ = event.position();
    // A script that follows the camera may close the design, which ends this command.
    const auto view = view_;
    const auto camera = camera_;
    // Screen y runs downwards, so its sign is changed to make an upward movement positive.
    orbit(*camera, by.x(), -by.y(), roll);
    cameraMoved(CameraCmdEvent::Orbit, view.get(), *camera);
}

void OrbitCmd::orbit(Ks::Scene::Camera& camera, double dx, double dy, double roll) {
    if (mode_ == OrbitMode::none)
        return;
    if (mode_ == OrbitMode::axisZ) {
        const auto& snaps = *Inference::SnapAndGridManager::get();
        // The camera gets the difference between two snapped totals, so small movements add up
        // instead of being lost. If angles snapped to the nearest 10 degrees, a total going from 4
        // to 6 would roll the camera by 10, and from 6 to 8 by 0. The old total must be snapped
        // before rolled_ changes.
        const double before = snaps.snapAngle(rolled_);
        return camera.roll(snaps.snapAngle(rolled_ += roll) - before);
    }
    const bool pivots = mode_ == OrbitMode::free && passive() && camera.pivotEnabled() &&
                        UIBaseOptionGroup::get()->cameraPivotEnabled();
    // Turning about the X axis uses only vertical movement, and turning about the Y axis only
    // horizontal movement.
    if (mode_ == OrbitMode::axisX)
        dx = 0;
    if (mode_ == OrbitMode::axisY)
        dy = 0;
    if (!constrained_)
        return pivots ? camera.orbitAroundPivot(dx, dy) : camera.orbit(dx, dy);
    // The two directions are applied one after the other, both with the drag's fixed up direction.
    // A movement of 5 pixels right and 3 up arrives as dx 5 and dy 3, and gives a vertical turn by
    // 3 and then a horizontal one by -5.
    if (dy != 0)
        camera.constrainedOrbit(dy, true, up_, pivots ? camera.pivot() : camera.target());
    if (dx != 0)
        camera.constrainedOrbit(-dx, false, up_, pivots ? camera.pivot() : camera.target());
}

/// The counter-clockwise angle by which the mouse has moved round the centre of the canvas.
double OrbitCmd::rollBetween(QPoint from, QPoint to) const {
    const GraphicsCanvas* canvas = view_->canvas();
    if (!canvas)
        return 0;
    const QPoint middle(canvas->width() / 2, canvas->height() / 2);
    const QPointF a = canvas->screenToClient(from) - middle, b = canvas->screenToClient(to) - middle;
    // The cross product is arranged for y running downwards. From (10, 0) to (0, -10), which is
    // from the right to the top, it is 100 and the dot product is 0, so the result is a positive
    // quarter turn.
    return std::atan2(a.y() * b.x() - a.x() * b.y(), QPointF::dotProduct(a, b));
}

void OrbitCmd::mouseDragEnd(MouseEvent& event) {
    if (!camera_)
        return;
    endDrag(event);
    shortcutUsed |= event.button() == Qt::RightButton &&
                    UIBaseOptionGroup::get()->mouseNavigationMode() == UIBaseOptionGroup::buildlet;
    // Only a drag with the reticle can have this mode. It started outside the area that turns the
    // view, which ends the command.
    if (mode_ == OrbitMode::none)
        terminateCommand();
    else if (!passive())
        reticle_.show(view_.get());
}

void OrbitCmd::endPivot() {
    // The flag is cleared even if there is no camera. Repeated calls are harmless, which matters
    // because release, deactivation and message boxes all come here.
    if (std::exchange(ownPivot_, false) && camera_)
        camera_->pivotEnabled(false);
}

void OrbitCmd::mouseUp(MouseEvent& event) {
    // A release after a drag only cleans up. Without a drag it counts as a click, and the flag is
    // ready for the next press either way.
    if (!std::exchange(dragged_, false))
        return click(event);
    endPivot();
    CameraPivotUtilities::hideCamarePivot();
}

// A left click brings the camera's target to the point that was hit. In a passive command, another
// button with exactly Shift held sets the permanent pivot there, if the pivot option is on.
void OrbitCmd::click(const MouseEvent& event) {
    const bool setsPivot = passive() && UIBaseOptionGroup::get()->cameraPivotEnabled() &&
                           event.modifierMask() == Qt::ShiftModifier && event.button() != Qt::LeftButton;
    if (event.button() != Qt::LeftButton && !setsPivot)
        return;
    if (mode_ == OrbitMode::none)
        return terminateCommand();
    const auto scene = sceneUnder(event);
    if (!scene)
        return;
    const auto& hit = scene->sceneSelection().hitInfo;
    // The hit is stored in the object's local coordinates, while the pivot and the camera's target
    // are in world coordinates.
    const auto point = hit.localToWorldTransform * hit.localHitPoint;
    if (setsPivot)
        return OrbitUtil::setCameraPivot(assetSession(), true, point);
    changeCamera(*scene->view(), [&](Ks::Scene::Camera& camera, Ks::Scene::ViewFragment&) {
        camera.dolly(point - camera.target());
    });
}

void OrbitCmd::messageBoxShown(MessageBoxEvent& event) {
    CameraCmd::messageBoxShown(event);
    // The pivot is released while the camera is still known. Clearing camera_ then makes the rest
    // of an interrupted drag do nothing.
    endPivot();
    camera_ = {};
}

}  // namespace Ku::Commands
