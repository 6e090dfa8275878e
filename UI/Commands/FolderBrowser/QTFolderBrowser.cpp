#include "UI/Commands/FolderBrowser/QTFolderBrowser.h"

#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Framework/UIOptionGroups.h"
#include "UI/Client/Styles/QTStyleSheetMgr.h"
#include "UI/Client/Styles/ToolbarFramework.h"
#include "UI/Commands/Support/Resources.h"

#include <QtGui/QCloseEvent>
#include <QtWidgets/QScrollBar>

#include <chrono>

namespace Ku {

using namespace Ks::CloudBrowser;

std::map<const QTFolderBrowser*, bool> QTFolderBrowser::s_running;
tbb::spin_rw_mutex QTFolderBrowser::s_runningDialogsMutex;
bool QTFolderBrowser::s_bLastIncludeDrawings = true;
bool QTFolderBrowser::s_bLastReplaceAllInstances = false;

QTFolderBrowser::QTFolderBrowser(QWidget* parent, bool showSamples, bool showLocal, QTFolderBrowserInfo info)
    : QTFrameWindow(parent),
      m_ignoreEventsSince(clock()),
      m_localRoot(std::move(info.localRoot)),
      m_localRootName(std::move(info.localRootName)),
      m_bShowSamples(showSamples),
      m_bShowLocal(showLocal) {
    withTheme(this, [this] {
        setStyleSheet(QTStyleSheetMgr::compile(Commands::Resources::SaveAsStyle()->asHString(), "SaveDlg"));
    });
    Ks::OnlineStatusEventSource::get()->subscribe(this);
    Ks::LocalServiceEventSource::get()->subscribe(this);
    addThisToRunning();
    checkOffline();
}

QTFolderBrowser::~QTFolderBrowser() {
    removeThisFromRunning();
    // Editors that are still open end with the widgets, after this part of the dialog.
    for (QTEditDelegate* delegate : {m_folderEditDelegate.data(), m_treeEditDelegate.data()}) {
        if (delegate)
            delegate->disconnect(this);
    }
    // The table tells of its rows' end when they are no longer known here.
    if (m_folderTable)
        m_folderTable->model()->disconnect(this);
}

void QTFolderBrowser::withTheme(const QObject* owner, const std::function<void()>& dress) {
    using ToolbarFramework::Utility::UIRefreshNotifier;
    connect(UIRefreshNotifier::get(), &UIRefreshNotifier::uiRefreshed, owner, dress);
    dress();
}

// Open dialogs.

void QTFolderBrowser::addThisToRunning() const {
    const tbb::spin_rw_mutex::scoped_lock lock(s_runningDialogsMutex, true);
    s_running[this] = true;
}

void QTFolderBrowser::removeThisFromRunning() const {
    const tbb::spin_rw_mutex::scoped_lock lock(s_runningDialogsMutex, true);
    s_running.erase(this);
}

bool QTFolderBrowser::isRunning_noLock(const QTFolderBrowser* browser) {
    return s_running.contains(browser);
}

bool QTFolderBrowser::isRunning() const {
    const tbb::spin_rw_mutex::scoped_lock lock(s_runningDialogsMutex, false);
    return isRunning_noLock(this);
}

void QTFolderBrowser::accept() {
    removeThisFromRunning();
    QTFrameWindow::accept();
}

void QTFolderBrowser::reject() {
    removeThisFromRunning();
    QTFrameWindow::reject();
}

void QTFolderBrowser::closeEvent(QCloseEvent* event) {
    removeThisFromRunning();
    QTFrameWindow::closeEvent(event);
}

void QTFolderBrowser::on_CancelButton_clicked() {
    saveUISize();
    close();
}

void QTFolderBrowser::on_CloseButton_clicked() {
    on_CancelButton_clicked();
}

void QTFolderBrowser::saveUISize() {
    if (!m_bResizableDialog)
        return;
    const QRect place = geometry();
    UIBaseOptionGroup::get()->SaveDialogUIWindowRect(QString("%1,%2,%3,%4")
                                                         .arg(place.x())
                                                         .arg(place.y())
                                                         .arg(place.width())
                                                         .arg(place.height())
                                                         .toStdWString());
}

void QTFolderBrowser::setTitle(QString title) {
    if (m_titleLabel)
        m_titleLabel->setText(title);
    setWindowTitle(title);
    adjustSize();
}

// Online and offline.

void QTFolderBrowser::onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) {
    QMetaObject::invokeMethod(this, "setOffline", Qt::QueuedConnection,
                              Q_ARG(bool, event.to() != Ks::OnlineState::eOnline));
}

void QTFolderBrowser::checkOffline() {
    if (!Ks::OnlineStatusController::get()->isOnline())
        m_bOffline = true;
}

void QTFolderBrowser::setOffline(bool bOffline) {
    if (std::exchange(m_bOffline, bOffline) == bOffline)
        return;
    updateNewFolderButtonState();
    updateNewProjectButtonState(true);
    updateBreadcrumbs();
    updateSaveButtonState();
    onSetOffline(bOffline);
}

/// Others make, rename and close projects while the dialog is open. The user stays where he is.
void QTFolderBrowser::serviceChanged(Ks::LocalServiceEvent& event) {
    const bool concernsProjects =
        event.kind == Ks::LocalServiceEvent::project || event.kind == Ks::LocalServiceEvent::member;
    const auto hub = concernsProjects && !m_bOffline ? Browser::get()->currentTenant() : nullptr;
    if (!hub)
        return;
    hub->groups(whenOpen([this](const Ks::Status& status, const GroupColl& projects) {
        // The user's own new project is about to take its place in the list.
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

// Buttons.

std::int64_t QTFolderBrowser::clock() {
    return std::chrono::duration_cast<std::chrono::milliseconds>(
               std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

bool QTFolderBrowser::ignoreEvents() const {
    return clock() - m_ignoreEventsSince < 1000 || justCreatingProjectOrFolder();
}

void QTFolderBrowser::resetIgnoreEvents() {
    m_ignoreEventsSince = clock();
}

void QTFolderBrowser::updateSaveButtonState() {
    if (m_saveButton)
        m_saveButton->setEnabled(!isWaitingForCreation() && shouldEnableActionButton());
    if (m_dontSaveButton)
        m_dontSaveButton->setEnabled(shouldEnableDontSaveButton());
}

void QTFolderBrowser::updateNewFolderButtonState() {
    if (m_newFolderButton)
        m_newFolderButton->setEnabled(!m_bOffline && !m_activeProjectId.empty() &&
                                      hasPermissionForCurrentFolder(Actions::WRITE_ACTION));
}

void QTFolderBrowser::updateNewProjectButtonState(bool allow) {
    if (!m_newProjectButton)
        return;
    const auto hub = allow && !m_bOffline ? Browser::get()->currentTenant() : nullptr;
    if (hub)
        hub->update();
    m_newProjectButton->setEnabled(hub && hub->canCreateProjects());
}

bool QTFolderBrowser::hasPermissionForCurrentFolder(const Ks::HString& action) {
    const auto folder = getFolder();
    return folder && folder->permission(action);
}

bool QTFolderBrowser::isUseAccessible(const std::shared_ptr<Group>& project) const {
    return project && project->hasAccess();
}

bool QTFolderBrowser::replaceAllInstances() const {
    return m_replaceAllInstancesCheck && m_replaceAllInstancesCheck->isChecked();
}

}  // namespace Ku
