#include "UI/Commands/Documents/Recovery/QTFileRecovery.h"

#include "Platform/Base/Log.h"
#include "Platform/Data/Cloud/Browser.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/Documents/Open/OpenDocumentUtil.h"
#include "UI/Commands/Support/Localized.h"

#include <QtGui/QShortcut>
#include <QtWidgets/QHeaderView>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QTableWidget>
#include <QtWidgets/QVBoxLayout>

namespace Ku {

using Commands::localizedQString;
using Commands::localizedString;

namespace {

QPushButton* makeButton(const char* objectName, const QString& caption, const QString& tip = {}) {
    auto* const button = new QPushButton(caption);
    button->setObjectName(objectName);
    button->setToolTip(tip);
    button->setAutoDefault(false);
    return button;
}

const char openTip[] = "Opens the selected recovery document(s)";

}  // namespace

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
    auto* const heading = new QLabel(windowTitle());
    heading->setProperty("look", "title");
    auto* const explanation = new QLabel(localizedQString(
        "CrashRecoveryFailureNotice",
        "<b>The following unsaved documents are available. Select a document to open or delete it.</b>"));
    explanation->setWordWrap(true);
    auto* const hint = new QLabel(
        localizedQString("recoveryInfo", "To access later, select<b> File > Recover Documents.</b>"));
    auto* const close = makeButton("CloseButton2", localizedQString("Close", "Close"));
    makeTable();

    auto* const actions = new QHBoxLayout;
    actions->addWidget(hint, 1);
    for (QPushButton* button : {close, deleteButton_, openButton_})
        actions->addWidget(button);
    openButton_->setDefault(true);
    auto* const column = new QVBoxLayout(this);
    column->setContentsMargins(16, 16, 16, 16);
    column->setSpacing(12);
    column->addWidget(heading);
    column->addWidget(explanation);
    column->addWidget(table_, 1);
    column->addLayout(actions);
    setupUI();

    connect(close, &QPushButton::clicked, this, &QWidget::close);
    connect(openButton_, &QPushButton::clicked, this, &QTFileRecovery::openFile);
    connect(deleteButton_, &QPushButton::clicked, this, &QTFileRecovery::deleteFile);
    for (const auto key : {Qt::Key_Delete, Qt::Key_Backspace})
        connect(new QShortcut(key, table_), &QShortcut::activated, this, &QTFileRecovery::deleteFile);
    connect(this, &QTFileRecovery::updateList, this, &QTFileRecovery::onUpdateList, Qt::QueuedConnection);
    Ks::AutoSaveEventSource::get()->subscribe(this);
    onUpdateList();
}

void QTFileRecovery::makeTable() {
    table_->setObjectName("List");
    table_->setSelectionMode(QAbstractItemView::ExtendedSelection);
    table_->setSelectionBehavior(QAbstractItemView::SelectRows);
    table_->setEditTriggers(QAbstractItemView::NoEditTriggers);
    table_->setShowGrid(false);
    table_->verticalHeader()->hide();
    table_->horizontalHeader()->setStretchLastSection(true);
    table_->setHorizontalHeaderLabels({localizedQString("crashRecoveryFileColumn", "File Name"),
                                       localizedQString("crashRecoveryRecoveryDateColumn", "Recovered Date"),
                                       localizedQString("crashRecoveryTableHubColumn", "Hub")});
    connect(table_, &QTableWidget::itemSelectionChanged, this, &QTFileRecovery::EnableDisableActionButtons);
    connect(table_, &QTableWidget::itemDoubleClicked, this, &QTFileRecovery::openFile);
}

void QTFileRecovery::onUpdateList() {
    const auto hub = Ks::CloudBrowser::Browser::get()->currentTenant();
    rows_.clear();
    for (const Ks::AutoSavedFileInfo& info : Ks::AutoSaveController::get()->getAllRecoverFiles())
        rows_.push_back({info, info.docHubId.empty() || !hub || info.docHubId == hub->id()});
    table_->setRowCount(int(rows_.size()));
    const QString elsewhere =
        localizedQString("RecoveryDocumentHubSwitchTooltip",
                         "The recovered document is in a different hub than the one you're currently working "
                         "in. Opening it will close all open documents and switch to the other hub.");
    for (int i = 0; i < int(rows_.size()); ++i) {
        const auto& [info, inCurrentHub] = rows_[std::size_t(i)];
        const Ks::IString cells[] = {info.fileNameWithExt,
                                     OpenDocumentUtil::formatSavedTime(info.fileSavedTime), info.docHubName};
        for (int column = 0; column < 3; ++column) {
            auto* const cell = new QTableWidgetItem(Ks::toQString(cells[column]));
            if (!inCurrentHub)
                cell->setToolTip(elsewhere);
            table_->setItem(i, column, cell);
        }
    }
    table_->resizeColumnsToContents();
    if (!rows_.empty())
        table_->selectRow(0);
    EnableDisableActionButtons();
}

