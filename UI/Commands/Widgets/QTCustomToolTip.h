#pragma once

#include <QtGui/QPainterPath>
#include <QtWidgets/QWidget>

namespace Ku {

/// The contents of a tooltip bubble. Derived classes add their widgets.
class QTCustomToolTipContent : public QWidget {
    Q_OBJECT
public:
    QTCustomToolTipContent(const QColor& background, int width);
    const QColor& background() const { return background_; }
    virtual int contentHeight() const { return int(sizeHint().height() * 0.9F); }

private:
    const QColor background_;
};

/// A bubble with an arrow that points at a place on the screen. It is shown once, and deletes itself and its
/// contents when it is closed.
class QTCustomToolTip : public QWidget {
    Q_OBJECT
public:
    /// The edge that has the arrow.
    enum Side { bottom = 0, right = 1, left = 2, top = 3 };

    explicit QTCustomToolTip(QTCustomToolTipContent* content);
    /// `ratio` is the position of the arrow along its edge, from 0 to 1.
    void showAt(const QPoint& anchor, int side, float ratio, int delayMilliseconds);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QPainterPath bubble() const;

    const QColor fill_;
    const QSize size_;
    QPolygonF arrow_;
    /// If the arrow is at the end of its edge, the corner there, which is then not rounded. Else empty.
    QRect corner_;
};

}  // namespace Ku
