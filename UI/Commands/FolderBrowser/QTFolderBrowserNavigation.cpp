/*
 * Builds the project tree, the breadcrumbs and the folder table, and turns clicks and keys into a
 * change of place. A click in the tree goes through `slotTreeClick` to `changeSelection`, a table
 * row through `switchToFolder`, and a breadcrumb through its own handler; for cloud folders they
 * meet in `setPath`, which stores the path and loads the last folder. `m_path` runs from the root
 * folder to the open one and is empty while a local folder is open, whose path is in
 * `m_localPath`. `m_activeProjectId` names the entry marked in the tree. `setupPathSelector` has
 * to run before `connectEvents`, which uses the widgets it creates.
 */
#include "UI/Commands/FolderBrowser/QTFolderBrowser.h"

#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Styles/ToolbarFramework.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <QtCore/QSignalBlocker>
#include <QtGui/QKeyEvent>
#include <QtGui/QShortcut>
#include <QtWidgets/QHeaderView>

#include <charconv>
#include <filesystem>

namespace Ku {

using namespace Ks::CloudBrowser;

namespace {

/// The height of the headings above the projects and above the folder table, so that both lists begin at the
/// same height.
constexpr int headerHeight = 36;

/// Selecting a project with the keyboard has the same effect as clicking it.
class ProjectTree : public QTreeView {
public:
    using QTreeView::QTreeView;

protected:
    void keyPressEvent(QKeyEvent* event) override {
        const QModelIndex former = currentIndex();
        const bool enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
        const bool isArrow = event->key() == Qt::Key_Up || event->key() == Qt::Key_Down;
        // If no project is selected, the first arrow key selects the current entry.
        const bool isFirst =
            isArrow && !selectionModel()->hasSelection() && former.flags() & Qt::ItemIsEnabled;
        // The entry is current but not selected, so the key selects it instead of moving on to the
        // next one.
        if (isFirst)
            setCurrentIndex(former);
        else if (!enter)
            QTreeView::keyPressEvent(event);
        // An event that isn't accepted goes on to the parent widget, where Enter could press the
        // default button of a dialog.
        event->setAccepted(enter || isFirst || event->isAccepted());
        // No click is sent while a name is being edited, or if an arrow key didn't move: Down on
        // the last entry leaves the index equal to `former`. Enter counts as a click even on the
        // same entry.
        if (state() != EditingState && currentIndex().isValid() &&
            (enter || isFirst || currentIndex() != former))
            Q_EMIT clicked(currentIndex());
    }
};

}  // namespace

// ---- the path selector

void QTFolderBrowser::setupPathSelector(QWidget* container, const QString& heading, QPushButton* refresh) {
    auto* row = new QHBoxLayout(container);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(12);
    row->addLayout(setupProjectTree(heading, refresh));
    row->addLayout(setupFolderTable(), 1);
}

QLayout* QTFolderBrowser::setupProjectTree(const QString& heading, QPushButton* refresh) {
    auto* column = new QVBoxLayout;
    column->setSpacing(0);
    auto* header = new QHBoxLayout;
    column->addLayout(header);
    auto* label = new QLabel(heading, this);
    label->setObjectName("labelProject");
    label->setFixedHeight(headerHeight);
    header->addWidget(label, 1);
    if (refresh) {
        withTheme(refresh, [refresh] { refresh->setIcon(picture(Commands::Resources::Refresh_16())); });
        refresh->setFlat(true);
        refresh->setToolTip(Commands::localizedQString("qtfolderbrowser_Refresh", "Refresh"));
        header->addWidget(refresh);
    }

    m_projectTree = new ProjectTree(this);
    // The tree is the parent of the model and deletes it, because `setModel` doesn't take
    // ownership.
    m_projectModel = new QStandardItemModel(m_projectTree);
    const auto addGroup = [this](const char* key, const char* name) {
        auto* item = new QStandardItem(Commands::localizedQString(key, name));
        QFont font = m_projectTree->font();
        font.setPixelSize(15);
        font.setBold(true);
        item->setFont(font);
        // Without flags a heading can be neither selected nor edited, and `ProjectTree` doesn't
        // pick it with the first arrow key.
        item->setFlags(Qt::NoItemFlags);
        m_projectModel->appendRow(item);
        return item;
    };
    // Without other groups there is no heading, and the projects are the top rows of the tree.
    // Code that uses `m_projectsItem` works the same in both cases.
    m_projectsItem = m_bShowSamples || m_bShowLocal ? addGroup("qtfolderbrowser_Projects", "Projects")
                                                    : m_projectModel->invisibleRootItem();
    if (m_bShowSamples)
        m_samplesItem = addGroup("qtfolderbrowser_Samples", "Samples");
    else if (m_bShowLocal)
        m_defaultsItem = addGroup("qtfolderbrowser_Defaults", "Defaults");

    m_projectTree->setModel(m_projectModel);
    m_projectTree->setObjectName("projectTree");
    m_projectTree->setIndentation(0);
    m_projectTree->setRootIsDecorated(false);
    m_projectTree->setIconSize({15, 15});
    m_projectTree->setHeaderHidden(true);
    m_projectTree->setExpandsOnDoubleClick(false);
    m_projectTree->setSelectionBehavior(QAbstractItemView::SelectRows);
    m_projectTree->setSelectionMode(QAbstractItemView::SingleSelection);
    m_projectTree->setAttribute(Qt::WA_MacShowFocusRect, false);
    m_projectTree->setFixedWidth(194);
    column->addWidget(m_projectTree);
    return column;
}

/// Builds the message that is shown in place of the table. It looks like an empty table, and gets the focus
/// like one.
QWidget* QTFolderBrowser::setupFolderMessage() {
    auto* messagePage = new QWidget(this);
    auto* messageFrame = new QFrame(messagePage);
    messageFrame->setObjectName("folderMessageFrame");
    // The frame needs the focus for the shortcuts that `setupFolderTable` attaches to it.
    messageFrame->setFocusPolicy(Qt::TabFocus);
    auto* page = new QVBoxLayout(messagePage);
    page->setContentsMargins(0, 0, 0, 0);
    page->addWidget(messageFrame);
    auto* message = new QVBoxLayout(messageFrame);
    message->setSpacing(12);
    m_messageLabel = new QLabel(messageFrame);
    m_messageLabel->setWordWrap(true);
    m_messageLabel->setAlignment(Qt::AlignCenter);
    m_messageLabel->setObjectName("folderMessage");
    m_tryAgainButton = new QPushButton(messageFrame);
    m_tryAgainButton->setObjectName("TryAgainButton");
    // In a dialog, a push button is otherwise a candidate for the Enter key.
    m_tryAgainButton->setAutoDefault(false);
    connect(m_tryAgainButton, &QPushButton::clicked, this, &QTFolderBrowser::tryAgain);
    message->addStretch();
    message->addWidget(m_messageLabel);
    message->addWidget(m_tryAgainButton, 0, Qt::AlignHCenter);
    message->addStretch();
    return messagePage;
}

QLayout* QTFolderBrowser::setupFolderTable() {
    auto* column = new QVBoxLayout;
    column->setSpacing(0);
    column->setSizeConstraint(QLayout::SetMaximumSize);

    m_breadcrumbBar = new QTPathControl(this);
    m_breadcrumbBar->setObjectName("breadcrumbBar");
    withTheme(m_breadcrumbBar, [this] {
        m_breadcrumbBar->setAppearance(
            ToolbarFramework::Utility::queryComponentColor(0, 0, ToolbarFramework::backgroundRole, 0,
                                                           Qt::white),
            ToolbarFramework::Utility::queryColor(35, 2, ToolbarFramework::textRole, 0, "#666666"),
            ToolbarFramework::Utility::queryColor(35, 2, ToolbarFramework::borderRole, 0, "#D2D2D2"), 0, 1,
            headerHeight);
    });
    connect(m_breadcrumbBar, &QTPathControl::pathItemClicked, this,
            &QTFolderBrowser::on_breadcrumb_pathItemClicked);

    m_folderTable = new QTResizeTableWidget(this);
    m_folderTable->setObjectName("folderTable");
    // `sort` is called explicitly after filling. With automatic sorting, a row could move as soon
    // as its item is set, and the row numbers in use would be wrong.
    m_folderTable->setSortingEnabled(false);
    m_folderTable->setSelectionBehavior(QAbstractItemView::SelectRows);
    m_folderTable->setSelectionMode(m_bMultiSelection ? QAbstractItemView::ExtendedSelection
                                                      : QAbstractItemView::SingleSelection);
    m_folderTable->setShowGrid(false);
    m_folderTable->setTabKeyNavigation(false);
    m_folderTable->verticalHeader()->hide();
    m_folderTable->horizontalHeader()->setSectionsClickable(true);
    m_folderTable->horizontalHeader()->setHighlightSections(false);
    m_folderTable->horizontalHeader()->setMinimumSectionSize(130);
    m_folderTable->horizontalHeader()->setObjectName("sortingHeader");
    m_folderTable->selectionModel()->setObjectName("folderSelection");
    m_folderTable->setWordWrap(false);
    updateFolderTableLabels();
    // Removed rows must not be found any more.
    const auto forgetRows = [this] { m_rowsById.clear(); };
    connect(m_folderTable->model(), &QAbstractItemModel::rowsAboutToBeRemoved, this, forgetRows);
    connect(m_folderTable->model(), &QAbstractItemModel::modelReset, this, forgetRows);

    QWidget* const messagePage = setupFolderMessage();
    // The last label is the open folder, so its parent is at size - 2: three labels give index 1.
    // A single label gives -1, which the handler ignores.
    const auto goUp = [this] { on_breadcrumb_pathItemClicked(m_breadcrumbBar->labels().size() - 2); };
    // The shortcuts work just while the table or the message frame itself has the focus, so
    // Backspace still deletes text in the editor of a name. `setupFolderMessage` must have run
    // before, because it creates the label whose parent is used here.
    for (QWidget* const part : {static_cast<QWidget*>(m_folderTable), m_messageLabel->parentWidget()}) {
        for (const QKeySequence& keys : {QKeySequence(Qt::ALT | Qt::Key_Up), QKeySequence(Qt::Key_Backspace)})
            connect(new QShortcut(keys, part, nullptr, nullptr, Qt::WidgetShortcut), &QShortcut::activated,
                    this, goUp);
    }

    // The order sets the page numbers: 0 is the table, which other methods select by this number,
    // and 1 is the message.
    m_folderStack = new QStackedWidget(this);
    m_folderStack->addWidget(m_folderTable);
    m_folderStack->addWidget(messagePage);
    column->addWidget(m_breadcrumbBar);
    column->addWidget(m_folderStack);
    return column;
}

void QTFolderBrowser::connectEvents() {
    m_folderEditDelegate = new QTEditDelegate("controlLineEditFolder", nullptr);
    // `setItemDelegate` doesn't take ownership, so the table is made the parent.
    m_folderEditDelegate->setParent(m_folderTable);
    m_folderTable->setItemDelegate(m_folderEditDelegate);
    connect(m_folderEditDelegate, &QTEditDelegate::signalCommitEvent, this, &QTFolderBrowser::createFolder);
    connect(m_folderEditDelegate, &QTEditDelegate::editReallyEnded, this,
            &QTFolderBrowser::on_editReallyEnded);

    m_treeEditDelegate = new QTEditDelegate("controlLineEdit", m_projectTree);
    m_projectTree->setItemDelegate(m_treeEditDelegate);
    connect(m_treeEditDelegate, &QTEditDelegate::signalCommitEvent, this, &QTFolderBrowser::createProject);
    connect(m_treeEditDelegate, &QTEditDelegate::editReallyEnded, this, &QTFolderBrowser::on_editReallyEnded);
    connect(m_projectTree, &QTreeView::clicked, this, &QTFolderBrowser::slotTreeClick);
}

// ---- projects

void QTFolderBrowser::slotTreeClick(const QModelIndex& index) {
    m_bSamplesSelected = false;
    const QStandardItem* item = m_projectModel->itemFromIndex(index);
    if (!item)
        return;
    // `parent` returns null for a top row, but `m_projectsItem` may be the invisible root itself.
    // Using the root here makes the comparison work with and without headings.
    const QStandardItem* group = item->parent() ? item->parent() : m_projectModel->invisibleRootItem();
    const bool isProject = group == m_projectsItem;
    const bool isSample = m_samplesItem && group == m_samplesItem;
    // Anything that is neither a project nor a sample is accepted just in the mode with local
    // folders, but without samples.
    if (!isProject && !isSample && (m_bShowSamples || !m_bShowLocal))
        return;
    if (isProject && (isPendingCreateProject(index.row()) || m_projectTree->isExpanded(index)))
        return;
    // Set before `changeSelection`, which uses it to decide whether the id is looked up among the
    // samples or the projects.
    m_bSamplesSelected = isSample;
    // A new project is inserted at row 0, so this one test tells whether a project is being
    // created. No other entry is opened then, because filling the tree is suspended too.
    if (!isPendingCreateProject(0))
        changeSelection(item->data(folderNodeIdRole()).toString().toStdString());
    m_bUserNavigated = true;
}

// Returns true if another place was opened. An empty or unknown id changes nothing and gives
// false, and so does the active entry, unless its content failed to load.
bool QTFolderBrowser::changeSelection(Ks::HString id) {
    if (id.empty())
        return false;
    std::shared_ptr<Folder> target;
    if (m_bSamplesSelected) {
        target = m_samples.find(id);
    } else if (id == localFile) {
        setActiveProjectId(id);
        if (m_saveButton)
            m_saveButton->setEnabled(false);
        m_projectTree->scrollTo(m_projectTree->currentIndex());
        // The empty path tells the breadcrumb handler that a local folder is open. Resetting the
        // request keeps a late answer for a cloud folder from filling the table over the local
        // files.
        m_path.clear();
        m_contentRequest = 0;
        openLocalFolder(m_local.localRoot, 0);
        return true;
    } else if (const auto project = m_projects.find(id)) {
        target = project->rootFolder();
    }
    if (!target)
        return false;

    // After a failure the active id is forgotten, so that the comparison below lets the same
    // project be opened again.
    if (std::exchange(m_bContentError, false)) {
        setActiveProjectId({});
        m_path.clear();
    }
    if (m_activeProjectId == id)
        return false;
    setActiveProjectId(id);
    return selectActiveProject(true) && setPath({target});
}

bool QTFolderBrowser::selectActiveProjectInTable(bool scroll) {
    // The tree is just brought in line with the active project here, so it must not report this as
    // a selection by the user.
    const QSignalBlocker tree(m_projectTree), selection(m_projectTree->selectionModel());
    const QStandardItem* group = m_bSamplesSelected ? m_samplesItem : m_projectsItem;
    const bool empty = !group || !group->hasChildren();
    // The local folder isn't in the group tested here, so an empty project list doesn't matter for
    // it.
    if (m_activeProjectId.empty() || (empty && m_activeProjectId != localFile))
        return false;
    return selectActiveProject(scroll);
}

bool QTFolderBrowser::selectActiveProject(bool scroll) {
    const QStandardItem* item = findItemInTreeById(QString::fromStdString(m_activeProjectId));
    if (item) {
        m_projectTree->setCurrentIndex(item->index());
        if (scroll)
            m_projectTree->scrollTo(item->index());
        // The signals of the selection may be blocked by the caller, and then the tree wouldn't
        // repaint by itself.
        m_projectTree->viewport()->update();
    }
    // `getProject` reads `m_path`, so the project passed on is that of the path stored at this
    // moment. `setPath` therefore stores the new path before it comes here.
    onProjectSelected(m_activeProjectId.empty() ? nullptr : getProject(), m_projectsItem->rowCount());
    return item != nullptr;
}

QStandardItem* QTFolderBrowser::findItemInTreeById(const QString& id) const {
    // Ids are searched in one group, chosen by the current mode. A group that doesn't exist is
    // null and gives no result.
    const QStandardItem* group = id == localFile                        ? m_defaultsItem
                                 : m_bShowSamples && m_bSamplesSelected ? m_samplesItem
                                                                        : m_projectsItem;
    for (int row = 0; group && row < group->rowCount(); ++row) {
        if (QStandardItem* item = group->child(row); item->data(folderNodeIdRole()) == id)
            return item;
    }
    return nullptr;
}

// Changing the id through this method keeps the button for new folders up to date.
void QTFolderBrowser::setActiveProjectId(const Ks::HString& id) {
    m_activeProjectId = id;
    updateNewFolderButtonState();
}

// ---- folders

std::shared_ptr<QTFolderBrowser::Folder> QTFolderBrowser::getFolder() const {
    return m_path.empty() ? nullptr : m_path.back();
}

std::shared_ptr<QTFolderBrowser::Group> QTFolderBrowser::getProject() const {
    return m_path.empty() ? nullptr : m_path.front()->group();
}

bool QTFolderBrowser::setPath(FolderPath path) {
    const auto sameFolder = [](const auto& a, const auto& b) { return a->urn() == b->urn(); };
    // Online, opening the same path again succeeds without loading anything. Offline it is filled
    // again from the known content.
    if (!m_bOffline && !path.empty() && std::ranges::equal(path, m_path, sameFolder))
        return true;
    // The former path is now in `path`. If the active project can't be selected, the second swap
    // restores it, and the table is left as it was.
    std::swap(m_path, path);
    if (selectActiveProjectInTable(false))
        return updateFolder();
    std::swap(m_path, path);
    updateSaveButtonState();
    updateNewFolderButtonState();
    return false;
}

// Unlike `setPath`, also makes the project or sample of the first folder the active one, since the
// path may lead to another project. An empty path leaves the active id as it is.
bool QTFolderBrowser::openPath(const FolderPath& path) {
    // In the tree, a sample has the id of its folder, but a project has its own id.
    m_bSamplesSelected = !path.empty() && m_samples.find(path.front()->id());
    if (m_bSamplesSelected)
        setActiveProjectId(path.front()->id());
    else if (const auto project = path.empty() ? nullptr : path.front()->group())
        setActiveProjectId(project->id());
    return setPath(path);
}

bool QTFolderBrowser::switchToFolder(int row) {
    if (!m_folderTable || row < 0 || row >= m_folderTable->rowCount())
        return false;
    m_bUserNavigated = true;
    const Ks::HString id = m_folderTable->item(row, 0)->data(folderNodeIdRole()).toString().toStdString();
    // This id marks a row whose folder is still being named, so there is nothing to open. The path
    // is emptied because `setPath` would return at once for an equal path and not load the folder
    // again.
    if (id == "?") {
        showFolderCreationFailed({});
        m_path.clear();
        openPath(getCurrentDatapanelPath());
        return false;
    }
    std::shared_ptr<Folder> folder;
    Browser::get()->getFolderById(id, folder);
    if (!folder) {
        initializeAfterContentError();
        return false;
    }
    // Works on a copy, because `setPath` compares the new path with `m_path` and may have to keep
    // the old one.
    FolderPath path = m_path;
    path.push_back(folder);
    return setPath(std::move(path));
}

// ---- breadcrumbs

void QTFolderBrowser::updateBreadcrumbs() {
    if (!m_breadcrumbBar)
        return;
    // Tests whether the bar itself was hidden. `isVisible` would also be false while the whole
    // window isn't shown yet.
    if (!m_breadcrumbBar->isVisibleTo(m_breadcrumbBar->parentWidget()))
        m_breadcrumbBar->show();
    // The labels of a local path are set by `openLocalFolder` and must not be replaced with the
    // empty cloud path.
    if (m_activeProjectId != localFile)
        m_breadcrumbBar->setPathWithProject(m_path, m_activeProjectId, m_bSamplesSelected);
}

void QTFolderBrowser::on_breadcrumb_pathItemClicked(int index) {
    m_bUserNavigated = true;
    if (index < 0)
        return;
    const auto clicked = std::size_t(index);
    // For a local path, clicking the last label does nothing. With root, a and b open, index 1
    // opens a at depth 1, which drops b.
    if (m_path.empty()) {
        if (m_bShowLocal && clicked + 1 < m_localPath.size())
            openLocalFolder(m_localPath[clicked], clicked);
    } else if (clicked + 1 < m_path.size()) {
        // Keeps the folders up to the clicked one: of r, a and b, index 0 leaves r.
        setPath(FolderPath(m_path.begin(), m_path.begin() + index + 1));
    } else {
        // A click on the open folder loads it again.
        updateFolder();
    }
}

}  // namespace Ku