std::vector<QTFileRecovery::Row> QTFileRecovery::selectedRows() const {
    std::vector<Row> selected;
    for (const QModelIndex& index : table_->selectionModel()->selectedRows())
        selected.push_back(rows_[std::size_t(index.row())]);
    return selected;
}

void QTFileRecovery::EnableDisableActionButtons() {
    const auto selected = selectedRows();
    const bool oneHub = std::all_of(selected.begin(), selected.end(), [&](const Row& row) {
        return row.info.docHubId == selected.front().info.docHubId;
    });
    openButton_->setEnabled(!selected.empty() && oneHub);
    openButton_->setToolTip(oneHub
                                ? localizedQString("crashRecoveryOpenButtonTooltip", openTip)
                                : localizedQString("crashRecoveryOpenButtonDisabledTooltip",
                                                   "Documents of different hubs can't be opened together"));
    deleteButton_->setEnabled(!selected.empty());
}

void QTFileRecovery::switchHub(const std::vector<Row>& rows) {
    Ks::IString names;
    for (const Row& row : rows)
        names += L"<br><b>" + Ks::Strings::sanitizeName(row.info.fileName) + L"</b> (" +
                 Ks::Strings::sanitizeName(row.info.docHubName) + L")";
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
    if (box.show() != change || !hub)
        return;
    CommandContext context = CommandContext::activeContext(CommandContext::menu);
    context.addArgument("hub", Ks::ToIString(hub->hubUrl()));
    context.addArgument("name", Ks::ToIString(hub->name()));
    CommandMgr::get()->executeCommand(L"UserHubsCommand", context);
    // The switch begins when the dialog is out of the way; it can be opened again from the menu.
    reject();
}

void QTFileRecovery::openFile() {
    const auto selected = selectedRows();
    if (selected.empty())
        return;
    if (!selected.front().inCurrentHub)
        return switchHub(selected);
    std::size_t opened = 0;
    for (const Row& row : selected) {
        Ks::Status status;
        opened += OpenDocumentUtil::openRecoveryFile(row.info, status) != nullptr;
    }
    if (opened == selected.size())
        accept();
    else
        onUpdateList();
}

void QTFileRecovery::deleteFile() {
    const auto selected = selectedRows();
    if (selected.empty())
        return;
    Ks::IString names;
    for (const Row& row : selected)
        names += L"<br>" + Ks::Strings::sanitizeName(row.info.fileName);
    MessageBox box;
    if (selected.size() == 1) {
        box.title(localizedString("DeleteCrashRecoveryDocument", "Delete recovery document"));
        box.text(localizedString("DeleteCrashRecoveryDocumentMsg", "Are you sure you want %1% to be deleted?",
                                 Ks::Strings::sanitizeName(selected.front().info.fileName)));
    } else {
        box.title(localizedString("DeleteCrashRecoveryDocuments", "Delete recovery documents"));
        box.text(localizedString("DeleteCrashRecoveryMultiDocumentsMsg",
                                 "Are you sure you want to delete the following recovery documents?<br>%1%",
                                 names));
    }
    box.icon(MessageBox::warningIcon);
    const int yes = box.addButton(MessageBox::yes, true);
    box.addButton(MessageBox::no);
    if (box.show() != yes)
        return;
    for (const auto& [info, inCurrentHub] : selected) {
        const bool deleted = Ks::AutoSaveController::get()->deleteARecoveryFile(info.autoSavedFile);
        Ks::appLog(deleted ? Ks::LogType::information : Ks::LogType::error,
                   (deleted ? L"Deleted recovery file: " : L"Could not delete recovery file: ") +
                       info.autoSavedFile);
        if (!deleted)
            MessageBox::error(localizedString("RecoveryFileNotDeleted", "%1% could not be deleted.",
                                              Ks::Strings::sanitizeName(info.fileName)));
    }
    onUpdateList();
    if (rows_.empty())
        close();
}

}  // namespace Ku
