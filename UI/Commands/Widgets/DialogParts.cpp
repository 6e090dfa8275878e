/*
 * Builds small dialogs from shared pieces and runs them for scripts. addHeader installs the column
 * on the dialog, and the text and button helpers then append to it from top to bottom, so it has
 * to come first. replay drives a dialog with timers that fire inside the dialog's own event loop.
 */
#include "UI/Commands/Widgets/DialogParts.h"

#include "Platform/Base/Log.h"
#include "UI/Client/Dialogs/DialogTitle.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QDeadlineTimer>
#include <QtCore/QTimer>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QDialog>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPlainTextEdit>
#include <QtWidgets/QPushButton>

namespace Ku::DialogParts {

QVBoxLayout* addHeader(QDialog* dialog, const QString& title, int width, const char* closeButtonName) {
    auto* const column = new QVBoxLayout(dialog);
    column->setContentsMargins(24, 20, 24, 20);
    column->setSpacing(12);
    column->setSizeConstraint(QLayout::SetFixedSize);
    // A strut in a vertical layout sets its minimum width, so a short text doesn't make the dialog
    // narrow.
    column->addStrut(width);
    // The title bar shows plain text, in which bold tags would appear literally.
    dialog->setWindowTitle(QString(title).remove("<b>").remove("</b>"));
    column->addLayout(makeDialogTitle(dialog, "title_lbl", closeButtonName));
    return column;
}

QWidget* makeHeader(QDialog* dialog, const char* labelName, const char* closeButtonName) {
    auto* const header = new QFrame(dialog);
    header->setLayout(makeDialogTitle(dialog, labelName, closeButtonName));
    header->layout()->setContentsMargins(24, 20, 24, 8);
    return header;
}

QLabel* addText(QVBoxLayout* column, const QString& text) {
    auto* const label = new QLabel(text);
    label->setTextFormat(Qt::RichText);
    label->setWordWrap(true);
    column->addWidget(label);
    return label;
}

QHBoxLayout* addButtonRow(QVBoxLayout* column) {
    auto* const row = new QHBoxLayout;
    row->setSpacing(8);
    row->addStretch();
    column->addSpacing(4);
    column->addLayout(row);
    return row;
}

QPushButton* addButton(QHBoxLayout* row, const char* objectName, const QString& text, bool isDefault) {
    auto* const button = new QPushButton(text);
    button->setObjectName(objectName);
    // A push button in a dialog is auto-default unless told otherwise, and Enter would then press
    // whichever one has the focus.
    button->setAutoDefault(false);
    row->addWidget(button);
    // Comes after addWidget, because a button registers as the default with the dialog that
    // contains it at that moment.
    button->setDefault(isDefault);
    return button;
}

QPushButton* addOkAndCancel(QVBoxLayout* column, const QString& okText) {
    // The cast is unchecked: the column has to be installed on a QDialog, as addHeader does.
    auto* const dialog = static_cast<QDialog*>(column->parentWidget());
    QHBoxLayout* const row = addButtonRow(column);
    QPushButton* const cancel =
        addButton(row, "cancel", Commands::localizedQString("ButtonCancel", "Cancel"));
    QPushButton* const ok = addButton(row, "okButton", okText, true);
    QObject::connect(cancel, &QPushButton::clicked, dialog, &QDialog::reject);
    QObject::connect(ok, &QPushButton::clicked, dialog, &QDialog::accept);
    return ok;
}

void enableWhileFilled(QPushButton* button, QPlainTextEdit* text) {
    const auto follow = [button, text] { button->setEnabled(!text->toPlainText().trimmed().isEmpty()); };
    QObject::connect(text, &QPlainTextEdit::textChanged, button, follow);
    // Sets the state for the text that is already there; the signal reports only later changes.
    follow();
}

void replayClick(const QDialog* dialog, const QString& objectName) {
    if (auto* const button = objectName.isEmpty() ? nullptr : dialog->findChild<QPushButton*>(objectName))
        button->animateClick();
    else
        KS_BUG("autoButtonClick : button key provided does not exists in dialog");
}

int replay(QDialog& dialog, const std::function<bool()>& isReady, const std::function<void()>& click) {
    const QDeadlineTimer patience(30'000);
    QTimer poll, giveUp;
    poll.callOnTimeout([&] {
        if (!isReady() && !patience.hasExpired())
            return;
        // Stopped first, so that the click happens once. If the dialog gets ready after 120 ms,
        // the poll at about 150 ms notices it, and the five seconds count from there.
        poll.stop();
        click();
        giveUp.start(5'000);
    });
    giveUp.callOnTimeout([&] {
        // The click may have closed the dialog. `exec` then still waits for long work that the click started.
        if (dialog.isVisible())
            dialog.reject();
    });
    poll.start(50);
    return dialog.exec();
}

}  // namespace Ku::DialogParts
