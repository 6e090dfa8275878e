/*
 * Tells the user about saves that met a problem on the way to the cloud, and passes other job
 * manager events on to the data panel, the dashboard and the Job Status window. `JobNews` listens
 * to the events; a relevant one schedules a task, which goes through all cloud saves, sorts their
 * news into two notices and one question, and shows these in turn. What has been told is written
 * into the jobs as `told`, so that a later pass leaves it out. Stalled saves are cancelled only
 * after the user agrees, through `handleCancelJob`.
 */
#include "Platform/Base/Analytics.h"
#include "Platform/Base/CommandLine.h"
#include "Platform/Base/Flags.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Utility.h"
#include "Platform/Data/Session/Notifications.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Support/LinkLabel.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Support/VersionTexts.h"
#include "UI/Commands/Widgets/DialogParts.h"

#include <QtGui/QTextDocumentFragment>
#include <QtWidgets/QBoxLayout>
#include <QtWidgets/QLabel>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QScrollArea>

// Notices about jobs that the user must see even while the list of jobs is closed.

namespace Ku {

using Commands::localizedQString;
using Commands::localizedString;
using Commands::worded;
using Ks::JobManager::Job;
using Ks::JobManager::Manager;
using Ks::Strings::sanitizeName;

namespace {

/// Shows a list of designs between two texts, and a button that opens Job Status.
class UploadNotice : public QTFrameWindow {
protected:
    // A subclass calls `addBody` and then `addButtons`. Both append to `column_`, so the order of
    // the calls is the order on the screen, and `addButtons` completes the window with `setupUI`.
    UploadNotice(const char* name, const Ks::IString& title)
        : QTFrameWindow(Utility::UI::topLevelWidget()),
          column_(DialogParts::addHeader(this, Ks::toQString(title), 452, "CloseButton")) {
        setObjectName(name);
    }

    /// All parameters are rich text.
    void addBody(const Ks::IString& first, const QStringList& lines, const Ks::IString& second) {
        DialogParts::addText(column_, Ks::toQString(first))->setObjectName("BodyLabel");
        auto* const list = new QLabel(lines.join("<br>"));
        list->setObjectName("designs");
        list->setTextFormat(Qt::RichText);
        list->setAlignment(Qt::AlignTop);
        list->setMargin(8);
        auto* const area = new QScrollArea;
        area->setWidget(list);
        area->setWidgetResizable(true);
        // Short lists get at least 56 pixels and long ones scroll within 160. A list 20 high gives
        // 36, raised to 56; one of 100 gives 116; one of 300 gives 316, cut to 160.
        area->setFixedHeight(std::clamp(list->sizeHint().height() + 16, 56, 160));
        column_->addWidget(area);
        DialogParts::addText(column_, Ks::toQString(second))->setObjectName("BodyLabel2");
        // The body consists of separate labels, so a screen reader gets it as one plain text: the
        // designs are separated by commas instead of line breaks, and the markup is removed.
        const QString text = Ks::toQString(first) + ' ' + lines.join(", ") + ". " + Ks::toQString(second);
        setAccessibleDescription(QTextDocumentFragment::fromHtml(text).toPlainText().simplified());
    }

    QHBoxLayout* addButtons(const QString& jobStatus, const QString& ok) {
        QHBoxLayout* const row = DialogParts::addButtonRow(column_);
        connect(DialogParts::addButton(row, "jobStatusButton", jobStatus), &QPushButton::clicked, this,
                [this] {
                    // Closes the notice first, as it is modal and would otherwise block the window
                    // that is opened next.
                    accept();
                    QTJobManagerDlg::showUploadsTabByCommand();
                });
        ok_ = DialogParts::addButton(row, "OKButton", ok, true);
        connect(ok_, &QPushButton::clicked, this, &QDialog::accept);
        setupUI();
        return row;
    }

private:
    // Null until `addButtons` has made the button.
    QWidget* getQWidget() override { return ok_; }

