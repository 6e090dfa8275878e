#pragma once

#include "Platform/Base/Event.h"

namespace Ku {

/// A button of a 3D mouse, in the order in which the devices number them.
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
    /// The cap has moved the camera of the active view.
    virtual void cameraUpdated(Ks::Event&) {}
    virtual void spaceMouseButtonClicked(SpaceMouseEvent&) {}

protected:
    /// The first subscriber connects to the system's 3D-mouse service, if there is one.
    void subscribe();
};

}  // namespace Ku
