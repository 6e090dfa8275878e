/*
 * Turns clicks, double clicks, Enter and selection changes in m_folderTable into actions on files
 * and folders. Ids and the folder flag are read from column 0 of a row, so handlers pass row
 * numbers around rather than cells. One split runs through the handlers: if m_activeProjectId
 * equals localFile, rows are names below the last entry of m_localPath; otherwise their ids are
 * looked up through Browser. selectedItem() stands for a selection of exactly one row, and the
 * path, scroll and open functions do nothing extra without it.
 */
#include "UI/Commands/FolderBrowser/QTFolderBrowser.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/AddInFileEvents.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/Translator.h"
#include "UI/Client/Dialogs/AlertMessage.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QFileInfo>

namespace Ku {

using namespace Ks::CloudBrowser;

namespace {

void warnOfMissingFile(const QString& name) {
    const auto* manager = CommandMgr::getActiveCommandManager(-1);
    AlertMessage::pushAlert(manager ? manager->assetSession() : nullptr,
                            Ks::StatusCode::makeWarning(Commands::localizedString(
                                "GetNimboFileFailed", "Failed to get Nimbo file %1%.", name.toStdWString())));
}

}  // namespace

// Gives one entry per selected row that has a known file; folders and unknown ids are left out.
// With warn set, each unknown id that isn't a folder raises an alert. A click passes true and
// folderSelectionHandled() false, so a click that also changes the selection doesn't warn twice.
QTFolderBrowser::Files QTFolderBrowser::selectedFiles(bool warn) const {
    Files files;
    for (const QTableWidgetItem* item : m_folderTable->selectedItems()) {
        // A selected row can deliver a cell for each column, and only column 0 holds the id.
        if (item->column() != 0)
            continue;
        const Ks::HString id = item->data(folderItemIdRole()).toString().toStdString();
        auto file = Browser::get()->getCachedFileById(id);
        if (!file)
            file = m_waitingFiles.find(id);
        if (file)
            files.push_back(file);
        else if (warn && !isFolder(item->row()))
            warnOfMissingFile(item->text());
    }
    return files;
}

void QTFolderBrowser::on_folderTable_cellClicked(int iRow, int) {
    if (isFolder(iRow))
        return onFolderSelected(nullptr);
    if (m_activeProjectId != localFile) {
        const Files files = selectedFiles(true);
        if (!files.empty())
            onFileSelected(files);
        return;
    }
    if (m_saveButton)
        m_saveButton->setEnabled(canOpenLocalFile(iRow));
}

// Decides by the suffix after the last dot: "part.step" is looked up as "step", then as
// "file.step" by the translators. Folders, missing rows and names without a suffix give an empty
// extension and fail before either lookup.
bool QTFolderBrowser::canOpenLocalFile(int row) const {
    const QTableWidgetItem* const item = m_folderTable->item(row, 0);
    const QString extension = item && !isFolder(row) ? QFileInfo(item->text()).suffix() : QString();
    return !extension.isEmpty() &&
           (Ks::DocumentMgr::get()->documentType(extension.toStdString()) ||
            Ks::TranslatorFileRecognizer().translator((L"file." + extension.toStdWString())));
}

void QTFolderBrowser::on_folderTable_cellDoubleClicked(int iRow, int) {
    if (m_activeProjectId != localFile) {
        if (isFolder(iRow) && !isPendingCreateFolder(iRow))
            switchToFolder(iRow);
        return;
    }
    const QTableWidgetItem* const item = m_folderTable->item(iRow, 0);
    // m_localPath must have an entry here, because back() is called without a check. With "/a" as
    // its last entry, the row "b.txt" gives "/a/b.txt".
    const Ks::IString path = m_localPath.back() + L"/" + (item ? item->text().toStdWString() : L"");
    if (isFolder(iRow))
        return openLocalFolder(path, m_localPath.size());
    if (!canOpenLocalFile(iRow))
        return;
    // The dialog is hidden before the event is fired and is accepted only afterwards.
    setVisible(false);
    Ks::AddInFileEvent event(path);
    Ks::AddInFileEventSource::get()->fireFileOpen(event);
    accept();
}

void QTFolderBrowser::on_folderTable_signalEnterPressedEvent() {
    if (ignoreEvents())
        return;
    if (const QTableWidgetItem* item = selectedItem())
        on_folderTable_cellDoubleClicked(item->row(), 0);
}

void QTFolderBrowser::on_folderTable_signalResizeEvent() {
    scrollToSelectedItem();
}

void QTFolderBrowser::scrollToSelectedItem() {
    if (const QTableWidgetItem* item = selectedItem())
        m_folderTable->scrollToItem(item);
}

// Returns false only for a file outside local mode; an empty selection, a folder, a local row or a
// creation in progress gives true. onFileSelected() also gets an empty list, for example when only
// folders are selected.
bool QTFolderBrowser::folderSelectionHandled(const QItemSelection& selected) {
    if (justCreatingProjectOrFolder())
        return true;
    onFileSelected(selectedFiles(false));
    const QModelIndexList indexes = selected.indexes();
    return indexes.isEmpty() || m_activeProjectId == localFile || isFolder(indexes.front().row());
}

// The result may be a cell of either column, so callers should use only its row. On an empty list
// all_of never runs the lambda, so front() isn't reached there.
QTableWidgetItem* QTFolderBrowser::selectedItem() const {
    const auto items = m_folderTable ? m_folderTable->selectedItems() : QList<QTableWidgetItem*>();
    const bool oneRow =
        std::ranges::all_of(items, [&](const auto* item) { return item->row() == items.front()->row(); });
    return items.isEmpty() || !oneRow ? nullptr : items.front();
}

// True also means that there was nothing to open: no single row is selected, or it is a file. Only
// for a folder does the result come from switchToFolder().
bool QTFolderBrowser::openSelectedFolder() {
    const QTableWidgetItem* const selected = selectedItem();
    return !selected || !isFolder(selected->row()) || switchToFolder(selected->row());
}

// With m_path A > B, a selected folder C gives A > B > C. A selected file, or a folder that the
// lookup doesn't deliver, gives A > B.
QTFolderBrowser::FolderPath QTFolderBrowser::selectedPath() const {
    FolderPath path = m_path;
    const QTableWidgetItem* const selected = selectedItem();
    std::shared_ptr<Folder> folder;
    if (selected && isFolder(selected->row()))
        Browser::get()->getFolderById(getIdFromTableRow(selected->row()).toStdString(), folder);
    if (folder)
        path.push_back(folder);
    return path;
}

bool QTFolderBrowser::isFolder(int row) const {
    const QTableWidgetItem* item = m_folderTable ? m_folderTable->item(row, 0) : nullptr;
    return item && item->data(folderItemIsFolderRole()).toBool();
}

QString QTFolderBrowser::getIdFromTableRow(int row) const {
    const QTableWidgetItem* item = m_folderTable ? m_folderTable->item(row, 0) : nullptr;
    return item ? item->data(folderItemIdRole()).toString() : QString();
}

QTableWidgetItem* QTFolderBrowser::findItemById(const QString& id) const {
    if (m_rowsById.isEmpty() && m_folderTable) {
        // Runs from the last row to the first, because insert() replaces an earlier entry: if two
        // rows share an id, the upper one is kept.
        for (int row = m_folderTable->rowCount() - 1; row >= 0; --row)
            m_rowsById.insert(getIdFromTableRow(row), m_folderTable->item(row, 0));
    }
    return id.isEmpty() ? nullptr : m_rowsById.value(id);
}

}  // namespace Ku
