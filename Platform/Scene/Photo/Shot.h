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
        /// The cosine of the angle from its middle to its rim.
        float rim;
        /// On average.
        Vec light;
        friend bool operator==(const Lamp&, const Lamp&) = default;
    };

    /// An environment's dome, with lamps that stand well for this camera. An unknown id gives the studio.
    static Sky of(std::wstring_view environment, const DrGeVector3d& up, const CameraParameters& camera);

    Vec zenith, horizon, floor;
    std::vector<Lamp> lamps;
    /// What the camera sees behind the design, from the top of the picture to its bottom.
    Vec top, bottom;
    /// The dome is brighter on this side, by its length, and darker on the other: metal needs something to
    /// mirror. It lies level, so the ground gets the same light in all.
    Vec brightSide;
    friend bool operator==(const Sky&, const Sky&) = default;
};

/// All that a photograph depends on. Nothing in it changes with the design, so any thread may read it.
struct Shot {
    /// What a view shows now, in the active environment.
    static Shot of(const ViewFragment& fragment, Size2 size);
    bool givesSamePicture(const Shot& other) const;

    std::shared_ptr<const TracedScene> scene;
    /// One for each solid of the scene.
    std::vector<Appearance> appearances;
    Vec up{0, 0, 1};
    /// How far up the ground lies. It shows only the shadows that fall on it.
    std::optional<float> ground;
    Sky sky;

    CameraParameters camera;
    /// With both, only what lies at the focal distance is sharp.
    float lensRadius = 0, focalDistance = 0;
    Size2 size;
    bool transparentBackground = false;
    /// Light bounces only once, and glass is opaque.
    bool simplified = false;
};

}  // namespace Ks::Scene
