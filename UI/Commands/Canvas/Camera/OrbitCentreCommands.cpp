/*
 * Lets the user choose the point that the view turns about, or give it up again. While the first
 * command runs, each mouse movement moves a preview mark to the point hit under the mouse. A
 * button release hides the mark, hands the point to OrbitUtil and ends the command. The reset
 * needs no command class of its own, because it is a single function call that switches the pivot
 * off.
 */
#include "UI/Client/Canvas/OrbitUtil.h"
#include "UI/Commands/Canvas/Camera/CameraCommand.h"
#include "UI/Commands/Support/AddInMember.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

namespace Ku::Commands {

namespace {

/// The next click sets the point that the view turns about. Until then, a mark follows the mouse.
class SetOrbitCenterCmd : public CameraCmd {
public:
    using CameraCmd::CameraCmd;

    void mouseMove(MouseEvent& event) override {
        CameraPivotPreviewUtilities::showCameraPivot(pointUnder(event));
    }
    void mouseUp(MouseEvent& event) override {
        CameraPivotPreviewUtilities::hideCamarePivot();
        OrbitUtil::setCameraPivot(assetSession(), true, pointUnder(event));
        destroy(completed);
    }

protected:
    // The command can also end without a click, and then only this call removes the mark from the
    // canvas.
    void onDeactivate() override {
        CameraPivotPreviewUtilities::hideCamarePivot();
        CameraCmd::onDeactivate();
    }

private:
    // The preview and the click both use this method, so the pivot is set where the mark was shown
    // for that position. The scene is evaluated only if the pick results have no hit.
    DrGePoint3d pointUnder(const MouseEvent& event) const {
        DrGePoint3d point;
        if (!OrbitUtil::getHitPointForPositionFromPickResults(event.position(), point))
            OrbitUtil::getHitPointForPositionFromSceneEval(event.position(), point);
        return point;
    }
};

class SetOrbitCenterCmdDef : public CameraCmdDef {
public:
    SetOrbitCenterCmdDef() : CameraCmdDef(info()) {}
    static Info* info() {
        static Info info{L"SetOrbitCenterCommand",
                         localizedString("SetOrbitCenterCommand", "Set Orbit Center"), Resources::PivotSet()};
        return &info;
    }

protected:
    bool onAddToContextMenu(const CommandContext* menu) const override { return isOverNothing(*menu); }
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override {
        return std::make_unique<SetOrbitCenterCmd>(this, context);
    }
};

void resetOrbitCenter(const CommandContext& context) {
    OrbitUtil::setCameraPivot(context.assetSession(), false, DrGePoint3d::kOrigin);
}

struct ResetOrbitCenterCmdDef : SimpleCommand {
    ResetOrbitCenterCmdDef()
        : SimpleCommand(
              cameraCommand({.id = "ResetOrbitCenterCommand",
                             .name = localizedString("ResetOrbitCenterCommand", "Reset Orbit Center"),
                             .icon = Resources::PivotReset(),
                             .inContextMenuIf = CameraCmdDef::isOverNothing,
                             .run = resetOrbitCenter})) {}
};

}  // namespace

KU_ADDIN_MEMBER(SetOrbitCenterCmdDef);
KU_ADDIN_MEMBER(ResetOrbitCenterCmdDef);

}  // namespace Ku::Commands
