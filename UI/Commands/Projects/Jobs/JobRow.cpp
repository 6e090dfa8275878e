#include "UI/Commands/Projects/Jobs/JobRow.h"

#include "Platform/Base/Flags.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QFileInfo>
#include <QtCore/QRegularExpression>

namespace Ku {

namespace {

using Commands::localizedString;
using Ks::JobManager::Job;
using State = JobRow::State;
using Action = JobRow::Action;

struct Text {
    const char* key;
    const char* english;
};

Ks::IString nameOf(const Ks::JSONNode& job, int type) {
    QString name = Ks::toQString(job["name"].asIString());
    if (type != Job::keepsArchiveName && name.endsWith(".zip") && name.size() > 4)
        name.chop(4);
    else if (Ks::Utility::isVersionRebrandingEnabled())
        name.remove(QRegularExpression(" v\\d+$"));
    return name.toStdWString();
}

void act(JobRow& row, Action action, const Text& text, const Text& toolTip = {}) {
    row.action = action;
    row.actionText = localizedString(text.key, text.english);
    row.actionToolTip = toolTip.key ? localizedString(toolTip.key, toolTip.english) : Ks::IString();
}

void say(JobRow& row, State state, const Text& status) {
    row.state = state;
    row.status = localizedString(status.key, status.english);
}

void describeFailure(JobRow& row, const Ks::JSONNode& job, bool isCancelledSave) {
    say(row, State::failed, {"JM failed", "Failed"});
    const Ks::IString log = job["workerLog"].asIString();
    struct Reason {
        const wchar_t* code;
        Text status;
    };
    static constexpr Reason reasons[] = {
        {L"EXCEPTION_SAME_DOCUMENT", {"EXCEPTION_SAME_DOCUMENT", "File already exists"}},
        {L"UPLOAD_FAIL_REFERENCES", {"JM_UPLOAD_FAIL", "Upload aborted"}},
        {L"ADDVERSIONFAILED", {"JM_UPLOAD_FAIL", "Upload aborted"}},
    };
    row.details = Ks::Strings::sanitizeName(log);
    for (const Reason& reason : reasons) {
        if (!log.starts_with(reason.code))
            continue;
        row.status = localizedString(reason.status.key, reason.status.english);
        // The code and a separator stand before the detail.
        row.details =
            Ks::Strings::sanitizeName(log.substr(std::min(log.size(), std::wcslen(reason.code) + 1)));
    }
    if (!isCancelledSave)
        return;
    row.details =
        localizedString("TooltipSaveFailed",
                        "<b>Cloud save failed</b><br><br>%1% failed to save to the cloud.<br>Your changes "
                        "are still in the local cache. You can use the <b>Open Design</b> action and try to "
                        "save them again.",
                        Ks::Strings::sanitizeName(row.name));
    act(row, Action::openDesign, {"ActionOpenAndSave", "Open design"},
        {"TooltipActionOnSaveFailed",
         "<b>Open design</b><br><br>After you open the design with cached changes, modify "
         "the design, then try to save again."});
}

void describeResult(JobRow& row, const Ks::JSONNode& job, bool isOnline) {
    say(row, State::complete, {"JM complete", "Complete"});
    if (job["hasWarning"].asBool()) {
        say(row, State::complete, {"JM partial complete", "Complete*"});
        row.details = localizedString("JM partial complete tooltip", "Complete with error");
        if (const Ks::IString log = job["workerLog"].asIString(); !log.empty())
            row.details += L"<br>" + Ks::Strings::sanitizeName(log);
    } else if (job["notTranslated"].asBool()) {
        say(row, State::complete, {"JM not translated", "Stored, not translated"});
    }
    if (job["newDesignFromLocalWithCloud"].asInt() == 1) {
        if (job["customPostCompleteStatus"].asHString() == "opened")
            return;
        if (isOnline)
            act(row, Action::open, {"UpdateReportItemOpen", "Open"});
        else
            say(row, State::paused, {"JobStatusPaused", "Paused"});
    } else if (job.exists("downloadLink")) {
        act(row, Action::download, {"JM_ACTION_DOWNLOAD_FILE", "Download File"});
    } else if (job.exists("fileExport") && QFileInfo::exists(Ks::toQString(job["location"].asIString()))) {
        act(row, Action::showFile, {"ShowInFolderAction", "Show in Folder"});
    }
}

void describeWork(JobRow& row, const Ks::JSONNode& job, int type, bool isOnline) {
    row.state = State::running;
    row.progress = job["showIndeterminateProgressBar"].asBool() || !job["progress"].isNumber()
                       ? JobRow::unknown
                       : std::clamp(job["progress"].asInt(), 0, 100);
    if (const Ks::IString step = job["steplocal"].asIString(); !step.empty())
        row.details = Ks::Strings::sanitizeName(step + L" " + row.name);
    const bool waitsForCloud = job["newDesignFromLocalWithCloud"].asInt() == 1 || job.exists("fileExport");
    if (!isOnline && (waitsForCloud || type == Job::cloudSave))
        say(row, State::paused, {"JobStatusPaused", "Paused"});
    if (job["cancelling"].asBool())
        return say(row, State::cancelled, {"JM cancelling", "Canceling"});
    if (job["canCancel"].asBool()) {
        act(row, Action::cancel, {"JM cancel", "Cancel"},
            {"JM Cancel tooltip",
             "<b>Cancel delayed upload</b><br><br>After you cancel, you can open the design with "
             "cached changes, modify the design, then try to save again."});
    }
    if (job["stuck"].asBool()) {
        say(row, State::delayed, {"JM stalled", "Delayed"});
        const Ks::IString name = Ks::Strings::sanitizeName(row.name);
        row.details =
            type == Job::cloudSave
                ? localizedString(
                      "TooltipSaveDelayed",
                      "<b>Save Delayed</b><br><br>We are still trying to save %1% to the cloud. If "
                      "continued attempts do not succeed we will notify you.",
                      name)
                : localizedString(
                      "JM Stalled tooltip",
                      "<b>Upload delayed</b><br><br>Upload of %1% has not completed after several "
                      "attempts. You can use the <b>Cancel</b> action, then open the design in a new tab "
                      "and try to save again.",
                      name);
    }
}

}  // namespace

JobRow JobRow::of(const Job& job, bool isOnline) {
    const Ks::JSONNode json("{}");
    job.toJSON(json);
    JobRow row;
    row.name = nameOf(json, job.type());
    for (const Ks::JSONRef& file : Ks::JSONNode(json["fileList"].asHString()).children())
        row.files.push_back(file.asIString());
    row.details = Ks::Strings::sanitizeName(row.name);

    const Ks::HString status = json["status"].asHString();
    const bool isCancelledSave = job.type() == Job::cloudSave && status == "cancelled";
    if (status.empty())
        return row;
    if (isCancelledSave || status == "failed" || status == "aborted" || status == "error")
        describeFailure(row, json, isCancelledSave);
    else if (status == "cancelled")
        say(row, State::cancelled, {"JM cancelled", "Cancelled"});
    else if (status == "complete")
        describeResult(row, json, isOnline);
    else
        describeWork(row, json, job.type(), isOnline);
    return row;
}

}  // namespace Ku
