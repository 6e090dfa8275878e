/*
 * Keeps a rectangle and converts it to an aspect ratio or to whole pixels within a picture.
 */
#include "Platform/Scene/Viewport.h"

namespace Ks::Scene {

void Viewport::set(double x, double y, double width, double height) {
    // One value that is infinite or not a number spoils the sum. The former rectangle then stays.
    if (!std::isfinite(x + y + width + height) || width < 0 || height < 0)
        return;
    x_ = x;
    y_ = y;
    width_ = width;
    height_ = height;
}

double Viewport::aspectRatio(const Viewport* surroundings) const {
    if (width_ <= 0 || height_ <= 0)
        return 1;
    // Half the width and the full height of surroundings with ratio 2 give 0.5 * 2 = 1.
    const double around = space_ == relativeSpace && surroundings ? surroundings->aspectRatio() : 1;
    return width_ / height_ * around;
}

Rect2 Viewport::pixels(Size2 picture) const {
    const double wide = space_ == pixelSpace ? 1 : picture.width;
    const double high = space_ == pixelSpace ? 1 : picture.height;
    // Edges are rounded, not sizes, so neighbours meet: in 101 pixels, both halves share the edge
    // at 51.
    const auto pixel = [](double value, int limit) {
        return int(std::clamp(std::round(value), 0.0, double(std::max(0, limit))));
    };
    return {{pixel(x_ * wide, picture.width), pixel(y_ * high, picture.height)},
            {pixel((x_ + width_) * wide, picture.width), pixel((y_ + height_) * high, picture.height)}};
}

}  // namespace Ks::Scene
