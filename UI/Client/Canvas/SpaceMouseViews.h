#pragma once

#include "Platform/Scene/Camera.h"

namespace Ku {

/// A direction from which a design can be viewed. Callers fit the view afterwards, so the distance and the
/// extents in `cameraInfo` matter only for empty designs.
class SpaceMouseView {
public:
    enum VIEWTYPE {
        top = 0,
        bottom = 1,
        front = 2,
        back = 3,
        right = 4,
        left = 5,
        home = 6,
        isometricFront = 7,
        isometricBack = 8
    };
    VIEWTYPE type;
    Ks::Scene::CameraParameters cameraInfo;
};

/// The standard views of the active design, based on its own up and front.
class SpaceMouseViews {
public:
    static SpaceMouseViews* get();
    /// Returns nothing for an unknown number.
    std::optional<SpaceMouseView> find(int type) const;
};

}  // namespace Ku
