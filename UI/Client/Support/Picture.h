#pragma once

#include <QtGui/QIcon>
#include <QtGui/QPainter>
#include <QtWidgets/QWidget>

namespace Ku {

/// An icon as a widget. It is drawn each time, so it follows the theme and is sharp at any scale.
class Picture : public QWidget {
public:
    Picture(QIcon icon, int size, QWidget* parent = nullptr) : QWidget(parent), icon_(std::move(icon)) {
        setFixedSize(size, size);
    }

private:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        icon_.paint(&painter, rect());
    }
    const QIcon icon_;
};

}  // namespace Ku
