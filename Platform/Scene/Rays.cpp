/*
 * Turns a projection into single-precision rays relative to the scene's origin, and checks that
 * they are within the range that can be traced.
 */
#include "Platform/Scene/Rays.h"

namespace Ks::Scene {

Rays::Rays(const Projection& projection, const TracedScene& scene)
    : perspective_(projection.isPerspective()),
      middleX_(float(projection.size().width) / 2),
      middleY_(float(projection.size().height) / 2),
      scale_(float(projection.pixelSize(1))),
      begin_(0),
      eye_(projection.camera().position - scene.rayOrigin()),
      right_(projection.right()),
      up_(projection.up()),
      forward_(projection.direction()) {
    (perspective_ ? directionStep_ : originStep_) = right_ * scale_;
    if (!perspective_) {
        // Orthographic rays must start in front of the whole scene. With its middle at depth 5 and
        // a diameter of 20, they begin at -15; with the middle at 50, they begin at 0.
        const double nearest =
            (scene.bounds().midPt() - projection.camera().position).dotProduct(projection.direction());
        begin_ = float(std::min(0.0, nearest - scene.bounds().diameter()));
        eye_ = eye_ + forward_ * begin_;
    }
}

bool Rays::areTraceable() const {
    Vec origin, direction;
    at(0, 0, origin, direction);
    return eye_.isTraceable() && origin.isTraceable() && direction.isTraceable();
}

}  // namespace Ks::Scene
