#pragma once

#include "Platform/Scene/Camera.h"

#include <QtCore/QSize>

namespace Ku::Commands {

/// Returns the largest size with the camera's aspect ratio that fits into the view. If the camera has no
/// ratio, returns the size of the view.
inline QSize framedSize(QSize view, const Ks::Scene::Camera* camera) {
    if (!camera || camera->aspectRatioWidth() < 1 || camera->aspectRatioHeight() < 1)
        return view;
    return QSize(camera->aspectRatioWidth(), camera->aspectRatioHeight())
        .scaled(view, Qt::KeepAspectRatio)
        .expandedTo({1, 1});
}

}  // namespace Ku::Commands
