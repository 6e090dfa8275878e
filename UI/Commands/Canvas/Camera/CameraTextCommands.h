#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Scene/Camera.h"

namespace Ks {
class Asset;
}

namespace Ku::Commands {

/// The design whose id stands at an index, else the one that is worked on; null with an error.
Ks::Asset* assetFromParameter(const Ks::TextCommandParameters& parameters, int index, Ks::IString& error);

/// A camera as text that scripts hand back; it holds as long as the camera lives.
Ks::JSONNode cameraReference(Ks::Scene::Camera* camera);
Ks::Scene::Camera* referredCamera(const Ks::JSONRef& reference);

}  // namespace Ku::Commands
