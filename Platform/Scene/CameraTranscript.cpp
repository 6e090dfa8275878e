/*
 * Flattens a camera into one line of command text: position, target, up vector, near and far clip,
 * extents width and height, then the projection as a number, without labels.
 */
#include "Platform/Scene/CameraTranscript.h"

#include "Platform/Base/Types.h"

namespace Ks::Scene {

IString cameraCommand(const Camera& camera) {
    using namespace Types;
    const auto& now = camera.parameters();
    IString line = L"Camera.Set " + Point3dToString(now.position) + L' ' + Point3dToString(now.target) +
                   L' ' + Vector3dToString(now.up);
    for (const double value : {now.clipNear, now.clipFar, now.extentsWidth, now.extentsHeight})
        line += L' ' + DoubleToString(value);
    return line + L' ' + std::to_wstring(int(now.projection));
}

}  // namespace Ks::Scene
