/*
 * Shows a dialog with three tasks, each a button beside its explanation. Gathering the logs
 * reports back in a label of the dialog, opening their folder leaves the dialog as it is, and a
 * start with empty caches closes it. The dialog lives on the stack, and its layout makes it the
 * owner of the widgets, so they go with it.
 */
#include "Application/ServiceUtility.h"

#include "Application/Restart.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Product.h"
#include "Platform/Data/Session/Diagnostics.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/OpenFile.h"
#include "UI/Client/Support/ClientText.h"

#include <QtWidgets/QGridLayout>

namespace Veltra {

using Ku::clientText;

namespace {

// Gives the text for the outcome label in both cases: where the logs are, or the status as text if
// no file came back.
QString gather() {
    Ks::Status status;
    const auto file = Ks::Diagnostics::gatherLogs(status);
    if (file.empty())
        return Ks::toQString(status.toString());
    Ks::OS::openFile(file.parent_path());
    return clientText("ServiceGathered", "The log files are in %1").arg(Ks::toQString(file.string()));
}

}  // namespace

void showServiceUtility() {
    QDialog dialog;
    dialog.setObjectName("ServiceUtility");
    dialog.setWindowTitle(
        clientText("ServiceTitle", "%1 Service Utility")
            .arg(Ks::toQString(Ks::Services::ApplicationEditionService::get()->productName())));
    dialog.setMinimumWidth(560);
    auto* const grid = new QGridLayout(&dialog);
    grid->setContentsMargins(24, 20, 24, 20);
    grid->setSpacing(16);
    grid->setColumnStretch(1, 1);
    const auto addLabel = [grid](const QString& text, const char* look, int row, int column) {
        auto* const label = new QLabel(text);
        label->setTextFormat(Qt::PlainText);
        label->setWordWrap(true);
        label->setProperty("look", look);
        // A label in column 0 spans 2 - 0 = 2 columns, like the title, and one in column 1 spans
        // just 1, beside its button.
        grid->addWidget(label, row, column, 1, 2 - column);
        return label;
    };
    const auto addTask = [&](int row, const char* name, const QString& text, const QString& explanation,
                             auto run) {
        auto* const button = new QPushButton(text);
        button->setObjectName(name);
        // Keeps Enter on the Close button even while a task button has the focus.
        button->setAutoDefault(false);
        QObject::connect(button, &QPushButton::clicked, &dialog, run);
        grid->addWidget(button, row, 0);
        addLabel(explanation, "", row, 1);
    };

    addLabel(dialog.windowTitle(), "title", 0, 0);
    // Made before the tasks, since the first one captures it, though it stands below them in row
    // 4. It's empty until logs are gathered.
    QLabel* const outcome = addLabel({}, "caption", 4, 0);
    outcome->setTextInteractionFlags(Qt::TextSelectableByMouse);
    addTask(
        1, "gather", clientText("ServiceGather", "Gather Log Files"),
        clientText("ServiceGatherText", "Puts the newest logs into one file, without passwords or tokens."),
        [&dialog, outcome] {
            outcome->setText(gather());
            // The new text may need more room than the empty label had.
            dialog.adjustSize();
        });
    addTask(2, "logs", clientText("ServiceLogs", "Open Log Folder"),
            clientText("ServiceLogsText", "Each start of the program leaves a log there."),
            [] { Ku::openFile(Ks::PathInfo::logDirectory()); });
    addTask(3, "clearCache", clientText("ServiceClear", "Start with Empty Caches"),
            clientText("ServiceClearText",
                       "Close Veltra first. Designs, waiting uploads and recovery backups are kept."),
            [&dialog] {
                startSuccessor({"-ClearUserCache"});
                dialog.accept();
            });
    auto* const close = new QPushButton(clientText("Close", "Close"));
    close->setObjectName("close");
    close->setDefault(true);
    QObject::connect(close, &QPushButton::clicked, &dialog, &QDialog::reject);
    grid->addWidget(close, 5, 1, Qt::AlignRight);
    Ku::DialogScript::get()->run(dialog);
}

}  // namespace Veltra
