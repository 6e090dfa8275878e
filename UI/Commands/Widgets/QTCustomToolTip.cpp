/*
 * Draws a bubble around a content widget, with a free margin on each side that has room for the
 * arrow. showAt() computes `arrow_` and `corner_`, and bubble() joins them with the rounded
 * rectangle. The window mask and paintEvent() both use this outline, so showAt() has to run before
 * the widget is painted.
 */
#include "UI/Commands/Widgets/QTCustomToolTip.h"

#include <QtCore/QTimer>
#include <QtGui/QPainter>

namespace Ku {

namespace {
constexpr int margin = 9;
constexpr int radius = 3;
constexpr float halfArrow = 7.65F;
}  // namespace

QTCustomToolTipContent::QTCustomToolTipContent(const QColor& background, int width)
    : background_(background) {
    setObjectName("CustomToolTipContent");
    setFixedWidth(width);
    setStyleSheet("QTCustomToolTipContent#CustomToolTipContent{background-color:" + background.name() + "}");
}

// The content must already have its widgets, because its size is read only here.
QTCustomToolTip::QTCustomToolTip(QTCustomToolTipContent* content)
    : QWidget(nullptr, Qt::ToolTip | Qt::FramelessWindowHint),
      fill_(content->background()),
      size_(content->width(), content->contentHeight()) {
    setObjectName("customToolTip");
    setAttribute(Qt::WA_TranslucentBackground);
    setAttribute(Qt::WA_DeleteOnClose);
    setFixedSize(size_ + QSize(2 * margin, 2 * margin));
    content->setParent(this);
    content->setFixedHeight(size_.height());
    content->move(margin, margin);
}

void QTCustomToolTip::showAt(const QPoint& anchor, int side, float ratio, int delayMilliseconds) {
    const bool across = side == bottom || side == top;
    const bool atEnd = side == bottom || side == right;
    const int length = across ? size_.width() : size_.height();
    const int place = int(float(length) * ratio);
    const int tip = std::min(place, length) + margin;
    // Returns a point of the widget. `along` is measured along the edge that has the arrow, and `away` from
    // this edge.
    const auto point = [&](int along, int away) {
        const int depth = atEnd ? (across ? height() : width()) - away : away;
        return across ? QPoint(along, depth) : QPoint(depth, along);
    };
    // The base reaches one pixel into the bubble so that the shapes join, and is kept within the
    // edge. With length 200 and ratio 0.5, the tip is at 109 and the base goes from 101 to 116.
    arrow_ = QPolygon({point(tip, 0), point(std::max(int(float(tip) - halfArrow), margin), margin + 1),
                       point(std::min(int(float(tip) + halfArrow), length + margin), margin + 1)});
    corner_ = {};
    const bool first = float(place) <= radius + halfArrow;
    if (first || float(place) >= float(length) - halfArrow)
        corner_ = QRect(point(first ? margin : length + margin, margin),
                        point(margin + length / 2, margin + (across ? size_.height() : size_.width()) / 2))
                      .normalized();
    // Cuts off the space around the bubble, which would be black without a compositor.
    QPainterPathStroker edge;
    // Half of the width lies outside the outline, so the mask keeps 2 pixels there. The pen of
    // paintEvent() needs 1 of them.
    edge.setWidth(4);
    const QPainterPath shape = bubble();
    setMask(QRegion(shape.united(edge.createStroke(shape)).toFillPolygon().toPolygon()));
    move(anchor - point(tip, 0));
    // With `this` as context, the timer does nothing if the bubble is deleted before the delay
    // ends.
    QTimer::singleShot(delayMilliseconds, this, [this] { show(); });
}

QPainterPath QTCustomToolTip::bubble() const {
    QPainterPath bubble;
    bubble.addRoundedRect(QRectF(QPointF(margin, margin), size_), radius, radius);
    for (const QPolygonF& part : {arrow_, QPolygonF(QRectF(corner_))}) {
        QPainterPath path;
        path.addPolygon(part);
        path.closeSubpath();
        // A union has no inner lines, so drawPath() doesn't separate the arrow from the bubble.
        bubble = bubble.united(path);
    }
    return bubble;
}

void QTCustomToolTip::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(QColor(239, 239, 239), 2));
    const QPainterPath shape = bubble();
    painter.fillPath(shape, fill_);
    painter.drawPath(shape);
}

}  // namespace Ku
