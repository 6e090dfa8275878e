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
    const FolderPath& getPath() const { return m_path; }
    const Ks::HString& getProjectId() const { return m_activeProjectId; }
    bool isOffline() const { return m_bOffline; }
    /// The project and the folder that are open; null when there is none.
    std::shared_ptr<Group> getProject() const;
    std::shared_ptr<Folder> getFolder() const;

    void setTitle(QString title);
    /// What the next dialog proposes for drawings.
    static void changeIncludeDrawingsState(bool include) { s_bLastIncludeDrawings = include; }
    static bool lastIncludeDrawings() { return s_bLastIncludeDrawings; }

    void accept() override;
    void done(int result) override;
    void onlineStatusChanged(Ks::OnlineStatusChangeEvent& event) override;
    void serviceChanged(Ks::LocalServiceEvent& event) override;

protected:
    // Building the dialog.
    /// The title with the button that closes the dialog.
    QLayout* buildTitle();
    QPushButton* addButton(QHBoxLayout* row, const char* objectName, const Ks::IString& text);
    /// Builds projects, breadcrumbs and the folder table. The refresh button stands beside the heading of the
    /// projects.
    void setupPathSelector(QWidget* container, const QString& heading = {}, QPushButton* refresh = nullptr);
    virtual void connectEvents();
    /// Runs `dress` now and whenever the theme changes, since some of these dialogs don't block the window.
    static void withTheme(const QObject* owner, const std::function<void()>& dress);
    static QPixmap picture(const Ks::ImageSetResource* images);

    // Filling it.
    /// Lists the hub's projects, and opens the last place at the first run. False: there is no hub.
    virtual bool initializeProjectList(bool firstRun, bool fromCache);
    void fillProjects(bool selectLastUsed);
    void fillDataFromAsyncFirstRun();
    bool fillProjectsFilter(const std::shared_ptr<Group>& project) const;
    /// Shows the open folder's content as soon as it is there. False: no folder is open.
    bool updateFolder();
    void fillFolderContent(const FileColl& files, const FolderColl& folders);
    /// Shows a message in place of the table.
    void cleanFolderTable(const QString& message);
    /// Whether the content of the open folder has not arrived yet.
    bool isLoading() const { return !m_loadingFolderId.empty(); }
    bool hasContentError() const { return m_bContentError; }

    // Getting around.
    virtual bool setPath(FolderPath path);
    /// The same, in the project of the path.
    bool openPath(const FolderPath& path);
    /// The chosen folder is the selected one, else the one that is open. False when that can't be opened.
    bool openSelectedFolder();
    /// The open path, and on it the folder that is selected there.
    FolderPath selectedPath() const;
    /// Whether the open folder can be used. Tells the user when it can't.
    bool isValidPath() const;
    void updateBreadcrumbs();
    void on_breadcrumb_pathItemClicked(int index);

    // Where the user was.
    FolderPath getCurrentDatapanelPath();
    /// The folders with these ids, root first. Ids that don't fit together give the first folder only.
    FolderPath getFolderHierarchyFromUrn(const std::vector<Ks::HString>& ids);
    std::vector<Ks::HString> getFolderPath(const Ks::HString& folderId) const;
    virtual void getLastFolderPath(std::vector<Ks::HString>& ids);

    // The folder table.
    bool folderSelectionHandled(const QItemSelection& selected);
    /// The first selected cell, when everything selected is in one row.
    QTableWidgetItem* selectedItem() const;
    bool isFolder(int row) const;
    QString getIdFromTableRow(int row) const;
    /// Whether a row shows a file of this computer that some module opens.
    bool canOpenLocalFile(int row) const;
    static QString relativeTime(std::uint64_t timeUTC);
    static Ks::HString repairString(const Ks::HString& text);

    // Buttons.
    /// Whether a click comes right after a name was typed, and is not meant.
    bool ignoreEvents() const;
    bool justCreatingProjectOrFolder() const;
    /// Whether a name was entered, and its folder or project doesn't exist yet.
    bool isWaitingForCreation() const;
    void updateSaveButtonState();
    void updateNewFolderButtonState();
    void updateNewProjectButtonState();

    // What derived dialogs decide.
    virtual bool canAddGroup(const std::shared_ptr<Group>&) const { return true; }
    virtual bool canAddDocument(std::shared_ptr<File>) { return true; }
    virtual bool shouldEnableActionButton() const { return true; }
    virtual void saveUISize() {}

    // What they may want to know.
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
    virtual void selectLastUsedProject();
    virtual void hideInfoOverlay() {}
    virtual void initializeAfterContentError();

