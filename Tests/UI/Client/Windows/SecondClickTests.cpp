/*
 * Sends clicks and keys to two windows and checks that a second click or a repeated Return counts
 * just in the window that got the first.
 */
#include "UI/Client/Framework/ApplicationEvents.h"

#include <QtGui/QKeyEvent>
#include <QtGui/QMouseEvent>
#include <QtGui/QWindow>
#include <QtWidgets/QApplication>

namespace {

struct Window : QWidget {
    Window() {
        resize(100, 100);
        show();
    }
    void mouseDoubleClickEvent(QMouseEvent*) override { ++doubleClicks; }
    // Sent to the native window rather than the widget, so it takes Qt's path for real input. show
    // in the constructor creates that window.
    void get(QEvent::Type type) {
        const QPointF place(50, 50);
        QMouseEvent event(type, place, mapToGlobal(place), Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
        QCoreApplication::sendEvent(windowHandle(), &event);
    }
    void keyPressEvent(QKeyEvent*) override { ++keys; }
    void press(Qt::Key key) {
        QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier);
        QCoreApplication::sendEvent(windowHandle(), &event);
    }
    int doubleClicks = 0, keys = 0;
};

TEST(SecondClick, CountsOnlyWhereTheFirstOneWas) {
    Ku::ApplicationEvent ready;
    Ku::ApplicationEventSource::get()->fireReady(ready);
    // A minute, so that a slow run can't push two clicks too far apart.
    QApplication::setDoubleClickInterval(60000);
    Window list, dialog;
    list.get(QEvent::MouseButtonPress);
    list.get(QEvent::MouseButtonRelease);
    dialog.get(QEvent::MouseButtonDblClick);
    dialog.get(QEvent::MouseButtonRelease);
    EXPECT_EQ(dialog.doubleClicks, 0);

    dialog.get(QEvent::MouseButtonPress);
    dialog.get(QEvent::MouseButtonRelease);
    dialog.get(QEvent::MouseButtonDblClick);
    EXPECT_EQ(dialog.doubleClicks, 1);

    // The dialog's first Return follows one in the list and is dropped. A counts and breaks the
    // series, so both later Returns count: 1 + 2 = 3.
    list.press(Qt::Key_Return);
    dialog.press(Qt::Key_Return);
    EXPECT_EQ(dialog.keys, 0);
    dialog.press(Qt::Key_A);
    dialog.press(Qt::Key_Return);
    dialog.press(Qt::Key_Return);
    EXPECT_EQ(dialog.keys, 3);
}

}  // namespace
