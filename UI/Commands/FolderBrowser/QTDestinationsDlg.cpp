#include "UI/Commands/FolderBrowser/QTDestinationsDlg.h"

#include "Platform/Base/Flags.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/OptionGroups.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Cloud/AddInFileEvents.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Service/DetailsPage.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Dialogs/QtDialogEvents.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Commands/FolderBrowser/ActionTypes.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtCore/QTimer>
#include <QtGui/QKeyEvent>
#include <QtWidgets/QApplication>

namespace Ku {

using namespace Ks::CloudBrowser;
using Commands::localizedQString;
using Commands::localizedString;

namespace {

constexpr QSize openDefault{850, 522}, smallest{750, 522};

Ks::Option<int>& openSize(const char* which, int otherwise) {
    return UIInternalOptionGroup::get()->option<int>(std::string("QTDestinations_Open_") + which, otherwise);
}

/// The path of the folder from which the user has last opened or inserted a design.
std::vector<Ks::HString>& lastPath(QTDestinationsDlg::ActionType action) {
    static std::map<QTDestinationsDlg::ActionType, std::vector<Ks::HString>> paths;
    return paths[action];
}

/// Whether the folder can still be opened. The user may have left its project or switched to another team.
bool isStillThere(const std::vector<Ks::HString>& path) {
    const auto folder = path.empty() ? nullptr : Browser::get()->getCachedFolderById(path.back());
    const auto project = folder && !folder->contentLink().empty() ? folder->group() : nullptr;
    return project && project->hubId() == Browser::get()->currentHubId() && project->hasAccess() &&
           !project->isArchived();
}

/// The address of the folder's web page; empty for a folder outside the hubs.
Ks::IString webAddress(const Folder& folder) {
    const auto project = folder.group();
    const auto hub = project ? project->tenant() : nullptr;
    return hub ? Ks::ToIString(hub->hubUrl() + Ks::Store::folderPagePath(project->id(), folder.urn()))
               : Ks::IString();
}

}  // namespace

std::shared_ptr<QTDestinationsDlg> QTDestinationsDlg::create(ActionType action, QTFolderBrowserInfo info,
                                                             const DocumentCategory& category) {
    // The dialog stays in front of its parent, and is destroyed together with it.
    QWidget* const modal = QApplication::activeModalWidget();
    const QPointer<QTDestinationsDlg> dialog = new QTDestinationsDlg(
        modal ? modal : QApplication::activeWindow(), action, std::move(info), category);
    return {dialog.data(), [dialog](QTDestinationsDlg*) { delete dialog.data(); }};
}

QTDestinationsDlg::QTDestinationsDlg(QWidget* parent, ActionType type, QTFolderBrowserInfo info,
                                     DocumentCategory category)
    : QTFolderBrowser(parent, hasSamples(type), type == eOpenLocal, std::move(info)),
      m_action(type),
      m_category(category) {
    setObjectName("dlgSaveFileOptions");
    setAligment(centered);
    m_bShowFiles = false;
}

/// Offline, a dialog with samples can't show any folder, see `updateFolder`. So the dialog for inserting
/// designs has no samples then. The one for opening designs tells the user to open them elsewhere.
bool QTDestinationsDlg::hasSamples(ActionType action) {
    return action == eOpen || (action == eInsertDocument && Ks::OnlineStatusController::get()->isOnline());
}

QTDestinationsDlg::~QTDestinationsDlg() {
    if (m_action == eCopy && m_includeDrawingsEnabled && m_includeDrawings)
        changeIncludeDrawingsState(m_includeDrawings->isChecked());
    if (m_action == eOpen && m_pages) {
        openSize("Width", openDefault.width())(width());
        openSize("Height", openDefault.height())(height());
    }
}

int QTDestinationsDlg::doModal() {
    build();
    setupUI();
    QTimer::singleShot(0, this, &QTDestinationsDlg::_setupData);
    if (m_action != eCopy || !Ks::TranscriptMgr::get()->replaying())
        return QTFolderBrowser::doModal();
    return DialogParts::replay(
        *this, [this] { return m_saveButton->isEnabled() && !isLoading(); },
        [this] { autoButtonClick("SaveButton"); });
}

// ---- the dialog

void QTDestinationsDlg::build() {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(24, 20, 24, 20);
    column->setSpacing(12);

    m_pages = new QStackedWidget(this);
    m_overlayLabel =
        new QLabel(localizedQString("QTDestinationsDlg_ReceivingData", "Receiving data..."), m_pages);
    m_overlayLabel->setObjectName("infoOverlay");
    m_overlayLabel->setAlignment(Qt::AlignCenter);
    m_overlayLabel->setWordWrap(true);
    m_pages->addWidget(m_overlayLabel);
    auto* browser = new QWidget(m_pages);
    browser->setObjectName("projectsAndFolders");
    m_pages->addWidget(browser);
    column->addWidget(m_pages, 1);
    QPushButton* refresh = nullptr;
    if (hasLocalButton() && uploadsOnTheWeb()) {
        refresh = new QPushButton(this);
        refresh->setObjectName("RefreshButton");
        refresh->setAutoDefault(false);
        connect(refresh, &QPushButton::clicked, this, [this] { updateFolder(); });
    }
    const bool hasGroups = hasSamples(m_action) || m_action == eOpenLocal;
    setupPathSelector(browser,
                      !hasGroups ? localizedQString("dlgSaveFileOptions_Projects", "Project")
                      : refresh  ? QString("Projects")
                                 : QString(),
                      refresh);
    connectEvents();
    m_projectTree->installEventFilter(this);
    m_folderTable->installEventFilter(this);
    connect(m_folderTable->selectionModel(), &QItemSelectionModel::selectionChanged, this,
            [this](const auto& selected) { folderSelectionHandled(selected); });

    auto* options = new QHBoxLayout;
    column->addLayout(options);
    m_whyNot = new QLabel(this);
    m_whyNot->setObjectName("whyNot");
    m_whyNot->setProperty("look", "warning");
    options->addWidget(m_whyNot);
    buildCopyOptions(options);
    if (m_allowCreateCopy) {
        m_createCopy =
            new QCheckBox(localizedQString("dlgSaveFileOptions_CreateCopy", "Create a copy"), this);
        m_createCopy->setObjectName("CreateCopyCheckBox");
        options->addStretch();
        options->addWidget(m_createCopy);
    }
    column->addLayout(buildButtons());
    column->insertLayout(0, buildTitle());

    const bool opens = m_action == eOpen;
    setMinimumSize(opens ? openDefault : smallest);
    resize(opens ? QSize(openSize("Width", openDefault.width())(), openSize("Height", openDefault.height())())
                 : smallest);
}

QLayout* QTDestinationsDlg::buildButtons() {
    auto* row = new QHBoxLayout;
    row->setSpacing(8);
    if (hasLocalButton() && (Ks::Utility::appStreamHasLocalStorageAccess() || uploadsOnTheWeb())) {
        auto* local =
            addButton(row, "LocalOpenButton",
                      uploadsOnTheWeb() ? localizedString(action().uploadKey, "Upload from Veltra Team...")
                                        : localizedString(action().localKey, action().localText));
        connect(local, &QPushButton::clicked, this, &QTDestinationsDlg::openFromThisComputer);
    }
    if (m_action == eReplace) {
        m_replaceAll =
            new QCheckBox(localizedQString("dlgSaveFileOptions_ReplaceAll", "Replace All Instances"), this);
        m_replaceAll->setObjectName("ReplaceAllCheckBox");
        m_replaceAll->setToolTip(
            localizedQString("dlgSaveFileOptions_ReplaceAll_tooltip",
                             "Replaces all identical instances of the selected component in the assembly."));
        row->addWidget(m_replaceAll);
    }
    m_newProjectButton =
        addButton(row, "NewProjectButton", localizedString("dlgSaveFileOptions_NewProject", "New Project"));
    m_newFolderButton =
        addButton(row, "NewFolderButton", localizedString("dlgSaveFileOptions_NewFolder", "New Folder"));
    m_newProjectButton->setVisible(wantToShowNewProjectBtn());
    // Shows the list even if it is still loading, because the user types the project's name into it.
    connect(m_newProjectButton, &QPushButton::clicked, this, [this] { m_pages->setCurrentIndex(1); });
    m_newFolderButton->setVisible(m_wantToAddProjectAndFolder);
    // Not every member of a team has the right to create projects.
    const auto hub = Browser::get()->currentTenant();
    m_newProjectButton->setEnabled(!isOffline() && hub && hub->canCreateProjects());
    updateNewFolderButtonState();
    row->addStretch();
    m_cancelButton = addButton(row, "CancelButton", localizedString("dlgSaveFileOptions_Cancel", "Cancel"));
    m_saveButton =
        addButton(row, "SaveButton",
                  m_customAction ? m_customAction->buttonText : localizedString(action().key, action().text));
    connect(m_saveButton, &QPushButton::clicked, this, &QTDestinationsDlg::choose);
    m_saveButton->setDefault(true);
    m_saveButton->setEnabled(false);
    return row;
}

void QTDestinationsDlg::resizeEvent(QResizeEvent* event) {
    QTFolderBrowser::resizeEvent(event);
    if (m_projectTree)
        m_projectTree->setFixedWidth((width() - 50) / 3);
}

/// When the user chooses a destination, Enter in the project tree has the effect of `m_saveButton`. When he
/// chooses files and the Tab key moves the focus to the table, a row is selected, so that Enter opens it.
bool QTDestinationsDlg::eventFilter(QObject* object, QEvent* event) {
    const auto* const focus = event->type() == QEvent::FocusIn ? static_cast<QFocusEvent*>(event) : nullptr;
    const bool tabbed =
        focus && (focus->reason() == Qt::TabFocusReason || focus->reason() == Qt::BacktabFocusReason);
    if (tabbed && object == m_folderTable && !isDestination() && m_folderTable->selectedItems().isEmpty())
        m_folderTable->selectRow(std::max(0, m_folderTable->currentRow()));
    const auto* const key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event) : nullptr;
    const bool enter = key && (key->key() == Qt::Key_Return || key->key() == Qt::Key_Enter);
    if (!enter || object != m_projectTree || !isDestination() || hasContentError() ||
        !m_saveButton->isEnabled())
        return QTFolderBrowser::eventFilter(object, event);
    choose();
    return true;
}

