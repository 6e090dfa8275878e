#pragma once

#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStoreEvents.h"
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

namespace Ks {
class ImageSetResource;
}

namespace Ku {

/// Base of the dialogs in which the user chooses a folder or files in the hub's projects, or files in the
/// samples or on this computer. It lists them, and lets the user create projects and folders. Derived dialogs
/// build their layout around its path selector, and then call `connectEvents` and `initializeProjectList`.
///
/// Qt connects the slots that are named on_<object name>_<signal> once, when `setupUI` finishes the dialog.
class QTFolderBrowser : public QTFrameWindow,
                        public Sortable,
                        public Ks::OnlineStatusEventSite,
                        public Ks::LocalServiceEventSite,
                        public Ks::CloudFileStoreEventSite {
    Q_OBJECT
public:
    using File = Ks::CloudBrowser::File;
    using Folder = Ks::CloudBrowser::Folder;
    using Group = Ks::CloudBrowser::Group;
    using Files = std::vector<std::shared_ptr<File>>;
    /// Begins with the root folder.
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

    /// Whether the dialog was closed without a choice.
    bool isCanceled() const { return m_bCanceled; }
    const FolderPath& getPath() const { return m_path; }
    const Ks::HString& getProjectId() const { return m_activeProjectId; }
    bool isOffline() const { return m_bOffline; }
    /// The open project and the open folder; null if there is none.
    std::shared_ptr<Group> getProject() const;
    std::shared_ptr<Folder> getFolder() const;

    void setTitle(QString title);
    /// Whether the next dialog begins with the box "Include Drawings" checked.
    static void changeIncludeDrawingsState(bool include) { s_bLastIncludeDrawings = include; }
    static bool lastIncludeDrawings() { return s_bLastIncludeDrawings; }

    void accept() override;
    void done(int result) override;
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override;
    void serviceChanged(Ks::LocalServiceEvent& event) override;
    void hubSwitched(Ks::CloudFileStoreEvent& event) override;

protected:
    // ---- building the dialog
    /// Builds the title and the button that closes the dialog.
    QLayout* buildTitle();
    QPushButton* addButton(QHBoxLayout* row, const char* objectName, const Ks::IString& text);
    /// Builds the project tree, the breadcrumbs and the folder table. The refresh button is placed beside the
    /// heading of the projects.
    void setupPathSelector(QWidget* container, const QString& heading = {}, QPushButton* refresh = nullptr);
    virtual void connectEvents();
    /// Calls `dress` now and after each change of the theme. Some of these dialogs aren't modal, so the user
    /// can change the theme while they are open.
    static void withTheme(const QObject* owner, const std::function<void()>& dress);
    static QPixmap picture(const Ks::ImageSetResource* images);

    // ---- loading and showing the content
    /// Loads and lists the hub's projects, and opens the last place. With `firstRun`, a place that the user
    /// has opened during the loading stays open. With `fromCache`, lists only the projects that are available
    /// at once. Returns false if there is no hub.
    virtual bool initializeProjectList(bool firstRun, bool fromCache);
    void fillProjects(bool selectLastUsed);
    void fillDataFromAsyncFirstRun();
    bool fillProjectsFilter(const std::shared_ptr<Group>& project) const;
    /// Loads and shows the content of the open folder. Returns false if no folder is open. Dialogs with
    /// samples also show an error and return false while offline.
    bool updateFolder();
    void fillFolderContent(const FileColl& files, const FolderColl& folders);
    /// Shows a message instead of the table.
    void cleanFolderTable(const QString& message);
    /// Whether the content of the open folder is still being loaded.
    bool isLoading() const { return m_contentRequest != 0; }
    bool hasContentError() const { return m_bContentError; }

    // ---- navigation
    virtual bool setPath(FolderPath path);
    /// Like `setPath`, but also selects the project of the path.
    bool openPath(const FolderPath& path);
    /// Opens the folder that is selected in the table. If none is selected, the open folder stays open.
    /// Returns false if the folder can't be opened.
    bool openSelectedFolder();
    /// Returns the open path. If a folder is selected in the table, it is added to the path.
    FolderPath selectedPath() const;
    /// Returns whether a folder is open and still exists; always true while offline. If the folder was
    /// deleted, tells the user.
    bool isValidPath() const;
    void updateBreadcrumbs();
    void on_breadcrumb_pathItemClicked(int index);

    // ---- the last place
    /// Returns the place at which the dialog begins. It stays the same while the dialog is open.
    FolderPath getCurrentDatapanelPath();
    /// Returns the folders with these ids, which begin with the root folder. If the ids form no path, returns
    /// only the first folder.
    FolderPath getFolderHierarchyFromUrn(const std::vector<Ks::HString>& ids) const;
    std::vector<Ks::HString> getFolderPath(const Ks::HString& folderId) const;
    /// Finds the place at which the dialog begins: the last one in the data panel, unless the caller of a
    /// derived dialog has named another one.
    virtual void getLastFolderPath(std::vector<Ks::HString>& ids);

    // ---- the folder table
    bool folderSelectionHandled(const QItemSelection& selected);
    /// Returns the first selected cell if only one row is selected, or else null.
    QTableWidgetItem* selectedItem() const;
    bool isFolder(int row) const;
    QString getIdFromTableRow(int row) const;
    /// Whether the row shows a file of this computer that the program can open.
    bool canOpenLocalFile(int row) const;
    static QString relativeTime(std::uint64_t timeUTC);
    static Ks::HString repairString(const Ks::HString& text);

    // ---- buttons
    /// Whether buttons and the Enter key should do nothing: while a folder or project is being created, and
    /// for a second after its name was entered. The click or key that ends the typing must not also save or
    /// open something.
    bool ignoreEvents() const;
    bool justCreatingProjectOrFolder() const;
    /// Whether the user has entered a name, but the folder or project is still being created.
    bool isWaitingForCreation() const;
    void updateSaveButtonState();
    void updateNewFolderButtonState();
    void updateNewProjectButtonState();

    // ---- decisions of derived dialogs
    virtual bool canAddGroup(const std::shared_ptr<Group>&) const { return true; }
    virtual bool canAddDocument(std::shared_ptr<File>) { return true; }
    virtual bool shouldEnableActionButton() const { return true; }
    virtual void saveUISize() {}

    // ---- events for derived dialogs
    virtual void onFilledFolderContent(const FileColl& files, const FolderColl& folders);
    virtual void onFolderSelected(std::shared_ptr<Folder>) {}
    virtual void onFileSelected(const Files&) {}
    virtual void onFolderChanged() {}
    virtual void onProjectSelected(std::shared_ptr<Group>, const int& /*projectCount*/) {}
    virtual void updateLabels() {}
    virtual void onSetOffline(bool) {}

protected Q_SLOTS:
    void on_sortingHeader_sectionClicked(int i);
    void on_CloseButton_clicked();
    void on_CancelButton_clicked();
    void on_NewProjectButton_clicked();
    void on_NewFolderButton_clicked();
    void on_folderTable_cellClicked(int iRow, int iColumn);
    virtual void on_folderTable_cellDoubleClicked(int iRow, int iColumn);
    void on_folderTable_signalResizeEvent();
    void on_folderTable_signalEnterPressedEvent();
    /// Opens the place at which the dialog begins or, if it is gone, the last project.
    virtual void selectLastUsedProject();
    virtual void hideInfoOverlay() {}
    virtual void initializeAfterContentError();

protected:
    /// Returns a callback that runs `work` later on the user-interface thread, if the dialog is still open
    /// then. The callback can be called on any thread.
    template <class Work>
    auto whenOpen(Work work) {
        return [self = QPointer<QTFolderBrowser>(this), work](const auto&... answer) {
            QMetaObject::invokeMethod(
                qApp,
                [self, work, answer...] {
                    if (self && !self->m_isClosed)
                        work(answer...);
                },
                Qt::QueuedConnection);
        };
    }

    // Derived dialogs set these before they build the path selector.
    bool m_bShowFiles = true;
    bool m_bMultiSelection = false;

    bool m_bCanceled = true;
    /// Whether the user has opened another project or folder since the dialog appeared.
    bool m_bUserNavigated = false;
    GroupColl m_projects;
    Ks::CloudBrowser::WIPFolderColl m_samples;

    // Null in dialogs without a path selector.
    QPointer<QTreeView> m_projectTree;
    QPointer<QTResizeTableWidget> m_folderTable;
    // Created by the derived dialogs that have these buttons.
    QPointer<QPushButton> m_dontSaveButton, m_saveButton, m_newProjectButton, m_newFolderButton;

private:
    QLayout* setupProjectTree(const QString& heading, QPushButton* refresh);
    QLayout* setupFolderTable();
    QWidget* setupFolderMessage();

    // ---- loading
    void fillDataFromAsync();
    void fillFolderContentFromAsync(const Ks::HString& id);
    /// Adds a row for each file, with the user who has changed it last.
    void insertFiles(const FileColl& files);
    void fillUserName(const QString& name, int row, std::uint64_t timeUTC);
    /// Selects the rows with these ids, as far as they still exist.
    void selectAgain(std::set<QString> ids);
    /// Shows a directory of this computer. `depth` counts the steps from the root that the dialog offers.
    void openLocalFolder(const Ks::IString& path, std::size_t depth);
    /// Repeats the request that has failed. If the user isn't signed in, asks him to do that first.
    void tryAgain();
    void checkOffline();
    void setOffline(bool bOffline);

    // ---- creating
    bool isPendingCreateFolder(int row) const;
    bool isPendingCreateProject(int row) const;
    bool justCreatingFolder() const { return isPendingCreateFolder(m_newFolder.row()); }
    bool justCreatingProject() const { return isPendingCreateProject(0); }
    void createFolder();
    void folderCreated(const QPersistentModelIndex& place, const Ks::Status& status,
                       const std::shared_ptr<Folder>& folder);
    void createProject();
    void projectCreated(const Ks::Status& status, const std::shared_ptr<Group>& project);
    void on_editReallyEnded();
    /// Prevents the key that ends the typing of a name from also pressing a button.
    void blockActionButtons(bool block);
    void showFolderCreationFailed(const Ks::Status& status);

    // ---- navigation
    void slotTreeClick(const QModelIndex& index);
    /// Opens a project, a sample or this computer. Returns false if it was already open or can't be opened.
    bool changeSelection(Ks::HString id);
    bool selectActiveProject(bool scroll);
    bool selectActiveProjectInTable(bool scroll);
    QStandardItem* findItemInTreeById(const QString& id) const;
    void setActiveProjectId(const Ks::HString& id);
    /// Opens the folder that the row shows.
    bool switchToFolder(int row);

    // ---- the folder table
    void removeFolderRows();
    /// Adds a row, or updates the row with this id, and returns its index. `folderId` is empty for files.
    int insertItem(const QString& id, const QString& name, std::uint64_t time, const QString& folderId,
                   const QIcon& icon);
    QTableWidgetItem* findItemById(const QString& id) const;
    /// Returns the selected files. With `warn`, tells the user about files that no longer exist in the cloud.
    Files selectedFiles(bool warn) const;
    void scrollToSelectedItem();
    void updateFolderTableLabels();
    static Ks::IString iconPathForFile(const File& file);
    static QIcon folderIcon();
    void onSortFolderList() override;
    bool isShowingMessage() const { return m_folderStack && m_folderStack->currentIndex() == 1; }

    static bool s_bLastIncludeDrawings;

    const bool m_bShowSamples, m_bShowLocal;
    const QTFolderBrowserInfo m_local;
    bool m_isClosed = false;
    bool m_bOffline = false;

    // ---- the open place
    Ks::HString m_activeProjectId;
    FolderPath m_path;
    bool m_bSamplesSelected = false;
    /// On this computer: the directories from the root that the dialog offers down to the open one.
    std::vector<Ks::IString> m_localPath;
    FolderPath m_datapanelPath;

    // ---- the content of the open place
    /// The number of the request for the open folder's content; 0 if none is running.
    int m_contentRequest = 0, m_lastContentRequest = 0;
    bool m_bContentError = false;
    /// The files and folders in the table.
    FileColl m_shownFiles;
    /// Files that are also in the table, although the service doesn't know them yet.
    FileColl m_waitingFiles;
    FolderColl m_shownFolders;
    /// The name cells by the ids of their rows. If this is empty, it is filled when needed.
    mutable QHash<QString, QTableWidgetItem*> m_rowsById;

    // ---- new folders and projects
    /// The row of the last new folder. Invalid after the user has opened another folder.
    QPersistentModelIndex m_newFolder;
    /// When the last name was entered, in milliseconds of the steady clock. `ignoreEvents` returns true for a
    /// second after that.
    std::int64_t m_ignoreEventsSince = 0;

    QPointer<QLabel> m_titleLabel;
    QStandardItemModel* m_projectModel = nullptr;
    QStandardItem *m_projectsItem = nullptr, *m_samplesItem = nullptr, *m_defaultsItem = nullptr;
    QPointer<QTEditDelegate> m_folderEditDelegate, m_treeEditDelegate;
    QPointer<QTPathControl> m_breadcrumbBar;
    /// Shows the table or a message.
    QPointer<QStackedWidget> m_folderStack;
    QPointer<QLabel> m_messageLabel;
    QPointer<QPushButton> m_tryAgainButton;
};

}  // namespace Ku
