/*
 * Draws a label's text shortened to the current width at each paint, while the stored text stays
 * whole, and turns mouse releases and two keys into `clicked`.
 */
#include "UI/Commands/Widgets/ElideLabel.h"

#include <QtGui/QKeyEvent>
#include <QtGui/QPainter>

namespace Ku {

// Without this, a layout would stop shrinking the label at a width that depends on its text.
QSize ElideLabel::minimumSizeHint() const {
    return fontMetrics().boundingRect("...").size();
}

void ElideLabel::mouseReleaseEvent(QMouseEvent*) {
    Q_EMIT clicked();
}

/// If the label can have the focus, it reacts to keys like a button.
void ElideLabel::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Space || event->key() == Qt::Key_Return)
        Q_EMIT clicked();
    else
        QLabel::keyPressEvent(event);
}

void ElideLabel::paintEvent(QPaintEvent* event) {
    if (text().isEmpty() && !pixmap(Qt::ReturnByValue).isNull())
        return QLabel::paintEvent(event);
    // Draws only the frame; QLabel's own painting would add the unshortened text.
    QFrame::paintEvent(event);
    QPainter painter(this);
    const QRect room = contentsRect();
    painter.drawText(room, int(alignment()), fontMetrics().elidedText(text(), Qt::ElideMiddle, room.width()));
}

}  // namespace Ku