void QTDestinationsDlg::hideInfoOverlay() {
    // If the list is already visible, a later answer must not take the focus away from a name that the user
    // types.
    if (m_pages->currentIndex() == 1)
        return;
    m_pages->setCurrentIndex(1);
    m_projectTree->setFocus();
}

// ---- the first folder

void QTDestinationsDlg::getLastFolderPath(std::vector<Ks::HString>& ids) {
    if (isStillThere(lastPath(m_action))) {
        ids = lastPath(m_action);
    } else if (!m_folderUrn.empty()) {
        ids = getFolderPath(m_folderUrn);
    } else {
        QTFolderBrowser::getLastFolderPath(ids);
        const auto source = ids.empty() && !m_sourcePrjId.empty()
                                ? Browser::get()->getGroupByIdAsync(m_sourcePrjId)
                                : nullptr;
        // Begins in the project of the items that are copied or moved, unless they are samples, which can't
        // be a destination.
        if (const auto folder = source && fillProjectsFilter(source) ? source->rootFolder() : nullptr)
            ids = {folder->id()};
    }
}

void QTDestinationsDlg::setLastFolderPath(const FolderPath& path) const {
    // The stored path changes only if the user has opened another folder.
    if ((m_action != eOpen && m_action != eInsertDocument) || path.empty() || !m_bUserNavigated)
        return;
    lastPath(m_action).clear();
    for (const auto& folder : path)
        lastPath(m_action).push_back(folder->id());
}

