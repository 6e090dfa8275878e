/*
 * Lists the recovery copies that the auto-save controller knows, and lets the user open or delete
 * them. After a crash, `offer` queues a task that runs the command for the list or the one for a
 * notice. While the dialog exists, `rows_` and the table are rebuilt together from the controller,
 * so a table row and its entry in `rows_` share one index. Chosen copies go to
 * `OpenDocumentUtil::openRecoveryFiles`, directly or, when they belong to another hub, from a task
 * that runs after the switch. The tasks hold an `Offer`, whose shared count answers `isOffering`.
 */
#include "UI/Commands/Documents/Recovery/QTFileRecovery.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Dialogs/DialogTitle.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/Documents/Close/CloseAllDocumentsCommand.h"
#include "UI/Commands/Documents/Open/OpenDocumentUtil.h"
#include "UI/Commands/Documents/Recovery/AutoSaveWorkflowTracker.h"
#include "UI/Commands/Support/Localized.h"

#include <QtGui/QGuiApplication>
#include <QtGui/QShortcut>
#include <QtGui/QTextDocument>
#include <QtWidgets/QHeaderView>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QStyle>
#include <QtWidgets/QTableWidget>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

using Commands::localizedQString;
using Commands::localizedString;

namespace {

// The button has no parent yet. It gets one when its layout is installed in a window, so the
// caller has to add it to a layout.
QPushButton* makeButton(const char* objectName, const QString& caption, const QString& tip = {}) {
    auto* const button = new QPushButton(caption);
    button->setObjectName(objectName);
    button->setToolTip(tip);
    // Push buttons in a dialog are auto-default in Qt, so Enter would press the one with the
    // focus. Without that, Enter goes to the button that is made the default.
    button->setAutoDefault(false);
    return button;
}

// Shared by the constructor and `EnableDisableActionButtons`, so the tip is the same again after
// Open was disabled for a while.
const char openTip[] = "Opens the selected recovery document(s)";

// For message texts only. These contain markup, so the name passes through `sanitizeName`, while
// the table cells use the plain name.
Ks::IString shownName(const Ks::AutoSavedFileInfo& info) {
    return Ks::Strings::sanitizeName(info.withVersion(info.fileName));
}

/// Returns the name of the copy's hub, or its id if the name is unknown. Empty for a design that is in no
/// hub.
Ks::IString resolveHubName(const Ks::AutoSavedFileInfo& info) {
    if (info.docHubId.empty())
        return {};
    // The browser's name comes first, since the name in the copy dates from when the copy was
    // made.
    if (const auto hub = Ks::CloudBrowser::Browser::get()->getTenantByHubId(info.docHubId))
        return Ks::ToIString(hub->name());
    // Falls back on the stored name, and without one on the id: the id "a.1" gives "Other (Hub ID:
    // a.1)".
    return info.docHubName.empty()
               ? localizedString("OtherHub", "Other (Hub ID: %1%)", Ks::ToIString(info.docHubId))
               : info.docHubName;
}

/// Returns the folder of a design that is a file of this computer. Empty for other designs.
Ks::IString folderOf(const Ks::AutoSavedFileInfo& info) {
    // For example, "C:/Work/Part.v2d" gives "C:/Work". A copy without an original path also gives
    // an empty text, so callers have to test the result and not the hub.
    return info.docHubId.empty() ? Ks::ToIString(Ks::toPath(info.oriSourceFile).parent_path())
                                 : Ks::IString();
}

/// A task keeps one until the user has closed the list of backups, and what he has chosen is open.
class Offer {
public:
    // Copying also counts, as the copy constructor delegates to this one. A task's lambda may be
    // copied or moved on its way into the queue: the count goes from 1 to 2, back to 1 when the
    // temporary dies, and to 0 with the task.
    Offer() { ++offers_; }
    Offer(const Offer&) : Offer() {}
    Offer& operator=(const Offer&) = delete;
    ~Offer() { --offers_; }
    static bool isAny() { return offers_ > 0; }

private:
    // A plain number without a lock, so offers must be created and destroyed on one thread.
    static inline int offers_ = 0;
};

}  // namespace

