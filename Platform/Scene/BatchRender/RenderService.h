#pragma once

#include "Platform/Scene/BatchRender/SceneFile.h"

/// The local service's render farm: it keeps galleries and uploaded scenes, and renders stored versions.
namespace Ks::BatchRender::RenderService {

/// Where its requests begin, without a slash at the end.
HString address();
/// The scene that was uploaded for a version, else one made of the stored design.
Status loadScene(const HString& versionUrn, SceneFile& scene);

}  // namespace Ks::BatchRender::RenderService
