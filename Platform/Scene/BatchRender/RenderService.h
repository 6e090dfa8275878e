#pragma once

#include "Platform/Scene/BatchRender/SceneFile.h"

/// The local service's render farm: it keeps galleries and uploaded scenes, and renders stored versions.
namespace Ks::BatchRender::RenderService {

/// The address of the service, without a slash at the end.
HString address();
/// Loads the scene that was uploaded for a version, or else makes one from the stored design.
Status loadScene(const HString& versionUrn, SceneFile& scene);

}  // namespace Ks::BatchRender::RenderService
