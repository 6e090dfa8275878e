#pragma once

#include <QtWidgets/QLabel>

namespace Ku {

/// A clickable label that shortens its text in the middle, so that both ends of a path are visible. Whoever
/// changes the text also has to emit `textChanged`, since a QLabel doesn't report changes.
class ElideLabel : public QLabel {
    Q_OBJECT
public:
    explicit ElideLabel(QWidget* parent = nullptr) : QLabel(parent) {}
    QSize minimumSizeHint() const override;

Q_SIGNALS:
    void clicked();
    void textChanged();

protected:
    void mouseReleaseEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
};

}  // namespace Ku
