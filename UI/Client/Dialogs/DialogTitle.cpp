/*
 * Builds the title row of a dialog as a layout without a parent, which the caller adds to its own
 * layout.
 */
#include "UI/Client/Dialogs/DialogTitle.h"

#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Support/Icons.h"

#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QDialog>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>

namespace Ku {

QHBoxLayout* makeDialogTitle(QDialog* dialog, const char* labelName, const char* crossName) {
    // The text is copied once, so the window title must be set before the call.
    auto* const label = new QLabel(dialog->windowTitle());
    label->setObjectName(labelName);
    // A title may contain the name of a design, and characters such as "<" in it must stay visible
    // text.
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    label->setProperty("look", "title");
    auto* const row = new QHBoxLayout;
    row->addWidget(label, 1);
    if (!crossName)
        return row;
    auto* const cross = new QPushButton(Icons::named("close"), {});
    cross->setObjectName(crossName);
    cross->setFlat(true);
    // Otherwise Qt could choose the cross as the button that Enter presses.
    cross->setAutoDefault(false);
    // The cross needs no keyboard focus, since Escape does the same.
    cross->setFocusPolicy(Qt::NoFocus);
    cross->setToolTip(clientText("Close", "Close"));
    cross->setAccessibleName(cross->toolTip());
    QObject::connect(cross, &QPushButton::clicked, dialog, &QDialog::reject);
    row->addWidget(cross, 0, Qt::AlignTop);
    return row;
}

}  // namespace Ku