void QTFileRecovery::offer() {
    // Keeps a second call from queueing another list while one is waiting or open.
    if (isOffering())
        return;
    // The mark of the last sign-out, which nothing in the program reads.
    std::error_code ignored;
    // With the error code, a file that is missing or can't be deleted doesn't throw here.
    std::filesystem::remove(Ks::PathInfo::crashRecoveryDirectory() / "VeltraClosed.txt", ignored);
    // Decided now and not when the task runs. With automated answers nobody could close the
    // dialog, so only the notice is used.
    const bool asks = Ks::AutoSaveController::get()->needToShowDocumentRecoveryDialog() &&
                      !ScriptedAnswers::get()->automated();
    // The lambda owns an `Offer`, so `isOffering` is true from here on, even while the task still
    // waits. Returning false keeps the task for another try.
    Ks::Application::get()->tasks()->add(Ks::LambdaTask::make(
        [asks, offer = Offer()] {
            // Waits until other dialogs are closed. One of them may explain the crash.
            if (asks && QGuiApplication::modalWindow())
                return false;
            Ks::TextCommandMgr::get()->executeCommandWithoutOutput(asks ? L"AutoSave.ShowCrashRecoveryDialog"
                                                                        : L"AutoSave.NotifyAutoSavedFiles");
            return true;
        },
        "Ku::AutoSaveRecoveryNotifyTask"));
}

bool QTFileRecovery::isOffering() {
    return Offer::isAny();
}

QTFileRecovery::QTFileRecovery(QWidget* parent)
    : QTFrameWindow(parent),
      table_(new QTableWidget(0, 3, this)),
      openButton_(makeButton("OpenButton", localizedQString("Open", "Open"),
                             localizedQString("crashRecoveryOpenButtonTooltip", openTip))),
      deleteButton_(makeButton(
          "DeleteButton", localizedQString("Delete", "Delete"),
          localizedQString("crashRecoveryDeleteButtonTooltip", "Deletes the selected recovery documents"))) {
    setObjectName("QTFileRecovery");
    setWindowTitle(localizedQString("DocumentRecovery", "Recovered Documents"));
    setMinimumSize(580, 360);
    auto* const explanation = new QLabel(localizedQString(
        "CrashRecoveryFailureNotice",
        "<b>The following unsaved documents are available. Select a document to open or delete it.</b>"));
    explanation->setObjectName("BodyLabel");
    explanation->setWordWrap(true);
    auto* const hint = new QLabel(
        localizedQString("recoveryInfo", "To access later, select<b> File > Recover Documents.</b>"));
    hint->setObjectName("BodyLabel2");
    hint->setWordWrap(true);
    auto* const close = makeButton("CloseButton2", localizedQString("Close", "Close"));
    // Must come before the first `onUpdateList`, which needs the columns and the connected
    // selection signal.
    makeTable();

    auto* const actions = new QHBoxLayout;
    actions->addWidget(hint, 1);
    for (QPushButton* button : {close, deleteButton_, openButton_})
        actions->addWidget(button);
    openButton_->setDefault(true);
    auto* const column = new QVBoxLayout(this);
    column->setContentsMargins(24, 20, 24, 20);
    column->setSpacing(12);
    column->addLayout(makeDialogTitle(this, "HeaderLabel"));
    column->addWidget(explanation);
    column->addWidget(table_, 1);
    column->addLayout(actions);
    setupUI();

    connect(close, &QPushButton::clicked, this, &QWidget::close);
    connect(openButton_, &QPushButton::clicked, this, &QTFileRecovery::openFile);
    connect(deleteButton_, &QPushButton::clicked, this, &QTFileRecovery::deleteFile);
    // The key labelled "delete" on Mac keyboards arrives as Backspace.
    for (const auto key : {Qt::Key_Delete, Qt::Key_Backspace})
        connect(new QShortcut(key, table_), &QShortcut::activated, this, &QTFileRecovery::deleteFile);
    // Queued, so that the list is rebuilt from the event loop and not inside the call that reports
    // a change, such as a deletion in `deleteFile`.
    connect(this, &QTFileRecovery::updateList, this, &QTFileRecovery::onUpdateList, Qt::QueuedConnection);
    // Subscribes before the list is first filled, so a change in between still leads to an update.
    Ks::AutoSaveEventSource::get()->subscribe(this);
    // Holds for as long as the dialog exists. The destructor resets it, so the two calls belong
    // together.
    Ks::AutoSaveController::get()->setRecoverySaveScanTime(1);
    onUpdateList();
}

QTFileRecovery::~QTFileRecovery() {
    clearRecoverySaveAvailableNotifications();
    Ks::AutoSaveController::get()->resetRecoverySaveScanTime();
}

