/*
 * Turns the button clicks and camera movements that a 3D mouse reports into commands and camera
 * events of the program. A click is translated to a command id with at most one argument, and the
 * command goes through the defer queue instead of running inside the event handler. A movement is
 * passed on to the listeners of `CameraCmdEventSource`.
 */
#include "UI/Commands/Canvas/Camera/SpaceMouseCommands.h"

#include "Platform/Scene/NamedViews.h"
#include "UI/Commands/Canvas/Camera/CameraCommand.h"

#include <numbers>

namespace Ku {

namespace {

CommandContext deferredContext() {
    auto context = CommandContext::activeContext(CommandContext::click);
    context.postponeToDeferQueue(true);
    return context;
}

template <class Value>
void post(std::wstring_view id, const char* argument, const Value& value) {
    auto context = deferredContext();
    context.addArgument(argument, value);
    CommandDefinitionMgr::get()->executeCommand(id, context);
}

}  // namespace

DefaultSpaceMouseEventSite* DefaultSpaceMouseEventSite::get() {
    static DefaultSpaceMouseEventSite instance;
    return &instance;
}

void DefaultSpaceMouseEventSite::spaceMouseButtonClicked(SpaceMouseEvent& event) {
    using enum SpaceMouseButton;
    // The command looks the number up in its own table and ignores one that it doesn't find, so a
    // new button needs an entry in both. For example, `topView` posts 3.
    static const std::map<SpaceMouseButton, int> views{
        {homeView, 2},   {topView, 3},  {leftView, 4},          {rightView, 5},        {frontView, 6},
        {bottomView, 7}, {backView, 8}, {isometricFRTView, 11}, {isometricBLTView, 12}};
    constexpr double quarterTurn = std::numbers::pi / 2;
    if (views.contains(event.button))
        post(L"ViewsCommand", "int32", views.at(event.button));
    else if (event.button == rollViewCW || event.button == rollViewCCW)
        post(L"RotateCommand", "double", event.button == rollViewCW ? quarterTurn : -quarterTurn);
    else if (event.button == leftButton)
        post(L"RestoreCameraCommand", "NamedViewName", Ks::NameView::NamedViews::homeNamedViewName());
    else
        CommandDefinitionMgr::get()->executeCommand(L"FitCommand", deferredContext());
}

SpaceMouseCameraListener* SpaceMouseCameraListener::get() {
    static SpaceMouseCameraListener instance;
    return &instance;
}

// The incoming event isn't read, so each update is reported as an orbit, without a view or a
// camera.
void SpaceMouseCameraListener::cameraUpdated(Ks::Event&) {
    CameraCmdEvent event(CameraCmdEvent::Orbit);
    CameraCmdEventSource::get()->fireCameraCmdChange(event);
}

}  // namespace Ku
