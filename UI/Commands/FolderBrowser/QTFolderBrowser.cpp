#include "UI/Commands/FolderBrowser/QTFolderBrowser.h"

#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Styles/QTStyleSheetMgr.h"
#include "UI/Client/Styles/ToolbarFramework.h"
#include "UI/Commands/Support/Resources.h"

#include <QtWidgets/QScrollBar>

#include <chrono>

namespace Ku {

using namespace Ks::CloudBrowser;

bool QTFolderBrowser::s_bLastIncludeDrawings = true;

QTFolderBrowser::QTFolderBrowser(QWidget* parent, bool showSamples, bool showLocal, QTFolderBrowserInfo info)
    : QTFrameWindow(parent), m_bShowSamples(showSamples), m_bShowLocal(showLocal), m_local(std::move(info)) {
    withTheme(this, [this] {
        setStyleSheet(QTStyleSheetMgr::compile(Commands::Resources::SaveAsStyle()->asHString(), "SaveDlg"));
    });
    Ks::OnlineStatusEventSource::get()->subscribe(this);
    Ks::LocalServiceEventSource::get()->subscribe(this);
    Ks::CloudFileStoreEventSource::get()->subscribe(this);
    checkOffline();
}

QTFolderBrowser::~QTFolderBrowser() {
    // Open editors are destroyed together with the widgets, after this part of the dialog. Their signals must
    // not reach it then.
    for (QTEditDelegate* delegate : {m_folderEditDelegate.data(), m_treeEditDelegate.data()}) {
        if (delegate)
            delegate->disconnect(this);
    }
    // The table also removes its rows later, when the map of the rows no longer exists.
    if (m_folderTable)
        m_folderTable->model()->disconnect(this);
}

void QTFolderBrowser::withTheme(const QObject* owner, const std::function<void()>& dress) {
    using ToolbarFramework::Utility::UIRefreshNotifier;
    connect(UIRefreshNotifier::get(), &UIRefreshNotifier::uiRefreshed, owner, dress);
    dress();
}

void QTFolderBrowser::accept() {
    m_bCanceled = false;
    QTFrameWindow::accept();
}

void QTFolderBrowser::done(int result) {
    m_isClosed = true;
    QTFrameWindow::done(result);
}

void QTFolderBrowser::on_CancelButton_clicked() {
    saveUISize();
    close();
}

void QTFolderBrowser::on_CloseButton_clicked() {
    on_CancelButton_clicked();
}

void QTFolderBrowser::setTitle(QString title) {
    if (m_titleLabel)
        m_titleLabel->setText(title);
    setWindowTitle(title);
    adjustSize();
}

// ---- online and offline

void QTFolderBrowser::onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) {
    QMetaObject::invokeMethod(
        this, [this, offline = event.to() != Ks::OnlineState::eOnline] { setOffline(offline); },
        Qt::QueuedConnection);
}

void QTFolderBrowser::checkOffline() {
    if (!Ks::OnlineStatusController::get()->isOnline())
        m_bOffline = true;
}

void QTFolderBrowser::setOffline(bool bOffline) {
    if (std::exchange(m_bOffline, bOffline) == bOffline)
        return;
    updateNewFolderButtonState();
    updateNewProjectButtonState();
    updateBreadcrumbs();
    updateSaveButtonState();
    onSetOffline(bOffline);
}

/// Updates the list when other users create, rename or archive projects. The open folder stays open.
void QTFolderBrowser::serviceChanged(Ks::LocalServiceEvent& event) {
    const bool concernsProjects =
        event.kind == Ks::LocalServiceEvent::project || event.kind == Ks::LocalServiceEvent::member;
    const auto hub = concernsProjects && !m_bOffline ? Browser::get()->currentTenant() : nullptr;
    if (!hub)
        return;
    hub->groups(whenOpen([this](const Ks::Status& status, const GroupColl& projects) {
        // The list isn't updated while the user creates a project in it.
        if (status.isError() || m_path.empty() || isPendingCreateProject(0))
            return;
        m_projects = projects;
        const int scrolled = m_projectTree ? m_projectTree->verticalScrollBar()->value() : 0;
        fillProjects(false);
        if (m_projectTree)
            m_projectTree->verticalScrollBar()->setValue(scrolled);
        updateBreadcrumbs();
        updateSaveButtonState();
        updateNewFolderButtonState();
        updateLabels();
    }));
}

/// A dialog that isn't modal can be open during the switch. Then it shows the projects of the new team.
void QTFolderBrowser::hubSwitched(Ks::CloudFileStoreEvent&) {
    m_path.clear();
    m_datapanelPath.clear();
    m_bUserNavigated = false;
    // Later, since the data panel also has to open the new team, and the dialog begins at its place.
    QMetaObject::invokeMethod(
        this, [this] { initializeProjectList(true, false); }, Qt::QueuedConnection);
}

// ---- buttons

static std::int64_t clock() {
    return std::chrono::duration_cast<std::chrono::milliseconds>(
               std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

bool QTFolderBrowser::ignoreEvents() const {
    return clock() - m_ignoreEventsSince < 1000 || justCreatingProjectOrFolder();
}

void QTFolderBrowser::on_editReallyEnded() {
    blockActionButtons(false);
    m_ignoreEventsSince = clock();
}

void QTFolderBrowser::updateSaveButtonState() {
    if (m_saveButton)
        m_saveButton->setEnabled(!isWaitingForCreation() && shouldEnableActionButton());
}

void QTFolderBrowser::updateNewFolderButtonState() {
    if (m_newFolderButton)
        m_newFolderButton->setEnabled(!m_bOffline && !m_activeProjectId.empty() && getFolder() &&
                                      getFolder()->permission(Actions::WRITE_ACTION));
}

void QTFolderBrowser::updateNewProjectButtonState() {
    if (!m_newProjectButton)
        return;
    const auto hub = !m_bOffline ? Browser::get()->currentTenant() : nullptr;
    if (hub)
        hub->update();
    m_newProjectButton->setEnabled(hub && hub->canCreateProjects());
}

}  // namespace Ku
