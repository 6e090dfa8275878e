#include "UI/Commands/Projects/Upload/QTUploadFileOptions.h"

#include "Platform/Base/Log.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Styles/QTStyleSheetMgr.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Commands/Documents/Save/QTSaveFileDestinationOffline.h"
#include "UI/Commands/FolderBrowser/QTDestinationsDlg.h"
#include "UI/Commands/FolderBrowser/QTPathControl.h"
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
#include <QtWidgets/QHeaderView>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QTableWidget>

namespace Ku {

namespace {

using Commands::localizedQString;
using Commands::Resources;
using Ks::CloudBrowser::Browser;
using Ks::CloudBrowser::Folder;

constexpr int dialogWidth = 750, smallestHeight = 503;

template <class Widget, class... Arguments>
Widget* named(const char* objectName, const Arguments&... arguments) {
    auto* const widget = new Widget(arguments...);
    widget->setObjectName(objectName);
    return widget;
}

/// Hidden until it has something to say, which is never rich text.
QLabel* hint(const char* objectName, const char* look, const QString& text = {}) {
    auto* const label = named<QLabel>(objectName, text);
    label->setTextFormat(Qt::PlainText);
    label->setProperty("look", look);
    label->setWordWrap(true);
    label->hide();
    return label;
}

/// An icon for rich text, in the colours of the theme.
QString imageTag(const QIcon& icon, int size) {
    QBuffer png;
    icon.pixmap(size).save(&png, "PNG");
    return QString(R"(<img width="%1" src="data:image/png;base64,%2">)").arg(size).arg(png.data().toBase64());
}

FileDialog::Filenames localFiles(const QList<QUrl>& urls) {
    FileDialog::Filenames paths;
    for (const QUrl& url : urls) {
        if (!url.toLocalFile().isEmpty())
            paths.push_back(url.toLocalFile().toStdWString());
    }
    return paths;
}

/// After a move, the file manager would remove the files. Some go by what was accepted before the drop.
void acceptCopy(QDropEvent& event) {
    event.setDropAction(Qt::CopyAction);
    event.accept();
}

std::shared_ptr<Folder> folderOf(const Ks::HString& id) {
    std::shared_ptr<Folder> folder;
    Browser::get()->getFolderById(id, folder);
    return folder;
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
    constexpr int examined = 32;
    if (!localFiles(event->mimeData()->urls().mid(0, examined)).empty())
        acceptCopy(*event);
}

void QTUploadFileOptionsDragZone::dragMoveEvent(QDragMoveEvent* event) {
    acceptCopy(*event);
}

void QTUploadFileOptionsDragZone::dropEvent(QDropEvent* event) {
    const auto paths = localFiles(event->mimeData()->urls());
    if (paths.empty())
        return;
    acceptCopy(*event);
    Q_EMIT dragDrop(paths);
}

std::shared_ptr<QTUploadFileOptions> QTUploadFileOptions::create(Setup setup) {
    const std::shared_ptr<QTUploadFileOptions> dialog(new QTUploadFileOptions(std::move(setup)));
    dialog->setupUI();
    return dialog;
}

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
    connect(geometryAnimation, &QPropertyAnimation::finished, this,
            [this] { QTimer::singleShot(450, this, &QTUploadFileOptions::updateHubOnboardingWidget); });
    initLocation();
    setOffline(!Browser::get()->isOnline());
    Ks::OnlineStatusEventSource::get()->subscribe(this);
}

// ---- the form

void QTUploadFileOptions::setupUi() {
    QVBoxLayout* const column = DialogParts::addHeader(this, windowTitle(), 0, "closeButton");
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
    header->addWidget(tableHeaderLabel = hint("tableHeaderLabel", ""), 1);
    header->addWidget(partsOnlyCheckbox = named<QCheckBox>("partsOnlyCheckbox"), 0, Qt::AlignRight);
    partsOnlyCheckbox->hide();
    connect(partsOnlyCheckbox, &QCheckBox::clicked, this, &QTUploadFileOptions::UpdateTable);
    column->addLayout(header);
    column->addWidget(makeTable(), 100);
    column->addWidget(makeLocation());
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
    // Queued: a message about the files must not keep the file manager waiting.
    connect(zone, &QTUploadFileOptionsDragZone::dragDrop, this,
            [this](const auto& paths) { QTimer::singleShot(0, this, [=, this] { dragDrop(paths); }); });
    connect(zone, &QTUploadFileOptionsDragZone::on_selectButton_clicked, this,
            &QTUploadFileOptions::on_selectButton_clicked);
    return dragZoneFrame;
}

QWidget* QTUploadFileOptions::makeTable() {
    filesTable = named<QTableWidget>("filesTable", 0, int(columns));
    filesTable->setSelectionMode(QAbstractItemView::NoSelection);
    filesTable->setEditTriggers(QAbstractItemView::NoEditTriggers);
    filesTable->setTabKeyNavigation(false);
    filesTable->setShowGrid(false);
    filesTable->setWordWrap(false);
    filesTable->verticalHeader()->hide();
    const struct {
        const char *key, *text;
        int width;
    } headers[] = {{"UploadFileOptionsTop", "Top", 56},    {"UploadFileOptionsName", "Name", 0},
                   {"UploadFileOptionsType", "Type", 104}, {"UploadFileOptionsIcon", "   ", 32},
                   {"UploadFileOptionsSize", "Size", 80},  {"UploadFileOptionsRemove", "Remove", 88}};
    QHeaderView* const header = filesTable->horizontalHeader();
    header->setObjectName("sortingHeader");
    for (int i = 0; i < columns; ++i) {
        auto* const item = new QTableWidgetItem(localizedQString(headers[i].key, headers[i].text));
        item->setTextAlignment(Qt::AlignVCenter |
                               (i == topColumn || i == removeColumn ? Qt::AlignHCenter : Qt::AlignLeft));
        filesTable->setHorizontalHeaderItem(i, item);
        header->setSectionResizeMode(i, i == nameColumn ? QHeaderView::Stretch : QHeaderView::Fixed);
        header->resizeSection(i, headers[i].width);
    }
    fileTableFrame = named<QFrame>("fileTableFrame");
    auto* const layout = new QHBoxLayout(fileTableFrame);
    layout->setContentsMargins(1, 1, 1, 1);
    layout->addWidget(filesTable);
    fileTableFrame->hide();
    return fileTableFrame;
}

QWidget* QTUploadFileOptions::makeLocation() {
    auto* const frame = named<QFrame>("changeLocationFrame");
    auto* const column = new QVBoxLayout(frame);
    column->setContentsMargins(0, 4, 0, 0);
    auto* const caption = new QHBoxLayout;
    auto* const label =
        named<QLabel>("locationLabel", localizedQString("UploadFileOptionsUploadingTo", "Location") + ":");
    caption->addWidget(label);
    caption->addWidget(
        locationWarning = hint("locationWarning", "error",
                               localizedQString("QTUploadFileOptions_NoWriteAccessWarning",
                                                "You do not have permission to upload to this location.")),
        1);
    column->addLayout(caption);

    auto* const row = new QHBoxLayout;
    const Theme& theme = *Theme::get();
    locationPath = named<QTPathControl>("locationPath");
    locationPath->setAppearance(theme.color("surface"), theme.color("text"), theme.color("line"), 1, 12,
                                theme.size("control-height"));
    row->addWidget(locationPath, 1);
    changeLocationButton = DialogParts::addButton(
        row, "changeLocationButton", localizedQString("UploadFileOptionsChangeLocation", "Change Location"));
    column->addLayout(row);
    column->addWidget(noProjectLabel =
                          hint("noProjectLabel", "warning",
                               localizedQString("QTUploadFileOptions_NoProjectInstruction",
                                                "No projects available. Create one to save your design.")));
    column->addWidget(demoProjectLabel = hint("demoProjectLabel", "warning"));
    // A new version goes where its item is.
    for (QWidget* part : std::initializer_list<QWidget*>{label, locationPath, changeLocationButton})
        part->setHidden(setup.types.reImport);
    return frame;
}

QWidget* QTUploadFileOptions::makeActions() {
    auto* const frame = named<QFrame>("standardActionsFrame");
    auto* const actionsRow = new QHBoxLayout(frame);
    actionsRow->setContentsMargins(0, 8, 0, 0);
    actionsRow->addWidget(makeHubOnboardingWidget());
    actionsRow->addStretch();
    connect(DialogParts::addButton(actionsRow, "cancelButton",
                                   localizedQString("UploadFileOptionsCancel", "Cancel")),
            &QPushButton::clicked, this, &QDialog::reject);
    uploadButton = DialogParts::addButton(actionsRow, "uploadButton",
                                          localizedQString("UploadFileOptionsUpload", "Upload"), true);
    return frame;
}

/// Return chooses files first, and then uploads them.
QWidget* QTUploadFileOptions::getQWidget() {
    return uploadButton->isEnabled() ? uploadButton : selectButton;
}

void QTUploadFileOptions::animateToHeight(int wanted) {
    const QRect room = screen()->availableGeometry();
    QRect target(0, 0, dialogWidth, std::max(smallestHeight, std::min(wanted, room.height())));
    if (!isVisible())
        return resize(target.size());
    target.moveCenter(geometry().center());
    target.moveTop(std::max(room.top(), std::min(target.top(), room.bottom() + 1 - target.height())));
    geometryAnimation->stop();
    geometryAnimation->setStartValue(geometry());
    geometryAnimation->setEndValue(target);
    geometryAnimation->start();
}

void QTUploadFileOptions::on_selectButton_clicked() {
    // The program's own folder is no place to look for files.
    const bool isInstallation =
        FileDialogUI::get()->getLastDirectoryOrDefault().find(L"appdeploy") != Ks::IString::npos;
    const QString documents = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    // Files without a dot count as all files, too.
    const QString filter = Ks::toQString(setup.types.fileFilter()).replace("(*.*)", "(*)");
    FileDialog::Filenames paths;
    if (FileDialog::getFilenamesForOpen(filter.toStdWString(), paths,
                                        isInstallation ? documents.toStdWString() : L""))
        dragDrop(paths);
}

void QTUploadFileOptions::on_uploadButton_clicked() {
    if (validateFiles())
        accept();
}

void QTUploadFileOptions::reject() {
    QTFrameWindow::reject();
    FileUploadCancelEvent event(setup.dmsId);
    if (setup.types.reImport && !setup.dmsId.empty())
        UploadFilesSource::get()->fireFileUploadCancel(event);
}

void QTUploadFileOptions::onlineStatusChanged(Ks::OnlineStatusChangeEvent&) {
    QTimer::singleShot(0, this, [this] { setOffline(!Browser::get()->isOnline()); });
}

void QTUploadFileOptions::setOffline(bool offline) {
    changeLocationButton->setEnabled(!offline || QTSaveFileDestinationOffline::isInUse());
}

// ---- the destination

void QTUploadFileOptions::initLocation() {
    projectId = Browser::get()->getLastUsedProjectId();
    if (const Ks::JSONNode ids(setup.folderHierarchy); ids.isArray() && ids.size() > 0) {
        projectId = setup.projectGroupId.empty() ? ids[0].asHString() : setup.projectGroupId;
        for (const Ks::JSONRef& id : ids.children()) {
            if (const auto folder = folderOf(id.asHString()))
                folders.push_back(folder);
        }
    } else if (!setup.folderId.empty()) {
        startIn(folderOf(setup.folderId));
    } else {
        initDefaultLocation();
    }
    updateLocation();
}

void QTUploadFileOptions::initDefaultLocation() {
    std::vector<Ks::HString> ids;
    if (Browser::get()->getcurrentPath(ids)) {
        const auto folder = Browser::get()->getCachedFolderById(ids.back());
        locationResolved = folder != nullptr;
        return startIn(folder);
    }
    // The data panel lists the projects: the last one that was used will do, or any.
    for (const auto& project : Browser::get()->getGroupsFromTenant(Browser::get()->currentTenant())) {
        if (!project->isExcluded() &&
            (folders.empty() || project->id() == Browser::get()->getLastUsedProjectId()))
            startIn(project->rootFolder());
    }
}

void QTUploadFileOptions::startIn(const std::shared_ptr<Folder>& folder) {
    folders.clear();
    for (auto each = folder; each; each = each->isRoot() ? nullptr : each->parent())
        folders.insert(folders.begin(), each);
}

void QTUploadFileOptions::on_changeLocationButton_clicked() {
    if (!Browser::get()->isOnline()) {
        QTSaveFileDestinationOffline projects(this, true);
        if (projects.doModal() != 0)
            startIn(projects.rootFolder());
        return updateLocation();
    }
    const auto picker = QTDestinationsDlg::create(QTDestinationsDlg::eSelect);
    picker->setTitle(localizedQString("QTDestinationsDlg_ChangeLocation", "Change Location"));
    picker->wantToAddProjectAndFolder(true);
    if (!folders.empty())
        picker->setFolderUrn(folders.back()->id());
    if (picker->doModal() != 0) {
        startIn(picker->getFolder());
        updateLocation();
        checkProject(picker->getProject().get(), picker->availableProjects());
    }
    raise();
}

void QTUploadFileOptions::updateLocation() {
    if (!folders.empty())
        projectId = folders.back()->projectId();
    locationPath->setPathWithProject(folders, projectId, false);
    const auto project = Browser::get()->getGroupByIdAsync(projectId);
    checkProject(project.get(), project ? 1 : 0);
    updateUploadButton();
    updateHubOnboardingWidget();
}

void QTUploadFileOptions::checkProject(const Group* project, int projectCount) {
    noProjectLabel->setHidden(projectCount > 0);
    demoProjectLabel->setHidden(!project || !project->isDemo() || setup.types.reImport);
    if (project)
        demoProjectLabel->setText(localizedQString(
            "QTUploadFileOptions_DemoProjectWarning",
            "%1% is usually used for trying out project features such as data uploads, project settings, and "
            "so on.\nAlthough you can save your design in %1%, consider using or creating a different "
            "project.",
            Ks::ToIString(project->name())));
    const bool refused = !folders.empty() && !mayWrite();
    locationWarning->setHidden(!refused);
    uploadButton->setToolTip(refused ? locationWarning->text() : QString());
}

bool QTUploadFileOptions::mayWrite() const {
    return !folders.empty() && folders.back()->permission(Ks::CloudBrowser::Actions::WRITE_ACTION);
}

void QTUploadFileOptions::updateUploadButton() {
    const auto isRefused = [this](const auto& entry) { return !warningAbout(entry.second).isEmpty(); };
    uploadButton->setEnabled(!listed.empty() && mayWrite() && std::ranges::none_of(listed, isRefused));
}

Ks::HString QTUploadFileOptions::getMergedProjectJson() const {
    if (folders.empty())
        return {};
    Ks::Status status;
    const Ks::JSONNode json = folders.back()->mergedProjectJson(&status);
    if (status.isOk())
        return json.stringify();
    Ks::appLog(Ks::LogType::error, L"QTUploadFileOptions::getMergedProjectJson(): " + status.toString());
    return {};
}

}  // namespace Ku
