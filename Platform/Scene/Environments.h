#pragma once

#include "Platform/Base/Event.h"
#include "Platform/Base/Text.h"
#include "Platform/Scene/ViewFragment.h"

namespace Ks::Scene {

/// The surroundings in which designs are shown: a background, and the light that comes from it.
class IEnvironment {
public:
    /// The environment of this id, or null.
    static const IEnvironment* LoadEnvironment(std::wstring_view id);

    /// The environment that the user has chosen, or the one that belongs to the theme.
    static IString ActiveEnvironmentID();
    /// While the option `themedEnvironment` is on, `id` is ignored, and the user's former choice is
    /// forgotten.
    static void ActiveEnvironmentID(const IString& id);
    /// Returns the theme's colours with the changes that the active environment makes to them.
    static ViewColors surround(ViewColors themed);

    std::wstring_view id;
    /// The colours of the background if the user has chosen this environment himself and `dome` isn't shown.
    /// The environment that belongs to the theme leaves the theme's background as it is.
    Color top, bottom;
    Color light;
    Dome dome;
};

class EnvironmentEventSite : public EventSite {
public:
    /// The user has chosen a projection for the active viewport.
    virtual void cameraProjectionChanged(Event&) {}
};

class EnvironmentEventSource : public EventSource<EnvironmentEventSite> {
public:
    static EnvironmentEventSource* get();
    void fireCameraProjectionChanged() {
        Event event;
        fire(&EnvironmentEventSite::cameraProjectionChanged, event);
    }
};

}  // namespace Ks::Scene
