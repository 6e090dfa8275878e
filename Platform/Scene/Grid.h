#pragma once

#include "Platform/Scene/ViewFragment.h"

namespace Ks::Scene {

/// The layout grid as a view draws it at one moment.
struct Grid {
    Grid(const IRenderParams& params, const BBox& solids, const Projection& projection);
    /// In a view of this size.
    static Grid of(const ViewFragment& fragment, Size2 size);

    /// The ground below the world's origin, and below the middle of the design.
    DrGePoint3d origin, middle;
    /// The directions of the lines, and the ground's normal.
    DrGeVector3d u, v, normal;
    /// The distances between lines.
    double minor = 1, major = 10;
    /// From 0 to 1: the minor lines of an adaptive grid fade in as one comes closer.
    double minorOpacity = 1;
};

/// A design that stands on the origin or above it has its ground there; others have it right below them.
double groundHeightUnder(const BBox& box, const DrGeVector3d& up);

}  // namespace Ks::Scene
