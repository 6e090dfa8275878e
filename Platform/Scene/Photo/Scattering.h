#pragma once

#include "Platform/Scene/Photo/Appearance.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <optional>

namespace Ks::Scene {

inline constexpr float pi = std::numbers::pi_v<float>;

inline Vec operator*(const Vec& a, const Vec& b) {
    return {a.x * b.x, a.y * b.y, a.z * b.z};
}

/// Two random numbers from 0 to below 1, or a point in a plane.
struct Pair {
    float a, b;
};

/// The random numbers of one sample of one pixel. Over the samples of a pixel each pair is spread evenly (a
/// scrambled Sobol sequence). They don't depend on threads or time.
class Sampler {
public:
    Sampler(std::uint32_t pixel, std::uint32_t sample)
        : seed_(hashed(pixel)), reversedSample_(__builtin_bitreverse32(sample)) {}

    Pair next() {
        seed_ = hashed(seed_ + 0x9E3779B9u);
        const std::uint32_t index = __builtin_bitreverse32(scrambled(reversedSample_, seed_));
        // The sequence's second dimension: the bits of the index times Pascal's triangle, modulo 2.
        std::uint32_t second = index;
        second ^= second >> 1 & 0x55555555u;
        second ^= second >> 2 & 0x33333333u;
        second ^= second >> 4 & 0x0F0F0F0Fu;
        second ^= second >> 8 & 0x00FF00FFu;
        second ^= second >> 16;
        return {fraction(scrambled(index, seed_ * 0x2C1B3C6Du)),
                fraction(scrambled(second, seed_ * 0x297A2D39u))};
    }

private:
    static std::uint32_t hashed(std::uint32_t x) {
        x = (x ^ x >> 16) * 0x7FEB352Du;
        x = (x ^ x >> 15) * 0x846CA68Bu;
        return x ^ x >> 16;
    }
    /// Flips each bit depending only on the lower bits, so that the numbers stay evenly spread.
    static std::uint32_t scrambled(std::uint32_t x, std::uint32_t seed) {
        x ^= x * 0x3D20ADEAu;
        x = (x + seed) * (seed >> 16 | 1);
        x ^= x * 0x05526C56u;
        return x ^ x * 0x53A22864u;
    }
    static float fraction(std::uint32_t reversed) {
        return float(__builtin_bitreverse32(reversed) >> 8) * 0x1p-24f;
    }

    std::uint32_t seed_;
    const std::uint32_t reversedSample_;
};

/// A point on a circle. Each ray needs one, so short polynomials take the place of the slower sine and
/// cosine.
inline Pair onCircle(float turn, float radius) {
    const float half = (turn - 0.5f) * pi, square = half * half;
    const float sine = half * (1 + square * (-1 / 6.0f + square * (1 / 120.0f - square * 0.000185f)));
    const float cosine =
        1 + square * (-0.5f + square * (1 / 24.0f - square * (1 / 720.0f - square * 0.0000241f)));
    return {(1 - 2 * sine * sine) * radius, 2 * sine * cosine * radius};
}

/// Axes around a unit vector, which becomes z.
struct Axes {
    explicit Axes(const Vec& n) : z(n) {
        const float sign = std::copysign(1.0f, n.z), a = -1 / (sign + n.z), b = n.x * n.y * a;
        x = {1 + sign * n.x * n.x * a, sign * b, -sign * n.x};
        y = {b, sign + n.y * n.y * a, -n.y};
    }
    Vec toWorld(const Vec& v) const { return x * v.x + y * v.y + z * v.z; }
    Vec toLocal(const Vec& v) const { return {x.dot(v), y.dot(v), z.dot(v)}; }
    Vec x, y, z;
};

/// A random direction on the side of z. The closer a direction is to z, the more likely it is.
inline Vec diffuseDirection(Pair random) {
    const Pair flat = onCircle(random.b, std::sqrt(random.a));
    return {flat.a, flat.b, std::sqrt(1 - random.a)};
}

inline Vec mirrored(const Vec& direction, const Vec& normal) {
    return direction - normal * (2 * direction.dot(normal));
}

/// How an opaque surface passes light on towards one direction: a diffuse base, tiny mirrors (GGX), or the
/// mirrors as a clear coat over the base.
class Scattering {
public:
    struct Response {
        /// The part of the light from a direction that is passed on, per solid angle.
        Vec passed;
        /// How likely `sample` chooses that direction, per solid angle.
        float likelihood = 0;
    };

