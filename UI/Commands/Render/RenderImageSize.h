#pragma once

#include "Platform/Scene/Camera.h"

#include <QtCore/QSize>

namespace Ku::Commands {

/// The largest picture of the camera's aspect ratio that fits into a view; the whole view without a ratio.
inline QSize framedSize(QSize view, const Ks::Scene::Camera* camera) {
    if (!camera || camera->aspectRatioWidth() < 1 || camera->aspectRatioHeight() < 1)
        return view;
    return QSize(camera->aspectRatioWidth(), camera->aspectRatioHeight())
        .scaled(view, Qt::KeepAspectRatio)
        .expandedTo({1, 1});
}

}  // namespace Ku::Commands
