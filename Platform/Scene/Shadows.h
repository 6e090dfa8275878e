#pragma once

#include "Platform/Scene/Rays.h"

#include <span>

// Shadows without noise. The points of a grid send their rays in a pattern that repeats every four points in
// both directions, and each point then takes the mean over exactly one pattern. So every mean comes from the
// same directions, those of 16 points, and neighbours differ only at the edge of a shadow.

namespace Ks::Scene {

/// Where light comes from: the open sky around `up`, and with `hasSun` also the sun.
struct Daylight {
    Vec up, sun;
    bool hasSun = false;
    friend bool operator==(const Daylight&, const Daylight&) = default;
};

/// After this many rounds of rays the picture no longer changes visibly.
constexpr int shadowRounds = 16;

/// The shadow of a scene on the ground. It doesn't depend on the camera, so it stays while the view moves.
class GroundShadow {
public:
    /// Starts with a soft shadow on the ground that `u` and `v` span at `height`, unless the shadow of these
    /// solids on this ground exists already.
    void begin(std::shared_ptr<const TracedScene> scene, const Daylight& light, const Vec& u, const Vec& v,
               float height);
    /// Sends another round of rays for a sharper shadow.
    void refine();
    /// How much light is missing at a place of the ground, from 0 to 1.
    float at(float u, float v) const { return shown_.at((u - left_) * perWidth_, (v - bottom_) * perDepth_); }

private:
    struct Map {
        int side = 0;
        int rounds = 0;
        std::vector<float> values;

        float at(float x, float y) const {
            if (!(x > 0 && x < 1 && y > 0 && y < 1))
                return 0;
            const float across = x * float(side - 1), down = y * float(side - 1);
            const int column = std::min(int(across), side - 2), row = std::min(int(down), side - 2);
            const float* const p = &values[std::size_t(row * side + column)];
            const float right = across - float(column), upper = p[0] + (p[1] - p[0]) * right,
                        lower = p[side] + (p[side + 1] - p[side]) * right;
            return upper + (lower - upper) * (down - float(row));
        }
    };
    void addRound(Map& sums) const;
    static Map smoothed(const Map& sums);

    std::shared_ptr<const TracedScene> scene_;
    Daylight light_;
    Vec u_, v_;
    float height_ = 0, left_ = 0, bottom_ = 0, perWidth_ = 0, perDepth_ = 0;
    Map shown_, fine_;
};

/// The shadows on the solids of one picture: in corners, and behind what stands in the sun.
class SolidShadows {
public:
    /// The surfaces behind the pixels, row by row; infinite depth where there is none.
    struct Surface {
        const TracedScene& scene;
        const Rays& rays;
        Size2 size;
        std::span<const float> depths;
        std::span<const Vec> normals;
    };

    void clear();
    /// Whether there are enough rays for a picture without noise.
    bool areReady() const;
    /// Starts anew after the solids have changed. Until the new shadows are ready, the former ones stay where
    /// the surface is the same as before. Otherwise a whole design would flicker when a part is deleted.
    void renew(const Surface& surface, std::span<const float> depthsBefore);
    /// Sends the rays of some more pixels, so that no call takes long. Returns true when a round is complete.
    bool refine(const Surface& surface, const Daylight& light, bool inCorners);
    int rounds() const { return rounds_; }
    /// The missing light of each pixel, in 256ths. Empty until the first shadows are ready.
    const std::vector<std::uint8_t>& shade() const { return shade_; }

private:
    void smooth(const Surface& surface);

    std::vector<float> sums_;
    std::vector<std::uint8_t> shade_;
    int rounds_ = 0;
    int nextTile_ = 0;
};

}  // namespace Ks::Scene
