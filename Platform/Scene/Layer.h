#pragma once

#include "Platform/Scene/Rays.h"
#include "Platform/Scene/ViewFragment.h"

#include <QtGui/QImage>

namespace Ks::Scene {

/// The pixels of one view fragment while its picture grows.
class Layer {
public:
    /// Takes over what the fragment shows now. Only the first layer has a background and a ground.
    void begin(const ViewFragment& fragment, const ViewColors& colors, Size2 picture, bool isFirst);
    /// Looks once through each pixel. The first time straight through the middle and without shadows; then
    /// each time a little beside it, so that the mean of all becomes smooth.
    void trace(int sample);
    /// Puts what there is now over the picture.
    void paint(QImage& picture) const;

    bool antiAliasing() const { return params_->antiAliasing(); }

private:
    /// One line of sight on its way to a colour.
    struct Sight {
        Vec origin, direction, point, normal, color;
        float covered;
        /// The part of the colour that light from above, which something may keep off, adds.
        float open;
        bool onGround;
    };
    struct Ground {
        bool shown = false;
        Vec normal, u, v;
        float offset = 0;
        float cell = 1;
        float fineness = 1;
    };
    void traceBlock(int x, int y, int sample, float shiftX, float shiftY);
    void lookAtSolid(Sight& sight, const RTCRayHit8& rays, int lane, std::uint32_t& surface) const;
    void lookAtGround(Sight& sight, float hitDistance) const;
    void addShadows(std::array<Sight, 8>& sights, int x, int y, int sample) const;
    void addReflections(std::array<Sight, 8>& sights) const;
    void drawEdges();
    void addSample();

    Rect2 area_;
    int width_ = 0, height_ = 0;
    bool isFirst_ = true;
    ViewColors colors_;
    StrongRef<IRenderParams> params_;
    std::shared_ptr<const TracedScene> scene_;
    Projection projection_;
    std::optional<Rays> rays_;
    Ground ground_;
    Vec keyLight_, fillLight_, sun_;
    float diameter_ = 1;
    bool solidsShown_ = true;
    bool edgesShown_ = true;
    /// Lines over the view, such as a reticle: there is nothing to trace.
    bool onlyShapes_ = false;

    // Pixels are blue, green, red and how much is covered, as in a QImage with premultiplied colours.
    std::vector<std::uint32_t> pixels_;
    std::vector<float> depths_;
    std::vector<std::uint32_t> surfaces_;
    /// The depths of the first time, for what is painted over the picture.
    std::vector<float> straightDepths_;
    std::vector<std::array<std::uint16_t, 4>> sums_;
    int samples_ = 0;
};

}  // namespace Ks::Scene
