/*
 * Fixes its whole content in the constructor, from `blocked_`, which is set if the count of open
 * documents is above 0, and `leave_`. message() chooses a text by these flags and the project kind
 * and inserts the project name, while makeButtons() chooses the labels, the visible buttons and
 * the default button. The answer is the usual QDialog result. The mouse handlers share
 * `grabbedAt_`, which has a value only during a drag.
 */
#include "UI/Commands/Widgets/QTConfirmationDialog.h"

#include "UI/Client/Styles/QTStyleSheetMgr.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtGui/QMouseEvent>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

using Commands::localizedQString;

namespace {

// Leaves the body and html elements open, so a text that starts with it has to close them.
const Ks::HString messageHead =
    R"(<html><head><style type="text/css">p1 { white-space: pre-wrap; font-weight:bold})"
    R"(li { white-space: pre-wrap; margin-bottom: 5px;}</style></head>)"
    R"(<body style=" font-family:'Arial'; font-size:16px; font-style:normal;">)";

// `%1` stays in the returned text until message() replaces it with the project name, so a
// translation has to keep it.
QString openDocumentsMessage(bool leave) {
    if (!leave)
        return localizedQString("QTConfirmationDialog_opendocuments_archive_message",
                                "Documents of <b>%1</b> are open, so the project can't be archived now. "
                                "Close them, and try again.");
    return localizedQString(
        "QTConfirmationDialog_opendocuments_message",
        messageHead +
            R"(<ul style=" margin-left: -20px;"><li>You have at least one open document in the project )"
            "<p1>%1</p1>, which prevents you from leaving the project.</li><p></p><li>Please close the "
            "document(s) that are opened in this project, then try leaving the project.</li><p></p></ul>"
            "</body></html>");
}

// The texts for closed and secret projects have no `%1`, so the replacement in message() doesn't
// change them. All other kinds share the last text.
QString leaveMessage(QTConfirmationDialog::ProjectKind kind) {
    if (kind == QTConfirmationDialog::closedProject)
        return localizedQString("QTConfirmationDialog_leave_closed_message",
                                "Are you sure you want to leave this project? It is a closed project and "
                                "can only be rejoined by contacting its administrator.");
    if (kind == QTConfirmationDialog::secretProject)
        return localizedQString("QTConfirmationDialog_leave_secret_message",
                                "Are you sure you want to leave this project? It is a secret project and "
                                "can only be rejoined by contacting its administrator. You will no longer "
                                "see it in project lists.");
    return localizedQString("QTConfirmationDialog_leave_message",
                            "Are you sure you want to leave <b>%1</b>?");
}

QString archiveMessage() {
    return localizedQString(
        "QTConfirmationDialog_deactivate_message",
        messageHead +
            "<p>You are about to deactivate the project: <p1>%1</p1></p><p></p><p>Once you archive this "
            R"(project:</p><ul style=" margin-left: -20px;"><li>Project members can no longer access this )"
            "project.</li><li>Existing content in the project will no longer be accessible to project "
            "members, including you.</li><li>No new content/activity can be added to the project.</li><li>"
            "The project and its content will no longer appear in search results or in the Projects list."
            "</li><li>Referenced files in this project will no longer be available.</li></ul><p></p>"
            "</body></html>");
}

QPushButton* makeButton(const char* name, const QString& text) {
    auto* const button = new QPushButton(text);
    button->setObjectName(name);
    button->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    return button;
}

}  // namespace

