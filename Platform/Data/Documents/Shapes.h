#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Data/Documents/Mesh.h"

namespace Ks::Shapes {

// Simple solids with named faces and the edges between them.

std::shared_ptr<const Mesh> box(const DrGePoint3d& from, const DrGePoint3d& to);
/// The solid that a closed outline makes when it turns about the z axis; x is the distance from the axis, y
/// the height.
std::shared_ptr<const Mesh> revolved(const std::vector<std::array<double, 2>>& outline, int segments = 48);
std::shared_ptr<const Mesh> cylinder(double radius, double height, int segments = 48);
/// A flat outline, counter-clockwise, extruded along z. It can't have holes.
std::shared_ptr<const Mesh> extruded(const std::vector<std::array<double, 2>>& outline, double height);

}  // namespace Ks::Shapes
