#include "UI/Client/Windows/Popup.h"

#include <QtGui/QCursor>
#include <QtGui/QMouseEvent>
#include <QtGui/QWindow>
#include <QtWidgets/QApplication>
#include <QtWidgets/QWidget>

namespace Ku {

namespace {

/// Passes a click beside a popup on. Qt itself does that only on some systems.
class ClickPasser : public QObject {
public:
    explicit ClickPasser(QWidget* popup) : QObject(popup), popup_(popup) {
        popup->setAttribute(Qt::WA_NoMouseReplay);
        popup->installEventFilter(this);
    }

private:
    bool eventFilter(QObject*, QEvent* event) override {
        const auto* const press =
            event->type() == QEvent::MouseButtonPress ? static_cast<QMouseEvent*>(event) : nullptr;
        if (!press || popup_->rect().contains(press->position().toPoint()))
            return false;
        popup_->close();
        const QPointF at = press->globalPosition();
        const QWidget* const clicked = QApplication::widgetAt(at.toPoint());
        if (QWindow* const window = clicked ? clicked->window()->windowHandle() : nullptr) {
            // Sent at once, since the user may already have released the button.
            const QPointF place = window->mapFromGlobal(at);
            QMouseEvent passed(QEvent::MouseButtonPress, place, place, at, press->button(), press->buttons(),
                               press->modifiers());
            QCoreApplication::sendEvent(window, &passed);
        }
        return true;
    }

    QWidget* const popup_;
};

}  // namespace

void showPopup(QWidget* popup) {
    popup->setAttribute(Qt::WA_DeleteOnClose);
    new ClickPasser(popup);
    const QRect window = popup->parentWidget()->geometry();
    // Below the mouse if there is room, so that the user can still click what is there.
    const QPoint below(0, 20), last = window.bottomRight() - popup->rect().bottomRight(),
                               at = QCursor::pos() + below;
    popup->move(qBound(window.left(), at.x(), last.x()), qBound(window.top(), at.y(), last.y()));
    popup->show();
}

}  // namespace Ku
