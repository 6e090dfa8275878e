#pragma once

#include "Platform/Scene/Projection.h"
#include "Platform/Scene/TracedScene.h"

namespace Ks::Scene {

struct Vec {
    float x = 0, y = 0, z = 0;

    Vec() = default;
    Vec(float x, float y, float z) : x(x), y(y), z(z) {}
    explicit Vec(const DrGeVector3d& v) : x(float(v.x)), y(float(v.y)), z(float(v.z)) {}
    explicit Vec(const DrGePoint3d& p) : Vec(p.asVector()) {}
    explicit Vec(const Color& c) : x(c.red), y(c.green), z(c.blue) {}

    Vec operator+(const Vec& b) const { return {x + b.x, y + b.y, z + b.z}; }
    Vec operator-(const Vec& b) const { return {x - b.x, y - b.y, z - b.z}; }
    Vec operator*(float f) const { return {x * f, y * f, z * f}; }
    float dot(const Vec& b) const { return x * b.x + y * b.y + z * b.z; }
    Vec unit() const {
        const float square = dot(*this);
        return square > 0 ? *this * (1 / std::sqrt(square)) : *this;
    }
    Vec mix(const Vec& b, float part) const { return *this + (b - *this) * part; }
};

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
    /// An orthographic view also shows what lies behind the eye: there rays begin at a depth below zero.
    float begin() const { return begin_; }
    const Vec& right() const { return right_; }
    const Vec& up() const { return up_; }
    const Vec& forward() const { return forward_; }
    float pixelSize(float depth) const { return perspective_ ? scale_ * depth : scale_; }

private:
    bool perspective_;
    float middleX_, middleY_, scale_, begin_;
    Vec eye_, right_, up_, forward_;
};

}  // namespace Ks::Scene