QTConfirmationDialog::QTConfirmationDialog(bool leave, int openDocuments, const Ks::IString& projectName,
                                           const Ks::IString& projectKind, QWidget* parent)
    : QDialog(parent, Qt::Window | Qt::FramelessWindowHint),
      leave_(leave),
      blocked_(openDocuments > 0),
      projectName_(projectName),
      projectKind_(projectKind) {
    setStyleSheet(QTStyleSheetMgr::compile(Commands::Resources::ProjectConfirmationDlgStyle()->asHString(),
                                           "ProjectConfirmationDlg"));
    setObjectName("dlgConfirmProjAction");
    setWindowModality(Qt::ApplicationModal);
    setContextMenuPolicy(Qt::NoContextMenu);
    // Has to come before makeButtons(), which takes the label of the confirm button from the
    // window title when leaving.
    setWindowTitle(leave_ ? localizedQString("QTConfirmationDialog_leave", "Leave Project")
                          : localizedQString("QTConfirmationDialog_archive", "Archive Project"));

    auto* const information = new QLabel(message());
    information->setObjectName("infoLabel");
    information->setTextFormat(Qt::RichText);
    information->setMinimumWidth(650);
    information->setWordWrap(true);

    auto* const layout = new QVBoxLayout(this);
    layout->setContentsMargins(2, 2, 2, 2);
    layout->setSpacing(0);
    layout->addWidget(DialogParts::makeHeader(this, "titleLabel", "CloseButton"));
    auto* const separator = new QFrame;
    separator->setObjectName("separator");
    separator->setFrameShape(QFrame::HLine);
    layout->addWidget(separator);
    layout->addWidget(information);
    layout->addWidget(makeButtons(), 0, Qt::AlignBottom);
}

QWidget* QTConfirmationDialog::makeButtons() {
    QPushButton* const cancel =
        makeButton("CancelButton", localizedQString("QTConfirmationDialog_cancel", "Cancel"));
    // If blocked, OK only dismisses the message, but it is connected to accept() like a real
    // confirmation. The result Accepted alone therefore doesn't tell a caller which of the two
    // dialogs the user saw.
    QPushButton* const confirm = makeButton(
        "SaveButton", blocked_ ? localizedQString("QTConfirmationDialog_OK", "OK")
                      : leave_ ? windowTitle()
                               : localizedQString("QTConfirmationDialogButton_archive", "Archive"));
    confirm->setMinimumWidth(leave_ ? 150 : 75);
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    connect(confirm, &QPushButton::clicked, this, &QDialog::accept);

    auto* const frame = new QFrame(this);
    frame->setObjectName("standardActions");
    frame->setMinimumHeight(60);
    auto* const row = new QHBoxLayout(frame);
    row->setContentsMargins(24, 12, 24, 20);
    row->addStretch();
    row->addWidget(cancel);
    row->addWidget(confirm);
    // Has to follow addWidget(), which gives the button a parent. A button shown without a parent
    // would open as a window of its own.
    cancel->setVisible(!blocked_);
    // The Enter key and the initial focus go to the button that changes nothing: Cancel for a
    // question, OK if blocked, when Cancel is hidden.
    QPushButton* const harmless = blocked_ ? confirm : cancel;
    harmless->setDefault(true);
    harmless->setFocus();
    return frame;
}

// The index of the match is the enum value, so the array has to keep the order of ProjectKind.
// "SECRET" has index 2, which is secretProject. A kind that isn't found gives the index past the
// end, 4, which is otherProject.
QTConfirmationDialog::ProjectKind QTConfirmationDialog::projectKindCode() const {
    static constexpr const wchar_t* kinds[] = {L"OPEN", L"CLOSED", L"SECRET", L"CONTROLLED"};
    return ProjectKind(std::find(std::begin(kinds), std::end(kinds), projectKind_) - std::begin(kinds));
}

QString QTConfirmationDialog::message() const {
    QString message = blocked_ ? openDocumentsMessage(leave_)
                      : leave_ ? leaveMessage(projectKindCode())
                               : archiveMessage();
    // The label reads the text as HTML, so the name is escaped to appear as typed. replace()
    // doesn't search the inserted name again, so a `%1` in it stays.
    return message.replace("%1", Ks::toQString(projectName_).toHtmlEscaped());
}

void QTConfirmationDialog::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton)
        grabbedAt_ = event->position().toPoint();
}

// Keeps the grabbed point under the pointer: if it is (40, 10) in the dialog and the pointer is
// now at (540, 310) on the screen, the dialog moves to (500, 300).
void QTConfirmationDialog::mouseMoveEvent(QMouseEvent* event) {
    if (grabbedAt_)
        move(event->globalPosition().toPoint() - *grabbedAt_);
}

// Releasing another button during a drag doesn't end it.
void QTConfirmationDialog::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton)
        grabbedAt_.reset();
}

}  // namespace Ku
