#pragma once

#include "UI/Commands/Canvas/Camera/CameraCommand.h"

namespace Ku::Commands {

class ZoomCmdDef : public CameraCmdDef {
public:
    ZoomCmdDef() : CameraCmdDef(info()) {}
    static Info* info();

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
    bool onAddToContextMenu(const CommandContext* menu) const override {
        return isCanvasMenuWithoutSelection(*menu);
    }
};

/// Zooms while the mouse is moved up and down.
class ZoomCmd : public CameraCmd {
public:
    ZoomCmd(ZoomCmdDef* definition, const CommandContext& context);
    /// Handles a step of the wheel, which zooms towards the point under the mouse.
    static void zoomByScroll(const MouseEvent& event);

    void mouseDragBegin(MouseEvent& event) override;
    void mouseDrag(MouseEvent& event) override;
    void mouseDragEnd(MouseEvent& event) override;

protected:
    void onDeactivate() override;

private:
    Ks::StrongRef<GraphicsView> view_;
    Ks::StrongRef<Ks::Scene::Camera> camera_;
    int lastY_ = 0;
};

}  // namespace Ku::Commands
