#pragma once

#include "Platform/Scene/BatchRender/SceneFile.h"

#include <QtGui/QImage>

namespace Ks::BatchRender {

/// Reads the settings for a rendering from the job that the Render Settings page wrote: "Design",
/// "Environment", "ViewName", "CameraOverride", "Render" and "ImageParams". Returns an error with a message
/// for users when the settings can't be used.
Status readJob(const JSONRef& job, const JSONRef& wanted);

/// ".PNG", ".JPEG" or ".TIFF"; empty for a format that does not exist.
HString imageExtensionOf(const HString& format);
/// "PNG", "JPEG", "TIFF", "PNG_ALPHA" or "TIFF_ALPHA".
inline HString formatOf(const JSONRef& wanted) {
    return wanted["ImageParams"]["RenderImageFormat"].asHString();
}

/// Returns null when `progress` was cancelled or there is not enough memory.
QImage render(const SceneFile& scene, const JSONRef& wanted, Progress& progress,
              const std::function<void(double)>& advanced);

}  // namespace Ks::BatchRender