// ---- the choice

void QTDestinationsDlg::reject() {
    tellCancelled();
    QTFolderBrowser::reject();
}

Ks::IString QTDestinationsDlg::getMergedProjectJson() {
    Ks::JSONNode json;
    json["move"] = m_action == eMove;
    if (isCanceled()) {
        json["canceled"] = true;
        return json.toIString();
    }
    const auto folder = getFolder();
    if (!folder || !getProject())
        return L"{}";
    for (const Ks::JSONRef& member : folder->mergedProjectJson().children())
        json[member.name()] = member;
    return json.toIString();
}

// ---- buttons

bool QTDestinationsDlg::hasLocalButton() const {
    return action().localKey && (m_action != eSelect || m_allowLocalSelect);
}

bool QTDestinationsDlg::uploadsOnTheWeb() const {
    return !Ks::Utility::appStreamHasLocalStorageAccess() && action().uploadKey;
}

void QTDestinationsDlg::openFromThisComputer() {
    if (ignoreEvents())
        return;
    if (uploadsOnTheWeb()) {
        if (const auto folder = getFolder())
            Ks::BaseAuth::globalInstance()->openOnWeb(webAddress(*folder));
        return;
    }
    m_callForLocalOpen = true;
    accept();
}

void QTDestinationsDlg::choose() {
    const QTableWidgetItem* selected = selectedItem();
    if (getProjectId() == localFile) {
        if (selected)
            QTFolderBrowser::on_folderTable_cellDoubleClicked(selected->row(), 0);
        return;
    }
    if (ignoreEvents())
        return;
    if (!openSelectedFolder() || !isValidPath())
        return;
    setLastFolderPath(getPath());
    logStart();
    accept();
}

