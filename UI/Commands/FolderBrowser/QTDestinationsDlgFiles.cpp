/*
 * Decides which projects and files the dialog lists, which rows can be chosen, and when the action
 * button is enabled. Most decisions depend on `m_action` and on whether a filter is set: without
 * one the user picks a folder, with one he picks files. `canAddGroup` relies on the limits that
 * the check of the items has stored, so these must be set before projects are listed. Selections
 * arrive in `onFileSelected`, which keeps the chosen files, dims those that don't fit and updates
 * the button. Going offline dims rows as well, through the same `enableRow`.
 */
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/FileKinds.h"
#include "Platform/Data/Documents/Asset.h"
#include "Platform/Data/Documents/Document.h"
#include "Platform/Data/Documents/EIPMgr.h"
#include "UI/Client/Sessions/ActiveAssetUtils.h"
#include "UI/Commands/FolderBrowser/ActionTypes.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QFileInfo>

namespace Ku {

using namespace Ks::CloudBrowser;
using Commands::localizedQString;

namespace {

// Gives the part of the name after the last dot, without the dot and in its own case:
// "plan.v2.PNG" gives "PNG". Empty if the name has no dot.
Ks::HString endingOf(const File& file) {
    return QFileInfo(QString::fromStdString(file.name())).suffix().toStdString();
}

/// Whether the file is the active design, or the component of it that is being edited in place. Neither can
/// be inserted, since the design would then contain itself.
bool isBeingEdited(const File& file) {
    // Files are compared by lineage id, not by name, so another file with the same name isn't
    // taken for the active design.
    const Ks::Document* const active = ActiveAssetUtils::getActiveDocument();
    const Ks::Asset* const inPlace = Ks::EIPMgr::get()->editingAsset(active);
    return (active && Ks::ToHString(active->lineageId()) == file.id()) ||
           (inPlace && Ks::ToHString(inPlace->document()->lineageId()) == file.id());
}

Ks::HString lowered(const Ks::HString& text) {
    return QString::fromStdString(text).toLower().toStdString();
}

}  // namespace

// The rows are indexed by the values of `ActionType`, so a new action needs its row at the same
// position. The last text is the permission that `shouldEnableActionButton` asks for. It is empty
// for `eSelect`, where that method picks the permission itself, and for `eInsertItem`, which needs
// none.
const QTDestinationsDlg::Action& QTDestinationsDlg::action() const {
    static constexpr const char* select = "dlgSaveFileOptions_Select";
    static constexpr const char* insert = "dlgSaveFileOptions_InsertImage";
    static constexpr Action actions[] = {
        {select, "Select", "dlgSaveFileOptions_LocalSelect", "Select from my computer...",
         "dlgSaveFileOptions_LocalSelectforpennick", ""},
        {"dlgSaveFileOptions_Move", "Move", nullptr, nullptr, nullptr, "WRITE"},
        {"dlgSaveFileOptions_Copy", "Copy", nullptr, nullptr, nullptr, "WRITE"},
        {"dlgSaveFileOptions_Open", "Open", "dlgSaveFileOptions_LocalOpen", "Open from my computer...",
         "dlgSaveFileOptions_LocalOpenforpennick", "READ"},
        {insert, "Insert", "dlgSaveFileOptions_LocalInsert", "Insert from my computer...",
         "dlgSaveFileOptions_LocalInsertforpennick", "READ"},
        {"dlgSaveFileOptions_Local", "Open", "dlgSaveFileOptions_LocalLocalOpen", "Open from my computer...",
         nullptr, "READ"},
        {select, "Select", nullptr, nullptr, nullptr, "READ"},
        {"dlgSaveFileOptions_Replace", "Replace", nullptr, nullptr, nullptr, "READ"},
        {insert, "Insert", nullptr, nullptr, nullptr, "READ"},
        {insert, "Insert", nullptr, nullptr, nullptr, ""},
        {select, "Select", nullptr, nullptr, nullptr, "READ"},
    };
    return actions[m_action];
}

// ---- the content of the lists

void QTDestinationsDlg::setFilter(const Ks::HString& extensions) {
    // The first filter wins: once there are extensions, `isDestination` is false and later calls
    // return here.
    if (extensions.empty() || !isDestination())
        return;
    // Empty parts are skipped, so "png;;jpg" gives "png" and "jpg". The case is kept as given.
    // `eInsert` looks up lower-case endings, so its filter must be in lower case.
    for (const QString& extension : QString::fromStdString(extensions).split(';', Qt::SkipEmptyParts))
        m_filterExtensions.insert(extension.toStdString());
    // Choosing files and copying items exclude each other. Without items, `_setupData` goes
    // straight to listing the projects.
    m_items.clear();
    m_bShowFiles = true;
}

bool QTDestinationsDlg::canAddGroup(const std::shared_ptr<Group>& project) const {
    // A null project is accepted, whatever the limits are. A real one is refused here if another
    // project is the only possible one.
    if (!project || (!m_onlyProjectId.empty() && project->id() != m_onlyProjectId))
        return !project;
    const auto hub = m_requiredServer.empty() ? nullptr : project->tenant();
    // If a server is required, a project without a hub is refused too, since its address can't be
    // compared.
    return m_requiredServer.empty() || (hub && hub->hubUrl() == m_requiredServer);
}

bool QTDestinationsDlg::canAddDocument(std::shared_ptr<File> file) {
    return file && isListed(*file);
}

bool QTDestinationsDlg::isListed(const File& file) const {
    using namespace Ks::CloudFileUtility;
    const Ks::HString type = file.mimeType();
    // For opening, the kind of file decides and the extensions are ignored. The category narrows
    // the list to electronics or mechanical designs. Any other category lists everything except
    // the "file plus" items that the browser doesn't support.
    if (m_action == eOpen) {
        constexpr int electronics = 1, mechanical = 2;
        if (int(m_category) == electronics)
            return isECADFile(type);
        if (int(m_category) == mechanical)
            return isMechanicalDesignFile(type);
        return !isFilePlusItem(type) || Browser::get()->supportManyform();
    }
    Ks::HString extension = file.extension();
    // A missing extension is replaced by the ending of the name, and the case doesn't matter:
    // "Photo.PNG" is looked up as "png".
    if (m_action == eInsert)
        return isImage(type) &&
               m_filterExtensions.contains(lowered(extension.empty() ? endingOf(file) : extension));

    // From here on, foreign electronics files are left out, even if the filter is "*".
    if (isECADFile(type) && !isNativeFile(type))
        return false;
    // The extension known to the cloud comes first, then the one derived from the MIME type. A
    // file with neither isn't listed, even if the filter is "*".
    if (extension.empty())
        extension = Ks::LoquoUtilities::mapMimeTypeToExtension(type);
    if (extension.empty())
        return false;
    const bool isDesign = isDesignFile(type), canBeInserted = isDesign || isFilePlusItem(type);
    switch (m_action) {
        case eSelectDocument:
            // Designs are listed without a look at the filter, and "file plus" items that aren't
            // designs are refused. Other files go on to the check of their extension.
            if (isDesign || isFilePlusItem(type))
                return isDesign;
            break;
        case eReplace:
            return canBeInserted && file.id() != m_replacedId && !isBeingEdited(file);
        case eInsertDocument:
        case eInsertItem:
            return canBeInserted && !isBeingEdited(file);
        case eCustom:
            // `filter` takes a pointer to a file that isn't const, hence the cast.
            // `shared_from_this` needs a file that is owned by a `shared_ptr`, which
            // `canAddDocument` ensures.
            return !m_customAction ||
                   (isDesign &&
                    m_customAction->filter(std::const_pointer_cast<File>(file.shared_from_this())));
        case eSelect:
            if (m_filterExtensions.contains("*"))
                return true;
            break;
        default:
            break;
    }
    // "others" says nothing about the format, so the ending of the name is used: "notes.txt" is
    // then looked up as "txt". Without an ending, "others" itself is looked up.
    if (extension == "others" && !endingOf(file).empty())
        extension = endingOf(file);
    return m_filterExtensions.contains(extension);
}

void QTDestinationsDlg::initializeAfterContentError() {
    QTFolderBrowser::initializeAfterContentError();
    // Errors while online keep what the base class shows. Offline, the user is pointed to what he
    // can still do.
    if (!isOffline())
        return;
    if (m_action == eOpen)
        cleanFolderTable(localizedQString(
            "dlgSaveFileOptions_OfflineOpen",
            "Veltra is currently offline.  Open cached designs from the data panel or open a design "
            "from your computer."));
    else if (m_action == eInsert)
        cleanFolderTable(localizedQString(
            "dlgSaveFileOptions_OfflineInsertImage",
            "Veltra is currently offline.  You can still insert an image from your computer."));
}

void QTDestinationsDlg::onSetOffline(bool offline) {
    // Back online, a folder that failed to load is loaded again. In the other cases the rows stay
    // and only their state changes. The list of local files doesn't depend on the connection.
    if (!offline && hasContentError())
        updateFolder();
    else if (getProjectId() != localFile)
        dimMissingFiles();
    updateLabels();
}

void QTDestinationsDlg::onFilledFolderContent(const FileColl& files, const FolderColl& folders) {
    // New users see a hint instead of an empty table.
    const bool isNewcomer = files.empty() && folders.empty() && m_projects.count() < 3;
    if (isNewcomer && m_action == eOpen)
        return cleanFolderTable(localizedQString("dlgSaveFileOptions_ExploreOpen",
                                                 "Explore sample designs or open one from your computer."));
    if (isNewcomer && m_action == eInsert)
        return cleanFolderTable(
            localizedQString("dlgSaveFileOptions_ExploreInsertImage",
                             "Images uploaded to your project will appear here, or insert one from your "
                             "computer."));
    // This counts the rows of the table instead of looking at `files`, so a folder that contains
    // just subfolders doesn't get this text.
    if (!isDestination() && m_folderTable->rowCount() == 0)
        return cleanFolderTable(localizedQString("dlgSaveFileOptions_NothingToChoose",
                                                 "There is nothing here that you can choose."));
    // `findCompanions` gets this list later. The accepted ids belong to the previous folder and
    // must go: `dimSelectedFiles` does nothing while there are any, so the new rows would never be
    // dimmed.
    m_folderFiles = files;
    if (m_customAction)
        m_customAction->acceptedIds.clear();
    dimMissingFiles();
    QTFolderBrowser::onFilledFolderContent(files, folders);
}

// ---- the selection

bool QTDestinationsDlg::shouldEnableActionButton() const {
    // Files of this computer have no cloud permissions. What counts is whether the selected row
    // can be opened.
    if (getProjectId() == localFile) {
        const QTableWidgetItem* const selected = selectedItem();
        return selected && canOpenLocalFile(selected->row());
    }
    Ks::HString needed = action().permission;
    // Putting something into a folder needs the right to write, while choosing a file from it
    // needs just the right to read.
    if (m_action == eSelect)
        needed = isDestination() ? Actions::WRITE_ACTION : Actions::READ_ACTION;
    else if (m_customAction && m_customAction->changesFiles)
        needed = Actions::WRITE_ACTION;
    const auto folder = getPath().empty() ? nullptr : getPath().back();
    const bool allowed = needed.empty() || (folder && folder->permission(needed));
    // With a permission needed and no folder open, the button stays disabled. When choosing files,
    // at least one must be selected too.
    return allowed && (isDestination() || !m_files.empty());
}

void QTDestinationsDlg::onFileSelected(const Files& files) {
    if (!isDestination())
        m_files = files;
    // `dimSelectedFiles` reads the first file, so an empty selection must take the other branch.
    if (m_customAction && m_customAction->findCompanions)
        files.empty() ? resetDimmedFiles() : dimSelectedFiles(files);
    updateSaveButtonState();
}

void QTDestinationsDlg::onFolderSelected(std::shared_ptr<Folder>) {
    // Selecting a folder counts as selecting no file, which also enables the dimmed files again.
    onFileSelected({});
}

void QTDestinationsDlg::onFolderChanged() {
    m_files.clear();
    updateSaveButtonState();
}

void QTDestinationsDlg::updateLabels() {
    // Only a missing right to a destination is explained. When choosing files, the button is also
    // disabled just because nothing is selected yet, which needs no explanation.
    const bool refused = isDestination() && !shouldEnableActionButton();
    m_whyNot->setText(
        refused ? localizedQString("dlgSaveFileOptions_ReadOnlyPlace",
                                   "You can't change this project. Choose another one.")
        : !isDestination() && isOffline()
            ? localizedQString("dlgSaveFileOptions_OnlyHere",
                               "You are working offline. Only what is on this computer can be chosen.")
            : QString());
}

void QTDestinationsDlg::dimSelectedFiles(const Files& files) {
    std::set<Ks::HString>& accepted = m_customAction->acceptedIds;
    // The ids stay those for the file that was selected first. Adding a second file doesn't
    // compute them again; that happens after the selection has been emptied.
    if (!accepted.empty())
        return;
    m_customAction->findCompanions(m_folderFiles, files.front(), accepted);
    for (int row = 0; row < m_folderTable->rowCount(); ++row) {
        // The first file needs its own id in the set too, or its row would be disabled as well.
        // Folders stay enabled so that the user can still open them.
        if (!isFolder(row) && !accepted.contains(getIdFromTableRow(row).toStdString()))
            enableRow(row, false);
    }
}

void QTDestinationsDlg::resetDimmedFiles() {
    if (m_customAction->acceptedIds.empty())
        return;
    // With the set empty, the next selection is matched against its own first file.
    m_customAction->acceptedIds.clear();
    for (int row = 0; row < m_folderTable->rowCount(); ++row)
        enableRow(row, true);
}

void QTDestinationsDlg::dimMissingFiles() {
    const auto* const store = Ks::CloudService::CloudFileStore::get();
    for (int row = 0; row < m_folderTable->rowCount(); ++row) {
        // Online, each file is enabled. Offline, a file needs an entry in the local store. Folders
        // aren't touched.
        if (!isFolder(row))
            enableRow(row, !isOffline() || store->fileById(getIdFromTableRow(row).toStdString()));
    }
}

void QTDestinationsDlg::enableRow(int row, bool enabled) {
    for (int column = 0; column < m_folderTable->columnCount(); ++column) {
        // Setting the same flags again would also update the table, which is slow with thousands of rows.
        QTableWidgetItem* const cell = m_folderTable->item(row, column);
        // `item` returns null for a cell that was never filled. `setFlag` changes this one flag,
        // so the others, such as being selectable, are kept.
        if (cell && cell->flags().testFlag(Qt::ItemIsEnabled) != enabled)
            cell->setFlags(cell->flags().setFlag(Qt::ItemIsEnabled, enabled));
    }
}

}  // namespace Ku
