#include "Platform/Base/TextCommand.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Service/LocalService.h"
#include "UI/Client/Framework/CommandMgr.h"
#include "UI/Commands/Projects/Jobs/JobEvents.h"
#include "UI/Commands/Projects/Jobs/JobTree.h"
#include "UI/Commands/Projects/Jobs/QTJobManagerDlg.h"

// Simulates jobs of remote services and of other modules, which this program can't start itself.

namespace Ku::Commands {

namespace {

using Ks::JobManager::Job;
using Ks::JobManager::Manager;
using Dialog = QTJobManagerDlg;

/// The result of a kind of job. `key` is the member of the job's description that receives `code` and the
/// last parameter of the command.
struct Kind {
    const wchar_t* word;
    Job::Type type;
    const char* status;
    const char* key = "workerLog";
    const wchar_t* code = L"";
};
constexpr Kind kinds[] = {
    {L"download", Job::fileExport, "complete", "downloadLink"},
    {L"report", Job::fileImport, "failed", "workerLog", L"pdfReport "},
    {L"exists", Job::upload, "failed", "workerLog", L"EXCEPTION_SAME_DOCUMENT "},
    {L"references", Job::upload, "failed", "workerLog", L"UPLOAD_FAIL_REFERENCES "},
    {L"denied", Job::upload, "cancelled", "workerLog", L"WIP_ACCESS_DENIED "},
    {L"modal", Job::upload, "complete"},
    {L"simulation", Job::simulation, "complete"},
    {L"generative", Job::generativeDesign, "complete"},
};

/// Simulates modules that list their jobs in their own tabs.
class OtherModules : ProgressManagerEventSite, JobManagerDlgShowEventSite {
public:
    OtherModules() { ProgressManagerEventSource::get()->subscribe(this); }

    void show(const Job& job) {
        const Tab& tab = tabOf(job.type());
        if (!dialog_)
            return;
        if (!pages_.contains(job.type())) {
            pages_[job.type()] =
                new QTJobManagerDlgTabItem({"moduleFrame", "moduleTable", "moduleLabel"}, {});
            dialog_->addTab(pages_[job.type()], tab.title, tab.name, tab.tab);
        }
        dialog_->showNonModal(tab.tab);
        refresh();
    }

    void refresh() {
        if (!dialog_)
            return;
        for (const auto& [type, page] : pages_) {
            std::vector<JobRow> rows;
            for (const auto& job : Manager::get()->jobsOfType(type))
                rows.push_back(JobRow::of(*job, true));
            dialog_->setTabVisible(tabOf(type).tab, !rows.empty());
            page->table->fill(std::move(rows));
        }
    }

private:
    struct Tab {
        Dialog::eTab tab;
        const char *title, *name;
    };
    static const Tab& tabOf(int type) {
        static constexpr Tab simulation{Dialog::kSimulationTab, "Simulations", "simulations"},
            generative{Dialog::kGenerativeDesignTab, "Generative Design", "generativeDesign"};
        return type == Job::simulation ? simulation : generative;
    }

    void onProgressManagerCreated(ProgressManagerEvent& event) override {
        dialog_ = event.getQTJobManagerDlg();
        pages_.clear();  // the former dialog has deleted them
        JobManagerDlgShowEventSource::get()->subscribe(this);
    }
    void jobManagerDlgShownOrHidden(JobManagerDlgShowEvent& event) override {
        if (event.shown)
            refresh();
    }

