#pragma once

#include "Platform/Base/LongWork.h"
#include "Platform/Scene/Photo/Film.h"
#include "Platform/Scene/Photo/Shot.h"

namespace Ks::Scene {

/// Makes a photograph by following light backwards from the camera; each sample improves it. The same shot
/// and number of samples always give the same picture. Any thread may use it, but only one at a time.
class PathTracer {
public:
    /// The number of samples of a finished picture.
    static constexpr int finalSamples = 256;

    explicit PathTracer(Shot shot) : PathTracer(shot, 0, shot.size.height) {}
    /// For a band of the picture's rows.
    PathTracer(Shot shot, int top, int rows);

    /// Adds samples to each pixel. When `progress` is cancelled it returns soon, and the picture can't be
    /// used.
    void expose(int samples, const Progress& progress = Progress::current());
    QImage picture(float noiseReduction, const Progress& progress = Progress::current()) const {
        return film_.develop(noiseReduction, shot_.transparentBackground, progress);
    }
    int samples() const { return film_.samples; }
    std::uint64_t rays() const { return rays_; }

    /// Makes the whole picture in bands, so that a large one needs little memory. Returns null when it was
    /// cancelled or memory is short. `advanced` gets the progress from 0 to 1.
    static QImage photograph(const Shot& shot, int samples, float noiseReduction, const Progress& progress,
                             const std::function<void(double)>& advanced);

private:
    const Shot shot_;
    const int top_;
    Film film_;
    std::uint64_t rays_ = 0;
};

/// Runs `work` so that its parallel parts have a lower priority than drawing the canvases.
void inBackground(const std::function<void()>& work);

}  // namespace Ks::Scene
