#pragma once

#include "Platform/Scene/ViewFragment.h"

namespace Ks::Scene {

/// The layout grid as a view draws it at one moment.
struct Grid {
    /// If `projection` is in pixels of the screen, `scale` has to be the device pixel ratio. Otherwise the
    /// cells of an adaptive grid would be too small.
    Grid(const IRenderParams& params, const BBox& solids, const Projection& projection, double scale = 1);
    static Grid of(const ViewFragment& fragment, Size2 size);

    /// The points of the ground below the world's origin and below the middle of the design.
    DrGePoint3d origin, middle;
    /// The directions of the lines, and the ground's normal.
    DrGeVector3d u, v, normal;
    /// The distances between lines.
    double minor = 1, major = 10;
    /// From 0 to 1: the minor lines of an adaptive grid fade in as the camera comes closer.
    double minorOpacity = 1;
};

/// The height of the ground below a design: the origin if the design stands on it or above it, else right
/// below the design.
double groundHeightUnder(const BBox& box, const DrGeVector3d& up);

}  // namespace Ks::Scene