    QPointer<Dialog> dialog_;
    std::map<int, QTJobManagerDlgTabItem*> pages_;
} otherModules;

/// Starts a job that ends after one second.
std::shared_ptr<Job> start(const Kind& kind, const Ks::IString& name, const Ks::IString& detail,
                           std::function<void()> ended) {
    const Ks::JSONNode description(R"({"status": "running", "progress": 0})");
    description["name"] = name;
    description["canCancel"] = kind.type != Job::simulation && kind.type != Job::generativeDesign;
    const auto job = std::make_shared<Job>(kind.type, Ks::Store::newId(), description);
    job->onCancel = [] { return Ks::Status(); };
    Manager::get()->add(job);
    auto* const timer = new QTimer(Dialog::get());
    timer->callOnTimeout([=] {
        job->update([&](const Ks::JSONRef& json) {
            json["progress"] = json["progress"].asInt() + 25;
            if (json["progress"].asInt() < 100 || job->complete())
                return;
            json["status"] = kind.status;
            json[kind.key] = kind.code + detail;
        });
        otherModules.refresh();
        if (!job->complete())
            return;
        timer->stop();
        timer->deleteLater();
        if (ended)
            ended();
    });
    timer->start(250);
    return job;
}

/// Simulates a module that has to wait for its job.
void startAndWait(const Kind& kind, const Ks::IString& name, Dialog& dialog) {
    start(kind, name, {}, [&dialog] {
        dialog.enabledToClose(true);
        dialog.showNonModal(Dialog::kUploadsTab);
    });
    dialog.enabledToClose(false);
    dialog.showModal(Dialog::kUploadsTab);
    dialog.waitForModal();
}

Ks::TextCommandResult cancel(const Ks::IString& name) {
    for (const auto& job : Manager::get()->jobs()) {
        if (job->displayName() != name || job->complete())
            continue;
        const Ks::JSONNode arguments;
        arguments["persistentId"] = job->persistentId();
        Ks::JobManager::announce(L"jobManager.cancelJob", arguments);
        return job->isCancelled() ? Ks::TextCommandResult()
                                  : Ks::TextCommandResult(1, L"It can't be cancelled.");
    }
    return {1, L"No job of this name is running."};
}

/// Converts a foreign file to a new design. The row of this job lets the user open it.
Ks::TextCommandResult makeDesignOf(const Ks::IString& file) {
    CommandContext context = CommandContext::activeContext(CommandContext::programCode);
    context.addArgument(CommandContext::pathArgumentName(), file);
    for (const char* choice : {"append", "NewDesignFromLocalWithCloud"})
        context.addArgument(choice, L"true");
    const Ks::Status status =
        CommandMgr::getActiveCommandManager(-1)->executeCommand(L"UploadCommand", context);
    return {status.isOk() ? 0 : 1, status.toString()};
}

Ks::TextCommandResult list() {
    Ks::IString lines;
    for (const auto& job : Manager::get()->jobs())
        lines += job->displayName() + L"\t" + Ks::ToIString(job->status()) + L"\n";
    return {0, lines};
}

/// Returns the id of the team's file that the job's link "Translation report" opens. If there is no file of
/// this name, the name is used as the id.
Ks::IString reportId(const Ks::IString& name) {
    const auto found = Ks::LocalService::get()->search(Ks::CloudBrowser::Browser::get()->currentHubId(),
                                                       Ks::ToHString(name));
    return found.empty() ? name : Ks::ToIString(found.front().id);
}

Ks::TextCommandResult play(const Ks::TextCommandParameters& parameters) {
    const Ks::IString &word = parameters[0], &name = parameters[1];
    if (word == L"list")
        return list();
    if (word == L"cancel")
        return cancel(name);
    if (word == L"design")
        return makeDesignOf(name);
    const auto kind = std::ranges::find(kinds, word, &Kind::word);
    Dialog* const dialog = Dialog::get();
    if (kind == std::end(kinds) || name.empty() || !dialog)
        return {1, L"Say which kind of job, and its name."};
    if (word == L"modal")
        startAndWait(*kind, name, *dialog);
    else if (const auto job =
                 start(*kind, name, word == L"report" ? reportId(parameters[2]) : parameters[2], {});
             !job->isListed())
        otherModules.show(*job);
    return {};
}

const Ks::TextCommandFunction jobText{
    "Store", "Job",
    "Plays a job of a service or of another module, cancels a job as they would, or lists all jobs.",
    "Store.Job download <name> <address> | report <name> <file> | exists|references|denied <name> [reason] | "
    "modal|simulation|generative|cancel <name> | design <file> | list",
    play};

}  // namespace
}  // namespace Ku::Commands