void QTDestinationsDlg::on_folderTable_cellDoubleClicked(int row, int column) {
    if (isDestination() || getProjectId() == localFile || isFolder(row))
        return QTFolderBrowser::on_folderTable_cellDoubleClicked(row, column);
    on_folderTable_cellClicked(row, column);
    if (m_saveButton->isEnabled())
        choose();
}

void QTDestinationsDlg::logStart() const {
    if (m_action != eMove && m_action != eCopy)
        return;
    if (Ks::GeneralOptionGroup::get()->logApphomePerfomance() ||
        qEnvironmentVariable("APPLOG_FOR_PERFORMANCE").compare("YES", Qt::CaseInsensitive) == 0)
        Ks::appLog(Ks::LogType::information,
                   QString(m_action == eMove ? "Selworth :: Move Documents Workflow - Start %1"
                                             : "Selworth :: Copy Documents Workflow - Start %1")
                       .arg(QDateTime::currentDateTime().toString("yyyy-MMM-dd HH:mm:ss.zzz"))
                       .toStdString());
}

void QTDestinationsDlg::tellCancelled() const {
    if (m_items.empty())
        return;
    Ks::JSONNode news;
    news["status"] = "kActionCancel";
    news["files"].makeEmptyArray();
    for (const Ks::JSONRef& item : items().children()) {
        const auto file = Browser::get()->getFileById(item["id"].asHString());
        if (!file)
            continue;
        Ks::JSONNode entry;
        entry["fileId"] = item["id"];
        entry["folderId"] = file->parentFolderUrn();
        news["files"].push_back(entry);
    }
    Aggregator::get()->sendJSEvent("file_update", news.stringify());
}

// ---- replayed scripts

void QTDestinationsDlg::autoButtonClick(const QString& objectName) {
    if (!Ks::TranscriptMgr::get()->replaying())
        KS_BUG(
            "QTDestinationsDlg::autoButtonClick : method should not be called if we are not in replay mode");
    if (auto* button = findChild<QPushButton*>(objectName))
        button->animateClick();
    else
        KS_BUG("QTDestinationsDlg::autoButtonClick : button key provided does not exists in dialog");
}

void QTDestinationsDlg::fetchDialogDetails() const {
    if (!Ks::TranscriptMgr::get()->replaying())
        KS_BUG(
            "QTDestinationsDlg::fetchDialogDetails : method should not be called if we are not in replay "
            "mode");
    const auto flag = [](bool value) { return value ? "true" : "false"; };
    Ks::JSONNode details;
    details["IsIncludeDrawingCheckboxEnabled"] = flag(m_includeDrawingsEnabled);
    details["IsIncludeDrawingCheckboxChecked"] = flag(isIncludeDrawingsChecked());
    details["IncludeDrawingCheckbox_tooltip"] = m_checkboxTooltip;
    QtDialogEvent event("DestinationDialog", details);
    QtDialogEventSource::get()->fireDialogEvent(event);
}

}  // namespace Ku
