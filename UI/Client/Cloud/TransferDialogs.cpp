/*
 * Implements the dialogs that hold up an exit or sign-out while uploads or other jobs are
 * unfinished. The base class builds the window, fills its texts and list, and turns the answer
 * into a bool in ask(). Each derived dialog keeps the jobs it found when it was built, and a timer
 * calls its refresh(), which lists what is left and accepts the dialog when nothing is. Since the
 * jobs are held by shared pointers, their failures can still be read after they have left the
 * queue or the job manager.
 */
#include "UI/Client/Cloud/TransferDialogs.h"

#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/UnsentSaves.h"
#include "Platform/Data/Session/JobManager.h"
#include "Platform/Data/Session/OnlineStatusController.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Support/ClientText.h"
#include "UI/Client/Windows/Workspace.h"

#include <QtWidgets/QLabel>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QVBoxLayout>

#include <boost/format.hpp>

namespace Ku {

namespace {

// In milliseconds. The dialogs poll twice a second and don't wait for signals from the jobs.
constexpr int refreshInterval = 500;

/// Returns the names of the uploads that have failed. Failed imports have left the queue, so only their jobs
/// know it.
template <class Job>
std::vector<Ks::IString> failedAmong(const std::vector<std::shared_ptr<Job>>& jobs) {
    // A template, since upload jobs and the job manager's jobs are different types. Both offer
    // status() and displayName().
    std::vector<Ks::IString> names;
    for (const auto& job : jobs) {
        if (job->status() == "failed")
            names.push_back(job->displayName());
    }
    return names;
}

/// Adds the failed uploads to those that are listed, so that they don't disappear as if they had arrived.
void addFailed(std::vector<Ks::IString>& names, const std::vector<Ks::IString>& failed) {
    // "Bracket" becomes "Bracket (failed)". A translation must keep the %1%, since boost::wformat
    // by default throws when it gets more arguments than it has places for.
    for (const Ks::IString& name : failed)
        names.push_back((boost::wformat(clientString("UploadFailed", "%1% (failed)")) % name).str());
}

/// Whether the job ends with the program. Uploads continue at the next start, and so do transfers of
/// projects, which have no `onCancel`.
bool endsWithTheSession(const Ks::JobManager::Job& job) {
    // All conditions must hold. An unfinished local job of another type counts if it has an
    // `onCancel`; the same job without one does not.
    const int type = job.type();
    return !job.complete() && !job.runsElsewhere() && type != Ks::JobManager::Job::upload &&
           type != Ks::JobManager::Job::cloudSave && job.onCancel;
}

}  // namespace

TransferDialog::TransferDialog(const char* name, QWidget* parent)
    : QTFrameWindow(parent),
      title_(new QLabel(this)),
      text_(new QLabel(this)),
      list_(new QListWidget(this)),
      goOn_(new QPushButton(this)),
      stay_(new QPushButton(this)) {
    setObjectName(name);
    setMinimumWidth(440);
    title_->setProperty("look", "title");
    // Otherwise Qt would guess the format, and a text that looks like markup would be shown as
    // rich text.
    title_->setTextFormat(Qt::PlainText);
    text_->setWordWrap(true);
    text_->setTextFormat(Qt::PlainText);
    list_->setSelectionMode(QAbstractItemView::NoSelection);
    list_->setFocusPolicy(Qt::NoFocus);
    goOn_->setObjectName("goOnButton");
    stay_->setObjectName("stayButton");
    // accept() is virtual, so in a QTCancelConfirmMenu this button also cancels the listed jobs.
    connect(goOn_, &QPushButton::clicked, this, &QDialog::accept);
    connect(stay_, &QPushButton::clicked, this, &QDialog::reject);

    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    buttons->addWidget(goOn_);
    buttons->addWidget(stay_);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(24, 20, 24, 20);
    layout->setSpacing(12);
    layout->addWidget(title_);
    layout->addWidget(text_);
    layout->addWidget(list_);
    layout->addLayout(buttons);
    setupUI();
}

void TransferDialog::texts(const Ks::IString& title, const Ks::IString& text, const Ks::IString& goOn,
                           const Ks::IString& stay) {
    setWindowTitle(Ks::toQString(title));
    title_->setText(windowTitle());
    text_->setText(Ks::toQString(text));
    goOn_->setText(Ks::toQString(goOn));
    stay_->setText(Ks::toQString(stay));
    // An empty `stay` leaves a dialog with one button. Where there are two, staying is the
    // default, so that pressing Enter doesn't end the program by accident.
    stay_->setVisible(!stay.empty());
    (stay.empty() ? goOn_ : stay_)->setDefault(true);
}

void TransferDialog::entries(const std::vector<Ks::IString>& names) {
    QStringList lines;
    // A horizontal scroll bar would cover the last row.
    const int width = minimumWidth() - 80;
    // Cut in the middle, so that the start and the end of a long name stay readable. With a
    // minimum width of 440, a name gets 440 - 80 = 360 pixels.
    for (const Ks::IString& name : names)
        lines << list_->fontMetrics().elidedText(Ks::toQString(name), Qt::ElideMiddle, width);
    list_->clear();
    list_->addItems(lines);
    list_->setVisible(!lines.isEmpty());
    constexpr int tallest = 180;
    // The first row stands for the height of all. With rows of 20 pixels and a frame of 1, three
    // names need 60 + 2 + 4 = 66 pixels; nine would need 186, so the list stays at 180 and
    // scrolls. In an empty list the row count of 0 cancels out whatever the hint returns.
    const int rows = list_->sizeHintForRow(0) * int(lines.size()) + 2 * list_->frameWidth() + 4;
    list_->setFixedHeight(std::min(rows, tallest));
}

bool TransferDialog::ask() {
    // There may have been nothing to list.
    if (result() == Accepted)
        return true;
    auto* workspaces = WorkspaceMgr::get();
    // Each call with true needs the one with false below, so nothing may return between them.
    workspaces->showOverlay(true, -1);
    const int result = DialogScript::get()->run(*this);
    workspaces->showOverlay(false, -1);
    return result == Accepted;
}

UploadShutdownDialog::UploadShutdownDialog(QWidget* parent)
    : TransferDialog("UploadShutdownDialog", parent),
      jobs_(Ks::CloudService::CloudFileStore::get()->getRunningUploadJobs()) {
    // Called before the dialog is shown. If nothing is waiting, it accepts the dialog, and ask()
    // then returns true without opening it.
    refresh();
    auto* timer = new QTimer(this);
    connect(timer, &QTimer::timeout, this, &UploadShutdownDialog::refresh);
    timer->start(refreshInterval);
}

void UploadShutdownDialog::refresh() {
    using State = Ks::CloudService::QueueItem::State;
    std::vector<Ks::IString> names, heldBack, failed;
    // Holds the designs already met. Only the first queued save of each one decides in which of
    // the three lists it appears.
    std::set<Ks::HString> designs;
    for (const auto& item : Ks::CloudService::CloudFileStore::get()->getAllQueuedFiles()) {
        // The later saves of a design wait for its first one.
        if (!designs.insert(item.lineageUrn).second)
            continue;
        // A refused save stays in the queue until the user has saved the design elsewhere. He is asked for
        // that after this dialog.
        const bool isRefused = item.state == State::asking || item.state == State::failed;
        // The design is already in `designs`, so its later saves are passed over as well.
        if (isRefused && Ks::CloudService::isGivenUp(item.localPath))
            continue;
        (isRefused ? failed : item.state == State::heldBack ? heldBack : names).push_back(item.fileName());
    }
    Ks::IString title = clientString("UploadsRunning", "Uploads in progress");
    Ks::IString text = clientString("UploadsRunning_Text",
                                    "These files are still being uploaded. You can wait until they have "
                                    "arrived, or quit now: the uploads then go on at the next start.");
    // A failed upload can be both in the queue and among the jobs. It is matched by name, so that
    // it is listed once.
    for (const Ks::IString& name : failedAmong(jobs_)) {
        if (std::ranges::count(failed, name) == 0)
            failed.push_back(name);
    }
    if (names.empty() && failed.empty() && heldBack.empty())
        return accept();
    if (names.empty() && !failed.empty()) {
        // Moved, not copied, so that addFailed() below has nothing to add: the title already says
        // that they failed. With A failed and B held back, only A is listed. With A still
        // uploading and B failed, the list is "A" and "B (failed)".
        names = std::exchange(failed, {});
        title = clientString("UploadsFailed", "Uploads failed");
        text =
            clientString("UploadsFailed_Text",
                         "These files did not reach their project. To find out why, choose Cancel and open "
                         "Job Status.");
    } else if (names.empty()) {
        // Here `heldBack` can't be empty, since the case of three empty lists has returned above.
        names = heldBack;
        title = clientString("UploadsPaused", "Uploads paused");
        text = clientString("UploadsHeldBack_Text",
                            "Project members have reserved or locked these designs. What you have saved is "
                            "kept on this computer, and is uploaded when the designs are editable again.");
    } else if (!Ks::OnlineStatusController::get()->isOnline()) {
        title = clientString("UploadsPaused", "Uploads paused");
        text =
            clientString("UploadsOffline_Text",
                         "The connection is lost. The uploads go on when it is back, or at the next start.");
    } else if (std::ranges::any_of(jobs_, [](const auto& job) {
                   return job->status() == "waiting" && job->description()["stuck"].asBool();
               })) {
        // One stuck job is enough for this title, even if others make progress.
        title = clientString("UploadsPaused", "Uploads paused");
        text = clientString("UploadsStuck_Text",
                            "The service doesn't accept the uploads now. They go on when it does, or at the "
                            "next start.");
    }
    texts(title, text, clientString("UploadsRunning_Quit", "Quit Now"), clientString("Cancel", "Cancel"));
    addFailed(names, failed);
    entries(names);
}

UploadJobListDialog::UploadJobListDialog(const std::vector<Ks::IString>& names, QWidget* parent)
    : TransferDialog("UploadJobListDialog", parent),
      names_(names),
      jobs_(Ks::CloudService::CloudFileStore::get()->getRunningUploadJobs()) {
    texts(clientString("UploadsUnfinished", "Unfinished uploads"),
          clientString("UploadsUnfinished_Text",
                       "The application closes in a moment, without waiting for these files."),
          clientString("OK", "OK"), {});
    entries(names_);
    auto* timer = new QTimer(this);
    connect(timer, &QTimer::timeout, this, &UploadJobListDialog::refresh);
    timer->start(refreshInterval);
}

void UploadJobListDialog::tell() {
    constexpr int moment = 1500;
    // Started before ask(), which blocks; the timer fires while the dialog runs. The 1500
    // milliseconds leave time for about three refreshes. If names_ is empty by then, the dialog
    // has either closed or waits for the user to read the failures.
    QTimer::singleShot(moment, this, [this] {
        // Without names, it lists failures.
        if (!names_.empty())
            accept();
    });
    ask();
}

void UploadJobListDialog::refresh() {
    // Collected first, since there may be thousands of uploads.
    std::set<Ks::IString> running;
    for (const auto& job : jobs_) {
        if (!job->complete())
            running.insert(job->displayName());
    }
    // Stops here if no name has gone, so the list isn't rebuilt at each tick. This also keeps the
    // failures on show: once names_ is empty, nothing more can be erased. A name that several jobs
    // share stays until the last of them is complete.
    if (std::erase_if(names_, [&](const Ks::IString& name) { return !running.contains(name); }) == 0)
        return;
    // Works on a copy, since names_ may hold only running uploads: tell() takes an empty names_ as
    // the sign that failures are listed.
    std::vector<Ks::IString> names = names_, failed = failedAmong(jobs_);
    if (names.empty() && failed.empty())
        return accept();
    if (names.empty()) {
        names = std::exchange(failed, {});
        texts(clientString("UploadsFailed", "Uploads failed"),
              clientString("UploadsFailedAtExit_Text",
                           "These files did not reach their project. To find out why, open Job Status after "
                           "the next start."),
              clientString("OK", "OK"), {});
    }
    addFailed(names, failed);
    entries(names);
}

QTCancelConfirmMenu::QTCancelConfirmMenu(const char* name, QWidget* parent, int knownType)
    : TransferDialog(name, parent) {
    for (const auto& job : Ks::JobManager::Manager::get()->jobs()) {
        if (job->type() != knownType && endsWithTheSession(*job))
            jobs_.push_back(job);
    }
    // Without this, refresh() would accept a dialog that has nothing to ask. Callers can test
    // hasEntries() instead.
    if (jobs_.empty())
        return;
    refresh();
    auto* timer = new QTimer(this);
    connect(timer, &QTimer::timeout, this, &QTCancelConfirmMenu::refresh);
    timer->start(refreshInterval);
}

void QTCancelConfirmMenu::refresh() {
    std::vector<Ks::IString> names;
    for (const auto& job : jobs_) {
        // Comments leave the list of jobs when they are posted.
        if (!job->complete() && Ks::JobManager::Manager::get()->getJob(job->persistentId()))
            names.push_back(job->displayName());
    }
    // Failed jobs come from jobs_ itself, so they are listed even if the manager no longer knows
    // them. They keep the dialog open until the user answers.
    addFailed(names, failedAmong(jobs_));
    if (names.empty())
        return accept();
    entries(names);
}

// Runs for the button and also when refresh() finds nothing left. The jobs are cancelled before
// the dialog closes, so this has been requested by the time ask() returns true.
void QTCancelConfirmMenu::accept() {
    for (const auto& job : jobs_) {
        // Cancelled later, together with its drawing. The user can still cancel the sign-out at that drawing.
        if (job->type() != Ks::JobManager::Job::drawingAutomation)
            Ks::JobManager::Manager::get()->cancelJob(job->persistentId());
    }
    QDialog::accept();
}

QTShutdownMenu::QTShutdownMenu(QWidget* parent)
    : QTCancelConfirmMenu("QTShutdownMenu", parent, Ks::JobManager::Job::drawingAutomation) {
    // Set once, after the base constructor has filled the list. The timer renews only the entries,
    // so this text stays while they change.
    texts(
        clientString("WorkRunning", "Work in progress"),
        clientString("WorkRunning_Shutdown", "This work is not finished, and is cancelled if you quit now."),
        clientString("WorkRunning_Quit", "Quit Anyway"), clientString("Cancel", "Cancel"));
}

// Leaves out no type, so unfinished drawing jobs can be listed here too, although accept() doesn't
// cancel them.
QTSignOutMenu::QTSignOutMenu(QWidget* parent) : QTCancelConfirmMenu("QTSignOutMenu", parent) {
    texts(clientString("WorkRunning", "Work in progress"),
          clientString("WorkRunning_SignOut",
                       "This work is not finished, and is cancelled if you sign out now."),
          clientString("WorkRunning_SignOutAnyway", "Sign Out Anyway"), clientString("Cancel", "Cancel"));
}

}  // namespace Ku
