#pragma once

#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Service/LocalService.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Dialogs/QTFrameWindow.h"
#include "UI/Commands/FolderBrowser/QTEditDelegate.h"
#include "UI/Commands/FolderBrowser/QTPathControl.h"
#include "UI/Commands/FolderBrowser/Sortable.h"
#include "UI/Commands/Widgets/ElideLabel.h"

#include <QtCore/QCoreApplication>
#include <QtCore/QHash>
#include <QtCore/QItemSelection>
#include <QtCore/QPointer>
#include <QtGui/QStandardItemModel>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QCheckBox>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QStackedWidget>
#include <QtWidgets/QTreeView>

#include <tbb/spin_rw_mutex.h>

namespace Ks {
class ImageSetResource;
}

namespace Ku {

/// Base of the dialogs in which a place is chosen: a project of the hub and a folder in it, a sample, or a
/// place on this computer. It lists, navigates and creates; derived dialogs build the frame around its path
/// selector, then call `connectEvents` and `initializeProjectList`.
///
/// Qt connects the slots named on_<object name>_<signal> once, when `setupUI` finishes the dialog.
class QTFolderBrowser : public QTFrameWindow,
                        public Sortable,
                        public Ks::OnlineStatusEventSite,
                        public Ks::LocalServiceEventSite {
    Q_OBJECT
public:
    using File = Ks::CloudBrowser::File;
    using Folder = Ks::CloudBrowser::Folder;
    using Group = Ks::CloudBrowser::Group;
    using Files = std::vector<std::shared_ptr<File>>;
    /// Root folder first.
    using FolderPath = std::vector<std::shared_ptr<Folder>>;
    using FileColl = Ks::CloudBrowser::Collection<File>;
    using FolderColl = Ks::CloudBrowser::Collection<Folder>;
    using GroupColl = Ks::CloudBrowser::Collection<Group>;
    using QTFolderBrowserInfo = Ks::CloudBrowser::AggregatorUIHelperInterface::QTFolderBrowserInfo;

    /// The project id that stands for this computer.
    static constexpr const char* localFile = "LocalFile";

    explicit QTFolderBrowser(QWidget* parent = nullptr, bool showSamples = false, bool showLocal = false,
                             QTFolderBrowserInfo info = {});
    ~QTFolderBrowser() override;

    /// Whether nothing was confirmed.
    bool isCanceled() const { return m_bCanceled; }
    /// How many projects are offered.
    int availableProjects() const { return m_availableProjects; }
    FolderPath getPath() const { return m_path; }
    const Ks::HString& getProjectId() const { return m_activeProjectId; }
    bool isOffline() const { return m_bOffline; }
    bool replaceAllInstances() const;

    /// Adds the entry in a row to the path on this computer, when that leads to a directory.
    void appendLocalPath(int row);
    void setTitle(QString title);
    /// What the next dialog proposes for drawings.
    static void changeIncludeDrawingsState(bool include) { s_bLastIncludeDrawings = include; }
    static bool lastReplaceAllInstances() { return s_bLastReplaceAllInstances; }
    static bool lastIncludeDrawings() { return s_bLastIncludeDrawings; }

    /// The project and the folder that are open; null when there is none.
    virtual std::shared_ptr<Group> getProject();
    virtual std::shared_ptr<Folder> getFolder();

    /// Whether files of this kind are opened by some module. The extension has its dot.
    bool checkisAddInFile(const Ks::IString& extension) const;
    /// The same for a row that shows an entry of this computer.
    bool canOpenLocalFile(int row) const;

    /// Describes a folder for other modules.
    static bool createFolderJson(Ks::JSONNode& node, const Ks::HString& id, const Ks::HString& parentId,
                                 const QString& name, const Ks::HString& base);

    // Answers of the cloud come late, maybe after the dialog was closed. The map knows the open ones.
    void addThisToRunning() const;
    void removeThisFromRunning() const;
    /// The caller holds the mutex.
    static bool isRunning_noLock(const QTFolderBrowser* browser);
    static std::map<const QTFolderBrowser*, bool> s_running;
    static tbb::spin_rw_mutex s_runningDialogsMutex;

    void accept() override;
    void reject() override;
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override;
    void serviceChanged(Ks::LocalServiceEvent& event) override;

protected:
    // Loading.
    /// False: there is no hub. `fromCache` takes what is known and asks nobody.
    virtual bool initializeProjectList(bool firstRun, bool fromCache);
    void fillProjects(bool selectLastUsed);
    bool fillProjectsFilter(const std::shared_ptr<Group>& project) const;
    /// Shows the open folder's content as soon as it is there. False: no folder is open.
    bool updateFolder();
    void fillFolderContent(const FileColl& files, const FolderColl& folders);
    /// Shows the directory at a position of the local path, or the deepest one (-1). `reset` starts at the
    /// root.
    void fillLocalFolderContent(bool reset, int row, int segment);
    virtual void onFilledFolderContent(const FileColl& files, const FolderColl& folders);
    /// Asks the service once more for what it could not answer.
    void tryAgain();

    // Creating.
    bool isPendingCreateFolder(int row) const;
    bool isPendingCreateProject(int row) const;
    bool justCreatingFolder() const { return isPendingCreateFolder(m_newFolderRow); }
    bool justCreatingProject() const { return isPendingCreateProject(0); }
    bool justCreatingProjectOrFolder() const;
    /// Whether a name was entered, and its folder or project doesn't exist yet.
    bool isWaitingForCreation() const;
    void createFolder();
    void createProject();
    static Ks::HString repairString(const Ks::HString& text);

    // Parts of the frame that derived dialogs have in common.
    /// The title with the button that closes the dialog.
    QLayout* buildTitle();
    QPushButton* addButton(QHBoxLayout* row, const char* objectName, const Ks::IString& text);

    // Getting around.
    /// Builds projects, breadcrumbs and the folder table. Call it once.
    void setupPathSelector(QWidget* container, bool withProjects);
    virtual void connectEvents();
    void changeProjectSelection(const QModelIndex& index);
    /// Opens a project, a sample or this computer. False: nothing new is shown.
    bool changeSelection(Ks::HString id);
    bool selectActiveProject(bool scroll);
    bool selectActiveProjectInTable(bool scroll);
    QStandardItem* findItemInTreeById(const QString& id) const;
    void setActiveProjectId(const Ks::HString& id);
    void clearActiveProjectId() { setActiveProjectId({}); }
    bool setPath(const std::shared_ptr<Folder>& folder);
    virtual bool setPath(FolderPath path, bool byUser);
    /// The same, in the project of the path.
    bool openPath(const FolderPath& path, bool byUser);
    /// Opens the folder in a row.
    bool switchToFolder(int row);
    /// The chosen folder is the selected one, else the one that is open. False when that can't be opened.
    bool openSelectedFolder();
    /// The open path, and on it the folder that is selected there.
    FolderPath selectedPath() const;
    void updateBreadcrumbs();
    void on_breadcrumb_pathItemClicked(int index);

    // Where the user was.
    virtual FolderPath getCurrentDatapanelPath();
    /// The folders with these ids, root first. Ids that don't fit together give the first folder only.
    virtual FolderPath getFolderHierarchyFromUrn(std::vector<Ks::HString>& ids);
    std::vector<Ks::HString> getFolderPath(const Ks::HString& folderId) const;
    virtual void setLastFolderPath(const FolderPath&) {}
    virtual void getLastFolderPath(std::vector<Ks::HString>& ids);
    bool isValidFolder(std::shared_ptr<Folder> folder, Ks::IString& error) const;
    /// Whether the open folder can be used. Tells the user when it can't.
    bool isValidPath() const;

    // The folder table.
    bool folderSelectionHandled(const QItemSelection& selected, const QItemSelection& deselected);
    /// The first selected cell, when everything selected is in one row.
    QTableWidgetItem* selectedItem(QTableWidget* table) const;
    void scrollToSelectedItem(QTableWidget* table) const;
    bool isFolder(int row) const;
    QString getIdFromTableRow(int row) const;
    QTableWidgetItem* findItemById(const QString& id) const;
    /// Adds a row or renews the one with this id. Files have no folder id.
    bool insertItem(const QString& id, const QString& name, std::uint64_t time, const QString& folderId,
                    int& row, const QIcon* icon);
    Ks::IString iconPathForFile(const std::shared_ptr<File>& file) const;
    void updateFolderTableLabels();
    void adjustFolderTableForSamples();
    /// Shows a message in place of the table.
    void cleanFolderTable(const QString& message);
    static QString uiTime(std::uint64_t timeUTC);
    static QString relativeTime(std::uint64_t timeUTC);
    void addUserDisplayName(const Ks::HString& userId, const QString& name);
    QString getUserDisplayName(const Ks::HString& userId) const;
    void onSortFolderList() override;

    // Texts and pictures on widgets.
    /// Runs `dress` now and whenever the theme changes, since some of these dialogs don't block the window.
    static void withTheme(const QObject* owner, const std::function<void()>& dress);
    static void setIcon(QPushButton* button, const Ks::ImageSetResource* images);
    static void setLabelIcon(ElideLabel* label, const Ks::ImageSetResource* images);

    // States.
    void checkOffline();
    /// Whether a click comes right after a name was typed, and is not meant.
    bool ignoreEvents() const;
    void resetIgnoreEvents();
    void updateSaveButtonState();
    void updateNewFolderButtonState();
    void updateNewProjectButtonState(bool allow);
    bool hasPermissionForCurrentFolder(const Ks::HString& action);
    bool isUseAccessible(const std::shared_ptr<Group>& project) const;
    void saveUISize();

    // What derived dialogs decide.
    virtual bool canAddGroup(const std::shared_ptr<Group>&) const { return true; }
    virtual bool canAddDocument(std::shared_ptr<File>) { return true; }
    virtual bool shouldEnableActionButton() const { return true; }
    virtual bool shouldEnableDontSaveButton() const { return true; }

    // What they may want to know.
    virtual void onFolderSelected(std::shared_ptr<Folder>) {}
    virtual void onFileSelected(const Files&) {}
    virtual void onFolderChanged() {}
    virtual void onProjectSelected(std::shared_ptr<Group>, const int& /*projectCount*/) {}
    virtual void updateLabels() {}
    virtual void onSetOffline(bool) {}

    void closeEvent(QCloseEvent* event) override;

protected Q_SLOTS:
    void on_sortingHeader_sectionClicked(int i);
    void on_CloseButton_clicked();
    void on_CancelButton_clicked();
    void on_NewProjectButton_clicked();
    void on_NewFolderButton_clicked();
    void slotTreeClick(QModelIndex index);
    void on_folderTable_cellClicked(int iRow, int iColumn);
    virtual void on_folderTable_cellDoubleClicked(int iRow, int iColumn);
    void on_folderTable_signalResizeEvent();
    void on_folderTable_signalEnterPressedEvent();
    void on_editCommited();
    void on_treeEditCommited();
    void on_editReallyEnded();
    virtual void selectLastUsedProject();
    virtual void hideInfoOverlay() {}
    virtual void initializeAfterContentError();
    void folderCreated(bool bSuccess, QString strFolderId);
    void projectCreated(bool bSuccess, QString strProjectId);
    void setOffline(bool bOffline);
    void fillFolderContentFromAsync(QString folderId);
    void fillDataFromAsync();
    void fillDataFromAsyncFirstRun();
    void fillUserName(QString name, int row, size_t timeUTC);

protected:
    /// A completion that does `work` later, on the user-interface thread, if the dialog is still open then.
    /// It may be called on any thread.
    template <class Work>
    auto whenOpen(Work work) {
        return [self = QPointer<QTFolderBrowser>(this), work](const auto&... answer) {
            QMetaObject::invokeMethod(
                qApp,
                [self, work, answer...] {
                    if (self && self->isRunning())
                        work(answer...);
                },
                Qt::QueuedConnection);
        };
    }

    static bool s_bLastIncludeDrawings;
    static bool s_bLastReplaceAllInstances;

    bool m_bShowFiles = true;
    bool m_bCanceled = true;
    int m_newFolderRow = -1;
    /// Counts the folders that are made here. The row stands for the last one.
    int m_newFolderNumber = 0;
    int m_newProjectRow = -1;
    bool m_bShowingMessage = false;
    /// Milliseconds of the steady clock.
    std::int64_t m_ignoreEventsSince = 0;
    std::map<int, Ks::IString> m_localRowPaths;
    QStringList m_localPathNames;

    // Parts of the dialog. Null until a set-up function makes them; each user checks.
    QPointer<QVBoxLayout> m_mainLayout, m_contentLayout;
    QPointer<QHBoxLayout> m_titleLayout;
    QPointer<QLabel> m_titleLabel;
    QPointer<QPushButton> m_closeButton;
    QPointer<QWidget> m_hideableUI;
    QPointer<QHBoxLayout> m_pathSelectorLayout, m_projectHeaderLayout;
    QPointer<QVBoxLayout> m_projectColumnLayout, m_folderColumnLayout;
    QPointer<QPushButton> m_refreshButton;
    QPointer<QLabel> m_projectLabel;
    QPointer<QTreeView> m_projectTree;
    QPointer<QStandardItemModel> m_projectModel;
    QPointer<QTPathControl> m_breadcrumbBar;
    QPointer<QTResizeTableWidget> m_folderTable;
    QPointer<QTEditDelegate> m_folderEditDelegate, m_treeEditDelegate;
    QPointer<QHBoxLayout> m_newButtonsLayout;
    QPointer<QPushButton> m_dontSaveButton, m_saveButton, m_cancelButton, m_newProjectButton,
        m_newFolderButton;
    QPointer<QCheckBox> m_replaceAllInstancesCheck;
    QPointer<QLabel> m_overlayLabel;
    /// The table, or a message in its place.
    QPointer<QStackedWidget> m_folderStack;
    QPointer<QWidget> m_messagePage;
    QPointer<QLabel> m_messageLabel;
    QPointer<QVBoxLayout> m_messageLayout;
    QPointer<QPushButton> m_tryAgainButton;

    Ks::IString m_localRoot, m_localRootName;
    int m_availableProjects = 0;
    std::vector<Ks::IString> m_localPath;
    /// The folder whose content is awaited.
    Ks::HString m_loadingFolderId;
    FolderPath m_path;
    Ks::HString m_activeProjectId;
    GroupColl m_projects;
    Ks::CloudBrowser::WIPFolderColl m_samples;
    bool m_bContentError = false;
    bool m_bOffline = false;
    bool m_bUserNavigated = false;
    FolderPath m_datapanelPath;
    std::map<Ks::HString, QString> m_userDisplayNames;
    mutable tbb::spin_rw_mutex m_userNamesMutex;
    bool m_bResizableDialog = false;
    const bool m_bShowSamples, m_bShowLocal;
    QStandardItem *m_projectsItem = nullptr, *m_samplesItem = nullptr, *m_defaultsItem = nullptr;
    bool m_bSamplesSelected = false;
    bool m_bMultiSelection = false;

private:
    void setupProjectTree();
    void setupFolderTable();
    static std::int64_t clock();
    bool isRunning() const;
    /// The key that ends the typing of a name must not press a button as well.
    void blockActionButtons(bool block);
    void showCreationFailed(const Ks::IString& title, const Ks::IString& text);
    void showFolderCreationFailed();
    static QIcon folderIcon();
    void removeFolderRows();
    /// The files among the selected rows. `warn` tells of those that the cloud no longer has.
    Files selectedFiles(bool warn) const;

    /// Why the service refused a new folder or project.
    Ks::IString m_creationError;
    /// What the table shows.
    FileColl m_shownFiles;
    /// They are in the table too, but the service doesn't know them yet.
    FileColl m_waitingFiles;
    FolderColl m_shownFolders;
    /// The name cells by id. Empty when it has to be made again.
    mutable QHash<QString, QTableWidgetItem*> m_rowsById;
};

}  // namespace Ku
