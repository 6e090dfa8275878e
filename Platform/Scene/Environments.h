#pragma once

#include "Platform/Base/Text.h"
#include "Platform/Scene/ViewFragment.h"

namespace Ks::Scene {

/// The surroundings in which designs are shown: a background, and the light that comes from it.
class IEnvironment {
public:
    /// The environment of this id, or null.
    static const IEnvironment* LoadEnvironment(std::wstring_view id);

    /// The user's choice, or the one that goes with the theme.
    static IString ActiveEnvironmentID();
    static void ActiveEnvironmentID(const IString& id);
    /// The theme's colours as the active environment changes them.
    static ViewColors surround(ViewColors themed);

    std::wstring_view id;
    /// The flat background.
    Color top, bottom;
    Color light;
    Dome dome;
};

}  // namespace Ks::Scene
