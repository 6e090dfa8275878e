/*
 * Keeps the whole text beside the displayed one, so that each resize shortens it anew from the
 * original.
 */
#include "UI/Commands/Widgets/QLabelAutoElided.h"

namespace Ku {

void QLabelAutoElided::setFullText(const QString& text) {
    fullText_ = text;
    elide();
    updateGeometry();
}

// Asks for room for the whole text; a hint from the shortened text would keep the label narrow.
QSize QLabelAutoElided::sizeHint() const {
    return pixmap(Qt::ReturnByValue).isNull() && !wordWrap()
               ? fontMetrics().size(Qt::TextSingleLine, fullText_)
               : QLabel::sizeHint();
}

void QLabelAutoElided::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    // elide() sets a text, which would remove the picture.
    if (pixmap(Qt::ReturnByValue).isNull())
        elide();
}

QString imageSetResourcePath(const Ks::ImageSetResource* set) {
    const Ks::ImageResource* image = set ? set->image() : nullptr;
    return image && image->exists() ? QString::fromStdString(image->localPath().string()) : QString();
}

}  // namespace Ku
