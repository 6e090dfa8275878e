#pragma once

#include "Platform/Scene/Projection.h"
#include "Platform/Scene/TracedScene.h"

namespace Ks::Scene {

/// Lines of sight through the pixels of a viewport. Their direction has length 1 along the view, so that a
/// hit's distance on the ray, counted from `begin`, is its depth.
class Rays {
public:
    Rays(const Projection& projection, const BBox& scene);

    /// The ray through a place of the picture, y downwards.
    void at(float x, float y, Vec& origin, Vec& direction) const {
        const Vec across = right_ * ((x - middleX_) * scale_) + up_ * ((middleY_ - y) * scale_);
        origin = perspective_ ? eye_ : eye_ + across;
        direction = perspective_ ? forward_ + across : forward_;
    }
    /// How origin and direction change from a pixel to the one on its right.
    const Vec& originStep() const { return originStep_; }
    const Vec& directionStep() const { return directionStep_; }
    /// False for a camera that is absurdly far away, or sees absurdly much.
    bool areTraceable() const;
    /// An orthographic view also shows what lies behind the eye: there rays begin at a depth below zero.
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
