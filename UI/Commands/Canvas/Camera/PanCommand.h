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

/// Moves the view sideways, with the point under the mouse held fast.
class PanCmd : public CameraCmd {
public:
    PanCmd(PanCmdDef* definition, const CommandContext& context);
    /// One step of the wheel.
    static void panByScroll(const MouseEvent& event);

    void mouseDragBegin(MouseEvent& event) override;
    void mouseDrag(MouseEvent& event) override;
    void mouseDragEnd(MouseEvent& event) override;
    void messageBoxShown(MessageBoxEvent& event) override;

protected:
    void onDeactivate() override;

private:
    /// A point of the scene that the mouse holds, at its depth when it was taken.
    class Grip {
    public:
        explicit Grip(const SceneEvaluator& scene);
        /// Brings the point under a place of the canvas, y from above.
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
