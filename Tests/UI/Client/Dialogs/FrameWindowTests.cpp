#include "Tests/Support/TestSupport.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"

#include <QtGui/QKeyEvent>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QVBoxLayout>

TEST(FrameWindow, ReturnPressesTheButtonWithTheFocusAndElseTheDefaultOne) {
    Ku::QTFrameWindow dialog;
    auto* const column = new QVBoxLayout(&dialog);
    auto* const name = new QLineEdit;
    auto *const cancel = new QPushButton("Cancel"), *const save = new QPushButton("Save");
    for (QWidget* widget :
         {static_cast<QWidget*>(name), static_cast<QWidget*>(cancel), static_cast<QWidget*>(save)})
        column->addWidget(widget);
    cancel->setAutoDefault(false);
    save->setDefault(true);
    QObject::connect(cancel, &QPushButton::clicked, &dialog, &QDialog::reject);
    QObject::connect(save, &QPushButton::clicked, &dialog, &QDialog::accept);
    dialog.setupUI();

    const auto resultAt = [&](QWidget* focus) {
        dialog.setResult(-1);
        dialog.show();
        focus->setFocus();
        QKeyEvent press(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
        QApplication::sendEvent(focus, &press);
        return dialog.result();
    };
    EXPECT_EQ(resultAt(cancel), QDialog::Rejected);
    EXPECT_EQ(resultAt(name), QDialog::Accepted);
}
