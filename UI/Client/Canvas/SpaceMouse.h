#pragma once

#include "Platform/Base/Event.h"

namespace Ku {

/// The buttons of a 3D mouse, in the order of their numbers. FRT is the view from the front, right and top;
/// BLT from the back, left and top.
enum class SpaceMouseButton {
    leftButton,
    rightButton,
    topView,
    leftView,
    rightView,
    frontView,
    bottomView,
    backView,
    rollViewCW,
    rollViewCCW,
    isometricFRTView,
    isometricBLTView,
    homeView,
    fit
};

class SpaceMouseEvent : public Ks::Event {
public:
    explicit SpaceMouseEvent(SpaceMouseButton button) : button(button) {}
    SpaceMouseButton button;
};

class SpaceMouseEventSite : public Ks::EventSite {
public:
    /// The mouse's cap has moved the camera of the active view.
    virtual void cameraUpdated(Ks::Event&) {}
    virtual void spaceMouseButtonClicked(SpaceMouseEvent&) {}

protected:
    /// The first subscription connects to the system's service for 3D mice, if there is one.
    void subscribe();
};

}  // namespace Ku
