#pragma once

#include "Platform/Scene/Rays.h"

namespace Ks::Scene {

/// The lamps of a studio. They move with the camera, so that no side of a design is ever in the dark.
class Lighting {
public:
    Lighting() = default;
    /// `effect` draws as if by hand: 0 off, 1 pastel, 3 graphite; 2 is unused.
    Lighting(const Rays& view, const Vec& skyward, int effect)
        : eye_(view.forward() * -1),
          key_((view.up() * 0.5f - view.right() * 0.6f + eye_ * 0.9f).unit()),
          fill_((view.right() * 0.9f - view.up() * 0.15f + eye_ * 0.35f).unit()),
          mirror_((key_ + eye_).unit()),
          skyward_(skyward),
          effect_(effect) {}

    /// The colour in which a body is drawn: its own, that of chalk on paper, or the grey of a soft pencil.
    Vec pigment(const Vec& color) const {
        if (effect_ == 0)
            return color;
        if (effect_ == 1)
            return color.mix({1, 1, 1}, 0.35f);
        return Vec(1, 1, 1) * (0.5f + 0.4f * color.dot({0.3f, 0.59f, 0.11f}));
    }

    /// How a surface of this colour looks. Its normal points to the eye's side.
    Vec lit(const Vec& color, const Vec& normal) const {
        const auto from = [&](const Vec& lamp) { return std::max(0.0f, normal.dot(lamp)); };
        const float light = 0.62f + 0.07f * normal.dot(skyward_) + 0.40f * from(key_) + 0.13f * from(fill_) +
                            0.12f * from(eye_);
        // Drawn by hand, a surface has a few tones and no shine.
        if (effect_ != 0)
            return color * (std::round(light * 9) / 9);
        float shine = from(mirror_);
        for (int i = 0; i < 5; ++i)
            shine *= shine;
        return color * light + Vec(1, 1, 1) * (shine * 0.13f);
    }

private:
    Vec eye_, key_, fill_, mirror_, skyward_;
    int effect_ = 0;
};

}  // namespace Ks::Scene
