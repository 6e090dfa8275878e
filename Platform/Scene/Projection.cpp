/*
 * Maps points between the world, the camera's frame and the pixels of a viewport. The constructor
 * reduces the camera to an eye, three axes and one scale; the conversions then multiply or divide
 * by the pixel size at the depth in question.
 */
#include "Platform/Scene/Projection.h"

namespace Ks::Scene {

// The larger ratio becomes the scale, so that the extents fit both ways: 200 by 100 units on 800
// by 200 pixels give 0.25 and 0.5, hence 0.5. `size_` must be declared before `scale_`, which
// divides by it.
Projection::Projection(const CameraParameters& camera, Size2 size, bool mirrorX, bool mirrorY)
    : camera_(camera),
      size_{std::max(1, size.width), std::max(1, size.height)},
      perspective_(camera.projection == EProjection::perspective),
      scale_(std::max(camera.extentsWidth / size_.width, camera.extentsHeight / size_.height)),
      targetDepth_(camera.position.distanceTo(camera.target)),
      right_(camera.right() * (mirrorX ? -1 : 1)),
      up_(camera.upright() * (mirrorY ? -1 : 1)),
      direction_(camera.direction()) {}

DrGePoint3d Projection::cameraToScreen(const DrGePoint3d& p) const {
    const double depth = -p.z;
    // Points behind the eye have no place on the screen, but the result must still be a number.
    const double pixel = pixelSize(perspective_ ? std::max(depth, 1e-12) : depth);
    return {size_.width / 2.0 + p.x / pixel, size_.height / 2.0 + p.y / pixel, depth};
}

DrGePoint3d Projection::worldToScreen(const DrGePoint3d& world) const {
    const auto v = world - camera_.position;
    return cameraToScreen({v.dotProduct(right_), v.dotProduct(up_), -v.dotProduct(direction_)});
}

DrGePoint3d Projection::screenToWorld(const DrGePoint3d& p) const {
    const double pixel = pixelSize(p.z);
    return camera_.position + direction_ * p.z + right_ * ((p.x - size_.width / 2.0) * pixel) +
           up_ * ((p.y - size_.height / 2.0) * pixel);
}

void Projection::ray(double x, double y, DrGePoint3d& origin, DrGeVector3d& direction) const {
    if (perspective_) {
        origin = camera_.position;
        // Any positive depth would do here, since the difference is normalised.
        direction = (screenToWorld({x, y, 1}) - origin).normal();
    } else {
        origin = screenToWorld({x, y, 0});
        direction = direction_;
    }
}

}  // namespace Ks::Scene
