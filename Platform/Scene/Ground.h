#pragma once

#include "Platform/Scene/RenderParams.h"
#include "Platform/Scene/Shadows.h"

namespace Ks::Scene {

/// Four numbers that are worked on at once.
using Floats = float __attribute__((vector_size(16)));

/// The plane that a design stands on, with its grid and the shadow on it.
class Ground {
public:
    /// What four neighbouring rays of a view see of the ground.
    struct Sight {
        /// The distance along the ray; infinite where the ray misses the ground.
        Floats distance;
        /// How strongly a line of the grid shows, and how much light a shadow takes.
        Floats line, shade;
    };

    /// Begins a picture. The lines of the grid are `scale` pixels wide. `isShown` is false for a picture
    /// without a background, which has no ground either.
    void begin(const IRenderParams& params, std::shared_ptr<const TracedScene> scene,
               const Projection& projection, double scale, bool isShown);
    /// Sends another round of rays for a sharper shadow.
    void refine();

    /// Looks through the place x, y of the picture and the three pixels to its right.
    Sight look(const Rays& rays, float x, float y) const;
    bool isShown() const { return isShown_; }
    const Daylight& daylight() const { return light_; }
    float heightOf(const Vec& point) const { return light_.up.dot(point) - height_; }

private:
    Floats gridLines(Floats u, Floats v, Floats uPerPixel, Floats vPerPixel) const;

    bool isShown_ = false, hasGrid_ = false, hasShadow_ = false;
    Daylight light_;
    Vec u_, v_;
    /// The height above the point from which rays are measured, and that point's place in its cell of the
    /// grid.
    float height_ = 0, uStart_ = 0, vStart_ = 0;
    /// The spacing of the fine and the coarse lines, and how clearly the fine ones show.
    float fineCell_ = 1, coarseCell_ = 10, fineness_ = 1;
    float scale_ = 1;
    GroundShadow shadow_;
};

}  // namespace Ks::Scene
