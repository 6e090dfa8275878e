#pragma once

#include "UI/Commands/Canvas/Camera/CameraCommand.h"

namespace Ku::Commands {

class PanCmdDef : public CameraCmdDef {
public:
    PanCmdDef() : CameraCmdDef(info()) {}
    static Info* info();

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
    bool onAddToContextMenu(const CommandContext* menu) const override {
        return isCanvasMenuWithoutSelection(*menu);
    }
};

/// Moves the view left, right, up and down. The point under the mouse stays under the mouse.
class PanCmd : public CameraCmd {
public:
    PanCmd(PanCmdDef* definition, const CommandContext& context);
    /// Moves the view by a scroll event. The caller decides whether scrolling does this or zooms.
    static void panByScroll(const MouseEvent& event);

    void mouseDragBegin(MouseEvent& event) override;
    void mouseDrag(MouseEvent& event) override;
    void mouseDragEnd(MouseEvent& event) override;
    void messageBoxShown(MessageBoxEvent& event) override;

protected:
    void onDeactivate() override;

private:
    /// The point of the scene that was under the mouse at the start.
    class Grip {
    public:
        explicit Grip(const SceneEvaluator& scene);
        /// Moves the camera so that the point is at this place of the canvas; y runs downwards.
        void pull(double x, double y);

    private:
        Ks::StrongRef<GraphicsView> view_;
        Ks::StrongRef<Ks::Scene::Camera> camera_;
        Ks::Scene::ViewFragmentTransformer transformer_;
        double height_;
        double depth_;
        DrGePoint3d anchor_;
    };
    std::optional<Grip> grip_;
};

}  // namespace Ku::Commands
