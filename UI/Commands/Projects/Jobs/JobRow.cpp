/*
 * Turns the JSON description of a job into the state, texts and action of a JobRow. JobRow::of
 * fills in the id, time, name and files, puts the escaped name into `details` as a default, and
 * then lets the job's status choose one of the describing functions. These write mainly through
 * say for the state and act for the action, and a later call replaces what an earlier one wrote.
 * The order of the steps therefore decides which message wins, and `row.name` must be set first
 * because several texts contain it.
 */
#include "UI/Commands/Projects/Jobs/JobRow.h"

#include "Platform/Base/Flags.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QFileInfo>
#include <QtCore/QRegularExpression>

namespace Ku {

namespace {

using Commands::localizedString;
using Ks::JobManager::Job;
using Ks::Strings::sanitizeName;
using State = JobRow::State;
using Action = JobRow::Action;

struct Text {
    const char* key;
    const char* english;
};

constexpr Text failed{"JM failed", "Failed"}, paused{"JobStatusPaused", "Paused"},
    aborted{"JM_UPLOAD_FAIL", "Upload aborted"};

Ks::IString nameOf(const Ks::JSONNode& job, int type) {
    static const QRegularExpression version(" v\\d+$");
    QString name = Ks::toQString(job["name"].asIString());
    // The name of a project has neither an extension nor a version.
    if (type == Job::ProjectTransfer)
        return name.toStdWString();
    // At most one ending is removed. With version rebranding on, "Bracket v3" becomes "Bracket",
    // but "Bracket v3.zip" becomes "Bracket v3", since the version is looked for only where no
    // ".zip" was cut off. A name that is just ".zip" stays, as it would be empty otherwise.
    if (type != Job::keepsArchiveName && name.endsWith(".zip") && name.size() > 4)
        name.chop(4);
    else if (Ks::Utility::isVersionRebrandingEnabled())
        name.remove(version);
    return name.toStdWString();
}

// Sets all three action fields, so that a tooltip from an earlier call doesn't stay behind with a
// new text.
void act(JobRow& row, Action action, const Text& text, const Text& toolTip = {}) {
    row.action = action;
    row.actionText = localizedString(text.key, text.english);
    row.actionToolTip = toolTip.key ? localizedString(toolTip.key, toolTip.english) : Ks::IString();
}

// Leaves `details` and `progress` alone, but a call without a picture clears the one set before.
void say(JobRow& row, State state, const Text& status, std::string_view picture = {}) {
    row.state = state;
    row.status = localizedString(status.key, status.english);
    row.picture = picture;
}

/// Returns the part of the job's error message that follows a code and its separator. Null if the message
/// doesn't begin with the code, since further on the code may be part of a file's name.
std::optional<Ks::IString> detailOf(const Ks::JSONNode& job, std::wstring_view code) {
    // For the code "ADDVERSIONFAILED" (16 characters) and the message "ADDVERSIONFAILED:disk
    // full", the rest starts at 17 and is "disk full". A message that is only the code gives an
    // empty text, not null; std::min then keeps the start at 16, since substr must not start
    // beyond the end.
    const Ks::IString log = job["workerLog"].asIString();
    return log.starts_with(code) ? std::optional(log.substr(std::min(log.size(), code.size() + 1)))
                                 : std::nullopt;
}

void describeFailure(JobRow& row, const Ks::JSONNode& job) {
    if (detailOf(job, L"EXCEPTION_SAME_DOCUMENT"))
        return say(row, State::failed, {"EXCEPTION_SAME_DOCUMENT", "File already exists"}, "error");
    say(row, State::failed, failed, "error");
    if (const auto report = detailOf(job, L"pdfReport")) {
        row.failure = *report;
        return act(row, Action::report, {"JM_PDFREPORT", "Translation report"});
    }
    row.failure = job["workerLog"].asIString();
    for (const wchar_t* code : {L"UPLOAD_FAIL_REFERENCES", L"ADDVERSIONFAILED"}) {
        if (const auto detail = detailOf(job, code)) {
            say(row, State::failed, aborted, "error");
            row.failure = *detail;
            row.isAborted = true;
        }
    }
    if (!row.failure.empty())
        row.details = sanitizeName(row.failure);
    // An aborted upload without a detail gets no action, since its message would have no text to
    // show. Other failures get one even when the job's error message is empty.
    if (!row.isAborted || !row.failure.empty())
        act(row, Action::explain, {"JM_ACTION_DETAILS", "Details"});
}

// A cancelled cloud save is reported as failed, because the changes are still waiting in the local
// cache. The action leads the user back to them.
void describeCancelledSave(JobRow& row) {
    say(row, State::failed, failed, "error");
    row.details =
        localizedString("TooltipSaveFailed",
                        "<b>Cloud save failed</b><br><br>%1% failed to save to the cloud.<br>Your changes "
                        "are still in the local cache. You can use the <b>Open Design</b> action and try to "
                        "save them again.",
                        sanitizeName(row.name));
    act(row, Action::openDesign, {"ActionOpenAndSave", "Open design"},
        {"TooltipActionOnSaveFailed",
         "<b>Open design</b><br><br>After you open the design with cached changes, modify "
         "the design, then try to save again."});
}

void describeCancelled(JobRow& row, const Ks::JSONNode& job) {
    // Null and empty differ here: null is a plain cancellation, while an empty detail is denied
    // access without a reason, and `details` then keeps the job's name.
    const auto denied = detailOf(job, L"WIP_ACCESS_DENIED");
    say(row, State::cancelled,
        denied ? Text{"JM Upload cancelled", "Upload Cancelled"} : Text{"JM cancelled", "Cancelled"});
    if (denied && !denied->empty())
        row.details = sanitizeName(*denied);
}

void describeResult(JobRow& row, const Ks::JSONNode& job, int type, bool isOnline) {
    say(row, State::complete, {"JM complete", "Complete"}, "good");
    if (job.exists("storedName"))
        row.details =
            localizedString("JM stored name", "Stored as %1%, since the folder has this name already.",
                            sanitizeName(job["storedName"].asIString()));
    // A warning outranks both the text about the stored name and the note that nothing was
    // translated.
    if (job["hasWarning"].asBool()) {
        say(row, State::complete, {"JM partial complete", "Complete*"}, "warning");
        row.details = localizedString("JM partial complete tooltip", "Complete with error");
        if (const Ks::IString log = job["workerLog"].asIString(); !log.empty())
            row.details += L"<br>" + sanitizeName(log);
    } else if (job["notTranslated"].asBool()) {
        say(row, State::complete, {"JM not translated", "Stored, not translated"}, "good");
    }
    // The first matching kind decides, so a job with both `fileExport` and `downloadLink` never
    // gets the download link. A project transfer that is complete while offline stays complete and
    // just has no action.
    if (type == Job::ProjectTransfer) {
        if (isOnline)
            act(row, Action::openProject, {"JOB_ACTION_OPEN_PROJECT", "Open Project"});
    } else if (job["newDesignFromLocalWithCloud"].asInt() == 1) {
        // A design that has been opened needs no link and isn't shown as paused either, so this
        // comes before the check of `isOnline`.
        if (job["customPostCompleteStatus"].asHString() == "opened")
            return;
        if (isOnline)
            act(row, Action::open, {"UpdateReportItemOpen", "Open"});
        else
            say(row, State::paused, paused);
    } else if (job.exists("fileExport")) {
        if (Ks::Utility::appStreamHasLocalStorageAccess() &&
            QFileInfo::exists(Ks::toQString(job["location"].asIString())))
            act(row, Action::showFile, {"ShowInFolderAction_Win", "Show in File Explorer"});
    } else if (job.exists("downloadLink")) {
        act(row, Action::download, {"JM_ACTION_DOWNLOAD_FILE", "Download File"});
    }
}

void describeDelay(JobRow& row, int type) {
    // A delayed cloud save keeps its state, so a running one still shows its progress bar. Other
    // jobs change to State::delayed, for which no bar is painted.
    if (type == Job::cloudSave) {
        row.picture = "information";
        row.details =
            localizedString("TooltipSaveDelayed",
                            "<b>Save Delayed</b><br><br>We are still trying to save %1% to the cloud. If "
                            "continued attempts do not succeed we will notify you.",
                            sanitizeName(row.name));
        return;
    }
    say(row, State::delayed, {"JM stalled", "Delayed"}, "warning");
    row.details =
        localizedString("JM Stalled tooltip",
                        "<b>Upload delayed</b><br><br> Upload of %1% has not <br>completed after several "
                        "attempts. You <br>can use the <b>Cancel</b> action, then open the <br>design in a "
                        "new tab and try to save again.",
                        sanitizeName(row.name));
}

// The checks are ordered by rank: a delay can replace a pause, and a reserved state replaces both.
// In another order the user would read a different status.
void describeWork(JobRow& row, const Ks::JSONNode& job, int type, bool isOnline) {
    constexpr int notReserved = 4;
    row.state = State::running;
    row.progress = job["showIndeterminateProgressBar"].asBool()
                       ? JobRow::unknown
                       : int(std::clamp(job["progress"].asDouble(), 0.0, 100.0));
    if (const Ks::IString step = job["steplocal"].asIString(); !step.empty())
        row.details = sanitizeName(step + L" " + row.name);
    // The description of an upload contains "attachment". Uploads pause while the application is offline.
    const bool waitsForCloud = job["newDesignFromLocalWithCloud"].asInt() == 1 || job.exists("fileExport") ||
                               job.exists("attachment");
    if (!isOnline && waitsForCloud)
        say(row, State::paused, paused);
    // Returns before an action is set, so a job that is being cancelled doesn't offer it again.
    if (job["cancelling"].asBool())
        return say(row, State::cancelled, {"JM cancelling", "Canceling"});
    if (job["stuck"].asBool())
        describeDelay(row, type);
    // A delayed job that can't be cancelled gets no action text, because "Processing" would
    // contradict its status.
    if (job["canCancel"].asBool())
        act(row, Action::cancel, {"JM cancel", "Cancel"},
            {"JM Cancel tooltip",
             "<b>Cancel delayed upload</b><br><br> After you cancel, you can open the design <br>with "
             "cached changes, modify the design, <br>then try to save again."});
    else if (row.state != State::delayed)
        act(row, Action::none, {"JM processing", "Processing"});
    // Changes the state, status, picture and details, but not the action, so a cancel link set
    // above remains.
    if (job["reservedState"].asInt(notReserved) != notReserved) {
        say(row, State::paused, {"JobStatusSaveAsLatestPending", "Save As Latest (Pending)"});
        row.details = sanitizeName(job["waitReason"].asIString(row.name));
    }
}

}  // namespace

JobRow JobRow::of(const Job& job, bool isOnline) {
    const Ks::JSONNode json = job.description();
    JobRow row;
    row.id = job.persistentId();
    row.created = json["createdTime"].asHString();
    row.name = nameOf(json, job.type());
    if (json.exists("fileList")) {
        for (const Ks::JSONRef& file : Ks::JSONNode(json["fileList"].asHString()).children())
            row.files.push_back(file.asIString());
    }
    row.details = sanitizeName(row.name);

    // An unknown status counts as work in progress. An empty one leaves State::none without any
    // action, and just the name as details.
    const Ks::HString status = json["status"].asHString();
    if (status == "failed" || status == "aborted" || status == "error")
        describeFailure(row, json);
    else if (status == "cancelled")
        job.type() == Job::cloudSave ? describeCancelledSave(row) : describeCancelled(row, json);
    else if (status == "complete")
        describeResult(row, json, job.type(), isOnline);
    else if (!status.empty())
        describeWork(row, json, job.type(), isOnline);
    return row;
}

}  // namespace Ku
