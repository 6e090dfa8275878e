#include "UI/Commands/Projects/Jobs/JobActions.h"

#include "Platform/Base/Analytics.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Paths.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Session/BaseAuth.h"
#include "UI/Client/Dialogs/MessageBox.h"
#include "UI/Client/Dialogs/OpenFile.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/Dashboard/DataPanel.h"
#include "UI/Commands/Documents/Open/CyclonOpenAttachment.h"
#include "UI/Commands/HomeTab/HomeTabSelectionUtility.h"
#include "UI/Commands/Projects/Jobs/JobRow.h"
#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QFileInfo>
#include <QtCore/QUrl>

namespace Ku {

using Commands::CyclonOpenAttachmentCmdDef;
using Commands::localizedString;
using Ks::CloudBrowser::Browser;
using Ks::JobManager::Job;
using Ks::JobManager::Manager;
using Ks::Strings::sanitizeName;

constexpr AfterJobAction stay = AfterJobAction::stay, leave = AfterJobAction::close;

namespace {

AfterJobAction refuse(const char* key, const char* english) {
    MessageBox::warning(localizedString(key, english));
    return stay;
}

Ks::Status runNow(const Ks::IString& command,
                  std::initializer_list<std::pair<const char*, Ks::IString>> arguments) {
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    for (const auto& [name, value] : arguments)
        context.addArgument(name, value);
    return CommandMgr::getActiveCommandManager(-1)->executeCommand(command, context);
}

/// Opens only web addresses. The address comes from the service, and another scheme could start any program.
bool openOnWeb(const Ks::IString& address) {
    const QString scheme = QUrl(Ks::toQString(address)).scheme();
    return (scheme == "http" || scheme == "https") && Ks::BaseAuth::globalInstance()->openOnWeb(address);
}

AfterJobAction openNewDesign(Job& job) {
    if (!job.description().exists("fileUri"))
        return refuse("JobHasNoDesign", "The design of this job can't be found.");
    CyclonOpenAttachmentCmdDef::openAttachmentForSpecialJob(&job);
    return job.description()["customPostCompleteStatus"].asHString() == "opened" ? leave : stay;
}

AfterJobAction openDesign(const Job& job) {
    const Ks::IString lineage = job.description()["attachment"]["lineageUri"].asIString();
    if (lineage.empty()) {
        Ks::appLog(Ks::LogType::error, L"Version urn not found for job data: " + job.persistentId());
        return refuse("JobHasNoDesign", "The design of this job can't be found.");
    }
    return runNow(L"CyclonOpenAttachmentCommand", {{"fileUri", lineage}}).isOk() ? leave : stay;
}

AfterJobAction openProject(const Ks::JSONNode& job) {
    const Ks::HString project = job["targetProjectId"].asHString();
    const auto hub =
        Browser::get()->getTenantByHubId(job["targetHubId"].asHString(Browser::get()->currentHubId()));
    if (!hub || project.empty())
        return refuse("JobProjectGone",
                      "The project's team no longer exists, or you are not a member of it.");
    if (hub->hubId() != Browser::get()->currentHubId())
        runNow(L"UserHubsCommand", {{"hub", Ks::ToIString(hub->hubUrl())},
                                    {"name", Ks::ToIString(hub->name())},
                                    {"projectId", Ks::ToIString(project)}});
    // Queued, so that it runs after the switch to the other hub, which the user may have cancelled.
    Ks::Application::get()->tasks()->add(
        [hubId = hub->hubId(), project] {
            if (Browser::get()->currentHubId() != hubId)
                return;
            Browser::get()->setLastUsedProjectId(project);
            // The data panel shows the project if the home tab isn't on the screen.
            if (!Commands::HomeTabSelectionUtility::openProject(project))
                Commands::DataPanel::openAndSend("openProject", R"({"UseCache":false})");
        },
        "Open Project");
    return leave;
}

AfterJobAction showFile(const Ks::IString& location) {
    if (!QFileInfo::exists(Ks::toQString(location)))
        return refuse(
            "jobstatusfilenotfound",
            "The selected file cannot be found. \nIt may have been moved or deleted after job completion.");
    openFile(Ks::toPath(location).parent_path());
    return stay;
}

void openReportFile(const Ks::Status&, const std::shared_ptr<Ks::CloudBrowser::File>& file) {
    if (!file || !openOnWeb(Ks::ToIString(file->webUrl())))
        refuse("QTJobManagerDlgPunchOut", "This file isn't ready yet. Please try again a little later.");
}

void punchout(const Ks::HString& fileId) {
    if (const auto file = Browser::get()->getCachedFileById(fileId))
        openReportFile({}, file);
    else
        Browser::get()->getFileByIdAsync(fileId, openReportFile);
}

Ks::IString transferFailure(const Ks::JSONNode& job) {
    const auto text = [&](const char* key) { return sanitizeName(job[key].asIString()); };
    const Ks::IString project = text("projectName"), hub = text("targetHubName"), hubId = text("targetHubId");
    const bool isKnown = !project.empty() && !hub.empty() && !hubId.empty();
    Ks::Analytics::Report report(L"ITEM_FAILED_ProjectTransfer", L"Veltra.JobManager");
    report.addAttribute(L"JobManagerError", isKnown ? L"JobManagerError_1" : L"JobManagerError_2");
    Ks::Analytics::trackEvent(report);
    return isKnown
               ? localizedString("QTJobManagerDlgError1",
                                 "Could not transfer project <b>%1%</b> to <b>%2%</b> (%3%) at this time. "
                                 "Please try again or contact Varnholt Support.",
                                 project, hub, hubId)
               : localizedString("QTJobManagerDlgError2",
                                 "An error occured during the transfer of this project. Please try again "
                                 "or contact Varnholt Support.");
}

void explain(const JobRow& row, const Job& job) {
    Ks::IString text = sanitizeName(row.failure);
    if (!row.isAborted) {
        const Ks::IString general =
            job.type() == Job::ProjectTransfer
                ? transferFailure(job.description())
                : localizedString("QTJobManagerDlgError",
                                  "An error occured during the translation of this import. Please check the "
                                  "application log for details.");
        text = text.empty() ? general : general + L"<br><br>" + text;
    }
    MessageBox::error(text);
}

}  // namespace

void QTJobManagerDlg::handleCancelJob(const Ks::IString& persistentId) {
    const auto job = Manager::get()->getJob(persistentId);
    if (!job)
        return;
    job->cancelling(true);
    Ks::Status refusal;
    if (Manager::get()->cancelJob(persistentId, &refusal))
        return;
    job->cancelling(false);
    if (refusal.isError() && !job->complete())
        MessageBox::warning(sanitizeName(refusal.toString()));
}

void QTJobManagerDlg::showUploadsTabByCommand() {
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument("tab", L"UploadsTab");
    CommandMgr::getActiveCommandManager(-1)->executeCommand(L"ShowJobManagerDlgCmd", context);
}

AfterJobAction runJobAction(const JobRow& row) {
    const auto job = Manager::get()->getJob(row.id);
    if (!job) {
        Ks::appLog(Ks::LogType::error, L"Job not found by id: " + row.id);
        return stay;
    }
    switch (row.action) {
        case JobRow::Action::none:
            return stay;
        case JobRow::Action::cancel:
            QTJobManagerDlg::handleCancelJob(row.id);
            return stay;
        case JobRow::Action::open:
            return openNewDesign(*job);
        case JobRow::Action::openDesign:
            return openDesign(*job);
        case JobRow::Action::openProject:
            return openProject(job->description());
        case JobRow::Action::showFile:
            return showFile(job->description()["location"].asIString());
        case JobRow::Action::download:
            return openOnWeb(job->description()["downloadLink"].asIString())
                       ? stay
                       : refuse("JobDownloadRefused", "The address of the file can't be opened.");
        case JobRow::Action::report:
            punchout(Ks::ToHString(row.failure));
            return stay;
        case JobRow::Action::explain:
            explain(row, *job);
    }
    return stay;
}

}  // namespace Ku
