#include "UI/Commands/Projects/ProjectWorkflows.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/Test/TestMgr.h"
#include "Platform/Data/Cloud/Aggregator.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "UI/Client/Dialogs/DialogScript.h"
#include "UI/Client/Framework/CommandTranscript.h"
#include "UI/Client/Windows/TopLevelWidget.h"
#include "UI/Commands/Support/Localized.h"
#include "UI/Commands/Widgets/QTConfirmationDialog.h"

namespace Ku::Commands::ProjectWorkflows {

using Ks::CloudBrowser::Browser;
using Ks::CloudBrowser::Group;

namespace {

/// Empty if the document is in no project.
Ks::HString projectOf(const Ks::Document& document) {
    // Prefers the present project of the file, which may have been moved since the document was opened.
    const auto file = Browser::get()->getFileById(Ks::ToHString(document.lineageUrl()));
    return file ? file->projectId() : Ks::ToHString(document.projectId());
}

/// Whether files are still on their way to the project, which would refuse them once the user has left or
/// archived it. Then `completion` gets this as the reason.
bool expectsUploads(const Ks::HString& projectId, const Completion& completion) {
    using Ks::CloudService::QueueItem;
    const auto isExpected = [&](const QueueItem& file) {
        return file.projectId == projectId && file.state != QueueItem::State::failed;
    };
    if (std::ranges::none_of(Ks::CloudService::CloudFileStore::get()->getAllQueuedFiles(), isExpected))
        return false;
    const auto refuse = [completion] {
        completion(Ks::StatusCode::makeError(localizedString(
            "ProjectExpectsUploads",
            "Files are still being uploaded to this project. Try again when they have arrived.")));
    };
    Ks::Application::get()->tasks()->add(refuse, "ProjectExpectsUploads");
    return true;
}

}  // namespace

int countOpenDocuments(const Ks::HString& projectId) {
    return int(std::ranges::count_if(Ks::Utility::shownDocuments(), [&](const Ks::Document* document) {
        return !projectId.empty() && projectOf(*document) == projectId;
    }));
}

bool confirm(const Ks::JSONRef& request) {
    Ks::appLog(Ks::LogType::information, "showProjectConfirmationDialog is being called");
    const Ks::HString projectId = request["projectId"].asHString();
    if (projectId.empty())
        return false;
    const int openDocuments = countOpenDocuments(projectId);
    if (request["automationIsRunning"].asBool() && Ks::Test::TestMgr::testing())
        return openDocuments == 0;

    // The question shows the real name of the project, even if the page has sent another one.
    const auto project = Browser::get()->getGroupByIdAsync(projectId);
    QTConfirmationDialog dialog(request["leave"].asBool(), openDocuments,
                                project ? Ks::ToIString(project->name()) : request["projectName"].asIString(),
                                request["projectType"].asIString(), Utility::UI::topLevelWidget());
    // Counts again, since the user may have opened a design while the question was shown.
    return DialogScript::get()->run(dialog) == QDialog::Accepted && openDocuments == 0 &&
           countOpenDocuments(projectId) == 0;
}

void leave(const Ks::HString& projectId, const Completion& completion) {
    if (expectsUploads(projectId, completion))
        return;
    Browser::get()->getGroupByIdAsync(
        projectId, [completion](const Ks::Status& status, const std::shared_ptr<Group>& project) {
            status.isOk() ? project->leave(completion) : completion(status);
        });
}

void archive(const Ks::HString& projectId, const Completion& completion) {
    if (expectsUploads(projectId, completion))
        return;
    Ks::JSONNode request;
    request["projectId"] = projectId;
    const Ks::IString line = CommandTranscript::workflow("deactivate_project", request);
    Ks::CloudBrowser::Aggregator::get()->openTicket(
        "deactivate_project", request.stringify(),
        [completion, line](const Ks::HString&, const Ks::HString& data, bool, bool, bool failed) {
            Ks::Status status;
            if (failed)
                status.addError(Ks::JSONNode(data)["error_reason"].asIString());
            else
                CommandTranscript::write(line);
            Ks::appLog(failed ? Ks::LogType::warning : Ks::LogType::information,
                       failed ? "Archive Project failed" : "Archive Project completed successfully");
            completion(status);
        });
}

}  // namespace Ku::Commands::ProjectWorkflows
