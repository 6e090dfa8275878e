#include "Platform/Data/Cloud/TranscriptObject.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Commands/FolderBrowser/QTFolderBrowser.h"

#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku {

using namespace Ks::CloudBrowser;
using Commands::localizedString;

namespace {

// Used instead of the id of a folder or project that doesn't exist yet: while the user types its name, and
// while it is being created.
constexpr const char* typing = "?";
constexpr const char* creating = "??";

bool isPending(const QVariant& id) {
    return id.toString() == typing || id.toString() == creating;
}

}  // namespace

static void noteInRecording(const std::shared_ptr<Folder>& folder) {
    if (folder)
        CommandTranscript::noteNewPlace(
            Transcript::Object::toPath(folder->id(), Transcript::Object::folder, true));
}

bool QTFolderBrowser::isPendingCreateFolder(int row) const {
    const auto* item = m_folderTable ? m_folderTable->item(row, 0) : nullptr;
    return item && isPending(item->data(folderNodeIdRole()));
}

bool QTFolderBrowser::isPendingCreateProject(int row) const {
    const auto* item = m_projectsItem ? m_projectsItem->child(row) : nullptr;
    return item && isPending(item->data(folderNodeIdRole()));
}

bool QTFolderBrowser::justCreatingProjectOrFolder() const {
    return justCreatingProject() || justCreatingFolder();
}

bool QTFolderBrowser::isWaitingForCreation() const {
    return m_newFolder.data(folderNodeIdRole()) == creating || findItemInTreeById(creating);
}

void QTFolderBrowser::blockActionButtons(bool block) {
    for (QPushButton* button : {m_saveButton.data(), m_dontSaveButton.data()}) {
        if (button)
            button->blockSignals(block);
    }
}

/// Shows the service's reason before the general text, for example that the name is taken or a permission is
/// missing.
static void showCreationFailed(const Ks::IString& title, const Ks::IString& text, const Ks::Status& status) {
    const Ks::IString reason = status.isError() ? status.toString() : Ks::IString();
    MessageBox::error(reason.empty() ? text : Ks::Strings::sanitizeName(reason) + L"<br><br>" + text, title);
}

void QTFolderBrowser::showFolderCreationFailed(const Ks::Status& status) {
    showCreationFailed(
        localizedString("dlgSaveFileOptions_FolderCreationFailedTitle", "Folder Creation Failed"),
        localizedString("dlgSaveFileOptions_CouldNotCreateFolder",
                        "The new folder was not created successfully, so the upload was not started. Try "
                        "creating the new folder and uploading again, or create the new folder in the Data "
                        "Panel."),
        status);
}

// ---- folders

void QTFolderBrowser::on_NewFolderButton_clicked() {
    if (!m_folderTable || isShowingMessage() || justCreatingProjectOrFolder() || !getFolder())
        return;
    const int row = insertItem({}, {}, 0, typing, folderIcon());
    QTableWidgetItem* item = m_folderTable->item(row, 0);
    item->setFlags(item->flags() | Qt::ItemIsEditable);
    m_newFolder = m_folderTable->model()->index(row, 0);
    m_folderTable->setCurrentItem(item);
    m_folderTable->editItem(item);
    m_folderTable->scrollToItem(item);
}

void QTFolderBrowser::createFolder() {
    if (!justCreatingFolder())
        return;
    blockActionButtons(true);
    QTableWidgetItem* item = m_folderTable->item(m_newFolder.row(), 0);
    if (item->data(folderNodeIdRole()) == creating)
        return;
    item->setData(folderNodeIdRole(), creating);
    item->setFlags(item->flags() & ~Qt::ItemIsEditable);
    const Ks::HString name = item->text().toStdString();
    const auto folder = getFolder();
    if (name.empty() || m_bOffline || !folder) {
        m_folderTable->removeRow(m_newFolder.row());
        return;
    }
    folder->createFolder(name, whenOpen([this, place = m_newFolder](const Ks::Status& status,
                                                                    const std::shared_ptr<Folder>& created) {
                             noteInRecording(created);
                             folderCreated(place, status, created);
                         }));
    updateSaveButtonState();
}

