#pragma once

#include "Platform/Scene/Camera.h"
#include "Platform/Scene/Photo/Appearance.h"

#include <memory>

namespace Ks::Scene {

class TracedScene;
class ViewFragment;

/// The light around a design. All values are amounts of light, not colours of the screen.
struct Sky {
    /// A round lamp far away. The larger it is, the softer are its shadows.
    struct Lamp {
        /// The light from a direction within the lamp. It fades towards the rim, so that its reflections have
        /// soft edges.
        Vec from(const Vec& within) const {
            const float cosine = within.dot(direction);
            return light * (2 * (cosine * cosine - rim * rim) / (1 - rim * rim));
        }

        Vec direction;
        /// The cosine of the angle between the lamp's middle and its rim.
        float rim;
        /// The mean light over the lamp.
        Vec light;
        friend bool operator==(const Lamp&, const Lamp&) = default;
    };

    /// The sky of an environment, or of the studio if the id is unknown. The lamps follow the camera, so in
    /// every view the light comes from the same side of the picture.
    static Sky of(std::wstring_view environment, const DrGeVector3d& up, const CameraParameters& camera);

    Vec zenith, horizon, floor;
    std::vector<Lamp> lamps;
    /// What the camera sees behind the design, from the top of the picture to its bottom.
    Vec top, bottom;
    /// The dome is brighter in this direction and darker in the opposite one, since metal needs something to
    /// mirror. The vector's length says how much. It is horizontal, so that the sum of the light on the
    /// ground stays the same.
    Vec brightSide;
    friend bool operator==(const Sky&, const Sky&) = default;
};

/// Everything that a photograph depends on. It doesn't change with the design, so any thread may read it. But
/// the shot of a view holds nodes, which the user-interface thread has to destroy.
struct Shot {
    /// The shot of what a view shows now, in the active environment.
    static Shot of(const ViewFragment& fragment, Size2 size);
    bool givesSamePicture(const Shot& other) const;

    std::shared_ptr<const TracedScene> scene;
    /// One for each solid of the scene.
    std::vector<Appearance> appearances;
    Vec up{0, 0, 1};
    /// The height of the ground above the scene's `rayOrigin`. Only the shadows on it are visible.
    std::optional<float> ground;
    Sky sky;

    CameraParameters camera;
    /// If both are set, a perspective camera shows only objects at the focal distance sharply.
    float lensRadius = 0, focalDistance = 0;
    Size2 size;
    bool transparentBackground = false;
    /// Whether glass is opaque and light reaches the camera over at most two surfaces, which is faster.
    bool simplified = false;
};

}  // namespace Ks::Scene
