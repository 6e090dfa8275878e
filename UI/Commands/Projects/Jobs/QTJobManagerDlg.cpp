/*
 * Runs the single Job Status window: builds its tabs, fills their lists from the job manager and
 * keeps them current from events. `initUI` fills all lists when the window opens or a reload
 * arrives and sets `filled_`; before that, a modified job isn't put into a list but can still
 * bring up the window. Job events then change single rows, and a change of the connection
 * recomputes rows through the shared `online_`. Where a job's list is needed, `tableOf` finds it
 * and may add the transfer tab first. However the window gets hidden by the program, `hideEvent`
 * stops the polling and ends a modal wait.
 */
#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "Platform/Data/Session/VeltraDMJobService.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Styles/QTStyleSheetMgr.h"
#include "UI/Client/Styles/ToolbarFramework.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Client/Windows/Workspace.h"
#include "UI/Commands/Documents/New/DocumentTypeSelectorDialog.h"
#include "UI/Commands/Projects/Jobs/JobActions.h"
#include "UI/Commands/Projects/Jobs/JobEvents.h"
#include "UI/Commands/Projects/Jobs/JobTree.h"
#include "UI/Commands/Projects/Jobs/UpdateStatus.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtCore/QScopedValueRollback>
#include <QtGui/QHideEvent>
#include <QtWidgets/QButtonGroup>
#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QStackedWidget>

