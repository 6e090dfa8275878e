/*
 * Turns the summed samples of each pixel into a picture. The sums become means with an estimated
 * error, which repeated smoothing passes use to tell noise from detail. The smoothed means are
 * then blended with the plain ones, tone mapped and rounded to 8 bits per channel. Rows are
 * processed in parallel, so each pass reads one buffer and writes another.
 */
#include "Platform/Scene/Photo/Film.h"

#include <tbb/parallel_for.h>

#include <algorithm>
#include <cmath>

namespace Ks::Scene {

namespace {

/// The mean of a pixel's samples.
struct Mean {
    Vec light;
    float covered;
    /// The squared error that its brightness may have.
    float variance;
};
using Means = std::vector<Mean>;

// The variance of a mean is that of one sample divided by their number. A single sample has no
// spread, so only the doubt counts: a brightness of 2 gives a variance of 1.
Mean meanOf(const Film::Pixel& pixel, int samples) {
    const float share = 1 / float(samples);
    const float brightness = brightnessOf(pixel.light) * share;
    // A few samples may be equal by chance, so their variance is assumed to be larger.
    const float doubt = 0.25f * brightness * brightness * share * share;
    // Rounding can make this difference slightly negative, which no variance may be.
    const float spread = std::max(0.0f, pixel.squares * share - brightness * brightness);
    return {pixel.light * share, pixel.covered * share, (spread + doubt) * share};
}

/// Mixes each pixel with eight neighbours at a distance of `step`, if they show the same surface and the
/// difference can be noise.
void smooth(const Film& film, const Means& from, Means& to, int step) {
    // Normals and shades are sums over the samples, so their squared differences are divided by
    // the squared number of samples.
    const float perSample = 1 / float(film.samples * film.samples);
    tbb::parallel_for(0, film.height, [&](int y) {
        for (int x = 0; x < film.width; ++x) {
            const auto at = std::size_t(y * film.width + x);
            const Mean& own = from[at];
            const Film::Pixel& guide = film.pixels[at];
            Mean sum = own;
            float weights = 1;
            for (int i = 0; i < 9; ++i) {
                const int otherX = x + (i % 3 - 1) * step, otherY = y + (i / 3 - 1) * step;
                // Number 4 is the pixel itself, which `sum` already contains with weight 1.
                if (i == 4 || otherX < 0 || otherY < 0 || otherX >= film.width || otherY >= film.height)
                    continue;
                const auto there = std::size_t(otherY * film.width + otherX);
                const Mean& other = from[there];
                const Vec turn = film.pixels[there].normal - guide.normal, change = other.light - own.light;
                const float shade = film.pixels[there].shade - guide.shade,
                            cover = other.covered - own.covered;
                // A neighbour gets no weight once this reaches 1, for which a difference of about
                // 0.29 between mean normals is enough. The tiny constant avoids 0 / 0 between two
                // black pixels.
                const float distance = (turn.dot(turn) * 12 + shade * shade * 60) * perSample +
                                       cover * cover * 66 +
                                       change.dot(change) / (14 * (own.variance + other.variance) + 1e-7f);
                const float likeness = std::max(0.0f, 1 - distance);
                // Odd numbers are the four direct neighbours, even ones the corners, which count
                // 0.6 times 0.6.
                const float weight = likeness * likeness * (i % 2 ? 0.6f : 0.36f);
                sum.light = sum.light + other.light * weight;
                sum.covered += other.covered * weight;
                // Variances add up with squared weights. If all eight neighbours match fully,
                // about an eighth of the variance remains, so the next pass tolerates smaller
                // differences only.
                sum.variance += other.variance * weight * weight;
                weights += weight;
            }
            const float share = 1 / weights;
            to[at] = {sum.light * share, sum.covered * share, sum.variance * share * share};
        }
    });
}

/// Keeps colours up to a certain brightness. Brighter ones get closer to white, as on film.
Vec toneMapped(const Vec& light) {
    constexpr float knee = 0.76f, room = 1 - knee;
    const float peak = std::max({light.x, light.y, light.z});
    if (peak <= knee)
        return light;
    // Continues smoothly from the knee and approaches 1 without reaching it: a peak of 0.76 stays
    // 0.76, and 1 becomes 0.88.
    const float shown = 1 - room * room / (peak + room - knee);
    return (light * (shown / peak)).mix({shown, shown, shown}, 1 - 1 / (0.2f * (peak - shown) + 1));
}

/// For equally spaced amounts of light, the values from 0 to 255 that the screen needs, times 256.
const std::vector<int>& screenValues() {
    // Computed once, at the first call, and never freed.
    static const auto& table = *new std::vector<int>([] {
        std::vector<int> values(16384);
        for (std::size_t i = 0; i < values.size(); ++i) {
            const double light = double(i) / double(values.size() - 1);
            values[i] = int(255 * 256 *
                            (light <= 0.0031308 ? light * 12.92 : 1.055 * std::pow(light, 1 / 2.4) - 0.055));
        }
        return values;
    }());
    return table;
}

}  // namespace

QImage Film::develop(float noiseReduction, bool transparent, const Progress& progress) const {
    QImage picture(width, height, transparent ? QImage::Format_ARGB32 : QImage::Format_RGB32);
    // Without samples, the means would divide by zero.
    if (picture.isNull() || samples == 0)
        return {};
    Means smoothed;
    if (noiseReduction > 0) {
        smoothed.resize(pixels.size());
        Means next(pixels.size());
        tbb::parallel_for(std::size_t(0), pixels.size(),
                          [&](std::size_t at) { smoothed[at] = meanOf(pixels[at], samples); });
        // The steps 1, 2, 4 and 8 add up to 15 pixels, which stays within `reach`.
        // `PathTracer::photograph` relies on this when it adds that many rows around a band.
        for (int step = 1; step < reach; step *= 2) {
            if (progress.isCancelled())
                return {};
            smooth(*this, smoothed, next, step);
            smoothed.swap(next);
        }
    }
    // Fetched once before the threads start, since `bits` may detach the image. Rows of 32-bit
    // pixels have no padding, so one index serves both the film and the picture.
    auto* const bits = reinterpret_cast<QRgb*>(picture.bits());
    const auto& values = screenValues();
    const auto limited = [](float part) { return std::min(1.0f, std::max(0.0f, part)); };
    tbb::parallel_for(0, height, [&](int y) {
        for (int x = 0; x < width; ++x) {
            const auto at = std::size_t(y * width + x);
            Mean mean = meanOf(pixels[at], samples);
            if (!smoothed.empty()) {
                mean.light = mean.light.mix(smoothed[at].light, noiseReduction);
                mean.covered += (smoothed[at].covered - mean.covered) * noiseReduction;
            }
            const float covered = transparent ? limited(mean.covered) : 1;
            // Light is averaged over all samples, but the format wants colour that isn't
            // multiplied by alpha. A mean of 0.2 at a coverage of 0.5 therefore becomes 0.4.
            const Vec color = covered > 0 ? toneMapped(mean.light * (1 / covered)) : Vec();
            // Neighbouring pixels are rounded differently, so that soft shadows don't show bands.
            constexpr int rounding[] = {32, 160, 224, 96};
            const auto shown = [&](float part) {
                const auto index = std::size_t(limited(part) * float(values.size() - 1) + 0.5f);
                // The offsets average 128, or half a step. A value of 100.5 becomes 100 in two
                // pixels of each 2 by 2 block and 101 in the others, while white stays at 255 even
                // with the largest offset.
                return (values[index] + rounding[y % 2 * 2 + x % 2]) >> 8;
            };
            bits[at] = qRgba(shown(color.x), shown(color.y), shown(color.z), int(covered * 255 + 0.5f));
        }
    });
    return picture;
}

}  // namespace Ks::Scene