void QTFileRecovery::clearRecoverySaveAvailableNotifications() {
    // The notices are collected first, so removing one doesn't disturb the loop.
    std::vector<Ks::Notification*> notices;
    Ks::OldNotificationCenter::get()->notificationsByClientID(notificationClientID, notices);
    for (Ks::Notification* notice : notices)
        Ks::OldNotificationCenter::get()->remove(notice);
}

void QTFileRecovery::makeTable() {
    table_->setObjectName("List");
    table_->setSelectionMode(QAbstractItemView::ExtendedSelection);
    table_->setSelectionBehavior(QAbstractItemView::SelectRows);
    table_->setEditTriggers(QAbstractItemView::NoEditTriggers);
    table_->setShowGrid(false);
    table_->setTabKeyNavigation(false);
    table_->verticalHeader()->hide();
    table_->horizontalHeader()->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    table_->horizontalHeader()->setHighlightSections(false);
    table_->horizontalHeader()->setSectionResizeMode(QHeaderView::ResizeToContents);
    // Has to follow the call for all columns, which would otherwise overwrite the mode of this
    // one.
    table_->horizontalHeader()->setSectionResizeMode(0, QHeaderView::Stretch);
    // Keeps a long hub name from taking the room of the file names.
    table_->horizontalHeader()->setMaximumSectionSize(400);
    // Without this, the header of an empty column would be cut off.
    table_->horizontalHeader()->setMinimumSectionSize(60);
    // This padding and the view's own margin align the cells with their headers.
    table_->setStyleSheet("QTableView::item { padding: 0 5px; border: none; }");
    table_->setWordWrap(false);
    // Leaves both ends of a long name readable, including its extension.
    table_->setTextElideMode(Qt::ElideMiddle);
    table_->setHorizontalHeaderLabels({localizedQString("crashRecoveryFileColumn", "File Name"),
                                       localizedQString("crashRecoveryRecoveryDateColumn", "Recovered Date"),
                                       localizedQString("crashRecoveryTableHubColumn", "Hub")});
    connect(table_, &QTableWidget::itemSelectionChanged, this, &QTFileRecovery::EnableDisableActionButtons);
    connect(table_, &QTableWidget::itemDoubleClicked, this, &QTFileRecovery::openFile);
}

void QTFileRecovery::onUpdateList() {
    auto* const browser = Ks::CloudBrowser::Browser::get();
    // Taken before `rows_` is cleared, because the selection is only known as row numbers of the
    // old list.
    const auto selected = selectedRows();
    // This signals a changed selection, and the slot looks up the selected rows in `rows_`. After
    // `rows_.clear()` those indexes would be out of range.
    table_->clearSelection();
    rows_.clear();
    // If the current hub is A, copies of A and copies without a hub count as in the current hub,
    // and those of B don't. Without a current hub all of them do, so they open without a switch.
    for (const Ks::AutoSavedFileInfo& info : Ks::AutoSaveController::get()->getAllRecoverFiles())
        rows_.push_back({info, info.docHubId.empty() || !browser->currentTenant() ||
                                   info.docHubId == browser->currentHubId()});
    table_->setRowCount(int(rows_.size()));
    const auto personal = browser->getPersonalHub();
    for (int i = 0; i < int(rows_.size()); ++i) {
        const auto& [info, inCurrentHub] = rows_[std::size_t(i)];
        const Ks::IString time = OpenDocumentUtil::formatSavedTime(info.fileSavedTime),
                          hub = resolveHubName(info);
        // The table owns the new item and deletes the one it replaces, so a warning icon from an
        // earlier pass doesn't stay on a row that now holds another copy.
        const auto cell = [&](int column, const Ks::IString& text) {
            table_->setItem(i, column, new QTableWidgetItem(Ks::toQString(text)));
            return table_->item(i, column);
        };
        // The unsaved work that the user has made from a lost version has the same name otherwise.
        Ks::IString name = info.withVersion(info.fileNameWithExt);
        Ks::IString tip =
            hub.empty()
                ? localizedString("AutoSavedToolTipWithoutHubName", "%1% \n%2%", name, time)
                : localizedString("AutoSavedToolTipWithHubName", "%1% \n%2% \nTeam: %3%", name, time, hub);
        if (const Ks::IString folder = folderOf(info); !folder.empty()) {
            // The tip was built before `name` gets its folder, so the folder appears there once,
            // on its own line.
            tip += L"\n" + folder;
            // Files of the same name are told apart by their folders.
            if (std::ranges::any_of(rows_, [&](const Row& other) {
                    // Two copies of "Part.v2d" from folders A and B both show their folder, while
                    // two from A don't. A cloud design of that name has an empty folder here, so
                    // it also counts as different.
                    return other.info.fileNameWithExt == info.fileNameWithExt &&
                           folderOf(other.info) != folder;
                }))
                name += L" (" + folder + L")";
        }
        // Turns the text into rich text that keeps its line breaks and shows characters such as
        // "<" literally.
        cell(0, name)->setToolTip(Qt::convertFromPlainText(Ks::toQString(tip)));
        cell(1, time);
        const bool isPersonal = personal && personal->id() == info.docHubId;
        auto* const hubCell =
            cell(2, isPersonal ? localizedString("SingleUserTeam", "Single-user team: %1%", hub) : hub);
        if (!inCurrentHub) {
            hubCell->setIcon(style()->standardIcon(QStyle::SP_MessageBoxWarning));
            hubCell->setToolTip(localizedQString(
                "RecoveryDocumentHubSwitchTooltip",
                "The recovered document is in a different hub than the one you're currently working "
                "in. Opening it will close all open documents and switch to the other hub."));
        }
        // Restores the selection by file, since the rows may have changed.
        if (std::ranges::count(selected, rows_[std::size_t(i)].info.autoSavedFile,
                               [](const Row& row) { return row.info.autoSavedFile; }))
            table_->setRangeSelected({i, 0, i, 2}, true);
    }
    // Only when nothing was selected before. If the selected copies have disappeared, this pass
    // leaves the selection empty.
    if (!rows_.empty() && selected.empty())
        table_->selectRow(0);
    // Needed for an empty list, where no selection signal may come to disable the buttons.
    EnableDisableActionButtons();
}

