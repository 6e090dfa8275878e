#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"

#include "Platform/Base/Log.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/Transcript.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Client/Styles/QTStyleSheetMgr.h"
#include "UI/Client/Styles/Theme.h"
#include "UI/Client/Styles/ToolbarFramework.h"
#include "UI/Client/Support/Icons.h"
#include "UI/Client/Windows/QTMainWindow.h"
#include "UI/Client/Windows/WorkspaceWindow.h"
#include "UI/Commands/Documents/Open/CyclonOpenAttachment.h"
#include "UI/Commands/Projects/Jobs/UpdateStatus.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/Resources.h"

#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QHeaderView>
#include <QtWidgets/QLabel>
#include <QtWidgets/QProgressBar>
#include <QtWidgets/QStackedLayout>
#include <QtWidgets/QTabWidget>
#include <QtWidgets/QTreeWidget>

namespace Ku {

namespace {

using Commands::Resources;
using Ks::JobManager::Job;
using Ks::JobManager::Manager;

enum Column { nameColumn, statusColumn, actionColumn };
constexpr int idRole = Qt::UserRole, createdRole = Qt::UserRole + 1;

/// A widget in a cell, in the middle of its height.
QWidget* inCell(QWidget* widget, const QMargins& margins) {
    auto* cell = new QWidget;
    auto* row = new QHBoxLayout(cell);
    row->setContentsMargins(margins);
    row->addWidget(widget, 0, Qt::AlignVCenter);
    return cell;
}

const char* pictureOf(JobRow::State state) {
    switch (state) {
        case JobRow::State::failed:
            return "error";
        case JobRow::State::delayed:
            return "warning";
        case JobRow::State::complete:
            return "good";
        default:
            return nullptr;
    }
}

}  // namespace

QTJobManagerDlg* QTJobManagerDlg::get() {
    static QPointer<QTJobManagerDlg> dialog;
    static bool made = false;
    if (made)
        return dialog;
    auto* const window = qobject_cast<QWidget*>(qObject(WorkspaceWindow::activeWorkspaceWindow()));
    made = window;
    dialog = window ? new QTJobManagerDlg(window) : nullptr;
    return dialog;
}

QTJobManagerDlg::QTJobManagerDlg(QWidget* parent)
    : QTFrameWindow(parent), tabs_(new QTabWidget(this)), uploads_(new QTreeWidget), nothing_(new QWidget) {
    setObjectName("JobManagerDlg");
    setWindowTitle(Commands::localizedQString("JMtitle", "Job Status"));
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins(1, 1, 1, 1);
    column->setSpacing(0);
    column->addWidget(makeHeader());
    column->addWidget(makeUpdateStatus(this));
    tabs_->setObjectName("tabWidget");
    tabs_->addTab(makeUploads(), Commands::localizedQString("JMUploads", "Data"));
    column->addWidget(tabs_, 1);
    column->addWidget(makeFooter());
    setMinimumSize(640, 360);
    resize(920, 560);
    setupUI();
    const auto dress = [this] {
        setStyleSheet(QTStyleSheetMgr::compile(Resources::JobManagerStyle()->asHString(), "QTJobManagerDlg"));
        if (filled_)
            refill();
    };
    connect(ToolbarFramework::Utility::UIRefreshNotifier::get(),
            &ToolbarFramework::Utility::UIRefreshNotifier::uiRefreshed, this, dress);
    dress();
    Ks::JavaScriptEventSource::get()->subscribe(this);
    OnlineStatusUIEventSource::get()->subscribe(this);
}

QWidget* QTJobManagerDlg::makeHeader() {
    auto* header = new QFrame(this);
    header->setObjectName("header");
    auto* row = new QHBoxLayout(header);
    row->setContentsMargins(16, 12, 12, 4);
    auto* title = new QLabel(windowTitle(), header);
    title->setProperty("look", "title");
    row->addWidget(title, 1);
    auto* close = new QPushButton(Icons::named("close"), {}, header);
    close->setObjectName("minimizeButton");
    close->setFlat(true);
    close->setAutoDefault(false);
    close->setToolTip(Commands::localizedQString("JMCloseButton", "Close Job Status dialog"));
    close->setAccessibleName(close->toolTip());
    connect(close, &QPushButton::clicked, this, &QTJobManagerDlg::closeUI);
    row->addWidget(close);
    return header;
}

QWidget* QTJobManagerDlg::makeUploads() {
    uploads_->setObjectName("uploadsTable");
    uploads_->setHeaderLabels({Commands::localizedQString("JMname", "Name"),
                               Commands::localizedQString("JMstatus", "Status"),
                               Commands::localizedQString("JMaction", "Action")});
    uploads_->setSelectionMode(QAbstractItemView::NoSelection);
    uploads_->setFocusPolicy(Qt::NoFocus);
    uploads_->setRootIsDecorated(false);
    uploads_->setUniformRowHeights(true);
    QHeaderView* const header = uploads_->header();
    header->setSectionsMovable(false);
    header->setStretchLastSection(false);
    header->setSectionResizeMode(nameColumn, QHeaderView::Stretch);
    header->resizeSection(statusColumn, 200);
    header->resizeSection(actionColumn, 160);

    nothing_->setObjectName("noUploads");
    auto* middle = new QVBoxLayout(nothing_);
    auto* picture = new QLabel(nothing_);
    picture->setPixmap(Icons::named("Jobs").pixmap(QSize(48, 48), devicePixelRatioF()));
    auto* text =
        new QLabel(Commands::localizedQString("NoUploads", "There are no data jobs in progress."), nothing_);
    text->setObjectName("noUploadsLabel");
    text->setProperty("look", "caption");
    middle->addStretch(2);
    middle->addWidget(picture, 0, Qt::AlignHCenter);
    middle->addSpacing(8);
    middle->addWidget(text, 0, Qt::AlignHCenter);
    middle->addStretch(3);

    auto* page = new QWidget;
    auto* pages = new QStackedLayout(page);
    pages->addWidget(nothing_);
    pages->addWidget(uploads_);
    return page;
}

QWidget* QTJobManagerDlg::makeFooter() {
    auto* footer = new QFrame(this);
    footer->setObjectName("footer");
    auto* row = new QHBoxLayout(footer);
    row->setContentsMargins(16, 12, 16, 12);
    row->addStretch();
    close_ = new QPushButton(Commands::localizedQString("JMclose", "Close"), footer);
    close_->setObjectName("bottomButton");
    connect(close_, &QPushButton::clicked, this, &QTJobManagerDlg::closeUI);
    row->addWidget(close_);
    return footer;
}

void QTJobManagerDlg::showNonModal(eTab tab) {
    if (Ks::JobManager::DontShowDialog::value() || Ks::TranscriptMgr::get()->replaying())
        return;
    if (tab != kUnknownTab)
        tabs_->setCurrentIndex(tab);
    online_ = Ks::OnlineStatusController::get()->isOnline();
    refill();
    QTFrameWindow::show();
    raise();
    activateWindow();
}

void QTJobManagerDlg::closeUI() {
    hide();
}

// ---- rows

void QTJobManagerDlg::refill() {
    uploads_->clear();
    filled_ = true;
    for (const auto& job : Manager::get()->jobs()) {
        if (job->isListed() && !job->onlineSave())
            add(*job);
    }
    static_cast<QStackedLayout*>(nothing_->parentWidget()->layout())
        ->setCurrentWidget(uploads_->topLevelItemCount() > 0 ? static_cast<QWidget*>(uploads_) : nothing_);
}

QTreeWidgetItem* QTJobManagerDlg::itemOf(const Ks::IString& id) const {
    const QString wanted = Ks::toQString(id);
    for (int i = 0; i < uploads_->topLevelItemCount(); ++i) {
        QTreeWidgetItem* const item = uploads_->topLevelItem(i);
        if (item->data(nameColumn, idRole).toString() == wanted)
            return item;
    }
    return nullptr;
}

/// The newest job comes first.
void QTJobManagerDlg::add(const Job& job) {
    const Ks::JSONNode json("{}");
    job.toJSON(json);
    const QString created = Ks::toQString(json["createdTime"].asIString());
    int place = 0;
    while (place < uploads_->topLevelItemCount() &&
           uploads_->topLevelItem(place)->data(nameColumn, createdRole).toString() > created)
        ++place;
    auto* const item = new QTreeWidgetItem;
    item->setData(nameColumn, idRole, Ks::toQString(job.persistentId()));
    item->setData(nameColumn, createdRole, created);
    uploads_->insertTopLevelItem(place, item);
    show(item, job);
}

void QTJobManagerDlg::show(QTreeWidgetItem* item, const Job& job) {
    const JobRow row = JobRow::of(job, online_);
    const QString details = Ks::toQString(row.details);
    item->setText(nameColumn, Ks::toQString(row.name));
    item->setToolTip(nameColumn, Ks::toQString(Ks::Strings::sanitizeName(row.name)));
    if (item->childCount() == 0) {
        for (const Ks::IString& file : row.files)
            new QTreeWidgetItem(item, {Ks::toQString(file)});
        uploads_->setRootIsDecorated(uploads_->rootIsDecorated() || item->childCount() > 0);
    }
    item->setSizeHint(nameColumn, QSize(0, 36));

    const char* const picture = pictureOf(row.state);
    item->setIcon(statusColumn, picture ? QIcon(Theme::get()->picture(picture, 16)) : QIcon());
    item->setText(statusColumn, Ks::toQString(row.status));
    item->setToolTip(statusColumn, details);
    const bool isRunning = row.state == JobRow::State::running;
    auto* bar = isRunning && uploads_->itemWidget(item, statusColumn)
                    ? uploads_->itemWidget(item, statusColumn)->findChild<QProgressBar*>()
                    : nullptr;
    if (!isRunning) {
        uploads_->removeItemWidget(item, statusColumn);
    } else if (!bar) {
        bar = new QProgressBar;
        uploads_->setItemWidget(item, statusColumn, inCell(bar, {3, 0, 24, 0}));
    }
    if (bar) {
        bar->setRange(0, row.progress == JobRow::unknown ? 0 : 100);
        bar->setValue(row.progress);
        bar->setToolTip(details);
    }

    // A button that stays the same keeps the keyboard.
    const QString action = Ks::toQString(row.actionText);
    if (item->data(actionColumn, idRole).toString() == action)
        return;
    item->setData(actionColumn, idRole, action);
    uploads_->removeItemWidget(item, actionColumn);
    if (row.action == JobRow::Action::none)
        return;
    auto* const button = new QPushButton(action);
    button->setObjectName("jobAction");
    button->setAutoDefault(false);
    button->setToolTip(Ks::toQString(row.actionToolTip));
    connect(button, &QPushButton::clicked, this,
            [this, action = row.action, id = job.persistentId()] { act(action, id); });
    uploads_->setItemWidget(item, actionColumn, inCell(button, {3, 0, 16, 0}));
}

// ---- news

void QTJobManagerDlg::onSendJavaScriptEvent(Ks::JavaScriptEvent& event) {
    const Ks::IString& name = event.commandName();
    const Ks::JSONNode arguments(Ks::ToHString(event.jsonArgs()));
    if (name == L"jobManager.onJobModified") {
        follow(arguments);
    } else if (name == L"jobManager.onJobDeleted") {
        remove(arguments["id"].asIString());
    } else if (name == L"jobManager.cancelJob") {
        if (const auto job = Manager::get()->getJob(arguments["persistentId"].asIString()))
            cancel(*job);
    } else if (name == L"jobManager.reload" && filled_) {
        refill();
    } else if (name == L"jobManager.logout") {
        closeUI();
        filled_ = false;
    }
}

void QTJobManagerDlg::follow(const Ks::JSONNode& json) {
    const auto job = Manager::get()->getJob(json["id"].asIString());
    if (!job || !job->isListed() || job->onlineSave())
        return;
    QTreeWidgetItem* item = itemOf(job->persistentId());
    // The row may have been made before the job got its lasting id.
    if (const Ks::IString earlier = json["tempId"].asIString();
        !item && !earlier.empty() && (item = itemOf(earlier)))
        item->setData(nameColumn, idRole, Ks::toQString(job->persistentId()));
    if (item)
        return show(item, *job);
    if (filled_)
        uploads_->topLevelItemCount() > 0 ? add(*job) : refill();
    if (!json.exists("suppressUI") && !isVisible())
        showNonModal(kUploadsTab);
}

void QTJobManagerDlg::remove(const Ks::IString& id) {
    if (itemOf(id))
        refill();
}

void QTJobManagerDlg::iconStatusChanged(StatusIconChangeEvent& event) {
    online_ = !event.isOffline();
    if (filled_)
        refill();
}

// ---- actions

void QTJobManagerDlg::act(JobRow::Action action, const Ks::IString& id) {
    const auto job = Manager::get()->getJob(id);
    if (!job)
        return;
    const Ks::JSONNode json("{}");
    job->toJSON(json);
    switch (action) {
        case JobRow::Action::none:
            return;
        case JobRow::Action::cancel:
            return cancel(*job);
        case JobRow::Action::open:
            closeUI();
            return Commands::CyclonOpenAttachmentCmdDef::openAttachmentForSpecialJob(job.get());
        case JobRow::Action::openDesign:
            return openDesign(*job);
        case JobRow::Action::showFile:
            Ks::OS::openFile(Ks::toPath(json["location"].asIString()).parent_path());
            return;
        case JobRow::Action::download:
            Ks::OS::platformShellOpen(json["downloadLink"].asIString());
    }
}

void QTJobManagerDlg::cancel(Job& job) {
    job.cancelling(true);
    if (!Manager::get()->cancelJob(job.persistentId()))
        job.cancelling(false);
}

void QTJobManagerDlg::openDesign(const Job& job) {
    const Ks::JSONNode json("{}");
    job.toJSON(json);
    const Ks::IString lineage = json["attachment"]["lineageUri"].asIString();
    if (lineage.empty())
        return Ks::appLog(Ks::LogType::error, "Version urn not found for job data: " + json.stringify());
    closeUI();
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument(Commands::CyclonOpenAttachmentCmdDef::fileUri(), lineage);
    CommandMgr::getActiveCommandManager(-1)->executeCommand(
        Commands::CyclonOpenAttachmentCmdDef::info()->key(), context);
}

}  // namespace Ku
