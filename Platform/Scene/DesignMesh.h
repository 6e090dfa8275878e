#pragma once

#include "Platform/Data/Documents/Mesh.h"
#include "Platform/Scene/Mesh.h"

namespace Ks::Scene {

/// The triangles of a design's body as they are drawn: with normals that make curved faces look smooth.
/// Bodies that share a mesh share the answer.
std::shared_ptr<const Mesh> designMesh(const std::shared_ptr<const Ks::Mesh>& mesh);

}  // namespace Ks::Scene
