#pragma once

#include <QtCore/QTimer>
#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QApplication>

namespace Tests {

/// Cancels all long work as soon as its progress window appears.
class ClicksCancel {
public:
    ClicksCancel() {
        timer_.callOnTimeout([] {
            const QWidget* const progress = QApplication::activeModalWidget();
            if (progress && progress->objectName() == "LongWorkProgress")
                progress->findChild<QAbstractButton*>("cancel")->click();
        });
        timer_.start(5);
    }

private:
    QTimer timer_;
};

}  // namespace Tests
