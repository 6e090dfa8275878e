#pragma once

#include "Platform/Base/Geometry.h"
#include "Platform/Base/Ref.h"

namespace Ks::Scene {

/// A rectangle within a picture, in parts of its size or in pixels.
class Viewport : public RefCounted {
public:
    enum ESpace { relativeSpace = 1, pixelSpace = 2 };

    static StrongRef<Viewport> make() { return makeRef<Viewport>(); }

    ESpace space() const { return space_; }
    void space(ESpace space) { space_ = space; }
    void set(double x, double y, double width, double height);
    double x() const { return x_; }
    double y() const { return y_; }
    double width() const { return width_; }
    double height() const { return height_; }

    /// The width divided by the height. A relative viewport is a part of `surroundings`, or of a square.
    double aspectRatio(const Viewport* surroundings = nullptr) const;
    /// The rectangle in a picture of this size.
    Rect2 pixels(Size2 picture) const;

private:
    ESpace space_ = relativeSpace;
    double x_ = 0, y_ = 0, width_ = 1, height_ = 1;
};

}  // namespace Ks::Scene
