/*
 * Fills the project tree and the folder table, first with what is already known and again when the
 * service answers. A project list goes through `fillProjects`, which rebuilds the tree and then
 * selects a place. Opening a cloud folder ends in `updateFolder`, which requests the content, and
 * `fillFolderContent` puts it into the table. `m_contentRequest` ties an answer to the folder it
 * was requested for, while `m_shownFiles` and `m_shownFolders` save rebuilding an unchanged table.
 * A failure puts a message in place of the table, and its button leads to `tryAgain`. Folders of
 * this computer take a separate path: `openLocalFolder` reads them directly from the disk.
 */
#include "UI/Commands/FolderBrowser/QTFolderBrowser.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/Rows.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Framework/CommandDefinition.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QDir>
#include <QtCore/QSignalBlocker>
#include <QtWidgets/QFileIconProvider>
#include <QtWidgets/QHeaderView>
#include <QtWidgets/QScrollBar>

#include <filesystem>

namespace Ku {

using namespace Ks::CloudBrowser;
using Commands::localizedQString;

// ---- projects

bool QTFolderBrowser::initializeProjectList(bool firstRun, bool fromCache) {
    // Without a current tenant nothing is requested, and the result false lets `tryAgain` show the
    // error. Later failures arrive in `answered` instead.
    const auto hub = Browser::get()->currentTenant();
    if (!hub)
        return false;
    const auto show = [this, firstRun](const GroupColl& projects) {
        m_projects = projects;
        // Hides the message that asks the user to wait.
        if (m_path.empty() && m_folderStack)
            m_folderStack->setCurrentIndex(0);
        firstRun ? fillDataFromAsyncFirstRun() : fillDataFromAsync();
    };
    const auto answered = whenOpen([this, show](const Ks::Status& status, const GroupColl& projects) {
        if (status.isOk())
            return show(projects);
        // Shows the projects that are already known. If there are none, shows an error.
        show(m_projects);
        // Must come after `show`, which may switch the stack back to the table and would hide the
        // message.
        if (m_projects.empty())
            initializeAfterContentError();
    });
    // `groups` with a callback returns the known projects at once and reports the answer later. An
    // empty list isn't shown yet, because it would look like an account without projects.
    if (m_bOffline || fromCache)
        whenOpen(show)(hub->groups());
    else if (const GroupColl known = hub->groups(answered); !known.empty())
        whenOpen(show)(known);
    return true;
}

// While the local folder is active, the tree keeps its rows. The new list is already in
// `m_projects`, where the next `fillProjects` finds it.
void QTFolderBrowser::fillDataFromAsync() {
    if (m_activeProjectId != localFile)
        fillProjects(true);
}

void QTFolderBrowser::fillDataFromAsyncFirstRun() {
    fillProjects(false);
    // The known projects are shown first, and the service's answer later. The answer must not replace a place
    // that the user has opened meanwhile.
    if (m_bUserNavigated || m_activeProjectId == localFile)
        return hideInfoOverlay();
    // `selectLastUsedProject` takes the active project as its first choice if there is no path
    // from the Data Panel, so the demo project has to be set before that call.
    if (const auto project = Browser::get()->getDemoProject())
        setActiveProjectId(project->id());
    hideInfoOverlay();
    selectLastUsedProject();
}

// Also used by `getLastFolderPath`, so that the tree and the search for the last path accept the
// same projects.
bool QTFolderBrowser::fillProjectsFilter(const std::shared_ptr<Group>& project) const {
    return project && project->hasAccess() && canAddGroup(project) && !project->isExcluded();
}

void QTFolderBrowser::fillProjects(bool selectLastUsed) {
    // The tree isn't changed while the user names a new project or folder, or while it is being created.
    if (!m_projectsItem || !m_projectTree || justCreatingProjectOrFolder())
        return;

    const auto add = [](QStandardItem* parent, const Ks::IString& name, const Ks::HString& id) {
        auto* item = new QStandardItem(Ks::toQString(name));
        item->setEditable(false);
        item->setData(QString::fromStdString(id), folderNodeIdRole());
        parent->appendRow(item);
    };
    // Removing the rows also loses the selected entry, which is why the end of this method selects
    // the active project again.
    m_projectsItem->removeRows(0, m_projectsItem->rowCount());
    for (const auto& project : m_projects) {
        if (fillProjectsFilter(project))
            add(m_projectsItem, Ks::ToIString(project->name()), project->id());
    }
    // The order of the two cases matches `setupProjectTree`: if both flags are set, there is a
    // group for samples but none for the local folder.
    if (m_bShowSamples) {
        m_samplesItem->removeRows(0, m_samplesItem->rowCount());
        for (const auto& sample : m_samples) {
            if (sample->kind() == Folder::listed)
                add(m_samplesItem, Ks::ToIString(sample->displayName()), sample->id());
        }
    } else if (m_bShowLocal) {
        m_defaultsItem->removeRows(0, m_defaultsItem->rowCount());
        add(m_defaultsItem, m_local.localRootName, localFile);
    }
    if (m_bShowSamples || m_bShowLocal)
        // Expands only the top level of the tree, because `slotTreeClick` ignores clicks on expanded
        // projects.
        m_projectTree->expandToDepth(0);

    if (m_projectsItem->rowCount() == 0)
        onProjectSelected(nullptr, 0);
    if (selectLastUsed)
        selectLastUsedProject();
    // The service's answer comes later, and must not replace a place that the user has opened meanwhile.
    if (m_bShowLocal && !m_bShowSamples && m_localPath.empty() && !m_bUserNavigated)
        changeSelection(localFile);
    // If the content of a folder couldn't be loaded, the folder stays open.
    else if (m_activeProjectId != localFile && (!m_bContentError || m_path.empty()))
        changeSelection(m_activeProjectId);
    // `changeSelection` returns early if the project is already the active one, so the new row
    // still has to be marked here.
    selectActiveProjectInTable(true);
}

// ---- folders

bool QTFolderBrowser::updateFolder() {
    // 0 means that no answer is awaited. An answer for the former folder is ignored from here on,
    // even if this method returns early.
    m_contentRequest = 0;
    // A sample may have no project, but any other folder is opened only if the first folder of the
    // path belongs to one.
    const auto folder = m_bSamplesSelected || getProject() ? getFolder() : nullptr;
    if (!folder) {
        removeFolderRows();
        return false;
    }
    cleanFolderTable(localizedQString("dlgSaveFileOptions_Wait", "One moment..."));
    updateBreadcrumbs();
    checkOffline();
    if (m_bOffline) {
        if (m_bShowSamples) {
            initializeAfterContentError();
            return false;
        }
        fillFolderContent(folder->files(), folder->folders());
        onFolderChanged();
        return true;
    }

    // Each request gets a new number, stored before the call so that the callback can compare it.
    // If folder A was requested as 7 and then folder B as 8, the late answer for A finds 8 and is
    // dropped.
    m_contentRequest = ++m_lastContentRequest;
    folder->content(whenOpen([this, id = folder->id(), request = m_contentRequest](
                                 const Ks::Status& status, const FileColl&, const FolderColl&, bool) {
        // Ignores the answer if the user has opened another folder or loaded this one again meanwhile.
        if (request != m_contentRequest)
            return;
        m_contentRequest = 0;
        if (status.isError())
            initializeAfterContentError();
        else
            fillFolderContentFromAsync(id);
    }));
    // If nothing is known, the waiting message stays, because an empty folder can't be told from
    // one that isn't loaded yet.
    const FileColl files = folder->files();
    const FolderColl folders = folder->folders();
    if (!files.empty() || !folders.empty())
        fillFolderContent(files, folders);
    onFolderChanged();
    return true;
}

void QTFolderBrowser::fillFolderContentFromAsync(const Ks::HString& id) {
    const auto folder = Browser::get()->getCachedFolderById(id);
    if (!folder)
        return initializeAfterContentError();
    const FileColl files = folder->files();
    const FolderColl folders = folder->folders();
    // An unchanged table isn't rebuilt. The test for a message is needed for empty folders: their
    // lists may equal those shown before, but the waiting message still has to go.
    if (isShowingMessage() || files != m_shownFiles || folders != m_shownFolders)
        fillFolderContent(files, folders);
}

void QTFolderBrowser::fillFolderContent(const FileColl& stored, const FolderColl& folders) {
    if (!m_folderTable)
        return;
    // Keeps the list as the folder stores it, without the waiting files added below. Otherwise the
    // comparison in `fillFolderContentFromAsync` would find a difference whenever files are
    // waiting.
    m_shownFiles = stored;
    const auto current = m_bShowFiles ? getFolder() : nullptr;
    m_waitingFiles = current ? current->waitingFiles() : FileColl();
    std::vector<std::shared_ptr<File>> all(stored.begin(), stored.end());
    // A waiting file that is already stored isn't added twice: stored files a and b with waiting
    // files b and c give a, b and c.
    std::ranges::copy_if(m_waitingFiles, std::back_inserter(all),
                         [&](const auto& file) { return !stored.find(file->id()); });
    std::erase_if(all, [](const auto& file) {
        return Ks::CloudService::CloudFileStore::get()->isBeingConverted(file->id());
    });
    const FileColl files(std::move(all));
    m_shownFolders = folders;
    m_folderTable->setUpdatesEnabled(false);
    // The known content is shown first, and the service's answer later. Remembers the rows that the user has
    // selected in between.
    std::set<QString> chosen;
    // `selectedItems` returns an item for each selected cell, so a row can occur more than once.
    // The set keeps its id once.
    for (const QTableWidgetItem* item : m_folderTable->selectedItems())
        chosen.insert(getIdFromTableRow(item->row()));
    // Removing the rows would also remove the one whose name is being typed. If they stay,
    // `insertItem` updates the rows whose ids it finds.
    if (!justCreatingFolder())
        removeFolderRows();

    // The table is laid out only once, after all rows were added, because this is slow for large folders.
    QSignalBlocker layout(m_folderTable->verticalHeader());
    const QIcon folderPicture = folderIcon();
    for (const auto& folder : folders) {
        // A folder passes its id twice. The second one is the node id, which `switchToFolder`
        // reads to open the row; files are inserted without it.
        const QString id = QString::fromStdString(folder->id());
        insertItem(id, QString::fromStdString(repairString(folder->name())),
                   std::uint64_t(folder->lastModified()), id, folderPicture);
    }

    if (m_bShowFiles)
        insertFiles(files);

    // The header has to send signals again before the table is laid out below.
    layout.unblock();
    sort();
    m_folderTable->doItemsLayout();
    m_folderTable->setUpdatesEnabled(true);
    onFilledFolderContent(files, folders);
    // Looks the rows up by id, so it works although sorting has moved them.
    selectAgain(std::move(chosen));
    m_folderTable->setColumnHidden(1, m_bSamplesSelected);
    m_folderTable->horizontalHeader()->setVisible(!m_bSamplesSelected);
    updateBreadcrumbs();
    updateSaveButtonState();
    updateNewFolderButtonState();
    updateLabels();
}

void QTFolderBrowser::insertFiles(const FileColl& files) {
    // Collects the rows of each user first, so that a user is looked up once and not for every
    // file.
    std::map<Ks::HString, std::map<int, std::uint64_t>> rowsByUser;
    std::map<std::pair<Ks::HString, Ks::HString>, QIcon> pictures;
    for (const auto& file : files) {
        if (!canAddDocument(file))
            continue;
        const auto record = file->record();
        const LastChange last(*record);
        // A reference into the map: a new pair of types starts with a null icon, and the picture
        // loaded for it serves all later files of that pair.
        QIcon& picture = pictures[{record->mimeType, record->subType}];
        if (picture.isNull())
            picture = Icons::fromFile(Ks::toQString(iconPathForFile(*file)));
        const auto time = std::uint64_t(last.time);
        // The row number holds just until the table is sorted, so the user names are filled in
        // within this method, before `fillFolderContent` calls `sort`.
        const int row = insertItem(QString::fromStdString(record->id),
                                   QString::fromStdString(repairString(record->name)), time, {}, picture);
        if (!last.userId.empty())
            rowsByUser[last.userId][row] = time;
    }

    // Samples come with the program, so their tooltips don't tell who has changed them.
    if (m_bSamplesSelected || !Browser::get()->currentTenant())
        return;
    for (const auto& [userId, rows] : rowsByUser) {
        const auto user = Browser::get()->getUserAsync({}, userId);
        const QString name = user ? Ks::toQString(user->displayName()) : QString();
        const QSignalBlocker tooltipsOnly(m_folderTable->model());
        for (const auto& [row, time] : rows) {
            if (!name.isEmpty())
                fillUserName(name, row, time);
        }
    }
}

// Takes each id out of the set when its row is found. With a and b chosen and b gone from the
// folder, a is selected and b remains, which triggers the report below.
void QTFolderBrowser::selectAgain(std::set<QString> ids) {
    for (int row = 0; !ids.empty() && row < m_folderTable->rowCount(); ++row) {
        if (ids.erase(getIdFromTableRow(row)))
            m_folderTable->selectionModel()->select(m_folderTable->model()->index(row, 0),
                                                    QItemSelectionModel::Select | QItemSelectionModel::Rows);
    }
    // Some of the selected items no longer exist, so the derived dialog gets the new selection.
    if (!ids.empty())
        onFileSelected(selectedFiles(false));
}

void QTFolderBrowser::onFilledFolderContent(const FileColl&, const FolderColl&) {
    if (m_folderStack)
        m_folderStack->setCurrentIndex(0);
}

void QTFolderBrowser::initializeAfterContentError() {
    const bool signedIn = Ks::BaseAuth::isGlobalInstanceAuthenticated();
    cleanFolderTable(
        signedIn ? localizedQString("dlgSaveFileOptions_Retry", "Can't open right now. Please try again.")
                 : localizedQString("CyclonMustBeLoggedIn", "You must be logged in to perform this action."));
    // Makes `changeSelection` open the project again even if it is still the active one. Without
    // the flag, clicking it after a failure would do nothing.
    m_bContentError = true;
    if (!m_tryAgainButton)
        return;
    m_tryAgainButton->setText(signedIn ? localizedQString("dlgSaveFileOptions_TryAgain", "Try Again")
                                       : localizedQString("ShareCommand", "Sign In"));
    m_tryAgainButton->show();
}

void QTFolderBrowser::tryAgain() {
    if (!Ks::BaseAuth::isGlobalInstanceAuthenticated()) {
        // The dialog may be destroyed while the command runs, so no member may be used before
        // `self` is checked.
        const QPointer<QTFolderBrowser> self = this;
        if (auto* const signIn = CommandDefinitionMgr::get()->findCommandDefinitionById(L"ShareCommand"))
            signIn->onClicked();
        if (!self || !Ks::BaseAuth::isGlobalInstanceAuthenticated())
            return;
    }
    if (!m_path.empty()) {
        // Cleared before `updateFolder`, which may set it again at once if the folder can't be
        // shown.
        m_bContentError = false;
        updateFolder();
        return;
    }
    cleanFolderTable(localizedQString("dlgSaveFileOptions_Wait", "One moment..."));
    if (!initializeProjectList(true, false))
        initializeAfterContentError();
}

// ---- this computer

void QTFolderBrowser::openLocalFolder(const Ks::IString& path, std::size_t depth) {
    namespace fs = std::filesystem;
    const Ks::IString directory = QDir::cleanPath(Ks::toQString(path)).toStdWString();
    std::error_code error;
    if (!fs::is_directory(Ks::toPath(directory), error)) {
        // The user may click a folder that was deleted meanwhile: the table stays as it is.
        if (depth > 0)
            return;
        m_localPath.clear();
        m_breadcrumbBar->setPathLabels({});
        return cleanFolderTable(
            localizedQString("dlgSaveFileOptions_Retry", "Can't open right now. Please try again."));
    }
    // `depth` is the place of the folder in the path and must not exceed its length. With three
    // folders open, depth 1 keeps the first and puts this one second. `path` may refer to an
    // element that is removed here, so `directory` was made from it earlier.
    m_localPath.resize(depth);
    m_localPath.push_back(directory);
    QStringList names;
    for (const Ks::IString& opened : m_localPath)
        names += Ks::toQString(Ks::ToIString(Ks::toPath(opened).filename()));
    m_breadcrumbBar->setPathLabels(names);

    removeFolderRows();
    m_folderTable->scrollToTop();
    m_folderStack->setCurrentIndex(0);
    const QIcon folderPicture = folderIcon(), filePicture = QFileIconProvider().icon(QFileIconProvider::File);
    int row = 0;
    // With an error code, the iterator doesn't throw but becomes the end. A folder that can't be
    // read gives an empty table, and an error in between keeps the rows read so far.
    for (fs::directory_iterator entry(Ks::toPath(directory), error), end; entry != end;
         entry.increment(error)) {
        const bool isFolder = entry->is_directory(error);
        auto* item = new QTSortableItem(this, isFolder ? folderPicture : filePicture,
                                        Ks::toQString(Ks::ToIString(entry->path().filename())), 0);
        item->setData(folderItemIsFolderRole(), isFolder);
        item->setFlags(item->flags() & ~Qt::ItemIsEditable);
        // The row has to exist before `setItem` can place the item in it.
        m_folderTable->insertRow(row);
        m_folderTable->setItem(row++, 0, item);
    }
    sort();
}

}  // namespace Ku