    Scattering(const Appearance& appearance, const Vec& normal, const Vec& towardsEye)
        : axes_(normal),
          eye_(axes_.toLocal(towardsEye)),
          width_(std::max(appearance.roughness * appearance.roughness, 0.004f)) {
        // Limits the angle, since near an outline the smooth normal may point away from the eye.
        eye_.z = std::max(eye_.z, 0.02f);
        if (appearance.kind == Appearance::diffuse) {
            base_ = appearance.color;
        } else if (appearance.kind == Appearance::metal) {
            mirror_ = appearance.color;
            mirrorShare_ = 1;
        } else {
            mirror_ = {0.04f, 0.04f, 0.04f};
            const float coat = reflected(eye_.z).x;
            base_ = appearance.color * (1 - coat);
            mirrorShare_ = 0.25f + 0.6f * coat;
        }
    }

    Response towards(const Vec& direction) const {
        const Vec light = axes_.toLocal(direction);
        if (light.z <= 0)
            return {};
        Response response{base_ * (light.z / pi), (1 - mirrorShare_) * light.z / pi};
        if (mirrorShare_ == 0)
            return response;
        const Vec half = (light + eye_).unit();
        const float square = width_ * width_;
        const float slope = half.x * half.x + half.y * half.y + half.z * half.z * square;
        const float seen = square / (pi * slope * slope) * unhidden(eye_.z) / (4 * eye_.z);
        response.passed = response.passed + reflected(half.dot(eye_)) * (seen * unhidden(light.z));
        response.likelihood += mirrorShare_ * seen;
        return response;
    }

    Vec sample(Pair random) const {
        if (random.a >= mirrorShare_)
            return axes_.toWorld(diffuseDirection(
                {std::min((random.a - mirrorShare_) / (1 - mirrorShare_), 0.9999f), random.b}));
        // Chooses one of the tiny mirrors that the eye can see.
        const Vec eye = Vec(eye_.x * width_, eye_.y * width_, eye_.z).unit();
        const float z = (1 - random.a / mirrorShare_) * (1 + eye.z) - eye.z;
        const Pair flat = onCircle(random.b, std::sqrt(std::max(0.0f, 1 - z * z)));
        const Vec half = Vec((flat.a + eye.x) * width_, (flat.b + eye.y) * width_, z + eye.z).unit();
        return axes_.toWorld(mirrored(eye_ * -1, half));
    }

private:
    /// The part of the light that is mirrored. At a grazing angle this is all of it.
    Vec reflected(float cosine) const {
        const float grazing = 1 - std::min(cosine, 1.0f), square = grazing * grazing;
        return mirror_.mix({1, 1, 1}, square * square * grazing);
    }
    /// The part of the tiny mirrors that is visible from a direction.
    float unhidden(float cosine) const {
        const float square = width_ * width_;
        return 2 * cosine / (cosine + std::sqrt(square + (1 - square) * cosine * cosine));
    }

    Axes axes_;
    Vec eye_, base_, mirror_;
    float width_, mirrorShare_ = 0;
};

/// The direction in which a ray enters or leaves glass, or nothing when it is mirrored. `normal` points to
/// the side of the ray.
inline std::optional<Vec> refracted(const Vec& direction, const Vec& normal, bool fromInside, float random) {
    constexpr float index = 1.5f;
    const float ratio = fromInside ? index : 1 / index;
    const float before = std::clamp(-direction.dot(normal), 0.001f, 1.0f);
    const float afterSquared = 1 - ratio * ratio * (1 - before * before);
    if (afterSquared <= 0)
        return {};
    const float after = std::sqrt(afterSquared);
    const float across = (ratio * before - after) / (ratio * before + after);
    const float along = (before - ratio * after) / (before + ratio * after);
    if (random < (across * across + along * along) / 2)
        return {};
    return (direction * ratio + normal * (ratio * before - after)).unit();
}

}  // namespace Ks::Scene
