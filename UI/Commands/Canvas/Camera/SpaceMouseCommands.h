#pragma once

#include "UI/Client/Canvas/SpaceMouse.h"

namespace Ku {

/// Runs the commands for the buttons of a 3D mouse, from the first call of `get` on.
class DefaultSpaceMouseEventSite : public SpaceMouseEventSite {
public:
    static DefaultSpaceMouseEventSite* get();
    void spaceMouseButtonClicked(SpaceMouseEvent& event) override;

private:
    DefaultSpaceMouseEventSite() { subscribe(); }
};

/// Reports that the 3D mouse has moved the camera, with the event that orbit commands fire.
class SpaceMouseCameraListener : public SpaceMouseEventSite {
public:
    static SpaceMouseCameraListener* get();
    void cameraUpdated(Ks::Event&) override;

private:
    SpaceMouseCameraListener() { subscribe(); }
};

}  // namespace Ku
