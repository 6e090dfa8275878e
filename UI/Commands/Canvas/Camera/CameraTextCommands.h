#pragma once

#include "Platform/Base/Json.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Scene/Camera.h"

namespace Ks {
class Asset;
}

namespace Ku::Commands {

/// Returns the design of the document whose `sessionWideID` is the parameter at `index`, or the active design
/// without that parameter. Returns null, with an error, if no design is found.
Ks::Asset* assetFromParameter(const Ks::TextCommandParameters& parameters, int index, Ks::IString& error);

/// A reference to a camera, as JSON for scripts. It is valid as long as the camera exists.
Ks::JSONNode cameraReference(Ks::Scene::Camera* camera);
Ks::Scene::Camera* referredCamera(const Ks::JSONRef& reference);

}  // namespace Ku::Commands
