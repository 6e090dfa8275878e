#pragma once

#include "Platform/Base/LargeVectors.h"
#include "Platform/Scene/Ground.h"
#include "Platform/Scene/Lighting.h"
#include "Platform/Scene/RayPacket.h"
#include "Platform/Scene/ViewFragment.h"

#include <QtGui/QImage>

namespace Ks::Scene {

/// The pixels of one view fragment while its picture is refined. The picture can be shown at any time: edges
/// get smoother and shadows finer, but nothing is ever grainy.
class Layer {
public:
    /// Sends one ray through the middle of each pixel, unless the picture is only painted after more rounds
    /// and doesn't need these rays then. Only the first layer has a background and a ground. A line of width
    /// 1 is `scale` pixels wide.
    void begin(const ViewFragment& fragment, const ViewColors& colors, Size2 picture, double scale,
               bool isFirst, bool isPaintedNow);
    /// Does a small part of a round. Each round sends rays a little beside the middle of the pixels, and more
    /// rays for shadows.
    void refine();
    /// How many rounds are complete, of `shadowRounds`.
    int rounds() const { return rounds_; }
    bool covers(const QImage& picture) const { return picture.size() == QSize(width_, height_); }
    /// Paints the current state over the picture.
    void paint(QImage& picture) const;

private:
    /// The result of one ray through each pixel. Pixels hold blue, green, red and coverage, as in a QImage
    /// with premultiplied colours.
    struct Frame {
        UnfilledVector<std::uint32_t> pixels;
        UnfilledVector<float> depths;
        /// The number of the face, 0 for none, with its emphasis in the two highest bits.
        UnfilledVector<std::uint32_t> surfaces;
    };
    /// What a ray has hit.
    struct Hit {
        std::uint32_t surface;
        Vec normal, color;
    };
    /// What the shadows on solids depend on, besides the solids themselves.
    struct Outlook {
        CameraParameters camera;
        Vec right, up;
        int width = 0, height = 0;
        Daylight light;
        bool inCorners = false;
        friend bool operator==(const Outlook&, const Outlook&) = default;
    };

    SolidShadows::Surface surface() const {
        return {*scene_, *rays_, {width_, height_}, straight_.depths, normals_};
    }
    /// Whether shadows or lines are compared with the surfaces behind the middles of the pixels.
    bool needsMiddles() const;
    QRect reachOfSolids() const;
    int tiles() const;
    /// Sends the rays of some tiles; the last tile completes the frame.
    void trace(Frame& frame, QPointF shift, int firstTile, int endTile);
    void traceBlock(Frame& frame, QPoint corner, QPointF shift);
    void paintGround(Frame& frame, QPoint corner, QPointF shift) const;
    void addReflections(Frame& frame, QPoint corner, QPointF shift) const;
    void prefetchHits(const RayPacket& rays) const;
    void paintBackground(std::uint32_t* pixels, int x, int y, int count) const;
    Hit hitOf(const RayPacket& rays, int lane) const;
    Vec emphasized(const Vec& color, Emphasis emphasis) const;
    void drawEdges(Frame& frame, QPointF shift) const;
    /// Whether two neighbouring pixels show different solids that overlap in one plane. Then there is no edge
    /// between the pixels.
    bool areOverlapping(const Frame& frame, QPoint a, QPoint b, QPointF shift) const;
    void drawOutlines(Frame& frame) const;
    void addSample();
    std::size_t indexOf(int x, int y) const { return std::size_t(y) * std::size_t(width_) + std::size_t(x); }

    Rect2 area_;
    int width_ = 0, height_ = 0;
    /// How many pixels wide edges are.
    int edgeWidth_ = 1;
    bool isFirst_ = true;
    ViewColors colors_;
    StrongRef<IRenderParams> params_;
    std::shared_ptr<const TracedScene> scene_;
    Projection projection_;
    std::optional<Rays> rays_;
    Ground ground_;
    Lighting lighting_;
    bool solidsShown_ = true;
    /// Set for lines over the view, such as a reticle, which need no rays.
    bool onlyShapes_ = false;
    /// The part of the picture that can contain solids.
    QRect reach_;

    /// The frame whose rays go through the middles of the pixels, and the one of the present round.
    Frame straight_, shifted_;
    /// For each pixel of `straight_`, the normal of the surface that its ray has hit.
    UnfilledVector<Vec> normals_;
    Outlook outlook_;
    SolidShadows shadows_;
    std::vector<std::array<std::uint16_t, 4>> sums_;
    int samples_ = 0, rounds_ = 0, nextTile_ = 0;
};

}  // namespace Ks::Scene