void QTFolderBrowser::folderCreated(const QPersistentModelIndex& place, const Ks::Status& status,
                                    const std::shared_ptr<Folder>& folder) {
    blockActionButtons(false);
    const QString id = folder ? QString::fromStdString(folder->id()) : QString();
    // The row is gone if the user has opened another folder. If the service's list has arrived before this
    // answer, the new folder already has a second row.
    const bool isNews = folder && place.isValid() && !findItemById(id);
    if (isNews) {
        QTableWidgetItem* const item = m_folderTable->item(place.row(), 0);
        item->setData(folderNodeIdRole(), id);
        item->setData(folderItemIdRole(), id);
        m_rowsById.clear();
        // Adds no row, but updates this one, which has the id now.
        insertItem(id, item->text(), std::uint64_t(folder->lastModified()), id, {});
        sort();
    } else if (place.isValid()) {
        m_folderTable->removeRow(place.row());
    }
    updateSaveButtonState();
    if (!folder)
        showFolderCreationFailed(status);
    else if (isNews)
        onFolderSelected(folder);
}

// ---- projects

void QTFolderBrowser::on_NewProjectButton_clicked() {
    if (!m_projectsItem || !m_projectTree || justCreatingProjectOrFolder())
        return;
    auto* item = new QStandardItem;
    item->setData(typing, folderNodeIdRole());
    m_projectsItem->insertRow(0, item);
    m_projectTree->scrollToTop();
    m_projectTree->edit(item->index());
}

void QTFolderBrowser::createProject() {
    if (!justCreatingProject())
        return;
    blockActionButtons(true);
    QStandardItem* item = findItemInTreeById(typing);
    if (!item)
        return;
    item->setData(creating, folderNodeIdRole());
    item->setEditable(false);
    const Ks::HString name = item->text().toStdString();
    const auto hub = Browser::get()->currentTenant();
    if (name.empty() || m_bOffline || !hub) {
        m_projectsItem->removeRow(item->row());
        // The service's list may have arrived while the user was typing.
        fillProjects(false);
        return;
    }
    m_treeEditDelegate->start(item);
    hub->createGroup(name, whenOpen([this](const Ks::Status& status, const std::shared_ptr<Group>& created) {
                         if (created)
                             noteInRecording(created->rootFolder());
                         projectCreated(status, created);
                     }));
    updateSaveButtonState();
}

void QTFolderBrowser::projectCreated(const Ks::Status& status, const std::shared_ptr<Group>& project) {
    blockActionButtons(false);
    QStandardItem* item = findItemInTreeById(creating);
    if (!item)
        return;
    m_treeEditDelegate->stop();
    if (!project) {
        m_projectsItem->removeRow(item->row());
        fillProjects(false);
        updateSaveButtonState();
        return showCreationFailed(
            localizedString("dlgSaveFileOptions_ProjectCreationFailedTitle", "Project Creation Failed"),
            localizedString("dlgSaveFileOptions_CouldNotCreateProject", "The new project was not created."),
            status);
    }
    item->setData(QString::fromStdString(project->id()), folderNodeIdRole());
    updateSaveButtonState();
    // Adds the project to the list, so that it can be opened at once. The service's own list, which will
    // contain it too, may arrive later.
    std::vector<std::shared_ptr<Group>> known(m_projects.begin(), m_projects.end());
    known.push_back(project);
    m_projects = GroupColl(std::move(known));
    m_projectsItem->sortChildren(0);
    m_projectTree->scrollTo(item->index(), QAbstractItemView::PositionAtBottom);
    // Opens the new project, because the user probably wants to use it.
    slotTreeClick(item->index());
}

// ---- texts

/// Removes the escape characters of JSON, in case a name was stored with them. This program stores names
/// without them.
Ks::HString QTFolderBrowser::repairString(const Ks::HString& text) {
    QString repaired = QString::fromStdString(text);
    repaired.replace("\\\\", "\\").replace("\\\"", "\"");
    return repaired.toStdString();
}

}  // namespace Ku