    QVBoxLayout* const column_;
    QPushButton* ok_ = nullptr;
};

/// Lists designs that were saved elsewhere while the user changed them offline.
struct QTUploadInfoDialog : UploadNotice {
    // Takes the `saveAsLatest` parts of the jobs, not the whole descriptions.
    explicit QTUploadInfoDialog(const std::vector<Ks::JSONNode>& designs)
        : UploadNotice("QTUploadInfoDialog", localizedString("SaveAsLatestDialog", "Save As Latest")) {
        QStringList lines;
        for (const Ks::JSONNode& design : designs) {
            // The lines are shown as rich text, so a name has to be made harmless as markup before
            // it is put into one.
            const Ks::IString name = sanitizeName(design["name"].asIString());
            lines << Ks::toQString(
                design["isOwn"].asBool()
                    ? localizedString("SaveAsLatestOwn", "%1% (by you, on another computer)", name)
                    : name);
            // Appends to the line just added. A design `Part` in version 7 becomes `Part`, a wide
            // space and `v7`.
            if (!Ks::Utility::isVersionRebrandingEnabled())
                lines.last() += QString("&emsp;v%1").arg(design["version"].asInt());
        }
        addBody(
            worded("SaveAsLatestDescFirst",
                   "Project members created new versions of the following designs that you changed while "
                   "offline:",
                   "Project members created new changes of the following designs that you changed while "
                   "offline:"),
            lines,
            worded(
                "SaveAsLatestDescSecond",
                "<p>Your changes are being uploaded and will be saved as the latest version as soon as each "
                "design is editable.</p> <p>The new versions will not contain changes introduced by versions "
                "created while you were offline.</p>",
                "<p>Your edits are being uploaded and will be saved as the latest change as soon as each "
                "design is editable.</p> <p>They don't contain what others have changed while you were "
                "offline. "
                "This stays in the history.</p>"));
        addButtons(localizedQString("UploadInfoDlgJobStatusButton", "Check Job Status"),
                   localizedQString("UploadInfoDlgOkButton", "OK"));
    }
};

/// Lists designs that colleagues have converted to configured designs while the user changed them offline.
struct QTFilesConvertedToConfigurationDlg : UploadNotice {
    // Takes the `converted` parts of the jobs, with the name of the design and of the person who
    // converted it.
    explicit QTFilesConvertedToConfigurationDlg(const std::vector<Ks::JSONNode>& designs)
        : UploadNotice(
              "QTFilesConvertedToCDDlg",
              worded("FilesConvertedToCDDlg_Title", "Cannot save new versions", "Cannot save new changes")) {
        QStringList lines;
        for (const Ks::JSONNode& design : designs)
            lines << localizedQString(
                "FilesConvertedToCDDlg_ListFormat", "<b>%1%</b> converted by <b>%2%</b>",
                sanitizeName(design["name"].asIString()), sanitizeName(design["by"].asIString()));
        addBody(localizedString(
                    "FilesConvertedToCDDlg_Desc1",
                    "While you were offline the following designs were converted to Configured Designs:"),
                lines,
                localizedString("FilesConvertedToCDDlg_Desc2",
                                "Your changes will be uploaded and saved as separate copies."));
        const Ks::IString help = Ks::Utility::getLocalizedHelpWebSite(L"CFG-CONFIGURED-DESIGN");
        auto* const learnMore =
            new LinkLabel(localizedQString("FilesConvertedToCDDlg_LearnMore", "%1%Learn More",
                                           L"<a href = \"" + sanitizeName(help) + L"\"> "));
        learnMore->setObjectName("LearnMore");
        // Opens the address as it was made above and ignores the one from the signal, which has
        // gone through `sanitizeName` for the markup.
        connect(learnMore, &QLabel::linkActivated, this, [help] { Ks::OS::platformShellOpen(help); });
        // `addButtons` returns its row, so that the link can be put in front of the buttons.
        addButtons(localizedQString("FilesConvertedToCDDlg_ViewJobButton", "View Job Status"),
                   localizedQString("FilesConvertedToCDDlg_OKButton", "OK"))
            ->insertWidget(0, learnMore);
    }
};

template <class Notice>
void showNotice(const wchar_t* reportName, const std::vector<Ks::JSONNode>& designs) {
    // Skips the report together with the notice. `tell` marks the jobs as told in either case.
    if (designs.empty() || !Ks::Utility::isImplicitReservationEnabled())
        return;
    Ks::Analytics::Report report(reportName);
    report.setCount(0, std::ssize(designs), L"count");
    Ks::Analytics::trackEvent(report);
    // Returns when the user closes the notice, so two notices never overlap.
    Notice(designs).doModal();
}

/// Forwards events of the job manager to the pages, and collects what the user must know about saves.
class JobNews : Ks::JavaScriptEventSite {
    using Clock = std::chrono::steady_clock;

public:
    JobNews() { Ks::JavaScriptEventSource::get()->subscribe(this); }

private:
    void onSendJavaScriptEvent(Ks::JavaScriptEvent& event) override {
        const Ks::IString& name = event.commandName();
        const Ks::JSONNode& arguments = event.arguments();
        if (name == L"jobManager.progressBar") {
            Commands::DataPanel::updateProgress(float(arguments["progress"].asDouble()), "upload");
        } else if (name == L"jobManager.refreshDashboard") {
            Ks::BrowserNotificationEvent news(arguments.toIString());
            Ks::BrowserNotificationEventSource::get()->fireBrowserNotificationReceived(news);
        } else if (name == L"jobManager.cancelJob") {
            QTJobManagerDlg::handleCancelJob(arguments["persistentId"].asIString());
        } else if (name == L"jobManager.onJobModified") {
            // Most changes of a job, such as its progress, need no notice, so only those with news
            // or a stalled predecessor start the task.
            if (!Ks::JobManager::newsOf(arguments).empty() || arguments.exists("previousStalled"))
                tellSoon();
        } else if (name == L"jobManager.reload") {
            // An earlier session may have ended before the user was told.
            tellSoon();
        }
    }

