#pragma once

#include "Platform/Base/LongWork.h"
#include "Platform/Scene/Vec.h"

#include <QtGui/QImage>

#include <vector>

namespace Ks::Scene {

inline float brightnessOf(const Vec& light) {
    return light.dot({0.2126f, 0.7152f, 0.0722f});
}

/// Collects the light of many samples for each pixel, and makes a picture of it.
struct Film {
    /// The sums of all samples of a pixel.
    struct Pixel {
        Vec light;
        float covered = 0;
        /// The sum of the squared brightness, which tells how noisy the pixel still is.
        float squares = 0;
        /// The normal of the first hit, and a number for its colour and material. Noise reduction doesn't mix
        /// pixels in which they differ.
        Vec normal;
        float shade = 0;
    };
    /// To reduce its noise, a pixel is mixed with others that are at most this many pixels away.
    static constexpr int reach = 16;

    /// Makes the picture, with an alpha channel if its background is transparent. `noiseReduction` is from 0
    /// to 1. Returns null when `progress` is cancelled or memory is short.
    QImage develop(float noiseReduction, bool transparent, const Progress& progress) const;

    int width = 0, height = 0, samples = 0;
    std::vector<Pixel> pixels;
};

}  // namespace Ks::Scene
