#pragma once

#include "UI/Client/Canvas/SpaceMouse.h"

namespace Ku {

/// Gives the buttons of a 3D mouse their commands. Made on the first call, and there from then on.
class DefaultSpaceMouseEventSite : public SpaceMouseEventSite {
public:
    static DefaultSpaceMouseEventSite* get();
    void spaceMouseButtonClicked(SpaceMouseEvent& event) override;

private:
    DefaultSpaceMouseEventSite() { subscribe(); }
};

/// Passes a movement of the 3D mouse on as a step of an orbit.
class SpaceMouseCameraListener : public SpaceMouseEventSite {
public:
    static SpaceMouseCameraListener* get();
    void cameraUpdated(Ks::Event&) override;

private:
    SpaceMouseCameraListener() { subscribe(); }
};

}  // namespace Ku