protected:
    /// A completion that does `work` later, on the user-interface thread, if the dialog is still open then.
    /// It may be called on any thread.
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
    // Made by derived dialogs that have them.
    QPointer<QPushButton> m_dontSaveButton, m_saveButton, m_newProjectButton, m_newFolderButton;

private:
    QLayout* setupProjectTree(const QString& heading, QPushButton* refresh);
    QLayout* setupFolderTable();

    // Loading.
    void fillDataFromAsync();
    void fillFolderContentFromAsync(const Ks::HString& id);
    void fillUserName(const QString& name, int row, std::uint64_t timeUTC);
    /// Shows a directory of this computer. `depth` counts the steps from the root that the dialog offers.
    void openLocalFolder(const Ks::IString& path, std::size_t depth);
    /// Asks the service once more for what it could not answer.
    void tryAgain();
    void checkOffline();
    void setOffline(bool bOffline);

    // Creating.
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
    /// The key that ends the typing of a name must not press a button as well.
    void blockActionButtons(bool block);
    void showFolderCreationFailed(const Ks::Status& status);

    // Getting around.
    void slotTreeClick(const QModelIndex& index);
    /// Opens a project, a sample or this computer. False: nothing new is shown.
    bool changeSelection(Ks::HString id);
    bool selectActiveProject(bool scroll);
    bool selectActiveProjectInTable(bool scroll);
    QStandardItem* findItemInTreeById(const QString& id) const;
    void setActiveProjectId(const Ks::HString& id);
    /// Opens the folder in a row.
    bool switchToFolder(int row);

    // The folder table.
    void removeFolderRows();
    /// Adds a row or renews the one with this id, and answers which it is. Files have no folder id.
    int insertItem(const QString& id, const QString& name, std::uint64_t time, const QString& folderId,
                   const QIcon& icon);
    QTableWidgetItem* findItemById(const QString& id) const;
    /// The files among the selected rows. `warn` tells of those that the cloud no longer has.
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

    // The place that is open.
    Ks::HString m_activeProjectId;
    FolderPath m_path;
    bool m_bSamplesSelected = false;
    /// On this computer: the directories from the root that the dialog offers down to the open one.
    std::vector<Ks::IString> m_localPath;
    FolderPath m_datapanelPath;

    // Its content.
    /// The folder whose content is awaited.
    Ks::HString m_loadingFolderId;
    bool m_bContentError = false;
    /// What the table shows.
    FileColl m_shownFiles;
    /// They are in the table too, but the service doesn't know them yet.
    FileColl m_waitingFiles;
    FolderColl m_shownFolders;
    /// The name cells by id. Empty when it has to be made again.
    mutable QHash<QString, QTableWidgetItem*> m_rowsById;

    // What the user is making.
    /// The row of the last new folder. Not valid once the user has left its place.
    QPersistentModelIndex m_newFolder;
    /// Milliseconds of the steady clock.
    std::int64_t m_ignoreEventsSince = 0;

    QPointer<QLabel> m_titleLabel;
    QStandardItemModel* m_projectModel = nullptr;
    QStandardItem *m_projectsItem = nullptr, *m_samplesItem = nullptr, *m_defaultsItem = nullptr;
    QPointer<QTEditDelegate> m_folderEditDelegate, m_treeEditDelegate;
    QPointer<QTPathControl> m_breadcrumbBar;
    /// The table, or a message in its place.
    QPointer<QStackedWidget> m_folderStack;
    QPointer<QLabel> m_messageLabel;
    QPointer<QPushButton> m_tryAgainButton;
};

}  // namespace Ku
