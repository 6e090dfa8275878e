/*
 * Paints one polygon over a canvas through an overlay callback, registered under the address of
 * this object. New corners request a repaint, but new colors do not and appear with the next one.
 */
#include "UI/Client/Canvas/TransientPolygonAdorner.h"

#include <QtGui/QPainter>

namespace Ku {

static QColor toColor(const Ks::Color& color) {
    return QColor::fromRgbF(color.red, color.green, color.blue, color.alpha);
}

std::unique_ptr<TransientPolygonAdorner> TransientPolygonAdorner::makeInActiveAsset() {
    const GraphicsView* view = SceneUtilities::getActiveAssetGraphicView();
    GraphicsCanvas* canvas = view ? view->canvas() : nullptr;
    return std::unique_ptr<TransientPolygonAdorner>(canvas ? new TransientPolygonAdorner(canvas) : nullptr);
}

TransientPolygonAdorner::TransientPolygonAdorner(GraphicsCanvas* canvas) : canvas_(canvas) {
    canvas->overlay(this, [this](QPainter& painter, GraphicsCanvas&) { paint(painter); });
}

TransientPolygonAdorner::~TransientPolygonAdorner() {
    // The canvas may be destroyed first, which sets the pointer to null. Otherwise the callback
    // has to be removed, because it captures this object.
    if (canvas_)
        canvas_->overlay(this, {});
}

void TransientPolygonAdorner::cornerPnts(const QPolygonF& corners) {
    corners_ = corners;
    if (canvas_)
        canvas_->update();
}

void TransientPolygonAdorner::paint(QPainter& painter) const {
    painter.setPen(QPen(toColor(boundary_), 1));
    painter.setBrush(toColor(fill_));
    painter.drawPolygon(corners_);
}

}  // namespace Ku
