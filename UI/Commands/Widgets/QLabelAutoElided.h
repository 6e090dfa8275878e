#pragma once

#include "Platform/Base/Resource.h"

#include <QtWidgets/QLabel>

namespace Ku {

/// A label that shortens its text to its width, and shows the whole text again when there is room. With word
/// wrap, it always shows the whole text.
class QLabelAutoElided : public QLabel {
    Q_OBJECT
public:
    explicit QLabelAutoElided(QWidget* parent) : QLabel(parent) {}
    virtual void setFullText(const QString& text);
    QSize sizeHint() const override;

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    void elide() {
        setText(wordWrap() ? fullText_ : fontMetrics().elidedText(fullText_, Qt::ElideRight, width()));
    }
    QString fullText_;
};

/// The file of the set's picture of the type `typeNormal`, for labels and movies; empty if there is none.
QString imageSetResourcePath(const Ks::ImageSetResource* set);

}  // namespace Ku
