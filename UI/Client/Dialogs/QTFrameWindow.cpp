#include "UI/Client/Dialogs/QTFrameWindow.h"

#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/TabOrder.h"

#include <QtCore/QTimer>
#include <QtGui/QMouseEvent>
#include <QtGui/QPainter>
#include <QtGui/QScreen>
#include <QtGui/QWindow>
#include <QtWidgets/QApplication>
#include <QtWidgets/QMainWindow>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

QTFrameWindow::QTFrameWindow(QWidget* parent) : QDialog(parent, Qt::Dialog | Qt::FramelessWindowHint) {
    setMouseTracking(true);
    // Some window managers wrongly tell the dialog's window, but not the widget, that it is in the corner of
    // the screen. Menus and further dialogs would open there, and the dialog would jump there when its size
    // changes.
    connect(qApp, &QGuiApplication::focusWindowChanged, this, [this](QWindow* window) {
        if (window && window == windowHandle())
            window->setPosition(geometry().topLeft());
    });
}

void QTFrameWindow::setupUI() {
    if (std::exchange(ready_, true))
        return;
    if (!layout() && findChildren<QWidget*>(QString(), Qt::FindDirectChildrenOnly).isEmpty()) {
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(1, 1, 1, 1);
        setupControls(column, {width(), height()});
    }
    QMetaObject::connectSlotsByName(this);
}

void QTFrameWindow::setupControls(QLayout*, const Ks::Size2& size) {
    changeControlsSize(size);
}

int QTFrameWindow::doModal() {
    return DialogScript::get()->run(*this);
}

void QTFrameWindow::setPosition(const Ks::Point2& position) {
    placed_ = true;
    move(position.x, position.y);
}

void QTFrameWindow::keepHeight(bool value) {
    keepHeight_ = value;
}

void QTFrameWindow::place() {
    if (std::exchange(placed_, true) || aligment_ == free)
        return;
    const QWidget* over = parentWidget() ? parentWidget()->window() : QApplication::activeWindow();
    // Directly after another dialog, no window is active yet, so the main window is used.
    for (const QWidget* window : over ? QWidgetList() : QApplication::topLevelWidgets()) {
        if (window->isVisible() && qobject_cast<const QMainWindow*>(window))
            over = window;
    }
    const QScreen* screen = over ? over->screen() : this->screen();
    const QRect room = screen->availableGeometry();
    QRect frame = rect();
    frame.moveCenter(aligment_ == overPointer ? QCursor::pos()
                     : over && over != this   ? over->frameGeometry().center()
                                              : room.center());
    frame.moveRight(std::min(frame.right(), room.right()));
    frame.moveBottom(std::min(frame.bottom(), room.bottom()));
    place_ = QPoint(std::max(frame.left(), room.left()), std::max(frame.top(), room.top()));
    move(*place_);
    QTimer::singleShot(1000, this, [this] { isSettled_ = true; });
}

/// Some window managers first report that the dialog is at the edge of the screen, and don't report its final
/// position. Setting the position again makes them report it.
void QTFrameWindow::moveEvent(QMoveEvent* event) {
    QDialog::moveEvent(event);
    if (!isVisible() || !place_ || event->pos() == *place_)
        return;
    // The position at the corner of the screen may be reported late and several times. If it weren't
    // corrected, the dialog would jump there when its size changes.
    const QPoint wanted = *place_;
    const bool isCorner = event->pos().isNull();
    if (!isCorner || --corrections_ == 0)
        place_.reset();
    if (isCorner || !isSettled_)
        move(wanted);
}

bool QTFrameWindow::focusNextPrevChild(bool next) {
    orderTabStops({this});
    return moveFocus(this, next);
}

void QTFrameWindow::showEvent(QShowEvent* event) {
    place();
    QDialog::showEvent(event);
    if (QWidget* first = getQWidget())
        first->setFocus();
}

void QTFrameWindow::resizeEvent(QResizeEvent* event) {
    QDialog::resizeEvent(event);
    changeControlsSize({width(), height()});
}

void QTFrameWindow::paintEvent(QPaintEvent* event) {
    QDialog::paintEvent(event);
    QPainter painter(this);
    painter.setPen(Theme::get()->color("edge"));
    painter.drawRect(rect().adjusted(0, 0, -1, -1));
}

Qt::Edges QTFrameWindow::edgesAt(const QPoint& position) const {
    constexpr int reach = 5;
    Qt::Edges edges;
    if (minimumWidth() != maximumWidth()) {
        edges.setFlag(Qt::LeftEdge, position.x() < reach);
        edges.setFlag(Qt::RightEdge, position.x() >= width() - reach);
    }
    if (minimumHeight() != maximumHeight() && !keepHeight_) {
        edges.setFlag(Qt::TopEdge, position.y() < reach);
        edges.setFlag(Qt::BottomEdge, position.y() >= height() - reach);
    }
    return edges;
}

/// Return presses the focused button instead of the default one.
void QTFrameWindow::keyPressEvent(QKeyEvent* event) {
    const bool isReturn = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    auto* const button = isReturn ? qobject_cast<QPushButton*>(focusWidget()) : nullptr;
    if (button && !button->isCheckable())
        button->click();
    else
        QDialog::keyPressEvent(event);
}

void QTFrameWindow::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton || !windowHandle())
        return QDialog::mousePressEvent(event);
    pressed_ = event->position().toPoint();
}

void QTFrameWindow::mouseReleaseEvent(QMouseEvent* event) {
    pressed_.reset();
    QDialog::mouseReleaseEvent(event);
}

void QTFrameWindow::mouseMoveEvent(QMouseEvent* event) {
    // Only a drag is passed to the window manager. After a click it would wait for the release, which is
    // already over.
    const auto distance = pressed_ ? (event->position().toPoint() - *pressed_).manhattanLength() : 0;
    if (distance >= QApplication::startDragDistance() && event->buttons() & Qt::LeftButton) {
        const Qt::Edges dragged = edgesAt(*std::exchange(pressed_, std::nullopt));
        dragged ? windowHandle()->startSystemResize(dragged) : windowHandle()->startSystemMove();
        return;
    }
    const Qt::Edges edges = edgesAt(event->position().toPoint());
    const bool across = edges & (Qt::LeftEdge | Qt::RightEdge),
               along = edges & (Qt::TopEdge | Qt::BottomEdge);
    const bool falling = edges == (Qt::LeftEdge | Qt::TopEdge) || edges == (Qt::RightEdge | Qt::BottomEdge);
    setCursor(across && along ? (falling ? Qt::SizeFDiagCursor : Qt::SizeBDiagCursor)
              : across        ? Qt::SizeHorCursor
              : along         ? Qt::SizeVerCursor
                              : Qt::ArrowCursor);
    QDialog::mouseMoveEvent(event);
}

}  // namespace Ku
