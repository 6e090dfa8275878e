#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Data/Documents/Mesh.h"

namespace Ks::Shapes {

// Simple solids with named faces and the edges between them.

std::shared_ptr<const Mesh> box(const DrGePoint3d& from, const DrGePoint3d& to);
/// What arises when a closed outline (x: distance from the axis, y: height) turns about the z axis.
std::shared_ptr<const Mesh> revolved(const std::vector<std::array<double, 2>>& outline, int segments = 48);
std::shared_ptr<const Mesh> cylinder(double radius, double height, int segments = 48);
/// A flat outline, counter-clockwise, raised along z. Holes are not possible.
std::shared_ptr<const Mesh> extruded(const std::vector<std::array<double, 2>>& outline, double height);

}  // namespace Ks::Shapes
