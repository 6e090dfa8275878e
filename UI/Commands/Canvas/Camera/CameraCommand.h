#pragma once

#include "UI/Client/Canvas/SceneEvaluator.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/InputEvents.h"
#include "UI/Client/Framework/InteractiveCommand.h"
#include "UI/Commands/Support/SimpleCommand.h"

namespace Ku {

/// A camera command has moved the view.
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

/// Base of the commands that look around. The mouse may start them without the user choosing one: they are
/// then passive, and end with the button.
class CameraCmdDef : public CommandDefinition, public InteractionEventSite {
    KS_INTERFACE("Ku::Commands::CameraCmdDef", CameraCmdDef)
public:
    explicit CameraCmdDef(Info* info);

    static bool passive(const CommandContext& context);
    static const Ks::UniqueString* passiveArgumentName();
    /// To copy: a context that makes a command passive.
    static const CommandContext& passiveContext();
    /// Whether the menu was opened over the empty canvas.
    static bool isOverNothing(const CommandContext& menu);

    void endInteraction(InteractionEvent& event) override;

protected:
    bool onIsApplicable(const CommandContext* context) const override;
    static bool isCanvasMenuWithoutSelection(const CommandContext& menu);
};

/// Completes the declaration of a command that moves the camera in one step, whatever else is running.
CommandDeclaration cameraCommand(CommandDeclaration command);

/// A camera command that follows the mouse. A click without a drag ends it, unless the mouse has started it.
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
    /// What the mouse starts by itself only interrupts a chosen command.
    StackingCategory onStackingCategory() const override {
        return passive_ ? StackingCategory::noCategory : StackingCategory::cameraStackingCategory;
    }
    void onPrepareAnalyticsReportV2(Ks::Analytics::ReportV2& report, ETerminationReason reason) override;

    bool passive() const { return passive_; }
    void terminateCommand();
    /// The name of the mouse's conventions, for reports.
    static Ks::IString getMouseModeStr();

    /// What can be moved under the mouse: nothing beside a view, and no layer that is fixed to the screen.
    static std::optional<SceneEvaluator> sceneUnder(const MouseEvent& event);
    // A drag is an interaction between these two; the end may be told twice.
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

/// A step of a camera is done: the other canvases, the recorded script and all listeners follow.
void cameraMoved(CameraCmdEvent::CameraCmdType type, GraphicsView* view, Ks::Scene::Camera& camera,
                 double factor = 1, const DrGeVector3d& offset = {});

}  // namespace Commands
}  // namespace Ku