std::vector<QTFileRecovery::Row> QTFileRecovery::selectedRows() const {
    std::vector<Row> selected;
    // Relies on the table never being sorted by itself. The rows are returned as copies, so they
    // stay valid if `rows_` is rebuilt while a message box is open.
    for (const QModelIndex& index : table_->selectionModel()->selectedRows())
        selected.push_back(rows_[std::size_t(index.row())]);
    return selected;
}

void QTFileRecovery::EnableDisableActionButtons() {
    const auto selected = selectedRows();
    // True for an empty selection, where `front()` isn't reached. Copies without a hub form a
    // group of their own, so one of them together with a cloud copy disables Open.
    const bool oneHub = std::all_of(selected.begin(), selected.end(), [&](const Row& row) {
        return row.info.docHubId == selected.front().info.docHubId;
    });
    openButton_->setEnabled(!selected.empty() && oneHub);
    openButton_->setToolTip(
        oneHub ? localizedQString("crashRecoveryOpenButtonTooltip", openTip)
               : localizedQString("crashRecoveryOpenButtonDisabledTooltip",
                                  "Select only recovery documents that are located in the same hub"));
    deleteButton_->setEnabled(!selected.empty());
}

// `rows` must not be empty and must belong to one hub, since only the first row decides where to
// switch.
void QTFileRecovery::switchToDocumentHub(const std::vector<Row>& rows) {
    Ks::IString names;
    std::vector<Ks::AutoSavedFileInfo> copies;
    for (const Row& row : rows) {
        names += L"<br><b>" + shownName(row.info) + L"</b> (" +
                 Ks::Strings::sanitizeName(resolveHubName(row.info)) + L")";
        copies.push_back(row.info);
    }
    MessageBox box;
    box.title(localizedString("RecoveryDocumentInDifferentTeam", "Recovery document in different team"));
    box.text(localizedString(
        "RecoveryDocumentInDifferentTeamsMsg",
        "Cannot open the following recovery documents because they are located in a different Team. "
        "Switch to the corresponding Team to open the recovery document.<br>%1%",
        names));
    box.icon(MessageBox::warningIcon);
    box.addButton(MessageBox::cancel, true);
    const int change =
        box.addButton(localizedString("RecoveryDocumentInDifferentTeamSwitchButtonTitle", "Switch"));
    const auto hub = Ks::CloudBrowser::Browser::get()->getTenantByHubId(rows.front().info.docHubId);
    // Any other answer leaves this dialog open and the copies untouched.
    if (box.show() != change)
        return;
    // If the user can't use the hub any more, the copies open without a switch.
    if (hub) {
        // Comes before the switch is requested, so if the documents aren't all closed, the hub
        // stays the same and the list remains.
        if (!Commands::CloseAllDocumentsCmdDef::closeAll())
            return;
        Ks::appLog(Ks::LogType::information, "RecoveryDialog :: Hub Switch STARTED");
        CommandContext context = CommandContext::activeContext(CommandContext::menu);
        context.addArgument("hub", Ks::ToIString(hub->hubUrl()));
        context.addArgument("name", Ks::ToIString(hub->name()));
        CommandMgr::get()->executeCommand(L"UserHubsCommand", context);
    }
    // UserHubsCommand only queues the switch. This task runs after it.
    Ks::Application::get()->tasks()->add(
        [copies, hub, offer = Offer()] {
            // The test for null comes first, as `hub->id()` needs a hub. The lambda has its own
            // list of copies because the dialog is closed by then.
            if (!hub || Ks::CloudBrowser::Browser::get()->currentHubId() == hub->id())
                OpenDocumentUtil::openRecoveryFiles(copies);
            else {
                Ks::appLog(Ks::LogType::information, "RecoveryDialog :: Hub Switch Failed");
                CommandMgr::get()->executeCommand(L"NotifyAutoSaveFilesCommand",
                                                  CommandContext::emptyContext());
            }
        },
        "Recover in another hub");
    accept();
}

