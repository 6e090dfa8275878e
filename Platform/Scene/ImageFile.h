#pragma once

#include "Platform/Base/Status.h"

#include <QtGui/QImage>

#include <filesystem>

namespace Ks::Scene {

/// The limit for both sides of a picture that is captured or rendered, in pixels.
inline constexpr int largestImageSide = 8192;

/// Returns an error with a message for users when a picture can't have this size.
Status checkImageSize(int width, int height);
/// Writes a PNG, JPEG or TIFF file. If `format` is empty, the extension of `file` decides. In a JPEG file,
/// which has no transparency, transparent parts become white.
Status writeImage(const QImage& image, const std::filesystem::path& file, QByteArray format = {});

}  // namespace Ks::Scene
