/*
 * Collects a problem report in a form and saves it as one file, with up to three screenshots and,
 * if wanted, the logs. The constructor builds the form; addScreenshot keeps the full-size pictures
 * in a list, while the layout shows small copies. accept turns text and pictures into named files
 * and hands them to the report writer, and reject protects text that isn't saved yet.
 */
#include "UI/Commands/Application/Diagnostics/ReportProblemDialog.h"

#include "Platform/Base/LongWork.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Session/Diagnostics.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Application/Diagnostics/SupportFile.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtCore/QBuffer>
#include <QtWidgets/QPlainTextEdit>

namespace Ku {

using Commands::localizedQString;
using Commands::localizedString;

QTReportProblemDialog::QTReportProblemDialog()
    : QTFrameWindow(Utility::UI::topLevelWidget()),
      description_(new QPlainTextEdit),
      withLogs_(new QCheckBox(localizedQString("ReportProblem_Logs", "Include the log files"))),
      thumbnails_(new QHBoxLayout) {
    using namespace DialogParts;
    setObjectName("ReportProblemDialog");
    setAttribute(Qt::WA_DeleteOnClose);
    Ks::PulsaroEventSource::get()->subscribe(this);
    auto* const column = addHeader(this, localizedQString("ReportProblemCmd", "Report a Problem"), 480);
    addText(column, localizedQString(
                        "ReportProblem_Text",
                        "The report becomes a file on this computer, for you to pass on. Nothing is sent."));
    description_->setObjectName("description");
    description_->setPlaceholderText(localizedQString(
        "ReportProblem_Description", "What did you do, what happened, and what did you expect?"));
    description_->setAccessibleName(description_->placeholderText());
    description_->setTabChangesFocus(true);
    description_->setFixedHeight(140);
    column->addWidget(description_);

    add_ = addButton(thumbnails_, "addScreenshot",
                     localizedQString("ReportProblem_Screenshot", "Add Screenshot"));
    connect(add_, &QPushButton::clicked, this, &QTReportProblemDialog::addScreenshot);
    thumbnails_->setSpacing(8);
    thumbnails_->addStretch();
    column->addLayout(thumbnails_);
    withLogs_->setObjectName("withLogs");
    withLogs_->setChecked(true);
    column->addWidget(withLogs_);
    enableWhileFilled(addOkAndCancel(column, localizedQString("ReportProblem_Save", "Save Report")),
                      description_);
}

/// Adds a screenshot of the program's window. A click on its thumbnail removes it.
void QTReportProblemDialog::addScreenshot() {
    constexpr std::size_t most = 3;
    if (!parentWidget())
        return;
    // Only the parent window and its child widgets are drawn, so this dialog, a window of its own,
    // doesn't cover the picture.
    const QPixmap picture = screenshots_.emplace_back(parentWidget()->grab());
    auto* const thumbnail = new QToolButton;
    thumbnail->setIconSize({96, 60});
    // The copy fits into 192 by 120 pixels, twice the icon size, with its shape kept: a picture of
    // 1920 by 1080 becomes 192 by 108.
    thumbnail->setIcon(
        picture.scaled(thumbnail->iconSize() * 2, Qt::KeepAspectRatio, Qt::SmoothTransformation));
    thumbnail->setToolTip(localizedQString("ReportProblem_Remove", "Remove this screenshot"));
    thumbnail->setAccessibleName(thumbnail->toolTip());
    // The last item of the row is the stretch from the constructor. Inserting before it keeps the
    // thumbnails in the order in which they were added.
    thumbnails_->insertWidget(thumbnails_->count() - 1, thumbnail);
    add_->setEnabled(screenshots_.size() < most);
    // Copies of a pixmap share its cache key. An index would not do, since removing an earlier
    // picture moves the later ones.
    connect(thumbnail, &QToolButton::clicked, this, [this, thumbnail, key = picture.cacheKey()] {
        std::erase_if(screenshots_, [key](const QPixmap& each) { return each.cacheKey() == key; });
        thumbnail->deleteLater();
        add_->setEnabled(true);
    });
}

// Also runs when the window is closed, since a visible QDialog passes a close on to reject. If the
// user doesn't discard, the dialog stays visible, and the exit check that tried to close it stops
// the exit.
void QTReportProblemDialog::reject() {
    if (!description_->toPlainText().trimmed().isEmpty()) {
        MessageBox box;
        box.title(windowTitle().toStdWString());
        box.text(localizedString("ReportProblem_Discard_Text", "Your report is not saved."));
        box.icon(MessageBox::question);
        const int discard = box.addButton(localizedString("ReportProblem_Discard", "Discard"));
        box.addButton(MessageBox::cancel, true);
        if (box.show() != discard)
            return;
    }
    QTFrameWindow::reject();
}

void QTReportProblemDialog::onLoggedOut(Ks::AuthenticationEvent&) {
    // Must come before close, which leads to reject: if text were left, reject would ask and the
    // dialog could stay open.
    description_->clear();
    close();
}

/// If the report can't be saved, the dialog stays open with the user's text.
void QTReportProblemDialog::accept() {
    std::map<Ks::HString, Ks::HString> files{{"description.txt", description_->toPlainText().toStdString()}};
    for (const QPixmap& picture : screenshots_) {
        QBuffer bytes;
        picture.save(&bytes, "PNG");
        // The text is already in the map, so its size is 1 for the first picture, and three
        // pictures become screenshot-1.png to screenshot-3.png.
        files.emplace("screenshot-" + std::to_string(files.size()) + ".png", bytes.data().toStdString());
    }
    Ks::Status status;
    const auto file = Ks::Diagnostics::writeReport(files, withLogs_->isChecked(), status);
    if (file.empty()) {
        if (!Ks::LongWork::wasCancelled(status))
            MessageBox::error(Ks::Strings::sanitizeName(status.toString()));
        return;
    }
    hide();
    // A logout can close and delete this dialog while the message box waits for its answer.
    // Without the guarded pointer, deleteLater would then be called on a deleted object.
    const QPointer<QDialog> alive(this);
    showSupportFile(
        windowTitle().toStdWString(),
        localizedString("ReportProblem_Saved", "Your report has been saved as %1%. It has not been sent.",
                        Ks::ToIString(file.filename())),
        file);
    if (alive)
        deleteLater();
}

}  // namespace Ku
