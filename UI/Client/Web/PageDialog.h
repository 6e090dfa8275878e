#pragma once

#include <QtGui/QKeyEvent>
#include <QtGui/QWindow>
#include <QtWidgets/QDialog>

namespace Ku {

/// A dialog around a web page. The page doesn't pass on Escape, so the dialog catches this key at its window.
class PageDialog : public QDialog {
protected:
    using QDialog::QDialog;

    void showEvent(QShowEvent* event) override {
        QDialog::showEvent(event);
        windowHandle()->installEventFilter(this);
    }
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() != QEvent::KeyPress || static_cast<QKeyEvent*>(event)->key() != Qt::Key_Escape)
            return QDialog::eventFilter(watched, event);
        QMetaObject::invokeMethod(this, &QDialog::reject, Qt::QueuedConnection);
        return true;
    }
};

}  // namespace Ku
