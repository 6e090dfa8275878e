/*
 * Lets the user pan, zoom and orbit with mouse buttons and the wheel while another command is
 * active. A press is looked up in a table of rules for the current navigation mode and starts a
 * passive camera command, and the release of the same button ends it. A release without a drag is
 * treated as a click, which may have to be passed on to the command that was interrupted.
 * startButton_, startedCommand_ and dragged_ carry the state from press to release. Scrolling and
 * double clicks are handled apart from this and start no drag.
 */
#include "UI/Commands/Canvas/Camera/PassiveCameraCmdAgent.h"

#include "Platform/Base/OperationInterrupter.h"
#include "UI/Client/Canvas/TouchGestures.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Commands/Canvas/Camera/OrbitCommand.h"
#include "UI/Commands/Canvas/Camera/PanCommand.h"
#include "UI/Commands/Canvas/Camera/ZoomCommand.h"
#include "UI/Commands/Canvas/Camera/ZoomWindowViewCommand.h"

namespace Ku::Commands {

namespace {

enum class Move { nothing, pan, zoom, orbit, trackball, axisOrbit, zoomWindow };

constexpr int left = Qt::LeftButton, middle = Qt::MiddleButton, right = Qt::RightButton,
              any = left | middle | right;
constexpr int shift = Qt::ShiftModifier, ctrl = Qt::ControlModifier, alt = Qt::AltModifier;

/// The mouse starts `move` when one of the buttons is pressed with all keys of `with` and none of `without`.
/// `key` is another key that must be held down, or 0.
struct Rule {
    int mode;
    int buttons;
    int with;
    int without;
    int key;
    Move move;
};

// The first rule that matches is used. `solid` and `grindel` only have their own rules. The other modes also
// use the rules of `habits`.
constexpr int habits = UIBaseOptionGroup::veltra;
// The order matters within a mode too. In solid mode the last rule accepts the middle button with
// any modifiers, so the rules for Ctrl and Shift must precede it, and Ctrl with Shift pans. In
// grindel mode Shift with Alt must come before Shift alone, which would match as well.
constexpr Rule rules[] = {
    {UIBaseOptionGroup::contoura, left, shift | alt, ctrl, 0, Move::orbit},
    {UIBaseOptionGroup::contoura, middle, shift | alt, ctrl, 0, Move::pan},
    {UIBaseOptionGroup::contoura, right, shift | alt, ctrl, 0, Move::zoom},

    {UIBaseOptionGroup::artifex, left, 0, 0, Qt::Key_F2, Move::pan},
    {UIBaseOptionGroup::artifex, left, 0, 0, Qt::Key_F3, Move::zoom},
    {UIBaseOptionGroup::artifex, left, 0, 0, Qt::Key_F4, Move::orbit},

    {UIBaseOptionGroup::solid, middle, ctrl, 0, 0, Move::pan},
    {UIBaseOptionGroup::solid, middle, shift, 0, 0, Move::zoom},
    {UIBaseOptionGroup::solid, middle, 0, 0, 0, Move::orbit},

    {UIBaseOptionGroup::buildlet, right, 0, 0, 0, Move::orbit},

    {UIBaseOptionGroup::grindel, middle, 0, shift | ctrl, 0, Move::trackball},
    {UIBaseOptionGroup::grindel, right, shift | ctrl, 0, 0, Move::trackball},
    {UIBaseOptionGroup::grindel, any, shift | alt, 0, 0, Move::axisOrbit},
    {UIBaseOptionGroup::grindel, middle | right, shift, ctrl, 0, Move::pan},
    {UIBaseOptionGroup::grindel, middle | right, ctrl, shift, 0, Move::zoom},
    {UIBaseOptionGroup::grindel, middle, shift | ctrl, 0, 0, Move::zoomWindow},

    {habits, middle, 0, shift, 0, Move::pan},
    {habits, middle, shift, ctrl, 0, Move::orbit},
    {habits, middle, shift | ctrl, 0, 0, Move::zoom},
};

// Modifiers that a rule names in neither column are ignored. In contoura mode, Shift, Alt and the
// middle button match that mode's own rule first and pan, although the shared rule for Shift would
// orbit.
Move moveFor(int mode, int button, int modifiers, int key) {
    const bool own = mode == UIBaseOptionGroup::solid || mode == UIBaseOptionGroup::grindel;
    for (const Rule& rule : rules) {
        const bool known = rule.mode == mode || (rule.mode == habits && !own);
        if (known && (rule.buttons & button) && (modifiers & rule.with) == rule.with &&
            !(modifiers & rule.without) && (rule.key == 0 || rule.key == key))
            return rule.move;
    }
    return Move::nothing;
}

// The view must stay as it is while the interrupter is on, and without a graphics view there is
// nothing to move.
bool canLookAround() {
    return !Ks::OperationInterrupter::isOn() &&
           ActiveAssetUtilsUI::graphicsView(ActiveAssetUtils::assetSession());
}

CommandContext passiveContext(AssetSession* session) {
    CommandContext context = CameraCmdDef::passiveContext();
    context.accessPoint(CommandContext::click);
    context.assetSession(session);
    return context;
}

}  // namespace

PassiveCameraCmdAgent* PassiveCameraCmdAgent::get() {
    // The first call creates the agent, and its constructor subscribes it to mouse and key events.
    // Before that, it receives none.
    static PassiveCameraCmdAgent instance;
    return &instance;
}

PassiveCameraCmdAgent::PassiveCameraCmdAgent() {
    MouseEventSource::get()->subscribe(this);
    KeyEventSource::get()->subscribe(this);
}

CommandDefinition* PassiveCameraCmdAgent::definitionForMouseDown(const MouseEvent& event) const {
    auto& mode = UIBaseOptionGroup::get()->mouseNavigationMode;
    // A stored mode outside the known range is replaced by veltra in the options themselves. The
    // test relies on veltra being the lowest value and grindel the highest.
    if (mode() > UIBaseOptionGroup::grindel || mode() < UIBaseOptionGroup::veltra)
        mode(UIBaseOptionGroup::veltra);
    const auto find = [](const wchar_t* id) {
        return CommandDefinitionMgr::get()->findCommandDefinitionById(id);
    };
    switch (moveFor(mode(), event.button(), event.modifierMask(), lastKey_)) {
        case Move::nothing:
            return nullptr;
        case Move::pan:
            return find(L"PanCommand");
        case Move::zoom:
            return find(L"ZoomCommand");
        case Move::orbit:
            // Orbit has two definitions, so the one that the user used last is chosen instead of a
            // fixed id.
            return OrbitCmdDef::usedOrbitCommandDefinition();
        case Move::trackball:
            return find(L"TrackballOrbitCommand");
        case Move::axisOrbit:
            return find(L"PowerAxisOrbitCommand");
        case Move::zoomWindow:
            return find(L"ZoomWindowViewCommand");
    }
    return nullptr;
}

void PassiveCameraCmdAgent::mouseDown(MouseEvent& event) {
    // While one button is held, presses of others are ignored. The drag belongs to the first
    // button, and mouseUp waits for that one.
    if (!canLookAround() || (startButton_ && startButton_ != event.button()))
        return;
    // These are set before a command is looked up. A press that matches no rule thus still leads
    // to a click on release, without the command of an earlier press.
    startButton_ = event.button();
    startedCommand_ = {};
    dragged_ = false;
    CommandDefinition* definition = definitionForMouseDown(event);
    auto* manager = CommandMgr::getActiveCommandManager(-1);
    const CommandContext context = passiveContext(manager->assetSession());
    // If the view can't be turned, it is moved.
    if (definition && !definition->isApplicable(&context))
        definition = CommandDefinitionMgr::get()->findCommandDefinitionById(L"PanCommand");
    // Pan can be missing or not applicable as well, and then the press starts nothing.
    if (!definition || !definition->isApplicable(&context))
        return;
    manager->executeCommand(definition, context);
    // The active command is asked for because executing may have left a different one active. If
    // it isn't a camera command, the cast gives null and the release has nothing to end.
    startedCommand_ = dynamic_cast<CameraCmd*>(manager->activeCommand());
}

void PassiveCameraCmdAgent::mouseUp(MouseEvent& event) {
    if (event.button() != startButton_)
        return;
    startButton_ = 0;
    // The command may have ended by itself since the press, and must then not be ended again.
    CameraCmd* const command =
        startedCommand_ && !startedCommand_->isEnded() ? startedCommand_.get() : nullptr;
    // After destroy, only this flag is used and no longer the pointer.
    const bool hadCommand = command != nullptr;
    // Another design or command may have become active during the drag.
    const bool isInBackground =
        command && command != CommandMgr::getActiveCommandManager(-1)->activeCommand();
    // A click without a drag may set the point that the view turns about, so the command gets the release
    // before it ends.
    if (auto* const orbit = dynamic_cast<OrbitCmd*>(command); orbit && !isInBackground)
        orbit->mouseUp(event);
    // Zoom Window may wait for a second click.
    if (command && !dynamic_cast<ZoomWindowViewCmd*>(command))
        command->destroy(CommandBase::completed);
    // Left clicks are not handled here. After a drag the release only ends the movement, and if
    // something else became active meanwhile, the click isn't passed to it.
    if (event.button() != left && !dragged_ && !isInBackground)
        click(event, hadCommand);
}

void PassiveCameraCmdAgent::click(MouseEvent& event, bool hadCommand) {
    const auto* manager = CommandMgr::getActiveCommandManager(-1);
    // The passive command has ended by now, so a camera command found here is one that was active
    // before the press.
    auto* const chosen = dynamic_cast<CameraCmd*>(manager->activeCommand());
    // A click with any button sets the orbit centre.
    if (chosen && chosen->commandDefinition()->id() == L"SetOrbitCenterCommand")
        return chosen->mouseUp(event);
    // The check comes after the orbit centre, so a middle click can set that but never opens a
    // menu.
    if (event.button() != right)
        return;
    // The context menu applies to the object that was clicked, which the interrupted command selects.
    if (chosen)
        chosen->cancelAndEndCommand();
    // The active command is asked for again, since ending the chosen one may have changed it.
    auto* const interrupted = dynamic_cast<MouseEventSite*>(manager->activeCommand());
    // The press went to a camera command, so the interrupted command gets both press and release
    // now. If no camera command was involved, nothing is repeated.
    if ((hadCommand || chosen) && interrupted) {
        interrupted->mouseDown(event);
        interrupted->mouseUp(event);
    }
}

void PassiveCameraCmdAgent::mouseDoubleClick(MouseEvent& event) {
    // Accepts the middle button with any modifiers, or any button with exactly Alt held.
    if (!canLookAround() || (event.button() != middle && event.modifierMask() != alt))
        return;
    auto* manager = CommandMgr::getActiveCommandManager(-1);
    manager->executeCommand(L"FitCommand", passiveContext(manager->assetSession()));
}

void PassiveCameraCmdAgent::mouseScroll(MouseEvent& event) {
    if (!canLookAround())
        return;
    const int mode = UIBaseOptionGroup::get()->mouseNavigationMode(), modifiers = event.modifierMask();
    // In these states the same buttons or keys already serve a drag, so the wheel is ignored. In
    // artifex mode this covers F3 and F4, but not F2, which pans.
    const bool busy = (mode == UIBaseOptionGroup::veltra && modifiers == shift) ||
                      (mode == UIBaseOptionGroup::contoura && (startButton_ & (left | middle)) &&
                       modifiers == (shift | alt)) ||
                      (mode == UIBaseOptionGroup::artifex && startButton_ == left &&
                       (lastKey_ == Qt::Key_F3 || lastKey_ == Qt::Key_F4)) ||
                      (mode == UIBaseOptionGroup::solid && startButton_ == middle);
    const bool pinches = event.windowsLegacyGesture();
    // A pinch skips the question to TouchGestures and goes on to zoom. So does Ctrl below, even if
    // the touchpad option makes plain scrolling pan.
    if (busy || (!pinches && TouchGestures::takeTheWheel()))
        return;
    if (UIInputDeviceOptionGroup::get()->useWindowsTouchpadForGestures() && !(modifiers & ctrl) && !pinches)
        PanCmd::panByScroll(event);
    else
        ZoomCmd::zoomByScroll(event);
}

}  // namespace Ku::Commands