void QTFileRecovery::openFile() {
    const auto selected = selectedRows();
    // A double click also leads here, even while Open is disabled for a selection from several
    // hubs.
    if (selected.empty() || !openButton_->isEnabled())
        return;
    // Open is enabled only for rows of one hub, so the first row speaks for all.
    if (!selected.front().inCurrentHub)
        return switchToDocumentHub(selected);
    std::vector<Ks::AutoSavedFileInfo> copies;
    std::ranges::transform(selected, std::back_inserter(copies), &Row::info);
    // False as soon as one copy wasn't opened. The dialog then stays and shows what is left.
    if (OpenDocumentUtil::openRecoveryFiles(copies))
        accept();
    else
        onUpdateList();
}

void QTFileRecovery::deleteFile() {
    const auto selected = selectedRows();
    if (selected.empty())
        return;
    Ks::IString names;
    std::vector<Ks::AutoSavedFileInfo> copies;
    for (const Row& row : selected) {
        names += L"<br>" + shownName(row.info);
        copies.push_back(row.info);
    }
    // Empty if no component's changes go with these copies. Otherwise the question names them
    // before anything is deleted.
    const Ks::IString components = OpenDocumentUtil::componentsDeletedWith(copies);
    MessageBox box;
    if (selected.size() == 1) {
        box.title(localizedString("DeleteCrashRecoveryDocument", "Delete recovery document"));
        box.text(localizedString("DeleteCrashRecoveryDocumentMsg", "Are you sure you want %1% to be deleted?",
                                 shownName(selected.front().info)) +
                 components);
    } else {
        box.title(localizedString("DeleteCrashRecoveryDocuments", "Delete recovery documents"));
        box.text(localizedString("DeleteCrashRecoveryMultiDocumentsMsg",
                                 "Are you sure you want to delete the following recovery documents?<br>%1%",
                                 names) +
                 components);
    }
    box.icon(MessageBox::warningIcon);
    const int yes = box.addButton(MessageBox::yes);
    box.addButton(MessageBox::no, true);
    if (box.show() != yes)
        return;
    // A failure doesn't stop the loop: it is logged and shown, and the next copy is tried.
    for (const auto& [info, inCurrentHub] : selected) {
        const bool deleted = Ks::AutoSaveController::get()->deleteARecoveryFile(info.autoSavedFile);
        Ks::appLog(deleted ? Ks::LogType::information : Ks::LogType::error,
                   (deleted ? L"Deleted recovery file: " : L"Could not delete recovery file: ") +
                       info.fileName + L". Backup file: " + info.autoSavedFile + L". Original file: " +
                       info.oriSourceFile);
        if (deleted)
            Ks::AutoSaveWorkflowTracker::get()->sendAnalyticsForCRFileDeleted();
        else
            MessageBox::error(
                localizedString("RecoveryFileNotDeleted", "%1% could not be deleted.", shownName(info)));
    }
    // Called directly, since the queued update would come too late for the check of `rows_` below.
    onUpdateList();
    if (rows_.empty())
        close();
}

}  // namespace Ku