    void tellSoon() {
        // After going online, the notices arrive one after the other. The delay collects them in one list.
        const auto due = Clock::now() + std::chrono::milliseconds(200);
        // A task is already waiting, so its time is moved instead of adding another one. Events at
        // 0 and 150 ms lead to a single pass at 350 ms.
        if (const auto waiting = due_.lock()) {
            *waiting = due;
            return;
        }
        // The time is shared between the task, which reads it, and later calls, which move it
        // through `due_`.
        const auto task = std::make_shared<Clock::time_point>(due);
        due_ = task;
        // The time is tested first, so `tell` isn't called before it is due. If either part is
        // false, the task goes on waiting.
        Ks::Application::get()->tasks()->add(
            Ks::LambdaTask::make([this, task] { return Clock::now() >= *task && tell(); }, "Upload notices"));
    }

    bool tell() {
        // Nothing may be shown over an open question, during the exit or without a main window.
        // Nothing has been marked yet, so trying later loses no news.
        if (DialogScript::get()->current() ||
            Ks::OperationContext::isOperationActive(Ks::OperationContext::eApplicationExit) ||
            !Utility::UI::topLevelWidget())
            return false;
        // Has to happen before the notices open. News that arrives while one is open then starts a
        // new task, instead of moving the time of this one, which has already read the jobs.
        due_.reset();
        const auto saves = Manager::get()->jobsOfType(Job::cloudSave);
        // Starts with what any save has already told, and grows below, so that saves with the same
        // news are listed once.
        std::set<Ks::HString> told;
        for (const auto& job : saves)
            told.insert(job->description()["told"].asHString());
        std::vector<Ks::JSONNode> latest, converted;
        std::map<Ks::HString, Ks::IString> stalled;
        // Keeps the news as read in this pass. If a job changes while a notice is open, it is
        // marked only with what the user has really seen.
        std::vector<std::pair<std::shared_ptr<Job>, Ks::HString>> telling;
        const bool isScript = Ks::CommandLineMgr::get()->actionInCommandLine("execute");
        for (const auto& job : saves) {
            // The upload may have failed or been cancelled meanwhile. If it is tried again, its job changes,
            // and the user is told then.
            if (job->complete() && job->status() != "complete")
                continue;
            const Ks::JSONNode about = job->description();
            // What a script does has nothing to do with the uploads of an earlier run. The user reads about
            // these when he opens the window.
            if (isScript && about.exists("endTime"))
                continue;
            const Ks::HString news = Ks::JobManager::newsOf(about);
            // Comes before the test for news, since a stalled save may have none. The mark is
            // removed at once, so the question is asked once per mark. The map is keyed by
            // lineage, so several stalled saves of one design give one name.
            if (about.exists("previousStalled") && !job->complete()) {
                stalled[about["attachment"]["lineageUri"].asHString()] = about["name"].asIString();
                job->update([](const Ks::JSONRef& asked) { asked.remove("previousStalled"); });
            }
            if (news.empty())
                continue;
            // Added even if the same news is already listed for another job: of two saves with
            // equal news only the first gives a line, but both are marked as told.
            telling.emplace_back(job, news);
            if (told.insert(news).second)
                about.exists("converted") ? converted.emplace_back(about["converted"])
                                          : latest.emplace_back(about["saveAsLatest"]);
        }
        showNotice<QTUploadInfoDialog>(L"OverwriteLatestVersionAfterUpload", latest);
        showNotice<QTFilesConvertedToConfigurationDlg>(L"UploadAsNewFileDuetoConvertedToConfigOnCloud",
                                                       converted);
        // Only now, since the program may end while a notice is open.
        for (const auto& [job, news] : telling)
            job->update([&](const Ks::JSONRef& about) { about["told"] = news; });
        // Comes last, because it waits for an answer and may cancel some of these jobs.
        QTJobManagerDlg::showCancelStalledJobsPreviousVersionNotFound(stalled);
        // The pass is finished even if there was nothing to show; the next event starts a new
        // task.
        return true;
    }

