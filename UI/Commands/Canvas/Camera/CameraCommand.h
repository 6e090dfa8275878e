#pragma once

#include "UI/Client/Canvas/SceneEvaluator.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/InputEvents.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku {

/// A camera command or a 3D mouse has changed the view.
class CameraCmdEvent : public Ks::Event {
public:
    enum CameraCmdType { Orbit = 0, Pan = 1, Zoom = 2 };
    explicit CameraCmdEvent(CameraCmdType type) : type_(type) {}
    CameraCmdType type() const { return type_; }

private:
    CameraCmdType type_;
};

class CameraCmdEventSite : public Ks::EventSite {
public:
    virtual void cameraCmdChange(CameraCmdEvent&) {}
};

class CameraCmdEventSource : public Ks::EventSource<CameraCmdEventSite> {
public:
    static CameraCmdEventSource* get();
    void fireCameraCmdChange(CameraCmdEvent& event) { fire(&CameraCmdEventSite::cameraCmdChange, event); }
};

namespace Commands {

/// The base class of navigation commands. The user chooses such a command, or starts it by pressing a mouse
/// button in the canvas. In the second case its run is called passive.
class CameraCmdDef : public CommandDefinition, public InteractionEventSite {
    KS_INTERFACE("Ku::Commands::CameraCmdDef", CameraCmdDef)
public:
    explicit CameraCmdDef(Info* info);

    static bool passive(const CommandContext& context);
    static const Ks::UniqueString* passiveArgumentName();
    /// The context for a passive run. Callers copy it and add the session.
    static const CommandContext& passiveContext();
    /// Whether the menu was opened where there is no object.
    static bool isOverNothing(const CommandContext& menu);

    void endInteraction(InteractionEvent& event) override;

protected:
    bool onIsApplicable(const CommandContext* context) const override;
    static bool isCanvasMenuWithoutSelection(const CommandContext& menu);
};

/// Completes the declaration of a command that moves the camera in one step, and doesn't disturb other
/// commands.
CommandDeclaration cameraCommand(CommandDeclaration command);

/// A camera command that follows the mouse. A click without a drag ends it, unless the derived class uses
/// clicks itself. A passive run ends when the mouse button is released. Only Zoom Window then waits for a
/// second click if there was no drag.
class CameraCmd : public InteractiveCommandBase,
                  public MouseEventSite,
                  public MessageBoxEventSite,
                  public IStackingCategory {
public:
    CameraCmd(CameraCmdDef* definition, const CommandContext& context);

    void mouseMove(MouseEvent& event) override;
    void mouseUp(MouseEvent& event) override;
    void messageBoxShown(MessageBoxEvent& event) override;

protected:
    void onActivate() override;
    void onDeactivate() override;
    EStackingBehavior onStackingBehavior() const override { return pausesOthers; }
    /// A passive run doesn't replace a navigation command that the user has chosen, but only interrupts it.
    StackingCategory onStackingCategory() const override {
        return passive_ ? StackingCategory::noCategory : StackingCategory::cameraStackingCategory;
    }
    void onPrepareAnalyticsReportV2(Ks::Analytics::ReportV2& report, ETerminationReason reason) override;

    bool passive() const { return passive_; }
    void terminateCommand();
    /// The name of the program whose mouse navigation the user has chosen, for usage reports.
    static Ks::IString getMouseModeStr();

    /// Returns the scene under the mouse. Returns nothing outside the views, and for layers with a fixed
    /// place on the screen, which camera commands can't move.
    static std::optional<SceneEvaluator> sceneUnder(const MouseEvent& event);
    // Derived commands call these when a drag begins and ends, so that releasing the mouse button doesn't
    // count as a click, which would end the command. `endDrag` may be called twice for the same drag.
    void startDrag();
    void endDrag(const MouseEvent& event);
    void endInteraction();

    bool shortcutUsed = false;

private:
    const bool passive_;
    bool terminated_ = false;
    bool interacting_ = false;
    bool endOnClick_ = true;
    bool dragEnded_ = false;
};

/// Call this after moving a camera: it updates the other canvases and the recording, and fires an event.
/// `factor` is that of a zoom, and `offset` is the movement of the camera.
void cameraMoved(CameraCmdEvent::CameraCmdType type, GraphicsView* view, Ks::Scene::Camera& camera,
                 double factor = 1, const DrGeVector3d& offset = {});

}  // namespace Commands
}  // namespace Ku