namespace Ku {

using Commands::localizedQString;
using Ks::JobManager::Job;
using Ks::JobManager::Manager;

namespace {

// Either this switch or the flag tested in `addVeltraDmJobTabs` is enough to get the transfer tab.
constexpr Ks::Switch isProjectTransferEnabled("isProjectTransferEnabled");

// Imports and exports land in the uploads tab too, as does every type except `ProjectTransfer`.
// The tabs between these two are never a result.
QTJobManagerDlg::eTab tabOf(const Job& job) {
    return job.type() == Job::ProjectTransfer ? QTJobManagerDlg::kProjectTransferTab
                                              : QTJobManagerDlg::kUploadsTab;
}

// The event carries the state, so the same call reports both showing (true) and hiding (false),
// whatever its name says.
void announceShown(bool shown) {
    JobManagerDlgShowEvent event(shown);
    JobManagerDlgShowEventSource::get()->fireJobManagerDlgHidden(event);
}

}  // namespace

// The instance is made on the first call, so a subscriber in another source file doesn't depend on
// the order in which static objects are initialized.
ProgressManagerEventSource* ProgressManagerEventSource::get() {
    static ProgressManagerEventSource instance;
    return &instance;
}

JobManagerDlgShowEventSource* JobManagerDlgShowEventSource::get() {
    static JobManagerDlgShowEventSource instance;
    return &instance;
}

QTJobManagerDlg* QTJobManagerDlg::get() {
    static QPointer<QTJobManagerDlg> dialog;
    // While the constructor runs, `dialog` is still null. This flag makes a nested call return
    // null then instead of starting a second window.
    static bool isBeingMade = false;
    // The main window owns the dialog. After that window was closed, the next one gets a new dialog.
    QWidget* const window = dialog || isBeingMade ? nullptr : Utility::UI::topLevelWidget();
    // Covers three cases: the window exists, it is being made, or there is no main window. Only
    // the first returns a window, unless `dialog` was already set when a listener below calls
    // back.
    if (!window)
        return dialog;
    const QScopedValueRollback making(isBeingMade, true);
    dialog = new QTJobManagerDlg(window);
    // Fired once for each window, after `dialog` is set, so a listener that calls `get` receives
    // this window and can add its tabs.
    ProgressManagerEvent event(dialog);
    ProgressManagerEventSource::get()->fireOnProgressManagerCreated(event);
    return dialog;
}

// ---- the window

QTJobManagerDlg::QTJobManagerDlg(QWidget* parent)
    : QTFrameWindow(parent),
      tabSwitcher_(new QHBoxLayout),
      tabButtons_(new QButtonGroup(this)),
      pages_(new QStackedWidget) {
    setObjectName("JobManagerDlg");
    setWindowTitle(localizedQString("JMtitle", "Job Status"));
    tabSwitcher_->setObjectName("tabSwitcher");
    tabSwitcher_->setContentsMargins(12, 0, 12, 0);
    // `addTab` inserts at an index no greater than the number of buttons already there, so this
    // stretch stays behind them all.
    tabSwitcher_->addStretch();
    pages_->setObjectName("tabWidget");
    auto* const column = new QVBoxLayout(this);
    column->setContentsMargins(1, 1, 1, 1);
    column->setSpacing(0);
    column->addWidget(DialogParts::makeHeader(this, "titleLabel", "minimizeButton"));
    // Looks up the button by the name just passed to `makeHeader`. Both strings must stay equal,
    // since the result is used without a test for null.
    cross_ = findChild<QPushButton*>("minimizeButton");
    cross_->setToolTip(localizedQString("JMCloseButton", "Close Job Status dialog"));
    column->addWidget(makeUpdateStatus(this));
    column->addLayout(tabSwitcher_);
    column->addWidget(pages_, 1);
    column->addWidget(makeFooter());
    addList(new QTJobManagerDlgTabItem({"uploadsTabFrame", "uploadsTable", "noUploadsLabel"},
                                       localizedQString("NoUploads", "There are no data jobs in progress.")),
            localizedQString("JMUploads", "Data"), "uploads", kUploadsTab);
    // Must follow `addList`, because `setTab` does nothing for a tab that has no button yet.
    setTab(kUploadsTab);
    setSizeGripEnabled(true);
    setMinimumSize(920, 560);
    resize(920, 560);
    setupUI();

    const auto styleDialog = [this] {
        setStyleSheet(
            QTStyleSheetMgr::compile(Commands::Resources::JobManagerStyle()->asHString(), "QTJobManagerDlg"));
    };
    connect(ToolbarFramework::Utility::UIRefreshNotifier::get(),
            &ToolbarFramework::Utility::UIRefreshNotifier::uiRefreshed, this, styleDialog);
    styleDialog();
    // Only the interval is set here. The timer is started by the answer to `queryTransfers`, and
    // only while there is something to follow.
    transferTimer_.setInterval(30'000);
    transferTimer_.callOnTimeout(this, &QTJobManagerDlg::queryTransfers);
    // The subscriptions come after the widgets are made, since the handlers use `tables_` and
    // `close_`.
    Ks::JavaScriptEventSource::get()->subscribe(this);
    SessionEventSource::get()->subscribe(this);
    OnlineStatusUIEventSource::get()->subscribe(this);
}

// Also sets `close_`, whose enabled state later decides in `closeUI` whether the window may close.
QWidget* QTJobManagerDlg::makeFooter() {
    auto* const footer = new QFrame(this);
    footer->setObjectName("standardActionsFrame");
    auto* const row = new QHBoxLayout(footer);
    row->setContentsMargins(24, 12, 24, 12);
    row->addStretch();
    close_ = new QPushButton(localizedQString("JMclose", "Close"), footer);
    close_->setObjectName("bottomButton");
    connect(close_, &QPushButton::clicked, this, &QTJobManagerDlg::closeUI);
    row->addWidget(close_);
    return footer;
}

QWidget* QTJobManagerDlg::getQWidget() {
    return close_;
}

// ---- tabs

void QTJobManagerDlg::addTab(QWidget* page, const QString& title, const QString& objectName, eTab tab) {
    auto* const button = new QPushButton(title);
    button->setObjectName(objectName);
    button->setProperty("class", "tab");
    button->setCheckable(true);
    button->setAutoDefault(false);
    button->setFocusPolicy(Qt::TabFocus);
    // The new button goes behind those with smaller ids. With tabs 0 and 5 present, tab 2 counts
    // one smaller id and is inserted at index 1, between them. The button isn't in the group yet,
    // so it doesn't count itself.
    const auto before = std::ranges::count_if(
        tabButtons_->buttons(), [&](QAbstractButton* other) { return tabButtons_->id(other) < tab; });
    tabSwitcher_->insertWidget(int(before), button);
    tabButtons_->addButton(button, tab);
    pages_->addWidget(page);
    // The group is exclusive, so choosing a tab also toggles the former one off; that signal must
    // not change the page. With `page` as the context, the connection ends when the page is
    // destroyed.
    connect(button, &QPushButton::toggled, page, [this, page](bool isChosen) {
        if (isChosen)
            pages_->setCurrentWidget(page);
    });
}

void QTJobManagerDlg::addList(QTJobManagerDlgTabItem* page, const QString& title, const QString& objectName,
                              eTab tab) {
    addTab(page, title, objectName, tab);
    tables_[tab] = page->table;
    // An action can ask for the window to close, but `closeUI` still refuses while closing is
    // disabled.
    connect(page->table, &QTreeWidgetEx::actionRequested, this, [this](const JobRow& row) {
        if (runJobAction(row) == AfterJobAction::close)
            closeUI();
    });
}

// Called on each opening and for each transfer job, so it must be harmless to repeat. The flags
// are read anew each time until the tab exists; after that it stays.
void QTJobManagerDlg::addVeltraDmJobTabs() {
    if (tables_.contains(kProjectTransferTab) ||
        !(Ks::FlagsManager::get()->isOn("vt-retire-personal-hubs") || isProjectTransferEnabled()))
        return;
    addList(new QTJobManagerDlgTabItem(
                {"veltraDmTabFrame", "veltraDmTable", "veltraDmNoItemsLabel"},
                localizedQString("NoProjectTransferJobsLabel", "There are no project transfer jobs.")),
            localizedQString("JMProjectTransferTabName", "Project Transfer"), "projectTransfer",
            kProjectTransferTab);
}

void QTJobManagerDlg::setTab(eTab tab) {
    if (QAbstractButton* const button = tabButtons_->button(tab))
        button->setChecked(true);
}

void QTJobManagerDlg::setTabVisible(eTab tab, bool visible) {
    QAbstractButton* const button = tabButtons_->button(tab);
    if (!button)
        return;
    button->setVisible(visible);
    // Hiding a button doesn't uncheck it, so without this the page of the hidden tab would stay in
    // view.
    if (!visible && button->isChecked())
        setTab(kUploadsTab);
}

// ---- showing and closing

void QTJobManagerDlg::showModalOrNonmodal(bool modal, eTab tab) {
    if (Ks::JobManager::DontShowDialog::value() || Ks::TranscriptMgr::get()->replaying())
        return;
    // Comes before `setTab`, which could not choose the transfer tab while its button is missing.
    addVeltraDmJobTabs();
    setTab(tab);
    // A window that is already open in the wanted mode only changes its tab and comes to the
    // front. Its lists aren't refilled, since the events keep them current.
    if (isVisible() && isModal() == modal)
        return raise();
    // The modality can only be changed while the window is hidden.
    if (isVisible())
        hide();
    else
        move(parentWidget()->geometry().center() - rect().center());
    // Needed even if the window was open before: after a logout, changed jobs were no longer put
    // into the lists.
    initUI();
    setModal(modal);
    show();
    raise();
    // Comes after `show`, since the answer starts the timer only for a visible window.
    queryTransfers();
    // If the mode was changed, the `hide` above has already announced false and ended a
    // `waitForModal`, so this must be announced again.
    announceShown(true);
    activateWindow();
}

void QTJobManagerDlg::showForNews(const Job& job) {
    if (isVisible() || Ks::JobManager::DontShowDialog::value())
        return;
    // The function may run much later, so it holds neither the window nor the job, only a guarded
    // pointer and an id to look the job up again.
    const auto show = [dialog = QPointer(this), id = job.persistentId()] {
        // If the user has signed out meanwhile, the job isn't found, and nothing is shown.
        const auto news = dialog && !dialog->isVisible() ? Manager::get()->getJob(id) : nullptr;
        // False means to try again later. True ends the task, also when there is nothing left to
        // show.
        if (news && (DialogScript::get()->current() || DocumentTypeSelectorDialog::isOpen()))
            return false;
        // `news` is only set if the window still exists, so `dialog` needs no further test here.
        if (news)
            dialog->showNonModal(tabOf(*news));
        return true;
    };
    if (!show())
        Ks::Application::get()->tasks()->add(Ks::LambdaTask::make(show, "Job Status"));
}

// A nested call returns at once while the loop runs, so the overlay is turned on and off only once
// per wait.
void QTJobManagerDlg::waitForModal() {
    if (!isVisible() || !isModal() || modalLoop_.isRunning())
        return;
    WorkspaceMgr::get()->showOverlay(true);
    // Events are still handled during this call. It returns when `hideEvent` quits the loop.
    modalLoop_.exec();
    WorkspaceMgr::get()->showOverlay(false);
}

void QTJobManagerDlg::closeUI() {
    // The disabled state counts only while the lists are filled. Escape and the row actions come
    // through here as well, so they obey the same rule as the two buttons.
    if (!filled_ || close_->isEnabled())
        hide();
}

void QTJobManagerDlg::enabledToClose(bool enabled) {
    close_->setEnabled(enabled);
    cross_->setEnabled(enabled);
}

void QTJobManagerDlg::hideEvent(QHideEvent* event) {
    QTFrameWindow::hideEvent(event);
    // The window isn't closed if the system has only minimized it together with the main window.
    if (event->spontaneous())
        return;
    transferTimer_.stop();
    modalLoop_.quit();
    announceShown(false);
}

/// Lists the user's transfers. While any are running, repeats this to find others, which he may have started
/// on another computer.
void QTJobManagerDlg::queryTransfers() {
    const auto follow = [dialog = QPointer(this)] {
        if (!dialog)
            return;
        const bool areRunning = Ks::VeltraDMJobManager::get()->activeJobsOfType(Ks::JobType::transfer) > 0;
        // With a transfer running and the window open and not modal, the next query follows 30
        // seconds after this answer. Otherwise the repeating timer has to be stopped, and the next
        // opening asks again.
        areRunning && dialog->isVisible() && !dialog->isModal() ? dialog->transferTimer_.start()
                                                                : dialog->transferTimer_.stop();
    };
    Ks::VeltraDMJobService::get()->queryJobs(follow, true);
}

void QTJobManagerDlg::sessionPostActivateForAsset(SessionEvent&) {
    if (isVisible() && !isModal())
        raise();
}

// ---- rows

QTreeWidgetEx* QTJobManagerDlg::tableOf(const Job& job) {
    if (!job.isListed() || job.onlineSave())
        return nullptr;
    // The first transfer may turn up while the window is already open. If the feature is off, no
    // tab is added and the lookup below finds nothing.
    if (tabOf(job) == kProjectTransferTab)
        addVeltraDmJobTabs();
    // Uses `find`, because `[]` would add a null list, which the loops over `tables_` would then
    // use.
    const auto found = tables_.find(tabOf(job));
    return found == tables_.end() ? nullptr : found->second;
}

void QTJobManagerDlg::initUI() {
    online_ = Ks::OnlineStatusController::get()->isOnline();
    std::map<QTreeWidgetEx*, std::vector<JobRow>> rows;
    for (const auto& job : Manager::get()->jobs()) {
        if (QTreeWidgetEx* const table = tableOf(*job))
            rows[table].push_back(JobRow::of(*job, online_));
    }
    // A separate loop, since `tableOf` may have added a tab above. For a list without jobs
    // `rows[table]` makes an empty vector, so that list is filled too.
    for (const auto& [tab, table] : tables_)
        table->fill(std::move(rows[table]));
    filled_ = true;
}

void QTJobManagerDlg::onSendJavaScriptEvent(Ks::JavaScriptEvent& event) {
    const Ks::IString& name = event.commandName();
    const Ks::JSONNode& arguments = event.arguments();
    if (name == L"jobManager.onJobModified") {
        handleModifiedJob(arguments);
    } else if (name == L"jobManager.onJobDeleted") {
        // Only the id is read from the event, not the tab, so each list is asked. The same goes
        // for the progress below.
        for (const auto& [tab, table] : tables_)
            table->remove(arguments["id"].asIString());
    } else if (name == L"jobManager.updateProgressColumn") {
        for (const auto& [tab, table] : tables_)
            table->advance(arguments["jobId"].asIString());
    } else if (name == L"jobManager.reload" && filled_) {
        // Before the first filling there is nothing to reload, as opening the window fills the
        // lists anyway.
        initUI();
    } else if (name == L"jobManager.logout") {
        // Cleared first, so that `closeUI` hides the window even while its buttons are disabled.
        filled_ = false;
        closeUI();
    }
}

void QTJobManagerDlg::handleModifiedJob(const Ks::JSONNode& json) {
    const auto job = Manager::get()->getJob(json["id"].asIString());
    QTreeWidgetEx* const table = job ? tableOf(*job) : nullptr;
    if (!table)
        return;
    // If another job has started this one, such as a conversion that starts an upload, "tempId" is the id of
    // that job, whose row this one takes over.
    const Ks::IString rowId =
        table->row(job->persistentId()) ? job->persistentId() : json["tempId"].asIString();
    // Has to be found out before `put` adds the row. If import A has a row and starts upload B
    // with `tempId` A, `rowId` is A, B replaces that row and doesn't count as new. While the lists
    // aren't filled, every modified job counts as new.
    const bool isNew = !filled_ || !table->row(rowId);
    if (filled_)
        table->put(JobRow::of(*job, online_), rowId);
    if (isNew && !json.exists("suppressUI"))
        showForNews(*job);
}

/// Updates the rows when the connection changes. Shows the window if that pauses or continues imports or
/// exports.
void QTJobManagerDlg::iconStatusChanged(StatusIconChangeEvent& event) {
    if (event.iconStatus() == StatusIconChangeEvent::none ||
        std::exchange(online_, !event.isOffline()) == !event.isOffline() || !filled_)
        return;
    std::shared_ptr<const Job> news;
    for (const auto& job : Manager::get()->jobs()) {
        QTreeWidgetEx* const table = tableOf(*job);
        // Jobs without a row are skipped here; they are added by `handleModifiedJob`.
        const JobRow* const shown = table ? table->row(job->persistentId()) : nullptr;
        JobRow row = shown ? JobRow::of(*job, online_) : JobRow();
        if (!shown || row == *shown)
            continue;
        // Only reached if the row really looks different. Other types are updated quietly, and of
        // several imports or exports the last one is shown.
        if (job->type() == Job::fileImport || job->type() == Job::fileExport)
            news = job;
        table->put(std::move(row), job->persistentId());
    }
    if (news)
        showForNews(*news);
}

}  // namespace Ku
