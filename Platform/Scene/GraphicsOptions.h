#pragma once

#include "Platform/Base/Option.h"

namespace Ks::Scene {

/// How designs are shown.
class GraphicsOptionGroup : public OptionGroup {
public:
    static GraphicsOptionGroup* get();

    /// Whether clicks reach only what lies in front.
    Option<bool> selectClosestItemOnly{"SelectClosestItemOnly", true, this};
    /// Whether the view moves to named views, in place of jumping there.
    Option<bool> orientixTransitionOption{"OrientixTransition", true, this};

private:
    GraphicsOptionGroup() : OptionGroup("Graphics") {}
};

}  // namespace Ks::Scene
