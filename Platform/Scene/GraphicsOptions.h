#pragma once

#include "Platform/Base/Option.h"

namespace Ks::Scene {

/// How designs are shown. All views follow a change at once, except that each keeps its own visual style.
class GraphicsOptionGroup : public OptionGroup {
public:
    static GraphicsOptionGroup* get();

    /// Whether clicks reach only what lies in front.
    Option<bool> selectClosestItemOnly{"SelectClosestItemOnly", true, this};
    /// Whether the view moves to named views, in place of jumping there.
    Option<bool> orientixTransitionOption{"OrientixTransition", true, this};

    /// The style of new views, as `Lumo::Scene::EVisualStyle`.
    Option<int> visualStyle{"VisualStyle", 2, this};
    Option<bool> displayGroundPlane{"DisGroundPlaneId", true, this};
    Option<bool> groundShadowEnabled{"GroundShadowEnabledId", true, this};
    Option<bool> groundReflectionEnabled{"GroundReflectionEnabledId", false, this};
    Option<bool> ambientOccludedEnabled{"AmbientOccludedEnabledId", true, this};
    /// 0 none, 3 soft.
    Option<int> objectShadowType{"ObjectShadowTypeId", 0, this};

    /// As if drawn by hand: 0 off, 1 pastel, 3 graphite.
    Option<int> NPREffect{"NPREffect", 0, this};

private:
    GraphicsOptionGroup() : OptionGroup("Graphics") {}
};

class DisplayOptionGroup : public OptionGroup {
public:
    static DisplayOptionGroup* get();

    Option<bool> MSAA{"MSAAOptionId", true, this};

private:
    DisplayOptionGroup() : OptionGroup("Display") {}
};

class GridOptionsGroup : public OptionGroup {
public:
    static GridOptionsGroup* get();

    Option<bool> showLayoutGrid{"ShowLayoutGrid", true, this};
    /// The ground stays at the origin, however far down the design reaches.
    Option<bool> lockLayoutGrid{"LockLayoutGrid", false, this};

private:
    GridOptionsGroup() : OptionGroup("Grid") {}
};

}  // namespace Ks::Scene
