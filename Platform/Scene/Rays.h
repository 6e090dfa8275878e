#pragma once

#include "Platform/Scene/Projection.h"
#include "Platform/Scene/TracedScene.h"

namespace Ks::Scene {

/// The rays through the pixels of a viewport, measured from the scene's `rayOrigin`. Their direction has
/// length 1 along the view, so the depth of a hit is its distance plus `begin`.
class Rays {
public:
    Rays(const Projection& projection, const TracedScene& scene);

    /// The ray through a point of the picture; y runs downwards.
    void at(float x, float y, Vec& origin, Vec& direction) const {
        const Vec across = right_ * ((x - middleX_) * scale_) + up_ * ((middleY_ - y) * scale_);
        origin = perspective_ ? eye_ : eye_ + across;
        direction = perspective_ ? forward_ + across : forward_;
    }
    /// How origin and direction change from a pixel to the one on its right.
    const Vec& originStep() const { return originStep_; }
    const Vec& directionStep() const { return directionStep_; }
    /// False for a camera that is extremely far away or sees an extremely large area.
    bool areTraceable() const;
    /// An orthographic view also shows what lies behind the eye, so its rays begin at a negative depth.
    float begin() const { return begin_; }
    const Vec& right() const { return right_; }
    const Vec& up() const { return up_; }
    const Vec& forward() const { return forward_; }
    float pixelSize(float depth) const { return perspective_ ? scale_ * depth : scale_; }

private:
    bool perspective_;
    float middleX_, middleY_, scale_, begin_;
    Vec eye_, right_, up_, forward_, originStep_, directionStep_;
};

}  // namespace Ks::Scene
