#include "Platform/Data/Cloud/TranscriptObject.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Commands/FolderBrowser/QTFolderBrowser.h"

#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QDateTime>

namespace Ku {

using namespace Ks::CloudBrowser;
using Commands::localizedString;

namespace {

// Stand for the id of a folder or project that does not exist yet: its name is typed, it is being created.
constexpr const char* typing = "?";
constexpr const char* creating = "??";

bool isPending(const QVariant& id) {
    return id.toString() == typing || id.toString() == creating;
}

}  // namespace

static void noteInRecording(const std::shared_ptr<Folder>& folder) {
    if (folder)
        CommandTranscript::noteNewPlace(Transcript::Object::toPath(folder->id(), Transcript::Object::folder));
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
    const auto* const folder = m_folderTable ? m_folderTable->item(m_newFolderRow, 0) : nullptr;
    return (folder && folder->data(folderNodeIdRole()) == creating) || findItemInTreeById(creating);
}

void QTFolderBrowser::blockActionButtons(bool block) {
    for (QPushButton* button : {m_saveButton.data(), m_dontSaveButton.data()}) {
        if (button)
            button->blockSignals(block);
    }
}

void QTFolderBrowser::on_editReallyEnded() {
    blockActionButtons(false);
    resetIgnoreEvents();
}

void QTFolderBrowser::showCreationFailed(const Ks::IString& title, const Ks::IString& text) {
    // The service's reason says more than a general text: a name that is taken, a missing permission.
    const Ks::IString reason = std::exchange(m_creationError, {});
    MessageBox box;
    box.title(title);
    box.text(reason.empty() ? text : Ks::Strings::sanitizeName(reason) + L"<br><br>" + text);
    box.icon(MessageBox::errorIcon);
    box.show();
}

void QTFolderBrowser::showFolderCreationFailed() {
    showCreationFailed(
        localizedString("dlgSaveFileOptions_FolderCreationFailedTitle", "Folder Creation Failed"),
        localizedString("dlgSaveFileOptions_CouldNotCreateFolder",
                        "The new folder was not created successfully, so the upload was not started. Try "
                        "creating the new folder and uploading again, or create the new folder in the Data "
                        "Panel."));
}

// Folders.

void QTFolderBrowser::on_NewFolderButton_clicked() {
    if (!m_folderTable || m_bShowingMessage || justCreatingProjectOrFolder() || !getFolder())
        return;
    int row = -1;
    const QIcon picture = folderIcon();
    if (!insertItem({}, {}, 0, typing, row, &picture))
        return;
    QTableWidgetItem* item = m_folderTable->item(row, 0);
    item->setFlags(item->flags() | Qt::ItemIsEditable);
    m_newFolderRow = row;
    ++m_newFolderNumber;
    m_folderTable->setCurrentItem(item);
    m_folderTable->editItem(item);
    m_folderTable->scrollToItem(item);
}

void QTFolderBrowser::on_editCommited() {
    if (justCreatingFolder())
        createFolder();
}

void QTFolderBrowser::createFolder() {
    blockActionButtons(true);
    QTableWidgetItem* item = justCreatingFolder() ? m_folderTable->item(m_newFolderRow, 0) : nullptr;
    if (!item || item->data(folderNodeIdRole()) == creating)
        return;
    item->setData(folderNodeIdRole(), creating);
    item->setFlags(item->flags() & ~Qt::ItemIsEditable);
    const Ks::HString name = item->text().toStdString();
    const auto folder = getFolder();
    if (name.empty() || m_bOffline || !folder) {
        m_folderTable->removeRow(std::exchange(m_newFolderRow, -1));
        return;
    }
    folder->createFolder(
        name, whenOpen([this, number = m_newFolderNumber](const Ks::Status& status,
                                                          const std::shared_ptr<Folder>& created) {
            m_creationError = status.isError() ? status.toString() : Ks::IString();
            if (created)
                noteInRecording(created);
            // The user may have gone on to another folder, and be making one there.
            if (number == m_newFolderNumber)
                folderCreated(status.isOk() && created, QString::fromStdString(created ? created->id() : ""));
            else if (status.isError())
                showFolderCreationFailed();
        }));
    updateSaveButtonState();
}

void QTFolderBrowser::folderCreated(bool bSuccess, QString strFolderId) {
    blockActionButtons(false);
    const int row = std::exchange(m_newFolderRow, -1);
    updateSaveButtonState();
    QTableWidgetItem* item = m_folderTable ? m_folderTable->item(row, 0) : nullptr;
    const bool waiting = item && item->data(folderNodeIdRole()) == creating;
    if (!bSuccess) {
        if (waiting)
            m_folderTable->removeRow(row);
        return showFolderCreationFailed();
    }
    // The user may have gone on to another folder.
    if (!waiting)
        return;
    // Its folder's content may have arrived meanwhile, with the new one in it.
    if (findItemById(strFolderId)) {
        m_folderTable->removeRow(row);
        return;
    }
    item->setData(folderNodeIdRole(), strFolderId);
    item->setData(folderItemIdRole(), strFolderId);
    m_rowsById.clear();
    const auto folder = Browser::get()->getCachedFolderById(strFolderId.toStdString());
    if (QTableWidgetItem* time = m_folderTable->item(row, 1); time && folder) {
        time->setText(uiTime(std::uint64_t(folder->lastModified())));
        time->setData(folderItemTimeRole(), qulonglong(folder->lastModified()));
    }
    sort();
    onFolderSelected(folder);
}

// Projects.

void QTFolderBrowser::on_NewProjectButton_clicked() {
    if (!m_projectsItem || !m_projectTree || justCreatingProjectOrFolder())
        return;
    auto* item = new QStandardItem;
    item->setData(typing, folderNodeIdRole());
    m_newProjectRow = 0;
    m_projectsItem->insertRow(0, item);
    m_projectTree->scrollToTop();
    m_projectTree->edit(item->index());
}

void QTFolderBrowser::on_treeEditCommited() {
    if (justCreatingProject())
        createProject();
}

void QTFolderBrowser::createProject() {
    blockActionButtons(true);
    QStandardItem* item = justCreatingProject() ? findItemInTreeById(typing) : nullptr;
    if (!item)
        return;
    item->setData(creating, folderNodeIdRole());
    m_newProjectRow = -1;
    item->setEditable(false);
    const Ks::HString name = item->text().toStdString();
    const auto hub = Browser::get()->currentTenant();
    if (name.empty() || m_bOffline || !hub) {
        m_projectsItem->removeRow(item->row());
        return;
    }
    m_treeEditDelegate->start(item);
    hub->createGroup(name, whenOpen([this](const Ks::Status& status, const std::shared_ptr<Group>& created) {
                         m_creationError = status.isError() ? status.toString() : Ks::IString();
                         if (created)
                             noteInRecording(created->rootFolder());
                         projectCreated(status.isOk() && created,
                                        QString::fromStdString(created ? created->id() : ""));
                     }));
    updateSaveButtonState();
}

void QTFolderBrowser::projectCreated(bool bSuccess, QString strProjectId) {
    blockActionButtons(false);
    QStandardItem* item = findItemInTreeById(creating);
    if (!item)
        return;
    m_treeEditDelegate->stop();
    const auto project = bSuccess ? Browser::get()->getGroupByIdAsync(strProjectId.toStdString()) : nullptr;
    if (!project) {
        m_projectsItem->removeRow(item->row());
        updateSaveButtonState();
        return showCreationFailed(
            localizedString("dlgSaveFileOptions_ProjectCreationFailedTitle", "Project Creation Failed"),
            localizedString("dlgSaveFileOptions_CouldNotCreateProject", "The new project was not created."));
    }
    ++m_availableProjects;
    item->setData(strProjectId, folderNodeIdRole());
    updateSaveButtonState();
    // The list that selections are looked up in has to know it too. A slow service would not tell in time.
    std::vector<std::shared_ptr<Group>> known(m_projects.begin(), m_projects.end());
    known.push_back(project);
    m_projects = GroupColl(std::move(known));
    m_projectsItem->sortChildren(0);
    m_projectTree->scrollTo(item->index(), QAbstractItemView::PositionAtBottom);
    // Who makes a project wants to go on in it.
    slotTreeClick(item->index());
}

// Services for texts.

/// Undoes the escapes of names that were stored as quoted texts.
Ks::HString QTFolderBrowser::repairString(const Ks::HString& text) {
    QString repaired = QString::fromStdString(text);
    repaired.replace("\\\\", "\\").replace("\\\"", "\"");
    return repaired.toStdString();
}

bool QTFolderBrowser::createFolderJson(Ks::JSONNode& node, const Ks::HString& id, const Ks::HString& parentId,
                                       const QString& name, const Ks::HString& base) {
    std::shared_ptr<User> user;
    Browser::get()->getCurrentUser(user);
    node["vd"] = id;
    node["parentVd"] = parentId;
    node["name"] = name.toStdWString();
    node["owner"] = user ? user->displayName() : Ks::IString();
    node["lastModified"] = std::to_wstring(QDateTime::currentMSecsSinceEpoch());
    const Ks::HString address = base + "/folders/api/folders/" + id;
    for (const auto& [rel, href, title] : {std::tuple{"self", address, "Self URI"},
                                           std::tuple{"nodeListing", address + "/nodes", "Node listing"}}) {
        Ks::JSONNode link;
        link["rel"] = rel;
        link["href"] = href;
        link["title"] = title;
        node["links"].push_back(link);
    }
    return true;
}

}  // namespace Ku
