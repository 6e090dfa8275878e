#include "UI/Client/Framework/ApplicationEvents.h"

#include <QtCore/QElapsedTimer>
#include <QtCore/QPointer>
#include <QtGui/QKeyEvent>
#include <QtGui/QMouseEvent>
#include <QtGui/QWindow>
#include <QtWidgets/QApplication>

namespace Ku {

namespace {

/// Ignores the second click of a double click if another window has appeared after the first one. The click
/// would press a button there, or open a design below a closed dialog. The same applies to a second Enter.
class SecondClick : public QObject, private ApplicationEventSite {
public:
    SecondClick() { ApplicationEventSource::get()->subscribe(this); }

private:
    void applicationReady(ApplicationEvent&) override { qApp->installEventFilter(this); }
    bool eventFilter(QObject* watched, QEvent* event) override {
        const QEvent::Type type = event->type();
        if (type == QEvent::KeyPress && watched->isWindowType())
            return isStray(*static_cast<QKeyEvent*>(event), static_cast<QWindow*>(watched));
        if (type != QEvent::MouseButtonPress && type != QEvent::MouseButtonDblClick &&
            type != QEvent::MouseButtonRelease)
            return false;
        auto* const window = qobject_cast<QWindow*>(watched);
        if (!window)
            return false;
        if (type == QEvent::MouseButtonRelease)
            return std::exchange(isStray_, false);
        if (type == QEvent::MouseButtonDblClick)
            return isStray_ = first_ != window;
        // Not stored for the second press of a double click, which comes before the double-click event.
        if (!static_cast<QMouseEvent*>(event)->flags().testFlag(Qt::MouseEventCreatedDoubleClick))
            first_ = window;
        return false;
    }

    /// Whether an Enter shortly after another one was meant for another window. It counts as a new one if
    /// another key was pressed in between.
    bool isStray(const QKeyEvent& key, QWindow* window) {
        if (key.key() != Qt::Key_Return && key.key() != Qt::Key_Enter) {
            sinceEnter_.invalidate();
            return false;
        }
        const bool isHasty =
            sinceEnter_.isValid() &&
            (key.isAutoRepeat() || !sinceEnter_.hasExpired(QApplication::doubleClickInterval()));
        if (isHasty && entered_ != window)
            return true;
        // Enter in a drop-down list counts as one in the list's dialog.
        entered_ = window->type() == Qt::Popup ? window->transientParent() : window;
        sinceEnter_.start();
        return false;
    }

    QPointer<QWindow> first_, entered_;
    QElapsedTimer sinceEnter_;
    bool isStray_ = false;
};

[[maybe_unused]] const auto* const secondClick = new SecondClick;

}  // namespace
}  // namespace Ku
