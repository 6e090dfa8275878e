#pragma once

#include "Platform/Scene/Projection.h"
#include "Platform/Scene/TracedScene.h"
#include "Platform/Scene/ViewFragment.h"

#include <QtGui/QImage>
#include <QtGui/QPolygonF>

#include <span>

namespace Ks::Scene {

/// Paints lines, areas and points into a finished picture. Each pixel is compared with the depth that is
/// there.
class ShapePainter {
public:
    ShapePainter(QImage& picture, const Rect2& area, const Projection& projection,
                 std::span<const float> depths, const ViewColors& colors);
    /// Paints the shapes of a scene. In the visual styles with hidden edges it also paints these, and in the
    /// plain wireframe all edges of the solids; `Layer` has drawn the other edges already. Without `fills`,
    /// areas are only outlined.
    void paint(const TracedScene& scene, int visualStyle, bool fills);

private:
    /// The pixels of a line that a pen paints. `covered` means hidden pixels whose neighbours are hidden too.
    /// Hidden edges are painted with it, since a solid also hides some pixels of its own visible outline.
    enum class Part { visible, hidden, covered, all };
    struct Pen {
        Color color;
        float width = 1;
        float opacity = 1;
        bool dashed = false;
        Part part = Part::visible;
        /// For the short pieces of a faint curve. Their round ends would overlap and make it dark.
        bool cutEnds = false;
    };
    /// In the camera's frame: x to the right, y up, z the depth.
    using Points = std::vector<DrGePoint3d>;

    DrGePoint3d toCamera(const DrGePoint3d& world) const;
    QPointF toScreen(const DrGePoint3d& camera) const;
    void paint(const TracedScene::Shape& shape);
    void fill(const Points& outline, const Color& color, float opacity);
    void lines(const Points& points, const Pen& pen);
    /// Returns the position in the dash pattern at which the next line begins.
    double line(DrGePoint3d a, DrGePoint3d b, const Pen& pen, double dashAt);
    /// A piece of a solid's edge or outline in the camera's frame, and the rows that it may touch.
    struct Wire {
        DrGePoint3d from, to;
        float top, bottom;
        bool isSelected;
    };
    std::vector<Wire> wiresOf(const TracedScene::Solid& solid) const;
    void solidEdges(const TracedScene& scene, const Pen& pen);
    void blend(int x, int y, const Color& color, float part);
    bool isIn(Part part, int x, int y, double depth) const;
    bool isBehind(int x, int y, double depth) const;

    const Rect2 area_;
    const Projection& projection_;
    const std::span<const float> depths_;
    const ViewColors& colors_;
    std::uint32_t* bits_;
    std::size_t stride_;
    /// The width in pixels of a line of width 1.
    float scale_;
    bool fills_ = true;
    /// The rows that this object paints lines into. Each thread has a painter of its own for other rows.
    int top_ = 0, end_ = area_.height();
};

}  // namespace Ks::Scene
