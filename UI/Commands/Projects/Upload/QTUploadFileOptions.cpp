/*
 * Builds the upload dialog and keeps its state in step with the user's choices. Dropped files and
 * files from the file chooser both reach `dragDrop`, which passes them to the files table. Changes
 * in the table, the destination or the parts-only checkbox lead to `followChoice`, which works out
 * the state afresh from the table: top assembly, message, upload button and window height.
 * `followChoice` uses the whole form and the animation, so both must exist before its first call.
 * After acceptance the caller reads the result through `getUploadFiles`, which describes the files
 * in the same way as the checks behind the upload button.
 */
#include "UI/Commands/Projects/Upload/QTUploadFileOptions.h"

#include "Platform/Data/Cloud/Conversion.h"
#include "UI/Client/Styles/QTStyleSheetMgr.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Commands/Projects/Upload/UploadChecks.h"
#include "UI/Commands/Projects/Upload/UploadTeamInvitation.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtCore/QBuffer>
#include <QtCore/QMimeData>
#include <QtCore/QPropertyAnimation>
#include <QtCore/QStandardPaths>
#include <QtGui/QDragEnterEvent>
#include <QtGui/QScreen>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QStyle>

namespace Ku {

namespace {

using Commands::localizedQString;
using Commands::Resources;

// The smallest height suits the dialog without its table. `followChoice` asks for more as soon as
// there are files.
constexpr int dialogWidth = 750, smallestHeight = 503;

// Creates a widget whose object name style sheets can select. Unless the arguments name a parent,
// it has none until a layout or `setWidget`-like call adopts it, so the caller must place it
// somewhere.
template <class Widget, class... Arguments>
Widget* named(const char* objectName, const Arguments&... arguments) {
    auto* const widget = new Widget(arguments...);
    widget->setObjectName(objectName);
    return widget;
}

/// Returns an icon for rich text, in the colours of the theme.
QString imageTag(const QIcon& icon, int size) {
    QBuffer png;
    icon.pixmap(size).save(&png, "PNG");
    return QString(R"(<img width="%1" src="data:image/png;base64,%2">)").arg(size).arg(png.data().toBase64());
}

// `toLocalFile` is empty for a URL that isn't a file, such as a web link, so those are dropped
// here. Folders stay in the list.
FileDialog::Filenames localFiles(const QList<QUrl>& urls) {
    FileDialog::Filenames paths;
    for (const QUrl& url : urls) {
        if (!url.toLocalFile().isEmpty())
            paths.push_back(url.toLocalFile().toStdWString());
    }
    return paths;
}

/// Accepts only a copy, since a file manager deletes the files after a move. Called for all events of a drag,
/// because some file managers use the answer from before the drop.
void acceptCopy(QDropEvent& event) {
    event.setDropAction(Qt::CopyAction);
    event.accept();
}

// Style sheets can select on the dynamic property "error", but Qt doesn't apply them again when a
// property changes, hence the unpolish and polish. A property that was never set reads as false,
// so clearing an unmarked widget does nothing.
void markError(QWidget* widget, bool isError) {
    if (!widget || widget->property("error").toBool() == isError)
        return;
    widget->setProperty("error", isError);
    widget->style()->unpolish(widget);
    widget->style()->polish(widget);
    widget->update();
}

/// Changes all assemblies to parts, since the user has said that there is no assembly among the files.
void takeAsParts(UploadFiles& files) {
    // No file stays top level, but files of other types, such as those that are neither part nor
    // assembly by extension, keep their kind.
    for (UploadFile& file : files) {
        file.isTopLevel = false;
        if (UploadFileTypes::isPartOrAssemblyType(file.fileType))
            file.kind = UploadFileKind::part;
    }
}

}  // namespace

QTUploadFileOptionsDragZone::QTUploadFileOptionsDragZone() {
    setObjectName("dragZone");
    setMinimumHeight(106);
    setAlignment(Qt::AlignCenter);
    setTextFormat(Qt::RichText);
    setAcceptDrops(true);
    connect(this, &QLabel::linkActivated, this, [this](const QString& link) {
        if (link == "#browse")
            Q_EMIT on_selectButton_clicked();
    });
}

void QTUploadFileOptionsDragZone::dragEnterEvent(QDragEnterEvent* event) {
    // Looks at the first 32 URLs, which bounds the conversion for a very large drag. `dropEvent`
    // goes through the full list later. If the event isn't accepted here, Qt sends this label no
    // move or drop events for the drag.
    constexpr int examined = 32;
    if (!localFiles(event->mimeData()->urls().mid(0, examined)).empty())
        acceptCopy(*event);
}

// Needs no check of its own, since Qt sends moves only after `dragEnterEvent` has accepted the
// drag.
void QTUploadFileOptionsDragZone::dragMoveEvent(QDragMoveEvent* event) {
    acceptCopy(*event);
}

void QTUploadFileOptionsDragZone::dropEvent(QDropEvent* event) {
    const auto paths = localFiles(event->mimeData()->urls());
    if (paths.empty())
        return;
    acceptCopy(*event);
    // The signal carries a reference to a local list. A receiver that works after the drop has
    // ended must copy it, as the lambda in `makeDragZone` does.
    Q_EMIT dragDrop(paths);
}

std::shared_ptr<QTUploadFileOptions> QTUploadFileOptions::create(Setup setup) {
    const std::shared_ptr<QTUploadFileOptions> dialog(new QTUploadFileOptions(std::move(setup)));
    dialog->setupUI();
    return dialog;
}

// The base class is initialized first, so `given.parent` is read before `given` is moved from.
QTUploadFileOptions::QTUploadFileOptions(Setup given) : QTFrameWindow(given.parent), setup(std::move(given)) {
    setObjectName("UploadFileOptions");
    setWindowTitle(localizedQString("UploadFileOptionsTitle", "Upload"));
    setStyleSheet(QTStyleSheetMgr::compile(Resources::UploadStyle()->asHString(), "QTUploadFileOptions"));
    setupUi();
    setFixedWidth(dialogWidth);
    setMinimumHeight(smallestHeight);
    resize(dialogWidth, smallestHeight);
    keepHeight(true);
    geometryAnimation = new QPropertyAnimation(this, "geometry", this);
    geometryAnimation->setDuration(120);
    // `followChoice` holds back the invitation while the window changes its height. This call
    // after the end of the animation makes up for that. An animation that is stopped early doesn't
    // emit `finished`, so a restart leads to one late call, not two.
    connect(geometryAnimation, &QPropertyAnimation::finished, this,
            [this] { QTimer::singleShot(450, this, &QTUploadFileOptions::followChoice); });
    followChoice();
}

// ---- the form

void QTUploadFileOptions::setupUi() {
    QVBoxLayout* const column = DialogParts::addHeader(this, windowTitle(), 0, "closeButton");
    // Otherwise the layout could impose its own minimum size on the window and work against the
    // heights that `animateToHeight` sets.
    column->setSizeConstraint(QLayout::SetNoConstraint);
    if (setup.publicShare)
        addWarningRow(column, "sharedFileWarningMsg",
                      localizedQString("PublicShareFileOpenWarningMsg",
                                       "A copy of the shared item will be uploaded to a project so you can "
                                       "open it. Select a project to upload to."));
    if (setup.filesAvailableToUpload)
        addWarningRow(column, "filesAvailableToUploadWarningMsg",
                      localizedQString("filesAvailableToUploadWarningMsg",
                                       "You must first upload the File to make an editable Veltra design."));
    column->addWidget(makeDragZone(), 1);

    auto* const header = new QHBoxLayout;
    column->addLayout(header);
    tableHeaderLabel = named<QLabel>("tableHeaderLabel");
    // `explain` puts file names into this label, and markup in a name must not be interpreted.
    tableHeaderLabel->setTextFormat(Qt::PlainText);
    tableHeaderLabel->setWordWrap(true);
    tableHeaderLabel->hide();
    header->addWidget(tableHeaderLabel, 1);
    partsOnlyCheckbox = named<QCheckBox>("partsOnlyCheckbox");
    partsOnlyCheckbox->hide();
    connect(partsOnlyCheckbox, &QCheckBox::clicked, this, &QTUploadFileOptions::followChoice);
    header->addWidget(partsOnlyCheckbox, 0, Qt::AlignRight);

    fileTableFrame = named<QFrame>("fileTableFrame");
    // `followChoice` compares this hidden state with whether the list is empty, so the frame has
    // to start hidden to match the empty table.
    fileTableFrame->hide();
    auto* const frame = new QHBoxLayout(fileTableFrame);
    frame->setContentsMargins(1, 1, 1, 1);
    filesTable = new UploadFilesTable(setup.types);
    connect(filesTable, &UploadFilesTable::changed, this, &QTUploadFileOptions::followChoice);
    frame->addWidget(filesTable);
    column->addWidget(fileTableFrame, 100);

    destination = new UploadDestination(setup.start, setup.types.reImport);
    connect(destination, &UploadDestination::changed, this, &QTUploadFileOptions::followChoice);
    column->addWidget(destination);
    column->addWidget(makeActions());
}

void QTUploadFileOptions::addWarningRow(QVBoxLayout* column, const char* objectName, const QString& text) {
    auto* const row = new QHBoxLayout;
    auto* const icon = new QLabel;
    icon->setPixmap(Theme::get()->picture("warning", 16));
    row->addWidget(icon);
    row->addWidget(named<QLabel>(objectName, text), 1);
    column->addLayout(row);
}

QWidget* QTUploadFileOptions::makeDragZone() {
    dragZoneFrame = named<QFrame>("dragZoneFrame");
    auto* const row = new QHBoxLayout(dragZoneFrame);
    row->setContentsMargins(24, 8, 8, 8);
    row->setSpacing(24);
    selectButton = DialogParts::addButton(row, "selectButton",
                                          localizedQString("UploadFileOptionsSelectFiles", "Select Files"));
    row->addWidget(named<QLabel>("orText", localizedQString("UploadFileOptionsOrText", "or")));
    auto* const zone = new QTUploadFileOptionsDragZone;
    zone->setText(imageTag(Icons::of(Resources::UploadFileTypes()), 32) + "<br>" +
                  localizedQString("UploadFileOptionsDragDropHere", "Drag and Drop Here"));
    row->addWidget(zone, 1);
    // Queued, since the file manager waits for the end of the drop, and a message may be shown to the user.
    connect(zone, &QTUploadFileOptionsDragZone::dragDrop, this,
            [this](const auto& paths) { QTimer::singleShot(0, this, [=, this] { dragDrop(paths); }); });
    connect(zone, &QTUploadFileOptionsDragZone::on_selectButton_clicked, this,
            &QTUploadFileOptions::on_selectButton_clicked);
    return dragZoneFrame;
}

QWidget* QTUploadFileOptions::makeActions() {
    auto* const frame = named<QFrame>("standardActionsFrame");
    auto* const actionsRow = new QHBoxLayout(frame);
    actionsRow->setContentsMargins(0, 8, 0, 0);
    invitation = new UploadTeamInvitation;
    // `reject` is virtual, so this and the cancel button both run the override below. Following
    // the invitation therefore counts as cancelling, and `isCancelled` returns true.
    connect(invitation, &QTHubOnboardingWidget::click, this, &QDialog::reject);
    actionsRow->addWidget(invitation);
    actionsRow->addStretch();
    connect(DialogParts::addButton(actionsRow, "cancelButton",
                                   localizedQString("UploadFileOptionsCancel", "Cancel")),
            &QPushButton::clicked, this, &QDialog::reject);
    uploadButton = DialogParts::addButton(actionsRow, "uploadButton",
                                          localizedQString("UploadFileOptionsUpload", "Upload"), true);
    return frame;
}

/// The button that gets the keyboard focus: the one for choosing files, or the upload button as soon as it is
/// enabled.
QWidget* QTUploadFileOptions::getQWidget() {
    return uploadButton->isEnabled() ? uploadButton : selectButton;
}

void QTUploadFileOptions::animateToHeight(int wanted) {
    const QRect room = screen()->availableGeometry();
    // Limits the height to the screen first and raises it to the minimum last, so the minimum
    // wins. With 1040 pixels of room, 743 stays 743 and 0 becomes 503. With 700 pixels of room,
    // 743 becomes 700.
    QRect target(0, 0, dialogWidth, std::max(smallestHeight, std::min(wanted, room.height())));
    // Before the dialog is shown there is nothing to animate, and its position is left alone.
    if (!isVisible())
        return resize(target.size());
    target.moveCenter(geometry().center());
    // Keeps the window within the screen vertically. `QRect::bottom` is top plus height minus 1,
    // hence the added 1: with room from 0 to 1039 and a height of 743, the top is at most 297. If
    // the window is higher than the room, the top edge of the screen wins, so the header stays in
    // reach.
    target.moveTop(std::max(room.top(), std::min(target.top(), room.bottom() + 1 - target.height())));
    // A change of direction halfway starts from the height that the window has at this moment.
    geometryAnimation->stop();
    geometryAnimation->setStartValue(geometry());
    geometryAnimation->setEndValue(target);
    geometryAnimation->start();
}

void QTUploadFileOptions::on_selectButton_clicked() {
    // The program may be installed below a folder "appdeploy". The dialog doesn't start there, since the
    // program's own folder has no files to upload.
    const bool isInstallation =
        FileDialogUI::get()->getLastDirectoryOrDefault().find(L"appdeploy") != Ks::IString::npos;
    const QString documents = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    // "*.*" would leave out files without a dot in their names.
    const QString filter = Ks::toQString(setup.types.fileFilter()).replace("(*.*)", "(*)");
    FileDialog::Filenames paths;
    if (FileDialog::getFilenamesForOpen(filter.toStdWString(), paths,
                                        isInstallation ? documents.toStdWString() : L""))
        dragDrop(paths);
}

void QTUploadFileOptions::on_uploadButton_clicked() {
    // The button can be enabled although `findUploadProblem` objects, since `followChoice` ignores
    // the result of `explain`. In that case the click shows the reason again and the dialog stays
    // open.
    if (explain(describedFiles()))
        accept();
}

void QTUploadFileOptions::reject() {
    // The dialog is closed before the event goes out. The event is meant for a new version of an
    // existing item, so uploads of new items send none.
    QTFrameWindow::reject();
    FileUploadCancelEvent event(setup.dmsId);
    if (setup.types.reImport && !setup.dmsId.empty())
        UploadFilesSource::get()->fireFileUploadCancel(event);
}

// ---- the files

void QTUploadFileOptions::dragDrop(const FileDialog::Filenames& pathList) {
    filesTable->add(pathList);
    // The focus is set after adding, because `getQWidget` goes by whether the upload button is
    // enabled at that moment.
    getQWidget()->setFocus();
}

bool QTUploadFileOptions::isPartsOnly() const {
    // Hiding the checkbox doesn't uncheck it. If the user checks it and then adds a file that is
    // certainly an assembly, the checkbox disappears and its old check mark must not count any
    // more.
    return !partsOnlyCheckbox->isHidden() && partsOnlyCheckbox->isChecked();
}

UploadFiles QTUploadFileOptions::describedFiles() const {
    UploadFiles files = filesTable->files();
    if (isPartsOnly())
        takeAsParts(files);
    return files;
}

UploadFiles QTUploadFileOptions::getUploadFiles() const {
    // The change below affects just the result for the caller. `explain` gets the files without
    // it.
    UploadFiles files = describedFiles();
    // The .zpj file that belongs to a .zam assembly is uploaded as one of its parts.
    if (std::ranges::count(files, L"zam", &UploadFile::fileType) > 0) {
        for (UploadFile& file : files)
            file.kind = file.fileType == L"zpj" ? UploadFileKind::part : file.kind;
    }
    return files;
}

void QTUploadFileOptions::followChoice() {
    UploadFiles files = filesTable->files();
    // Must come before `isPartsOnly`, which depends on whether the checkbox is shown.
    updatePartsOnlyCheckbox(files);
    if (isPartsOnly()) {
        takeAsParts(files);
    } else if (std::ranges::none_of(files, &UploadFile::isTopLevel)) {
        if (const auto top = obviousTopLevel(files)) {
            filesTable->chooseTop(*top);
            // `files` was read before the table learned of the choice, so the copy is brought up
            // to date by hand. The index refers to the order of `files`.
            std::next(files.begin(), *top)->isTopLevel = true;
        }
    }
    // One assembly needs no choice. With parts only the count is 0, because the checkbox is hidden
    // as soon as there is an assembly that `takeAsParts` wouldn't change.
    filesTable->showTopChoices(std::ranges::count(files, UploadFileKind::assembly, &UploadFile::kind) > 1);
    constexpr int heightWithTable = 743;
    // Resizes just when the table appears or disappears, not for each further file. The 0 is
    // raised to the smallest height by `animateToHeight`.
    if (fileTableFrame->isHidden() != files.empty()) {
        fileTableFrame->setHidden(files.empty());
        animateToHeight(files.empty() ? 0 : heightWithTable);
    }
    explain(files);

    const auto isRefused = [this](const auto& file) { return !whyRefused(file, setup.types).isEmpty(); };
    uploadButton->setEnabled(!files.empty() && destination->mayWrite() &&
                             std::ranges::none_of(files, isRefused));
    uploadButton->setToolTip(destination->refusal());
    // While the animation runs, the invitation is left as it is. The timer behind `finished` calls
    // this method again.
    if (geometryAnimation->state() != QAbstractAnimation::Running)
        invitation->offer(files, destination->projectId());
}

void QTUploadFileOptions::updatePartsOnlyCheckbox(const UploadFiles& files) {
    // Collects the extensions that leave open whether a file is an assembly. A file that is an
    // assembly in spite of another extension settles the question, so the checkbox is hidden. For
    // the types abc and xyz, the text begins with ".ABC/.XYZ".
    QStringList types;
    for (const UploadFile& file : files) {
        if (UploadFileTypes::isPartOrAssemblyType(file.fileType))
            types << "." + Ks::toQString(file.fileType).toUpper();
        else if (file.kind == UploadFileKind::assembly)
            return partsOnlyCheckbox->hide();
    }
    types.removeDuplicates();
    partsOnlyCheckbox->setText(
        localizedQString("QTUploadFileOptionsPartsOnly", "{0} files are not assembly files")
            .replace("{0}", types.join('/')));
    partsOnlyCheckbox->setHidden(types.isEmpty() || files.size() == 1);
}

bool QTUploadFileOptions::explain(const UploadFiles& files) {
    const auto problem = findUploadProblem(files, setup.types);
    // An empty set takes away the marks of an earlier problem.
    filesTable->markRed(problem ? problem->files : std::set<Ks::IString>());
    if (problem) {
        // An incomplete choice is cured by adding files, so the drag zone is marked. Other
        // problems concern files in the table.
        showMessage(problem->text, problem->isIncomplete ? dragZoneFrame : fileTableFrame);
        return false;
    }
    const auto top = std::ranges::find_if(files, &UploadFile::isTopLevel);
    QString text;
    if (top != files.end() && files.size() > 1) {
        text = localizedQString("QTUploadFileOptionsUploadedAs",
                                "Assembly {0} will be uploaded as a Veltra Design");
        if (!Ks::CloudService::canConvert(Ks::ToHString(top->fileType)))
            text += localizedQString("QTUploadFileOptionsNotTranslated",
                                     ", but not translated: it is stored as it is");
        // Done last, so that a translation may use the placeholder in either piece of the text.
        text.replace("{0}", Ks::toQString(top->fileName));
    }
    showMessage(text);
    return true;
}

void QTUploadFileOptions::showMessage(const QString& text, QWidget* widget) {
    tableHeaderLabel->setText(text);
    tableHeaderLabel->setHidden(text.isEmpty());
    // The three calls set or clear each mark. Without a widget all of them are cleared, and the
    // text is mere information.
    markError(tableHeaderLabel, widget != nullptr);
    markError(dragZoneFrame, widget == dragZoneFrame);
    markError(fileTableFrame, widget == fileTableFrame);
}

}  // namespace Ku