    /// When the waiting task may show the notices. The task owns it, so it expires with the task.
    std::weak_ptr<Clock::time_point> due_;
};

// The object lives until the program ends, so it receives events even if the Job Status window has
// never been made.
const Ks::Initializer listen("Ku::JobNews", [] { static JobNews news; });

/// Returns all unfinished saves of the designs.
std::vector<std::shared_ptr<Job>> unfinishedSaves(const std::map<Ks::HString, Ks::IString>& designs) {
    auto saves = Manager::get()->jobsOfType(Job::cloudSave);
    // Drops finished jobs and those of other designs. An empty map therefore leaves nothing.
    std::erase_if(saves, [&](const auto& job) {
        return job->complete() ||
               !designs.contains(job->description()["attachment"]["lineageUri"].asHString());
    });
    return saves;
}

}  // namespace

void QTJobManagerDlg::showCancelStalledJobsPreviousVersionNotFound(
    const std::map<Ks::HString, Ks::IString>& designs) {
    // Also ends the call if `tell` has found no stalled designs, or if the saves have ended while
    // its notices were open.
    if (unfinishedSaves(designs).empty())
        return;
    Ks::IString names;
    // Only the names are shown, so two designs `A` and `B` give `A,B`, and equal names appear
    // twice.
    for (const auto& [lineage, name] : designs)
        names += (names.empty() ? L"" : L",") + sanitizeName(name);
    MessageBox box;
    box.icon(MessageBox::warningIcon);
    box.title(worded("CancelStalledJobsVersionNotFoundTitle",
                     "<b> Stop the data uploading of previous version </b>",
                     "<b> Stop the data uploading of previous change </b>"));
    box.text(Commands::withArguments(
        worded("CancelStalledJobsVersionNotFoundText",
               "%1% failed to upload because previous version have not finished. You can cancel all these "
               "fail jobs including previous not finish version. Your changes have been cached so they can "
               "open the document and try saving to the cloud again \n\nCancel all stalled upload jobs "
               "including previous stalled jobs?",
               "%1% failed to upload because of previous changes have not finished. You can cancel all these "
               "fail jobs including previous not finished change. Your edits have been cached so they can "
               "open the document and try saving to the cloud again\n\nCancel all stalled upload jobs "
               "including previous stalled jobs?"),
        {names}));
    const int goOn =
        box.addButton(localizedString("ContinueCancelStalledJobsVersionNotFoundText", "Continue"));
    // The box can appear while the user is typing.
    box.addButton(localizedString("StopCancelStalledJobsVersionNotFoundText", "Cancel"), true);
    // Any result other than Continue leaves all uploads as they are.
    if (box.show() != goOn)
        return;
    // Looks the saves up again, as some may have finished and others may have been added while the
    // box was open. Every unfinished save of these designs is cancelled, not only the stalled
    // ones.
    for (const auto& job : unfinishedSaves(designs))
        handleCancelJob(job->persistentId());
}

}  // namespace Ku
