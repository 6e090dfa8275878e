#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Data/Documents/Mesh.h"
#include "Platform/Scene/Photo/Shot.h"

#include <filesystem>

namespace Ks {
class Asset;
}

namespace Ks::BatchRender {

/// What a renderer needs of a design: its visible bodies, with those of its components, as an ".spd" file
/// holds them. `VeltraTranslator.SaveSPDFile` writes one.
struct SceneFile {
    struct Solid {
        std::shared_ptr<const Mesh> mesh;
        DrGeMatrix3d place;
        Scene::Appearance appearance;
    };

    /// For an open design, call it on the user-interface thread.
    static SceneFile of(const Asset& design);
    /// Writes the scene of an open design. The user sees the progress.
    static Status save(const Asset& design, const std::filesystem::path& file);
    Status read(const std::filesystem::path& file);
    Status write(const std::filesystem::path& file) const;
    /// A shot of the scene, without a camera and a sky.
    Scene::Shot stage(Progress& progress) const;

    std::vector<Solid> solids;
    DrGeVector3d up = DrGeVector3d::kZAxis, front = -DrGeVector3d::kYAxis;
    double groundOffset = 0;
};

/// The rotation from a design's axes to those of the cameras in render jobs: `front` becomes y, `up` z.
DrGeMatrix3d sceneAlignment(const DrGeVector3d& up, const DrGeVector3d& front);
/// Converts a JSON list of three numbers to a vector. `writeVector` does the opposite.
DrGeVector3d vectorOf(const JSONRef& list);
void writeVector(const JSONRef& list, const DrGeVector3d& vector);

}  // namespace Ks::BatchRender
