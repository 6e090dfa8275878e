#pragma once

#include "Platform/Base/Geometry.h"

#include <array>

namespace Ks::Scene {

/// A point, a direction or a colour, in the precision of the ray tracer.
struct Vec {
    float x = 0, y = 0, z = 0;

    Vec() = default;
    Vec(float x, float y, float z) : x(x), y(y), z(z) {}
    explicit Vec(const std::array<float, 3>& a) : x(a[0]), y(a[1]), z(a[2]) {}
    explicit Vec(const DrGeVector3d& v) : x(float(v.x)), y(float(v.y)), z(float(v.z)) {}
    explicit Vec(const DrGePoint3d& p) : Vec(p.asVector()) {}
    explicit Vec(const Color& c) : x(c.red), y(c.green), z(c.blue) {}

    Vec operator+(const Vec& b) const { return {x + b.x, y + b.y, z + b.z}; }
    Vec operator-(const Vec& b) const { return {x - b.x, y - b.y, z - b.z}; }
    Vec operator*(float f) const { return {x * f, y * f, z * f}; }
    float dot(const Vec& b) const { return x * b.x + y * b.y + z * b.z; }
    /// The vector with length 1; zero for a vector without a direction.
    Vec unit() const {
        const float square = dot(*this);
        return square > 0 && square < std::numeric_limits<float>::max() ? *this * (1 / std::sqrt(square))
                                                                        : Vec();
    }
    Vec mix(const Vec& b, float part) const { return *this + (b - *this) * part; }
    /// Whether the ray tracer accepts the value. It crashes at rays that are not numbers or begin too far
    /// away.
    bool isTraceable() const { return std::abs(x) + std::abs(y) + std::abs(z) < 1e11f; }
    friend bool operator==(const Vec&, const Vec&) = default;
};

}  // namespace Ks::Scene
