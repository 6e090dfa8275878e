#pragma once

#include "Platform/Scene/BatchRender/SceneFile.h"

#include <QtGui/QImage>

namespace Ks::BatchRender {

/// Takes what is asked for out of the job that the Render Settings page wrote: "Design", "Environment",
/// "ViewName", "CameraOverride", "Render" and "ImageParams". An error for people when it can't be rendered.
Status readJob(const JSONRef& job, const JSONRef& wanted);

/// ".PNG", ".JPEG" or ".TIFF"; empty for a format that does not exist.
HString imageExtensionOf(const HString& format);
/// "PNG", "JPEG", "TIFF", "PNG_ALPHA" or "TIFF_ALPHA".
inline HString formatOf(const JSONRef& wanted) {
    return wanted["ImageParams"]["RenderImageFormat"].asHString();
}

/// Null when `progress` was cancelled, or memory is short.
QImage render(const SceneFile& scene, const JSONRef& wanted, Progress& progress,
              const std::function<void(double)>& advanced);

}  // namespace Ks::BatchRender
