#pragma once

#include "UI/Client/Canvas/GraphicsCanvas.h"

#include <QtGui/QPolygonF>

namespace Ku {

/// Shows a translucent area over a canvas, such as the rectangle to which the user zooms, until this object
/// is destroyed.
class TransientPolygonAdorner {
public:
    /// Makes an area over the canvas of the active design. Returns null when there is none.
    static std::unique_ptr<TransientPolygonAdorner> makeInActiveAsset();
    ~TransientPolygonAdorner();
    TransientPolygonAdorner(const TransientPolygonAdorner&) = delete;
    TransientPolygonAdorner& operator=(const TransientPolygonAdorner&) = delete;

    /// In pixels of the canvas.
    void cornerPnts(const QPolygonF& corners);
    void fillColor(const Ks::Color& color) { fill_ = color; }
    void boundaryColor(const Ks::Color& color) { boundary_ = color; }
    const QPolygonF& cornerPnts() const { return corners_; }

private:
    explicit TransientPolygonAdorner(GraphicsCanvas* canvas);
    void paint(QPainter& painter) const;

    const QPointer<GraphicsCanvas> canvas_;
    QPolygonF corners_;
    Ks::Color fill_, boundary_;
};

}  // namespace Ku
