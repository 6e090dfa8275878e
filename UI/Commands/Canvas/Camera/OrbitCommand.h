#pragma once

#include "UI/Client/Framework/InputControl.h"
#include "UI/Commands/Canvas/Camera/CameraCommand.h"
#include "UI/Commands/Canvas/Camera/OrbitReticle.h"

namespace Ku::Commands {

class FreeOrbitCmdDef : public CameraCmdDef {
public:
    FreeOrbitCmdDef() : FreeOrbitCmdDef(info(), false) {}
    static Info* info();

protected:
    FreeOrbitCmdDef(Info* info, bool constrained) : CameraCmdDef(info), constrained_(constrained) {}
    bool onIsApplicable(const CommandContext* context) const override;
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;

private:
    const bool constrained_;
};

/// Turns the view but keeps the design upright.
class ConstrainedOrbitCmdDef : public FreeOrbitCmdDef {
public:
    ConstrainedOrbitCmdDef() : FreeOrbitCmdDef(info(), true) {}
    static Info* info();

protected:
    bool onAddToContextMenu(const CommandContext* menu) const override { return isOverNothing(*menu); }
};

/// The button for Free Orbit and Constrained Orbit. A click always runs the first command in its list. That
/// is the command that the user had used last when the program created the list.
class OrbitCmdDef : public FreeOrbitCmdDef, public IListControlHandler {
public:
    OrbitCmdDef() : FreeOrbitCmdDef(info(), false) {}
    ~OrbitCmdDef() override;
    static Info* info();
    /// The argument with the id of the command to run, such as "FreeOrbitCommand". The button sets it. A
    /// script must set it too, or nothing happens.
    static const Ks::UniqueString* orbitType();
    static CommandDefinition* usedOrbitCommandDefinition();
    /// Shows the button as pressed while one of the commands runs.
    static void activeInputControl(bool active);

    void onListSelectionChanged(Info* chosen) override;

protected:
    std::unique_ptr<CommandBase> onCreateCommand(const CommandContext& context) override;
    bool isInputControlCreated() override;

private:
    ListControl* list_ = nullptr;
};

/// Turns the view. If the user has chosen the command, it shows a reticle, and the place where a drag starts
/// decides about the axis. If only mouse buttons have started it (`passive`), there is no reticle, and each
/// drag can turn the view in all directions. Constrained Orbit keeps the design upright in both cases, unless
/// the user drags the reticle's circle.
class OrbitCmd : public CameraCmd {
public:
    OrbitCmd(FreeOrbitCmdDef* definition, const CommandContext& context, bool constrained);

    void mouseMove(MouseEvent& event) override;
    void mouseUp(MouseEvent& event) override;
    void mouseDragBegin(MouseEvent& event) override;
    void mouseDrag(MouseEvent& event) override;
    void mouseDragEnd(MouseEvent& event) override;
    void messageBoxShown(MessageBoxEvent& event) override;

protected:
    void onActivate() override;
    void onDeactivate() override;

private:
    void mode(OrbitMode mode);
    void orbit(Ks::Scene::Camera& camera, double dx, double dy, double roll);
    double rollBetween(QPoint from, QPoint to) const;
    void click(const MouseEvent& event);
    void endPivot();

    OrbitReticle reticle_;
    OrbitMode mode_ = OrbitMode::free;
    Ks::StrongRef<GraphicsView> view_;
    Ks::StrongRef<Ks::Scene::Camera> camera_;
    DrGeVector3d up_ = DrGeVector3d::kZAxis;
    QPoint last_;
    /// The angle by which the reticle's circle was dragged. While Incremental Move is on, the camera follows
    /// it in steps.
    double rolled_ = 0;
    bool dragged_ = false;
    bool ownPivot_ = false;
    const bool constrained_;
};

}  // namespace Ku::Commands
