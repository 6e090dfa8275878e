#pragma once

#include "Platform/Scene/BatchRender/SceneFile.h"

#include <QtGui/QImage>

namespace Ks::BatchRender {

/// Copies the settings for a rendering from `job`, which the Render Settings page wrote, to `wanted`:
/// "Design", "Environment", "ViewName", "CameraOverride", "Render" and "ImageParams". Returns an error with a
/// message for users when the settings can't be used.
Status readJob(const JSONRef& job, const JSONRef& wanted);

/// ".PNG", ".JPEG" or ".TIFF"; empty for a format that does not exist.
HString imageExtensionOf(const HString& format);
/// "PNG", "JPEG", "TIFF", "PNG_ALPHA" or "TIFF_ALPHA".
inline HString formatOf(const JSONRef& wanted) {
    return wanted["ImageParams"]["RenderImageFormat"].asHString();
}

/// `advanced` gets the progress from 0 to 1. Returns null when `progress` was cancelled or memory is short.
QImage render(const SceneFile& scene, const JSONRef& wanted, Progress& progress,
              const std::function<void(double)>& advanced);

}  // namespace Ks::BatchRender
